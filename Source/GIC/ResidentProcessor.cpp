/*
 * Keeps the interrupts of guests in tables in memory and delivers them to the guest that runs on
 * this core. A write of the control register lets a guest enter or leave: entering loads its
 * pending bits into the tracking system `waiting`, which passes offers to the core, and leaving
 * withdraws them. Interrupts for a guest that is away are stored in its table and may ring a
 * doorbell, a message to the core. With a table of guests, entries found by number hold each
 * mapping and what is remembered of an absent guest. The table register has to be written first,
 * as it supplies the address and attributes for these accesses.
 */
#include "GIC/ResidentProcessor.h"

#include "GIC/Configuration.h"
#include "GIC/Distributor.h"
#include "GIC/Redistributor.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace GICv3 {

namespace {

constexpr std::uint64_t valid = 1ull << 63;
// GICR_VPENDBASER: bits that a hypervisor writes when a guest leaves, and reads afterwards
constexpr std::uint64_t asksForDoorbell = 1ull << 62, pendingLast = 1ull << 61, dirty = 1ull << 60;
constexpr unsigned group0Bit = 59, group1Bit = 58;
// The table of guests is aligned to 4 KB and a guest's pending table to 64 KB. Both addresses end
// at bit 51, so the bits around them are free for other fields.
constexpr std::uint64_t tableAddress = 0xFFFFFFFFFF000, pendingAddress = 0xFFFFFFFFF0000;

// Entries of the table of guests: the smallest size that software can choose, and the fields of the third word.
constexpr std::uint64_t entryBytes = 40;
constexpr std::uint32_t noDoorbell = none;
constexpr std::uint64_t doorbellField = 0x1FFFFFF, rings = 1ull << 63;
// The upper half of an entry's last word holds what is remembered of a guest that doesn't run.
enum AbsentFlag : unsigned { HasRung = 32, IsAwaited = 33, HasNoGroup0 = 34, HasNoGroup1 = 35 };
// The lower half of the same word is the affinity of the core that the guest is assigned to, so
// changes to the flags must keep it.
constexpr std::uint64_t absentFlags = ~0ull << 32;

// In a guest's table of pending bits, those of devices' messages begin at byte 1024. Before them lie the interrupts that guests send,
// with their properties.
constexpr std::uint64_t softwareInterruptsOffset = 1008;
// Each value is the lowest bit of a field with one bit per interrupt. Interrupt 3 is pending in
// bit 3, enabled in bit 19, in group 1 in bit 35 and non-maskable in bit 51.
enum Flag : unsigned { Pending = 0, Enabled = 16, InGroup1 = 32, NonMaskable = 48 };

bool hasFlag(std::uint64_t flags, Flag flag, std::uint32_t id) { return flags >> (flag + id) & 1; }
std::uint32_t doorbellOf(std::uint64_t word) { return static_cast<std::uint32_t>(word & doorbellField); }

}

ResidentProcessor::ResidentProcessor(Redistributor &core, ControllerTables &memory, const Configuration &configuration)
    : core(core)
    , memory(memory)
    , configuration(configuration)
    , waiting(*this, false, core.getMonitor())
{
}

void ResidentProcessor::reset()
{
    // leave() sets leftInterrupts and reports the old guest's table to the core, so it has to run
    // before the state is cleared.
    if (isResident)
        leave();
    // The field holds the number of words less one: entries of 5 words give 4 in bits 59 to 61.
    table = configuration.hasVirtualCoreTable ? std::uint64_t{configuration.virtualCoreEntryWords - 1} << 59 : 0;
    control = 0;
    enabled = {};
    leftInterrupts = false;
    queried = 0;
}

// --- Memory

std::uint64_t ResidentProcessor::pendingTableOf(const Entry &entry)
{
    // An address of 0 stands for "no pending table", which is what an invalid entry gives.
    return entry[0] & valid ? entry[1] & tableAddress : 0;
}

// An unknown guest is reported but still returned, with a pending table of 0, so callers have to
// check that.
ResidentProcessor::Guest ResidentProcessor::find(std::uint16_t number)
{
    const Entry entry = readEntry(number);
    if (!(entry[0] & valid))
        core.getMonitor().fire(UnitEvent::GuestUnknown, number);
    return {number, pendingTableOf(entry)};
}

ResidentProcessor::Entry ResidentProcessor::readEntry(std::uint16_t number)
{
    Entry entry;
    for (unsigned i = 0; i < entry.size(); ++i) {
        // Word 4 of guest 3 lies at 40 * 3 + 8 * 4 = 152 bytes from the start of the table.
        const std::uint64_t address = (table & tableAddress) + entryBytes * number + 8 * i;
        const auto word = memory.read<std::uint64_t>(address, attributes);
        if (!word) {
            core.getMonitor().fire(UnitEvent::GuestTableUnreachable, true, number, address);
            // One unreadable word discards the whole entry. Its valid bit is then 0, so callers
            // treat the guest as not mapped.
            return {};
        }
        entry[i] = *word;
    }
    return entry;
}

void ResidentProcessor::writeEntry(std::uint16_t number, const Entry &entry, unsigned firstWord)
{
    // A failed word is reported, and the remaining ones are still written.
    for (unsigned i = firstWord; i < entry.size(); ++i)
        if (const std::uint64_t address = (table & tableAddress) + entryBytes * number + 8 * i; !memory.write(address, entry[i], attributes))
            core.getMonitor().fire(UnitEvent::GuestTableUnreachable, false, number, address);
}

ResidentProcessor::Absent ResidentProcessor::absentIn(const Entry &entry)
{
    const auto has = [&entry](AbsentFlag flag) { return (entry[4] >> flag & 1) != 0; };
    // The groups are stored inverted, so an entry whose upper half is 0 describes a guest with
    // both groups enabled.
    return {has(HasRung), has(IsAwaited), {!has(HasNoGroup0), !has(HasNoGroup1)}};
}

void ResidentProcessor::setAbsent(Entry &entry, const Absent &guest)
{
    entry[4] = (entry[4] & ~absentFlags) | std::uint64_t{guest.hasRung} << HasRung | std::uint64_t{guest.isAwaited} << IsAwaited | std::uint64_t{!guest.groups[0]} << HasNoGroup0
             | std::uint64_t{!guest.groups[1]} << HasNoGroup1;
}

void ResidentProcessor::remember(std::uint16_t number, const Absent &guest)
{
    Entry entry = readEntry(number);
    setAbsent(entry, guest);
    // Just the last word is written back, which leaves the mapping in memory untouched. Nothing is
    // remembered for a guest without a valid entry.
    if (entry[0] & valid)
        writeEntry(number, entry, 4);
}

// Returns the word of flags and the word of priorities. A word that can't be read counts as 0,
// which means neither pending nor enabled.
ResidentProcessor::SoftwareInterrupts ResidentProcessor::readSoftwareInterrupts(std::uint64_t pendingTable)
{
    const auto read = [this](std::uint64_t address) {
        const auto word = memory.read<std::uint64_t>(address, attributes);
        if (!word)
            core.getMonitor().fire(UnitEvent::GuestSGIsUnreachable, true, address);
        return word.value_or(0);
    };
    const std::uint64_t address = pendingTable + softwareInterruptsOffset;
    return {read(address), read(address + 8)};
}

void ResidentProcessor::writePendingBit(std::uint64_t pendingTable, std::uint32_t id, bool value)
{
    const bool isSoftware = id < firstPrivate;
    const UnitMonitor &monitor = core.getMonitor();
    // Message 8197 is bit 5 of byte 1024, and software interrupt 3 is bit 3 of byte 1008.
    const std::uint64_t address = pendingTable + id / 8 + (isSoftware ? softwareInterruptsOffset : 0);
    const auto tellOfFailure = [&](bool isRead) { monitor.fire(isSoftware ? UnitEvent::GuestSGIsUnreachable : UnitEvent::PendingTableUnreachable, isRead, address); };
    const auto old = memory.read<std::uint8_t>(address, attributes);
    if (!old)
        tellOfFailure(true);
    const std::uint8_t byte = old.value_or(0), bit = 1 << id % 8;
    // A bit that already has the value causes neither an event nor a write. Past this point the
    // bit is known to differ, so the exclusive or below sets or clears it as asked.
    if (((byte & bit) != 0) == value)
        return;
    monitor.fire(isSoftware ? UnitEvent::GuestSGIChanged : UnitEvent::GuestMessageChanged, id, pendingTable, value);
    if (!memory.write<std::uint8_t>(address, byte ^ bit, attributes))
        tellOfFailure(false);
}

bool ResidentProcessor::isPending(ControllerTables &memory, const Guest &guest, std::uint32_t id, const qx::MemoryAttributes &attributes)
{
    const std::uint64_t address = guest.pendingTable + id / 8 + (id < firstPrivate ? softwareInterruptsOffset : 0);
    return memory.read<std::uint8_t>(address, attributes).value_or(0) >> id % 8 & 1;
}

std::uint8_t ResidentProcessor::readProperties(std::uint64_t properties, std::uint32_t id)
{
    // The table of properties starts with the first message, so message 8192 has byte 0.
    // Unreadable properties count as 0, which is disabled.
    return memory.read<std::uint8_t>(properties + id - firstMessage, attributes).value_or(0);
}

// --- The guest that runs on this core

void ResidentProcessor::enter(const Resident &guest)
{
    // offerAll() reads the tables through resident, so this has to be set first.
    resident = guest;
    isResident = true;
    core.guestChanged(guest.pendingTable, true);
    offerAll();
}

void ResidentProcessor::leave()
{
    isResident = false;
    core.guestChanged(resident.pendingTable, false);
    // This must be noted before the removals below empty the list. readControl() later shows it as
    // pendingLast.
    leftInterrupts = !waiting.isEmpty();
    waiting.removeMessages();
    for (std::uint32_t id = 0; id < firstPrivate; ++id)
        waiting.remove(id);
}

void ResidentProcessor::offerAll()
{
    // While this is set, isLinkBusy() answers true, so the link counts as busy until the whole
    // table has been read. The update at the end then considers all interrupts together.
    isLoading = true;
    if (configuration.hasVirtualCoreTable)
        for (std::uint32_t id = 0; id < firstPrivate; ++id)
            offer(id);
    // Each step reads 64 bits: first = 8192 reads the 8 bytes at 1024, and bit 5 there is message
    // 8197. An unreadable word counts as having nothing pending.
    for (std::uint32_t first = firstMessage; first < 1u << resident.idBits; first += 64) {
        std::uint64_t bits = memory.read<std::uint64_t>(resident.pendingTable + first / 8, attributes).value_or(0);
        // Clears the lowest bit that is set, so the loop runs once per pending message.
        for (; bits; bits &= bits - 1)
            offer(first + std::countr_zero(bits));
    }
    isLoading = false;
    waiting.update();
}

void ResidentProcessor::offer(std::uint32_t id)
{
    // Messages keep this group, as their properties are not asked for one; software interrupts
    // replace it below.
    Interrupt interrupt{id, Group::NonSecureOne, {}};
    bool isOffered;
    if (id < firstPrivate) {
        const auto [flags, priorities] = readSoftwareInterrupts(resident.pendingTable);
        isOffered = hasFlag(flags, Pending, id) && hasFlag(flags, Enabled, id);
        interrupt.group = hasFlag(flags, InGroup1, id) ? Group::NonSecureOne : Group::Zero;
        // Four bits are stored per interrupt and become the upper half of the priority: 0xA gives
        // 0xA0.
        interrupt.priority = {static_cast<std::uint8_t>((priorities >> 4 * id & 15) << 4), hasFlag(flags, NonMaskable, id)};
    } else {
        const std::uint8_t properties = readProperties(resident.properties, id);
        // Bit 0 of the properties enables the message. The pending table is read only if it is
        // set.
        isOffered = properties & 1 && isPending(memory, resident, id, attributes);
        // The two lowest bits don't belong to the priority: 0xA3 gives 0xA0.
        interrupt.priority.value = properties & 0xFC;
    }
    // The tables alone decide, so offer() can be repeated after any change to them: it adds the
    // interrupt or withdraws it.
    if (isOffered)
        waiting.add(PendingInterruptTrackingSystem::Type::Set, interrupt);
    else
        waiting.remove(id);
}

void ResidentProcessor::activated(std::uint32_t id)
{
    // resident keeps its pending table after leave(), so the bit can still be cleared in the right
    // guest's memory. Otherwise the interrupt would be offered again when that guest returns.
    if (isResident || waiting.hasOffers()) // the guest may take the offer and leave before the core's answer arrives
        writePendingBit(resident.pendingTable, id, false);
    waiting.activated(id);
}

void ResidentProcessor::setEnables(bool group0, bool group1)
{
    if (!configuration.hasVirtualCoreTable) // otherwise GICR_VPENDBASER has these bits
        enabled = {.group0 = group0, .nonSecureGroup1 = group1};
    waiting.update();
}

void ResidentProcessor::sendSet(const Interrupt &interrupt)
{
    core.sendToGuest(interrupt);
}

void ResidentProcessor::sendClear(std::uint32_t id)
{
    core.takeFromGuest(id);
}

bool ResidentProcessor::isLinkBusy() const
{
    // Loading a guest's table counts as a busy link, see offerAll().
    return isLoading || !core.isReachable();
}

// --- Interrupts of any guest

void ResidentProcessor::setPending(const Guest &guest, std::uint32_t id, std::uint32_t doorbell)
{
    const UnitMonitor &monitor = core.getMonitor();
    constexpr const char *reg = "GICR_VSETLPIR";
    // These three checks concern messages; software interrupts pass them. For the guest that runs
    // here the range follows its own number of bits, for others the controller's.
    if (const bool isMessage = id >= firstPrivate; isMessage && core.isSleeping())
        return monitor.fire(UnitEvent::RedistributorSleeps, reg);
    else if (isMessage && !core.takesMessages())
        return monitor.fire(UnitEvent::GuestMessagesAreOff, false, reg);
    else if (isMessage && (id < firstMessage || id >> (isHere(guest.pendingTable) ? resident.idBits : configuration.idBits)))
        return monitor.fire(UnitEvent::WrongGuestMessage, id, guest.pendingTable, reg);
    if (configuration.hasVirtualCoreTable && !isHere(guest.pendingTable)) {
        // The caller's pending table may no longer be the one in the guest's entry. In that case
        // no memory is changed.
        if (pendingTableOf(readEntry(guest.number)) != guest.pendingTable)
            return monitor.fire(UnitEvent::PendingTableUnknown, guest.pendingTable);
        // This is a notice and not a refusal: the bit is still stored, and propertiesChanged() or
        // configure() can ring later when the interrupt is enabled.
        if (!isEnabled(guest, id))
            monitor.fire(UnitEvent::NoDoorbellWhileOff, id < firstPrivate, id, guest.number);
    }
    // The bit has to be in memory before offer() runs, which reads it back from there.
    writePendingBit(guest.pendingTable, id, true);
    if (isHere(guest.pendingTable))
        offer(id);
    else if (!configuration.hasVirtualCoreTable || mayRing(guest, id))
        ring(guest, doorbell);
}

void ResidentProcessor::clearPending(const Guest &guest, std::uint32_t id)
{
    // For a guest that is away the change in memory is enough; a doorbell that has rung is not
    // taken back.
    writePendingBit(guest.pendingTable, id, false);
    if (isHere(guest.pendingTable))
        offer(id);
}

void ResidentProcessor::propertiesChanged(const Guest &guest, std::uint32_t id)
{
    if (isHere(guest.pendingTable))
        return offer(id);
    if (!configuration.hasVirtualCoreTable)
        return;
    // The guest is away. An interrupt that became pending while disabled may be enabled now, and
    // then it has to ring late.
    const Entry entry = readEntry(guest.number);
    const Absent away = absentIn(entry);
    if (away.hasRung || doorbellOf(entry[2]) < firstMessage)
        return core.getMonitor().fire(UnitEvent::NoDoorbell, guest.number);
    // The cheap flag comes first, then the pending bit, then the conditions that setPending()
    // applies too.
    if (away.isAwaited && isPending(memory, guest, id, attributes) && mayRing(guest, id))
        ring(guest, noDoorbell);
}

void ResidentProcessor::allPropertiesChanged(const Guest &guest)
{
    if (isHere(guest.pendingTable))
        offerAll();
}

void ResidentProcessor::configure(const Guest &guest, std::uint32_t id, const SoftwareInterrupt &settings)
{
    // The whole words are read and written back, so the pending flags and the settings of the
    // other interrupts are kept.
    auto [flags, priorities] = readSoftwareInterrupts(guest.pendingTable);
    const bool wasEnabled = hasFlag(flags, Enabled, id);
    const auto setFlag = [&flags, id](Flag flag, bool value) { flags = (flags & ~(1ull << (flag + id))) | std::uint64_t{value} << (flag + id); };
    setFlag(Enabled, settings.isEnabled);
    setFlag(InGroup1, settings.isGroup1);
    setFlag(NonMaskable, settings.isNonMaskable);
    // The lower half of the priority is dropped: for interrupt 2, 0xA0 puts 0xA into bits 8 to 11.
    // offer() turns it back into 0xA0.
    priorities = (priorities & ~(15ull << 4 * id)) | std::uint64_t{settings.priority} >> 4 << 4 * id;
    const auto write = [this](std::uint64_t address, std::uint64_t word) {
        if (!memory.write(address, word, attributes))
            core.getMonitor().fire(UnitEvent::GuestSGIsUnreachable, false, address);
    };
    write(guest.pendingTable + softwareInterruptsOffset, flags);
    write(guest.pendingTable + softwareInterruptsOffset + 8, priorities);
    // Just the change from disabled to enabled can ring here. If it was enabled before,
    // setPending() already had its chance.
    if (isHere(guest.pendingTable))
        offer(id);
    else if (!wasEnabled && hasFlag(flags, Pending, id) && mayRing(guest, id))
        ring(guest, noDoorbell);
}

// Version 4.1: a guest that is away gets one doorbell only, and only for an interrupt that it would take.
bool ResidentProcessor::mayRing(const Guest &guest, std::uint32_t id)
{
    return !absentIn(readEntry(guest.number)).hasRung && isEnabled(guest, id);
}

bool ResidentProcessor::isEnabled(const Guest &guest, std::uint32_t id)
{
    // The groups that the guest had enabled when it left count only if the configuration lets them
    // control doorbells. Otherwise the interrupt's own enable decides.
    const auto isWanted = [&](bool isOn, bool isGroup1) { return isOn && (!configuration.groupsControlDoorbell || absentIn(readEntry(guest.number)).groups[isGroup1]); };
    if (id >= firstPrivate)
        return isWanted(readProperties(readEntry(guest.number)[0] & tableAddress, id) & 1, true);
    const std::uint64_t flags = readSoftwareInterrupts(guest.pendingTable).flags;
    return isWanted(hasFlag(flags, Enabled, id), hasFlag(flags, InGroup1, id));
}

void ResidentProcessor::ring(const Guest &guest, std::uint32_t doorbell)
{
    // Callers that name no doorbell of their own get the default one from the guest's entry. If
    // that is no message either, nothing rings.
    if (doorbell < firstMessage && configuration.hasVirtualCoreTable)
        doorbell = doorbellOf(readEntry(guest.number)[2]);
    if (doorbell < firstMessage)
        return;
    // Remembering this makes mayRing() refuse further doorbells until the flag is reset, for
    // example when the guest enters a core.
    if (configuration.hasVirtualCoreTable) {
        Absent away = absentIn(readEntry(guest.number));
        away.hasRung = true;
        remember(guest.number, away);
    }
    core.setMessage(doorbell, true);
}

// --- Registers

void ResidentProcessor::writeTable(std::uint64_t value)
{
    // With a table of guests, software can't change the size of an entry: its bits keep the value
    // from reset().
    constexpr std::uint64_t implemented = 0x070FFFFFFFFFFF9F, implementedForTable = 0x87FFFFFFFFFFFFFF, entrySize = 7ull << 59;
    if (configuration.hasVirtualCoreTable)
        table = (value & implementedForTable & ~entrySize) | (table & entrySize);
    else
        table = value & implemented;
    // Clears address bits beyond the implemented width and keeps the other fields. With 40 address
    // bits, bits 40 to 51 become 0.
    table &= ~tableAddress | ((1ull << configuration.addressBits) - 1);
    attributes = core.attributesOf(table);
    // Here the register gives the running guest's properties, so a new address applies to it at
    // once. With a table of guests they come from its entry.
    if (isResident && !configuration.hasVirtualCoreTable)
        resident.properties = table & tableAddress;
}

std::uint64_t ResidentProcessor::readControl() const
{
    const std::uint64_t shown = control & ~(pendingLast | dirty | (configuration.hasVirtualCoreTable ? 0 : asksForDoorbell));
    if (isResident)
        return shown;
    // As long as the core holds offers of the guest that left, dirty is shown and pendingLast is
    // not, because the result isn't final yet.
    return shown | (waiting.hasOffers() ? dirty : leftInterrupts ? pendingLast : 0);
}

void ResidentProcessor::writeControl(std::uint64_t value)
{
    if (configuration.hasVirtualCoreTable)
        return controlByNumber(value);
    constexpr std::uint64_t fields = 0x070FFFFFFFFF0F80, asked = 0xF000000000000000;
    value = (value & (fields | asked)) & (~pendingAddress | ((1ull << configuration.addressBits) - 1));
    if (!isResident) {
        control = value;
        // The field holds the number of bits less one: 15 means 16 bits, so messages up to 65535.
        if (value & valid)
            enter({{0, value & pendingAddress}, table & tableAddress, std::min(configuration.idBits, static_cast<unsigned>(table & 31) + 1)});
    } else {
        // Another guest can only come when this one has left.
        control = (control & fields) | (value & asked);
        if (!(value & valid))
            leave();
    }
}

bool ResidentProcessor::belongsHere(const Entry &entry) const
{
    constexpr std::uint32_t shared[] = {0, 0xFF000000, 0xFFFF0000, 0xFFFFFF00}; // affinity levels that cores with the same table have in common
    // Suppose the affinities are 0x102 and 0x305, which differ by 0x207. Setting 2 compares the
    // upper 16 bits and accepts the entry; setting 3 also compares bits 8 to 15 and rejects it.
    const std::uint32_t difference = static_cast<std::uint32_t>(entry[4]) ^ core.getAffinity();
    return difference == 0 || (core.takesMessages() && !(difference & shared[configuration.sharedProperties & 3]));
}

void ResidentProcessor::controlByNumber(std::uint64_t value)
{
    constexpr std::uint64_t implemented = 0xFC0000000000FFFF;
    value &= implemented;
    const auto number = static_cast<std::uint16_t>(value);
    const UnitMonitor &monitor = core.getMonitor();
    if (value & valid && !(table & valid))
        return monitor.fire(UnitEvent::NoGuestTable);
    if (!isResident) {
        // The entry is read before remember() changes it; this copy also supplies the tables for
        // enter().
        const Entry entry = readEntry(number);
        if (!(value & valid))
            return monitor.fire(UnitEvent::NoGuestThere, number);
        if (!(entry[0] & valid) || !belongsHere(entry))
            return monitor.fire(UnitEvent::GuestNotAllocated, number);
        monitor.fire(UnitEvent::GuestEntered, number, table & tableAddress);
        control = value;
        remember(number, {.isAwaited = true}); // other chips see the guest as away, and ring its doorbell for new messages
        // Set before enter(), whose last step is an update of the waiting interrupts that needs
        // the groups of the new guest.
        enabled = {.group0 = (value >> group0Bit & 1) != 0, .nonSecureGroup1 = (value >> group1Bit & 1) != 0};
        enter({{number, pendingTableOf(entry)}, entry[0] & tableAddress, std::min(configuration.idBits, static_cast<unsigned>(entry[2] >> 32 & 31))});
    } else if (value & valid) {
        // A second guest is refused without touching the control register: the running one has to
        // leave first.
        monitor.fire(UnitEvent::GuestAlreadyThere, resident.number, number);
    } else {
        monitor.fire(UnitEvent::GuestLeft, resident.number);
        leave();
        const bool isAwaited = value & asksForDoorbell, comesBack = value & pendingLast;
        // A guest that didn't ask for a doorbell, or that sets pendingLast, is stored as if it had
        // rung already, so mayRing() refuses. leave() doesn't clear resident, so its number is
        // still valid here.
        remember(resident.number, {.hasRung = !isAwaited || comesBack, .isAwaited = isAwaited, .groups = {enabled.group0, enabled.nonSecureGroup1}});
        control = value;
    }
}

void ResidentProcessor::querySoftwareInterrupts(std::uint16_t number)
{
    const Guest guest = find(number);
    // The cast keeps the lowest 16 flags, which are the pending ones. Without a pending table the
    // answer is 0.
    queried = guest.pendingTable ? static_cast<std::uint16_t>(readSoftwareInterrupts(guest.pendingTable).flags) : 0;
}

// --- The table of guests

void ResidentProcessor::map(std::uint16_t number, const Mapping &mapping)
{
    if (!(table & valid))
        return core.getMonitor().fire(UnitEvent::GuestMappedWithoutTable, number);
    // A new mapping starts from an empty entry, so nothing remembered under this number is carried
    // over. Otherwise the flags of a valid entry survive below.
    const Entry old = mapping.isNew ? Entry{} : readEntry(number);
    const auto field = [this](unsigned lsb, unsigned width) { return table >> lsb & ((1ull << width) - 1); };
    // Attributes and layout are copied from the table register into the entry, next to the
    // addresses from the mapping.
    writeEntry(number, {valid | field(55, 1) << 62 | mapping.properties | field(7, 3) << 5 | field(56, 3) << 2 | field(10, 2),
                        mapping.pendingTable | field(53, 2), std::uint64_t{mapping.idBits} << 32 | (mapping.doorbell & doorbellField), mapping.core,
                        core.getAffinity() | (old[0] & valid ? old[4] & absentFlags : 0)});
}

void ResidentProcessor::unmap(std::uint16_t number)
{
    // Writes zeros to all words, which clears the valid bit and what was remembered.
    writeEntry(number, {});
}

bool ResidentProcessor::isMappedAs(std::uint16_t number, std::uint64_t address, std::uint32_t doorbell, bool hasToRing)
{
    if (!(table & valid))
        return false;
    const Entry entry = readEntry(number);
    // Doorbells are compared in the width that the entry can store, as the argument may have more
    // bits.
    return entry[0] & valid && entry[3] == address && doorbellOf(entry[2]) == (doorbell & doorbellField) && ((entry[2] & rings) != 0) == hasToRing;
}

std::uint32_t ResidentProcessor::take(std::uint16_t number, std::uint64_t address, std::uint32_t doorbell, bool hasToRing)
{
    Entry entry = readEntry(number);
    // Without a table or a valid entry nothing is written, and the caller gets noDoorbell instead
    // of the old one.
    if (!(table & valid) || !(entry[0] & valid)) {
        core.getMonitor().fire(table & valid ? UnitEvent::GuestUnknown : UnitEvent::GuestMovedWithoutTable, number);
        return noDoorbell;
    }
    const std::uint32_t old = doorbellOf(entry[2]);
    entry[2] = (entry[2] & ~(doorbellField | rings)) | (doorbell & doorbellField) | (hasToRing && doorbell != noDoorbell ? rings : 0);
    entry[3] = address;
    // The entry names another core, so this one takes the guest over. The assignment clears the
    // upper half of the word too, and setAbsent() fills it again.
    if (static_cast<std::uint32_t>(entry[4]) != core.getAffinity()) {
        entry[4] = core.getAffinity();
        setAbsent(entry, {.isAwaited = true}); // what was remembered before the guest moved here no longer counts
    }
    writeEntry(number, entry);
    return old;
}

void ResidentProcessor::doorbellChanged(std::uint16_t number)
{
    core.getMonitor().fire(UnitEvent::DoorbellInvalidated, number);
    // An entry without a doorbell, or one that can't be read, has a number below the first message
    // and needs no update.
    if (const std::uint32_t doorbell = doorbellOf(readEntry(number)[2]); doorbell >= firstMessage)
        core.messageChanged(doorbell, true);
}

}
