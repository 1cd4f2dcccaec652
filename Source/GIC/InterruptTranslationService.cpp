/*
 * Offers the registers of the translation service and turns a device's message, made of a device
 * number and an event number, into an order for a core or a guest. A write to a translation
 * register runs through translate() and request(), which look up the device, the event and then
 * the collection or guest. The resulting order goes through order() to the receiver, at once or,
 * if orders are delayed, after waiting in a queue for release(). Enabling the service or moving
 * the end of the command queue leads to processCommands(). GITS_CBASER and GITS_BASER accept
 * writes only while isQuiescent(), so software must disable the service and let waiting orders
 * drain first.
 */
#include "GIC/InterruptTranslationService.h"

#include "Core/Interrupts/Affinity.h"
#include "Framework/ParameterMap.h"

#include <algorithm>
#include <string>
#include <utility>

// The service's registers, and the translation of devices' messages. TranslationCommands.cpp has the commands.

namespace GICv3 {

namespace {

// Bit 63 marks both the command queue and a table as usable; bit 62 has this meaning for tables
// only.
constexpr std::uint64_t valid = 1ull << 63, twoLevels = 1ull << 62;
constexpr std::uint64_t queueAddress = 0xFFFFFFFFF0000, implementedQueue = 0xB8EFFFFFFFFF0CFF;
// Bits 5 to 19, so that queue offsets are multiples of 32 bytes, the size of a command. The low
// bits are free for the retry and stall flags.
constexpr std::uint32_t offsetMask = 0xFFFE0;
// Software can't change these: reset() fills them from the settings and writeTable() carries them
// over from the old value.
constexpr std::uint64_t fixedTableFields = 0x071F000000000000; // type and size of entries
constexpr std::uint32_t keptControl = 2; // a bit of GITS_CTLR that software can write, without effect

// Shifting a 64-bit value by 64 or more is undefined in C++, hence the first test. With 8 bits,
// 255 fits, and 256 doesn't because 256 >> 8 is 1.
constexpr bool fits(std::uint64_t value, unsigned bits) { return bits > 63 || value >> bits == 0; }

constexpr std::uint64_t pageSizeOf(std::uint64_t table)
{
    // Indexed by bits 8 and 9 of the register. Both 2 and 3 select 64 KB, so each value of the
    // field has a size.
    constexpr std::uint64_t sizes[] = {0x1000, 0x4000, 0x10000, 0x10000};
    return sizes[table >> 8 & 3];
}

constexpr std::uint64_t tableAddress(std::uint64_t table)
{
    // With pages of 64 KB, bits 12 to 15 of the register aren't low address bits but bits 48 to 51
    // of the address, hence the shift by 36. With smaller pages the address is simply bits 12 to
    // 47.
    return pageSizeOf(table) == 0x10000 ? (table & 0xFFFFFFFF0000) | (table & 0xF000) << 36 : table & 0xFFFFFFFFF000;
}

// The number that trace tools know the order by
std::uint32_t routingKindOf(const MessageOrder &order)
{
    // In orders to reload or move, number 0 stands for all interrupts. In orders for guests,
    // numbers below firstPrivate are software interrupts, which have kinds of their own, so 0 is
    // an ordinary number when setting or clearing.
    const bool isForAll = order.id == 0, isSoftwareInterrupt = order.id < firstPrivate;
    switch (order.kind) {
    case MessageOrder::Set:
        return 6;
    case MessageOrder::Clear:
        return 7;
    case MessageOrder::Reload:
        return isForAll ? 9 : 8;
    case MessageOrder::Move:
        return isForAll ? 11 : 10;
    case MessageOrder::SetForGuest:
        return isSoftwareInterrupt ? 0 : 12;
    case MessageOrder::ClearForGuest:
        return isSoftwareInterrupt ? 1 : 14;
    case MessageOrder::ReloadForGuest:
        return isForAll ? 16 : 15;
    case MessageOrder::ConfigureGuest:
        return 2;
    case MessageOrder::MoveGuest:
        return 4;
    case MessageOrder::ReloadDoorbell:
        return 23;
    default:
        return 3;
    }
}

}

// A list of affinities that can't be parsed becomes an empty list, for which readGuestTableOwner()
// gives 0. Values of the error report above 2 are treated as 2, so that the cast yields a known
// mode.
InterruptTranslationService::Settings::Settings(const kq::ParameterMap &parameters)
    : eventBits(parameters.getUint32("ITS-ID-bits"))
    , deviceBits(parameters.getUint32("ITS-device-bits"))
    , entrySize(parameters.getUint32("ITS-entry-size"))
    , ownCollections(parameters.getUint32("ITS-hardware-collection-count"))
    , collectionBits(parameters.getUint32("ITS-collection-ID-bits"))
    , countsOwnCollections(parameters.getBool("ITS-cumulative-collection-tables"))
    , findsCoresByAddress(parameters.getBool("ITS-use-physical-target-addresses") && !parameters.getBool("enable-multichip-operation")
                          && parameters.getString("device") != "OrbCinder")
    , movesCollections(parameters.getBool("ITS-MOVALL-update-collections"))
    , hasSwappedIdentification(parameters.getBool("ITS-legacy-iidr-typer-offset"))
    , hasWideTranslater(parameters.getBool("ITS-TRANSLATE64R"))
    , alignsTables(parameters.getBool("ITS-BASER-force-page-alignement"))
    , forgetsWhenOff(parameters.getBool("ITS-cache-invalidate-on-disable"))
    , movesGuestsForAll(parameters.getBool("ITS-vmovp-bit"))
    , sharedGuestTable(parameters.getUint32("ITS-shared-vPE-table") & 3)
    , guestTableOwners(parseAffinities(parameters.getString("common-vPE-table-affinity")).value_or(std::vector<std::uint32_t>{}))
    , isPartOfDistributor(parameters.getBool("monolithic"))
    , hasLocalErrors(parameters.getBool("local-SEIs"))
    , recordsErrors(parameters.isOn("has-ras"))
    , delaysOrders(parameters.getBool("delay-ITS-accesses"))
    , shownTables(parameters.getString("device") == "OrbEmber" ? 3 : parameters.getString("device") == "OrbCinder" || parameters.getString("device") == "OrbDaro" ? 2 : +tableCount)
    , errorReport(static_cast<ErrorReport>(std::min(parameters.getUint32("report-MSI-error-via-statusr"), 2u)))
{
    // An entry has at least 1 byte, because reset() stores the size minus one and 0 would wrap
    // around.
    for (unsigned i = 0; i < tableCount; ++i) {
        const std::string name = "GITS_BASER" + std::to_string(i);
        tables[i] = {parameters.getUint32(name + "-type"), std::max(parameters.getUint32(name + "-entry-bytes"), 1u), parameters.getBool(name + "-indirect-RAZ")};
    }
}

void InterruptTranslationService::Settings::checkTables(const Configuration::Warn &warn, bool hasVirtualMessages) const
{
    constexpr const char *names[] = {"", "Devices", "VirtualProcessors", "PhysicalProcessors", "InterruptCollections"};
    // Indexed by the type of table, like names. Type 0 means that the register is unused; its
    // element is set too but the test below skips it.
    std::array<bool, std::size(names)> isFound{};
    for (unsigned i = 0; i < tableCount; ++i) {
        const unsigned type = tables[i].type;
        // tableOf() finds the first table of a type, so a second one would have no effect. Tables
        // of physical cores are exempt from the warning.
        if (type && type != PhysicalCores && isFound[type])
            warn("GITS_BASER" + std::to_string(i) + " redefines storage for type:GITS_BASER_type_" + names[type] + " and is ignored", true);
        isFound[type] = true;
    }
    // Physical interrupts need a place for devices and one for collections. Collections that the
    // service holds itself can replace the table of collections, but nothing replaces that of
    // devices.
    if (!isFound[Devices] || (!isFound[Collections] && !ownCollections))
        warn("The GITS_BASERn and GITS_TYPER.HCC configuration does not allow physical LPI to be translated", true);
    if (hasVirtualMessages && !isFound[VirtualCores])
        warn("The GITS_BASERn configuration do not allow virtual LPI to be translated", false);
}

// The initial value of control matters although reset() follows: reset() keeps the keptControl
// bit, so with virtual messages the bit starts as 1 and later resets leave it as software wrote
// it.
InterruptTranslationService::InterruptTranslationService(const Configuration &configuration, const Settings &settings, ControllerTables &memory, OrderReceiver &receiver, Cores cores, const Services &all,
                                                         const UnitMonitor &router)
    : configuration(configuration)
    , settings(settings)
    , memory(memory)
    , receiver(receiver)
    , cores(std::move(cores))
    , all(all)
    , router(router)
    , control(configuration.hasVirtualMessages ? +keptControl : 0)
    , identification(configuration.translationId, 0x494, configuration.architecture())
    , frame(*this, registerRows(), &monitor)
{
    reset();
}

// Orders that still wait are dropped, not carried out. The maps of devices, events, collections
// and guests aren't touched here.
void InterruptTranslationService::reset()
{
    control &= keptControl;
    queue = 0;
    writeOffset = readOffset = 0;
    isStalled = hasRetried = false;
    orders.clear();
    for (unsigned i = 0; i < tableCount; ++i) {
        const auto &[type, bytes, isFlat] = settings.tables[i];
        // Type in bits 56 and up, size of an entry minus one in bits 48 to 52. Type 1 with entries
        // of 8 bytes gives 0x0107000000000000. A register without a type stays 0, and writeTable()
        // refuses to change it.
        tables[i] = type ? std::uint64_t{type} << 56 | std::uint64_t{(std::min(bytes, 256u) - 1) & 31} << 48 : 0;
    }
    errors = 0;
    wrongMessage = 0;
    // Called after both error registers are cleared, so that whoever listens sees the final state.
    errorsChanged();
    partition = {};
    // Bit 31, the quiescent flag, is never stored in control. It is added for the trace here, as
    // readControl() adds it for software.
    monitor.fire(UnitEvent::RegisterUpdated, control | 1u << 31, "GITS_CTLR");
    for (const char *const reg : {"GITS_CBASER", "GITS_CWRITER", "GITS_CREADR"})
        monitor.fire(UnitEvent::WideRegisterUpdated, 0, reg);
    for (unsigned i = 0; i < tableCount; ++i)
        if (tables[i])
            monitor.fire(UnitEvent::WideRegisterUpdated, tables[i], "GITS_BASER" + std::to_string(i));
}

// Runs the normal reset() with its two ways to the outside closed: the callback for errors is
// swapped for an empty one and the monitor is silenced. Both must be restored afterwards, or later
// errors would go unnoticed.
void InterruptTranslationService::forget()
{
    const auto tell = std::exchange(errorsChanged, [] {});
    monitor.isSilent = true;
    reset();
    monitor.isSilent = false;
    errorsChanged = tell;
}

// Bus attributes for the queue or a table, from the fields of its base register
qx::MemoryAttributes InterruptTranslationService::attributesOf(std::uint64_t base) const
{
    // Extracts width bits from lsb on: field(59, 3) is bits 59 to 61. The queue's and the tables'
    // base registers have these fields at the same places, so one method serves both.
    const auto field = [base](unsigned lsb, unsigned width) { return static_cast<unsigned>(base >> lsb & ((1u << width) - 1)); };
    qx::MemoryAttributes attributes = ControllerTables::attributesOf(configuration.supportsShareability ? field(10, 2) : 0, field(59, 3),
                                                                configuration.supportsOuterCacheability ? field(53, 3) : 0);
    // Labels the access with the partition that software has set in GITS_PARTIDR.
    configuration.partitionLabels.apply(attributes, partition);
    return attributes;
}

// --- Registers

std::span<const qx::FrameRow<InterruptTranslationService>> InterruptTranslationService::registerRows()
{
    using S = InterruptTranslationService;
    using Access = qx::RegisterAccess;
    using enum qx::Merging;
    constexpr auto implementation = [](S &s, const Access &) -> std::uint64_t { return s.configuration.implementation; };
    // Exactly one of isUsual and isSwapped holds, so only one of the two GITS_TYPER rows exists.
    // In the swapped layout it stands at offset 4, where GITS_IIDR would otherwise be, and
    // GITS_IIDR is absent.
    constexpr auto isUsual = [](const S &s, unsigned) { return !s.settings.hasSwappedIdentification; };
    constexpr auto isSwapped = [](const S &s, unsigned) { return s.settings.hasSwappedIdentification; };
    constexpr auto later = [](const S &s, unsigned) { return s.configuration.isLaterProduct; };
    constexpr auto earlier = [](const S &s, unsigned) { return !s.configuration.isLaterProduct; };
    // Unless errors are reported, both error registers are absent, and recordError() leaves their
    // values alone.
    constexpr auto reportsErrors = [](const S &s, unsigned) { return s.settings.errorReport != Settings::None && !s.configuration.isLaterProduct; };
    constexpr auto wide = [](const S &s, unsigned) { return s.settings.hasWideTranslater; };
    constexpr auto guestTable = [](const S &s, unsigned) { return s.configuration.hasVirtualCoreTable; };
    constexpr auto partitions = [](const S &s, unsigned) { return s.configuration.hasPartitions; };
    constexpr auto hasTable = [](const S &s, unsigned index) { return index < s.settings.shownTables; };
    constexpr auto nothing = qx::constant<0>;
    constexpr auto ignore = [](S &, std::uint64_t, const Access &) {};
    constexpr auto translateWide = [](S &s, std::uint64_t value, const Access &) { s.translate(static_cast<std::uint32_t>(value >> 32), static_cast<std::uint32_t>(value)); };
    // The width of the write decides where the device's number comes from. A write of 8 bytes with
    // 0x0000000500000020 means device 5, event 32; a narrower one takes the number of the
    // requester on the bus.
    constexpr auto translateEither = [](S &s, std::uint64_t value, const Access &access) {
        s.translate(access.bytes == 8 ? static_cast<std::uint32_t>(value >> 32) : access.requester, static_cast<std::uint32_t>(value));
    };

    // All instances share these rows; the exists conditions are evaluated for the instance at
    // hand. Rows with the same offset therefore need conditions that exclude each other, as with
    // the two registers at 0x10040. Reading GITS_CWRITER or GITS_CREADR merges a flag into bit 0,
    // which works because offsets are multiples of 32.
    static constexpr qx::FrameRow<S> rows[] = {
        {0x0000, "GITS_CTLR", qx::get<&S::readControl>, qx::set<&S::writeControl>},
        {0x0004, "GITS_IIDR", implementation, nullptr, {.exists = isUsual}},
        {0x0008, "GITS_TYPER", qx::get<&S::readType>, nullptr, {.bytes = 8, .exists = isUsual}},
        {0x0004, "GITS_TYPER", qx::get<&S::readType>, nullptr, {.bytes = 8, .exists = isSwapped}},
        {0x0010, "GITS_MPAMIDR", [](S &s, const Access &) -> std::uint64_t { return s.configuration.partitionLimits(); }, nullptr, {.exists = partitions}},
        {0x0014, "GITS_PARTIDR", [](S &s, const Access &) -> std::uint64_t { return s.partition.toRegister(); },
         [](S &s, std::uint64_t value, const Access &) { s.partition = s.configuration.partitionOf(static_cast<std::uint32_t>(value)); }, {.exists = partitions}},
        {0x0018, "GITS_MPIDR", qx::get<&S::readGuestTableOwner>, nullptr, {.exists = guestTable}},
        {0x0020, "GITS_FCTLR", qx::get<&S::functions>, [](S &s, std::uint64_t value, const Access &) { s.functions = value & ~0x3FF8F400u; }, {.exists = later}},
        {0x0028, "GITS_OPR", nothing, ignore, {.bytes = 8, .exists = later}},
        {0x0030, "GITS_OPSR", nothing, nullptr, {.bytes = 8, .exists = later}},
        {0x0040, "GITS_STATUSR", qx::get<&S::errors>, qx::set<&S::writeErrors>, {.merging = Zero, .exists = reportsErrors}},
        {0x0048, "GITS_UMSIR", qx::get<&S::wrongMessage>, nullptr, {.bytes = 8, .exists = reportsErrors}},
        {0x0080, "GITS_CBASER", qx::get<&S::queue>, qx::set<&S::writeQueue>, {.bytes = 8}},
        {0x0088, "GITS_CWRITER", [](S &s, const Access &) -> std::uint64_t { return s.writeOffset | s.hasRetried; }, qx::set<&S::writeQueueEnd>, {.bytes = 8}},
        {0x0090, "GITS_CREADR", [](S &s, const Access &) -> std::uint64_t { return s.readOffset | s.isStalled; }, nullptr, {.bytes = 8}},
        {0x0100, "GITS_BASER#", qx::get<&S::tables>, [](S &s, std::uint64_t value, const Access &access) { s.writeTable(access.index, value); }, {.count = tableCount, .bytes = 8, .exists = hasTable}},
        {0xF000, "GITS_CFGID", nothing, nullptr, {.exists = later}},
        identificationRegisters<S, &S::identification>(0xFFD0, "GITS_PIDR#", 4),
        identificationRegisters<S, &S::identification>(0xFFE0, "GITS_PIDR#", 0),
        componentRegisters<S>(0xFFF0, "GITS_CIDR#"),
        // The device's number is that of the bus master, or stands in the upper word of a write of 64 bits.
        {0x10040, "GITS_TRANSLATER", nullptr, [](S &s, std::uint64_t event, const Access &access) { s.translate(access.requester, static_cast<std::uint32_t>(event)); }, {.merging = Zero, .exists = earlier}},
        {0x10040, "GITS_TRANSLATE64R", nullptr, translateEither, {.bytes = 8, .merging = Zero, .exists = later}},
        {0x10048, "GITS_TRANSLATE64R", nullptr, translateWide, {.bytes = 8, .merging = Zero, .exists = wide}},
        {0x20020, "GITS_SGIR", nullptr, [](S &s, std::uint64_t value, const Access &) { s.sendToGuest(static_cast<std::uint16_t>(value >> 32), value & 15); },
         {.bytes = 8, .merging = Zero, .exists = guestTable}},
    };
    // The array is static, so the span remains valid after the return.
    return rows;
}

std::uint64_t InterruptTranslationService::readType() const
{
    const Settings &s = settings;
    constexpr std::uint64_t physical = 1;
    // Sizes are stored minus one: entries of 8 bytes, 16 event bits and 16 device bits contribute
    // 0x70, 0xF00 and 0x1E000. Flags and numbers for bit 32 and above are widened to 64 bits
    // before the shift, since they would be lost in 32. If collectionBits is 0, its field and the
    // flag in bit 36 both read as 0.
    return physical | configuration.hasVirtualMessages << 1 | s.countsOwnCollections << 2 | !s.isPartOfDistributor << 3 | ((s.entrySize - 1) & 15) << 4 | (s.eventBits - 1) << 8
         | (s.deviceBits - 1) << 13 | s.hasLocalErrors << 18 | s.findsCoresByAddress << 19 | std::uint64_t{s.ownCollections} << 24
         | std::uint64_t{s.collectionBits ? s.collectionBits - 1 : 0} << 32 | std::uint64_t{s.collectionBits != 0} << 36
         | std::uint64_t{s.movesGuestsForAll} << 37 | std::uint64_t{configuration.hasPartitions} << 38 | std::uint64_t{configuration.hasVirtualCoreTable} << 39 | std::uint64_t{configuration.hasVirtualCoreTable} << 40
         | std::uint64_t{configuration.hasVirtualCoreTable ? s.sharedGuestTable : 0} << 41 | std::uint64_t{configuration.hasVirtualCoreTable && configuration.hasNoIndividualDoorbells} << 43
         | std::uint64_t{s.errorReport != Settings::None} << 44 | std::uint64_t{s.errorReport == Settings::WithInterrupt} << 45 | std::uint64_t{s.forgetsWhenOff} << 46;
}

std::uint32_t InterruptTranslationService::readGuestTableOwner() const
{
    constexpr std::uint32_t levels[] = {0, 0xFF000000, 0xFFFF0000, 0xFFFFFF00};
    // The place of this service among all services, which selects its owner if several are listed.
    const auto own = std::ranges::find(all, this, [](const auto &service) { return service.get(); }) - all.begin();
    // A single listed owner applies to every service. With several, each service takes its own,
    // and one beyond the end of the list reads 0.
    const std::size_t index = settings.guestTableOwners.size() > 1 ? own : 0;
    // The sharing level says how many leading affinity bytes count. At level 2 the owner
    // 0x01020300 reads as 0x01020000, and at level 0 nothing remains.
    return index < settings.guestTableOwners.size() ? settings.guestTableOwners[index] & levels[settings.sharedGuestTable] : 0;
}

bool InterruptTranslationService::hasCommands() const
{
    // Equal offsets mean an empty queue. A write offset beyond the end of the queue counts as no
    // commands, although writeQueueEnd() has stored it.
    return queue & valid && readOffset != writeOffset && writeOffset < queueSize() && !isStalled;
}

bool InterruptTranslationService::isQuiescent() const
{
    constexpr std::uint32_t staysBusy = 1 << 30;
    // Bit 30 of GITS_FCTLR keeps the service busy as long as it is set, even if it is disabled and
    // nothing waits.
    return !isEnabled() && !hasCommands() && orders.empty() && !(functions & staysBusy);
}

// Software that waits for the service to be quiescent reads this register again and again: each read carries out the delayed orders.
std::uint32_t InterruptTranslationService::readControl(const qx::RegisterAccess &access)
{
    // Computed before the release, so the read that drains the orders still shows the service as
    // busy. With the service disabled and two orders waiting, the first read returns bit 31 clear
    // and carries out both; the next returns it set, unless something else keeps the service busy.
    // Reads by debuggers change nothing.
    const std::uint32_t value = control | std::uint32_t{isQuiescent()} << 31;
    if (!access.isDebugger)
        release(orders.size());
    return value;
}

void InterruptTranslationService::writeControl(std::uint32_t value)
{
    constexpr std::uint32_t errorInterruptOn = 1 << 8, numberField = 0xF0;
    const bool wasEnabled = isEnabled(), isVersion4 = configuration.hasVirtualMessages;
    // Drops bits that this service doesn't implement. The number in bits 4 to 7 exists only with
    // virtual messages.
    const std::uint32_t wanted = value & (0x80000000 | errorInterruptOn | keptControl | 1 | (isVersion4 ? numberField : 0));
    // Changing the number while the service is busy is only traced; the new number is stored all
    // the same.
    if (isVersion4 && !isQuiescent() && (wanted >> 4 & 15) != number())
        monitor.fire(UnitEvent::GITSCTLRUnpredWrite, wasEnabled, isQuiescent(), number(), wanted);
    // Bit 31 is computed on reading and so isn't stored. The enable bit of the error interrupt
    // sticks only if the service can raise that interrupt.
    control = wanted & ~(0x80000000 | (settings.errorReport == Settings::WithInterrupt ? 0 : errorInterruptOn));
    // What follows is for the change from disabled to enabled only; writing 1 again doesn't repeat
    // it.
    if (!isEnabled() || wasEnabled)
        return;
    // Only informs trace tools: the service is enabled even if a table is missing. A type for
    // which no register is configured isn't mentioned, nor are virtual cores without virtual
    // messages.
    for (const TableType type : {Devices, Collections, VirtualCores})
        if (const unsigned table = tableOf(type); table != tableCount && !(tables[table] & valid) && (type != VirtualCores || isVersion4))
            monitor.fire(UnitEvent::NoTableAtEnable, table, type);
    // Software may have filled the queue before it enabled the service.
    processCommands();
}

void InterruptTranslationService::writeQueue(std::uint64_t value)
{
    if (!isQuiescent())
        return monitor.fire(UnitEvent::WriteIgnoredBusy, value, "GITS_CBASER");
    // An unaligned address isn't refused. Bits 12 to 15 are reported here and then dropped by
    // implementedQueue.
    if (value & 0xF000)
        monitor.fire(UnitEvent::QueueAddressUnaligned, value);
    // Selects the address bits that the system doesn't have. With 40 address bits these are bits
    // 40 to 51, which then read back as 0.
    const std::uint64_t beyond = ~std::uint64_t{0} << configuration.addressBits & queueAddress;
    queue = value & implementedQueue & ~beyond;
    // A new queue is read from its start. The write offset and the stall flag remain as they were,
    // which is why the trace of GITS_CREADR still includes the flag.
    readOffset = 0;
    monitor.fire(UnitEvent::WideRegisterUpdated, std::uint64_t{isStalled}, "GITS_CREADR");
}

void InterruptTranslationService::writeQueueEnd(std::uint64_t value)
{
    // Writing 0x41 sets the offset to 0x40, the end of the second command, and asks for a retry
    // through bit 0.
    writeOffset = value & offsetMask;
    hasRetried = value & 1;
    // Only a write with the retry bit ends a stall; moving the end of the queue alone doesn't.
    // This must precede processCommands(), because hasCommands() is false during a stall.
    isStalled = isStalled && !hasRetried;
    if (writeOffset >= queueSize())
        monitor.fire(UnitEvent::CWRITERWrite, writeOffset);
    processCommands();
}

void InterruptTranslationService::writeTable(unsigned index, std::uint64_t value)
{
    const std::string name = "GITS_BASER" + std::to_string(index);
    const Settings::Table &settingsOfTable = settings.tables[index];
    // Two reasons to ignore the write, each with its own event: the register has no type, or the
    // service is busy.
    if (!settingsOfTable.type || !isQuiescent())
        return monitor.fire(settingsOfTable.type ? UnitEvent::WriteIgnoredBusy : UnitEvent::WriteIgnoredConfiguration, value, name);
    std::uint64_t &table = tables[index];
    table = (value & ~fixedTableFields) | (table & fixedTableFields);
    // For tables that can't have two levels the bit reads as 0, which also makes checkTable()
    // treat them as flat.
    if (settingsOfTable.isFlat)
        table &= ~twoLevels;

    const std::uint64_t page = pageSizeOf(table), address = tableAddress(table);
    // Only reported; the register keeps the unaligned address. alignsTables decides in
    // checkTable() whether the low bits count.
    if (table & valid && address % page)
        monitor.fire(UnitEvent::TableAddressUnaligned, index, page / 1024, address);
    if (address >> configuration.addressBits) {
        constexpr std::uint64_t addressField = 0xFFFFFFFFF000;
        // Cuts the address to the bits that exist: with 40 bits and pages of 4 KB, 0x10000001000
        // becomes 0x1000. With pages of 64 KB this also clears bits 12 to 15, which hold address
        // bits 48 to 51. Where more than 48 bits exist, the register keeps what was written and
        // only the event fires.
        if (configuration.addressBits <= 48)
            table = (table & ~addressField) | (address & ((std::uint64_t{1} << configuration.addressBits) - 1) & addressField);
        monitor.fire(UnitEvent::TableAddressTooLarge, index, configuration.addressBits, address);
    }
    if (table & valid && settingsOfTable.type == Collections) {
        // The last collection's number is inclusive, hence the + 1. Collections that the service
        // holds itself need no room in memory if they count separately from those in the table.
        const std::uint64_t count = lastCollection() - (settings.countsOwnCollections ? settings.ownCollections : 0) + 1, pages = (table & 0xFF) + 1;
        // Rounded up to whole pages: 600 collections of 8 bytes are 4800 bytes, which need 2 pages
        // of 4 KB. A larger table is only reported, never refused.
        const std::uint64_t bytes = (table >> 48 & 31) + 1, needed = (bytes * count + page - 1) / page;
        if (pages > needed)
            monitor.fire(UnitEvent::CollectionTableTooLarge, index, settingsOfTable.type, pages, needed, count, bytes);
    }
}

// --- Messages that can't be translated

void InterruptTranslationService::recordError(std::uint32_t device, std::uint32_t event, Reason reason)
{
    if (settings.errorReport == Settings::None)
        return;
    // The first error is kept until software clears it. Later ones only set a flag, without
    // replacing the message or calling errorsChanged() again.
    if (hasError()) {
        errors |= moreErrors;
        return;
    }
    // The reason stands from bit 6 on. Both registers are filled before errorsChanged(), so that
    // the listener finds them complete.
    errors = recordedError | reason << 6;
    wrongMessage = std::uint64_t{device} << 32 | event;
    errorsChanged();
}

void InterruptTranslationService::writeErrors(std::uint32_t ones)
{
    const bool hadError = hasError();
    // Writing 1 clears a flag and writing 0 leaves it. Other bits of the value are ignored, so
    // software can't alter the recorded reason this way.
    errors &= ~(ones & (recordedError | moreErrors));
    // Tells the listener only when the error has really gone, not when just the flag for further
    // errors was cleared.
    if (hadError && !hasError())
        errorsChanged();
}

// --- Looking up what commands and messages refer to

unsigned InterruptTranslationService::tableOf(TableType type) const
{
    // The first register of the type, or tableCount if there is none; callers must check for that
    // before they use it as an index.
    return static_cast<unsigned>(std::ranges::find(settings.tables, type, &Settings::Table::type) - settings.tables.begin());
}

// Whether the table that software has allocated in memory is large enough for an entry. The entries themselves are kept in this object.
bool InterruptTranslationService::checkTable(TableType type, std::uint32_t index, const char *name)
{
    const unsigned number = tableOf(type);
    if (number == tableCount)
        return false;
    // The fields for pages and entry size are stored minus one. A page of 4 KB with entries of 8
    // bytes holds 512.
    const std::uint64_t table = tables[number], page = pageSizeOf(table), pages = (table & 0xFF) + 1, perPage = page / ((table >> 48 & 31) + 1);
    if (!(table & valid)) {
        monitor.fire(UnitEvent::NoTable, number, type, name);
        return false;
    }
    // With two levels, each page of the first level holds page / 8 pointers to second-level pages.
    // One page of 4 KB with entries of 8 bytes thus covers 512 * 512 = 262144 entries, against 512
    // in a flat table.
    if (index >= pages * perPage * (table & twoLevels ? page / 8 : 1)) {
        monitor.fire(UnitEvent::TableTooSmall, number, type, index, name);
        return false;
    }
    if (!(table & twoLevels))
        return true;
    const std::uint64_t base = tableAddress(table) & (settings.alignsTables ? ~(page - 1) : ~std::uint64_t{0});
    // Reads the first-level entry that leads to the index: with 512 entries per page, index 1000
    // belongs to entry 1, at byte 8.
    const auto entry = memory.read<std::uint64_t>(base + index / perPage * 8, attributesOf(table));
    if (entry && !(*entry & valid))
        monitor.fire(UnitEvent::TableEntryInvalid, number, type, index, name);
    // A failed read also counts as no room, but without the event, which is for entries that were
    // read and found invalid.
    return entry && *entry & valid;
}

bool InterruptTranslationService::checkDevice(std::uint32_t device, const char *name)
{
    const bool isInRange = fits(device, settings.deviceBits);
    if (!isInRange)
        monitor.fire(UnitEvent::RangeErrorDeviceID, device, name);
    // The table is checked first, even for a number out of range, so that trace tools get the
    // table's events too.
    return checkTable(Devices, device, name) && isInRange;
}

bool InterruptTranslationService::checkCollection(std::uint32_t collection, const char *name)
{
    if (collection > lastCollection()) {
        monitor.fire(UnitEvent::RangeErrorCollection, collection, name);
        return false;
    }
    // Collections held by the service itself need no memory. This holds if they count separately
    // from those in the table, or if there is no table at all.
    if (collection < settings.ownCollections && (settings.countsOwnCollections || tableOf(Collections) == tableCount))
        return true;
    // If they count separately, the table starts after the service's own collections: with 16 of
    // those, collection 20 is entry 4.
    return checkTable(Collections, collection - (settings.countsOwnCollections ? settings.ownCollections : 0), name);
}

bool InterruptTranslationService::checkEvent(std::uint32_t event, unsigned bits, const char *name) const
{
    if (fits(event, bits))
        return true;
    monitor.fire(UnitEvent::RangeErrorIncomingID, event, bits, name);
    return false;
}

bool InterruptTranslationService::checkEventBits(unsigned bits, const char *name) const
{
    if (bits <= settings.eventBits)
        return true;
    monitor.fire(UnitEvent::RangeErrorIDBits, bits, name);
    return false;
}

const InterruptTranslationService::Device *InterruptTranslationService::findDevice(std::uint32_t id) const
{
    const auto device = devices.find(id);
    if (device == devices.end()) {
        monitor.fire(UnitEvent::TableWalkDeviceInvalid, id);
        return nullptr;
    }
    monitor.fire(UnitEvent::TableWalkDevice, id, device->second.table, device->second.eventBits);
    return &device->second;
}

InterruptTranslationService::Event *InterruptTranslationService::findEvent(const Device &device, std::uint32_t number)
{
    // Events are found by the address of the device's table, not by the device's number, so
    // devices that were given the same table share their events.
    const auto found = events.find({device.table, number});
    if (found == events.end()) {
        monitor.fire(UnitEvent::TableWalkITTInvalid, device.table, number);
        return nullptr;
    }
    const Event &event = found->second;
    monitor.fire(event.isForGuest ? UnitEvent::TableWalkITTVLPI : UnitEvent::TableWalkITT, device.table, number, event.interrupt, event.target);
    return &found->second;
}

const std::uint64_t *InterruptTranslationService::findCollection(std::uint16_t id) const
{
    const auto collection = collections.find(id);
    if (collection == collections.end()) {
        monitor.fire(UnitEvent::TableWalkCollectionInvalid, id);
        return nullptr;
    }
    monitor.fire(UnitEvent::TableWalkCollection, id, numberOrAddress(collection->second));
    return &collection->second;
}

// name is that of the command that fails if the guest doesn't exist, for trace tools; null if none does.
const InterruptTranslationService::Guest *InterruptTranslationService::findGuest(std::uint16_t id, const char *name) const
{
    const auto guest = guests.find(id);
    if (guest == guests.end()) {
        monitor.fire(UnitEvent::TableWalkVCPUInvalid, id);
        // Messages from devices pass no name, so for them a missing guest isn't reported as a
        // failed command.
        if (name)
            monitor.fire(UnitEvent::InvalidVCPU, id, name);
        return nullptr;
    }
    monitor.fire(UnitEvent::TableWalkVCPU, id, addressOf(guest->second.core), guest->second.pendingTable >> 16, guest->second.idBits);
    return &guest->second;
}

std::optional<std::uint32_t> InterruptTranslationService::findCore(std::uint64_t target, const char *name) const
{
    // The result is empty in both cases below; they differ only in who reports it, since an
    // address that no core has is noticed by the router.
    const auto core = cores.find(target);
    if (!core && !settings.findsCoresByAddress)
        monitor.fire(UnitEvent::InvalidTargetAddress, target >> 16, name);
    else if (!core)
        router.fire(UnitEvent::RouterWithoutRedistributor, target);
    return core;
}

std::uint64_t InterruptTranslationService::addressOf(std::uint64_t target) const
{
    const auto core = settings.findsCoresByAddress ? std::nullopt : cores.find(target);
    // If targets are addresses already, no lookup is needed. Otherwise a number that belongs to no
    // core gives 0.
    return settings.findsCoresByAddress ? target : core ? cores.addressOf(*core) : 0;
}

// --- Messages of devices

void InterruptTranslationService::translate(std::uint32_t device, std::uint32_t event)
{
    // Each start is matched by one TranslationStatus, which ignore() or the last line fires.
    monitor.fire(UnitEvent::TranslationStart, device, event, true);
    const auto ignore = [&](Reason reason) {
        monitor.fire(UnitEvent::TranslationStatus, device, event, false);
        recordError(device, event, reason);
    };
    // A message needs an enabled service and a valid command queue, although translating it reads
    // no command.
    if (!isEnabled() || !(queue & valid))
        return ignore(IsOff);
    if (!fits(device, settings.deviceBits)) {
        monitor.fire(UnitEvent::TranslateDeviceOutOfRangeIgnored, device, settings.deviceBits);
        return ignore(WrongNumber);
    }
    if (!fits(event, settings.eventBits)) {
        monitor.fire(UnitEvent::TranslateEventOutOfRangeIgnored, device, event, settings.eventBits);
        return ignore(EventTooLarge);
    }
    // The name also affects the result: request() applies refusalOf() only for the names of
    // commands, so a device's message isn't refused there. Past the check of the device, request()
    // records its refusals itself, so translate() doesn't do so again.
    const Translation result = request(device, event, true, "GITS_TRANSLATER");
    if (result != Translation::Done)
        monitor.fire(UnitEvent::TranslateRequestIgnored, device, event, result);
    monitor.fire(UnitEvent::TranslationStatus, device, event, result == Translation::Done);
}

InterruptTranslationService::Translation InterruptTranslationService::request(std::uint32_t device, std::uint32_t number, bool isSet, const char *name)
{
    if (!checkDevice(device, name))
        return Translation::WrongDevice;
    const Device *const found = findDevice(device);
    if (!found) {
        monitor.fire(UnitEvent::LPIUnmappedDevice, device, number, isSet);
        recordError(device, number, UnknownDevice);
        return Translation::NoDevice;
    }
    // The limit is the one set for this device, which can be lower than the service's limit that
    // translate() has tested.
    if (!checkEvent(number, found->eventBits, name)) {
        recordError(device, number, WrongNumber);
        return Translation::WrongEvent;
    }
    const Event *const event = findEvent(*found, number);
    if (!event) {
        monitor.fire(UnitEvent::LPIUnmappedID, device, found->table, number, isSet);
        recordError(device, number, UnknownEvent);
        return Translation::NoEvent;
    }
    if (event->isForGuest)
        return requestForGuest(device, number, *event, isSet, name);
    const std::uint64_t *const collection = findCollection(event->target);
    if (!collection) {
        monitor.fire(UnitEvent::LPIUnmappedCollection, device, found->table, number, isSet, event->target);
        recordError(device, number, UnknownCollection);
        return Translation::NoTarget;
    }
    const auto core = findCore(*collection, name);
    // Compares the characters, not the pointers, so any string with this text counts as the
    // command.
    const bool isCommand = name == std::string_view("INT") || name == std::string_view("CLEAR");
    // Only the two commands fail because of their core. A device's message goes on, and if no core
    // was found it is dropped below and still counts as done.
    if (const auto refusal = isCommand ? refusalOf(core) : std::nullopt) {
        recordError(device, number, IsOff);
        return *refusal == NoCore ? Translation::NoCore : Translation::CoreIsOff;
    }
    if (core) {
        order({isSet ? MessageOrder::Set : MessageOrder::Clear, *core, event->interrupt});
        // A set releases everything that waits, itself included, so earlier delayed orders are
        // carried out before it. A delayed clear stays in the queue until something else releases
        // it.
        if (isSet)
            release(orders.size());
    }
    if (!core || receiver.hasOwnCore(*core))
        monitor.fire(UnitEvent::LPISent, device, found->table, number, isSet, event->target, event->interrupt, addressOf(*collection));
    return Translation::Done;
}

InterruptTranslationService::Translation InterruptTranslationService::requestForGuest(std::uint32_t device, std::uint32_t number, const Event &event, bool isSet, const char *name)
{
    // request() has already found the device, so the [] operator doesn't add an entry here.
    const std::uint64_t table = devices[device].table;
    const Guest *const guest = findGuest(event.target);
    if (!guest) {
        monitor.fire(UnitEvent::LPIUnmappedVCPU, device, table, number, isSet, event.target);
        recordError(device, number, UnknownGuest);
        return Translation::NoTarget;
    }
    // The interrupt's number must fit the range of the guest's own tables, independently of the
    // limits for device and event.
    if (!checkEvent(event.interrupt, guest->idBits, name)) {
        recordError(device, number, WrongNumber);
        return Translation::WrongEvent;
    }
    orderForGuest(event.target, *guest, {.kind = isSet ? MessageOrder::SetForGuest : MessageOrder::ClearForGuest, .id = event.interrupt, .doorbell = event.doorbell});
    if (isSet)
        release(orders.size());
    monitor.fire(UnitEvent::VLPISent, device, table, number, isSet, event.target, event.interrupt, event.doorbell, addressOf(guest->core));
    return Translation::Done;
}

void InterruptTranslationService::sendToGuest(std::uint16_t id, std::uint32_t interrupt)
{
    monitor.fire(UnitEvent::VSGIRSettingStatus, id, interrupt, isEnabled(), isEnabled() ? "" : "GITS_CTLR.Enabled = 0.");
    if (!isEnabled())
        return;
    const Guest *const guest = findGuest(id);
    if (!guest)
        return monitor.fire(UnitEvent::VSGIUnmappedVCPU, true, id, interrupt);
    monitor.fire(UnitEvent::VSGIInterruptSending, true, id, interrupt, addressOf(guest->core), number());
    // The 0 is no real target: orderForGuest() replaces the core by the one on which the guest is
    // mapped.
    orderForGuest(id, *guest, {MessageOrder::SetForGuest, 0, interrupt});
    release(orders.size());
    monitor.fire(UnitEvent::VSGISent, true, id, interrupt, addressOf(guest->core));
}

// --- Orders

void InterruptTranslationService::order(const MessageOrder &order)
{
    // Without delay the receiver acts before this returns, and the queue stays empty.
    if (!settings.delaysOrders)
        return carryOut(order);
    monitor.fire(UnitEvent::OperationQueued, routingKindOf(order), cores.addressOf(order.core));
    orders.push_back(order);
}

void InterruptTranslationService::orderForGuest(std::uint16_t id, const Guest &guest, MessageOrder what)
{
    const auto core = cores.find(guest.core);
    // A guest whose core can't be found gets no order, and nothing is reported here.
    if (!core)
        return;
    what.core = *core;
    // The address of the pending table goes along with the number; receivedOrder() recognises
    // guests by that address.
    what.guest = {id, guest.pendingTable};
    order(what);
}

// Carries out the oldest orders that wait.
void InterruptTranslationService::release(std::size_t count)
{
    for (; count && !orders.empty(); --count) {
        // Copied and removed before it is carried out, so the order stays intact and is not in the
        // queue any more if carrying it out changes the queue.
        const MessageOrder order = orders.front();
        orders.pop_front();
        monitor.fire(UnitEvent::OperationReleased, routingKindOf(order), cores.addressOf(order.core));
        carryOut(order);
    }
}

// Carries out all orders up to the last one for this core, the oldest first.
void InterruptTranslationService::releaseFor(std::uint32_t core)
{
    // Searches from the back, and the distance to rend() is the number of orders up to and
    // including the one found. With orders for cores 1, 2, 1, 3, releaseFor(1) carries out the
    // first three, that for core 2 among them, which preserves their order. If none is for the
    // core, the distance is 0.
    const auto last = std::ranges::find(orders.rbegin(), orders.rend(), core, &MessageOrder::core);
    release(orders.rend() - last);
}

void InterruptTranslationService::carryOut(const MessageOrder &order)
{
    if (configuration.hasVirtualCoreTable)
        traceRouting(order);
    // An order concerns another chip if its core is there or, for a move, if the other core is.
    if (configuration.hasOtherChips && (!receiver.hasOwnCore(order.core) || (order.kind == MessageOrder::Move && !receiver.hasOwnCore(order.otherCore))))
        traceSending(order, receiver.ownChip());
    receiver.carryOut(order);
}

void InterruptTranslationService::traceSending(const MessageOrder &order, std::uint8_t chip) const
{
    // Relies on the order of the enumeration: kinds from SetForGuest on aren't traced here, so a
    // new kind must be inserted on the proper side.
    if (order.kind >= MessageOrder::SetForGuest)
        return;
    // The chip's number stands above the core's number within the chip. With 4 coreNumberBits,
    // core 0x23 is core 3 of chip 2.
    const auto chipOf = [this](std::uint32_t core) { return core >> configuration.coreNumberBits; };
    const auto coreOf = [this](std::uint32_t core) { return core & ((1u << configuration.coreNumberBits) - 1); };
    monitor.fire(UnitEvent::MultiChipForwardingLPICMDREQToDist, chip, order.kind, order.id, chipOf(order.core), coreOf(order.core), chipOf(order.otherCore), coreOf(order.otherCore));
}

void InterruptTranslationService::receivedOrder(const MessageOrder &order, std::uint8_t chip) const
{
    if (order.kind == MessageOrder::MoveGuest) {
        const std::uint64_t page = order.guest.pendingTable >> 16;
        // Searches by pending table and takes the number from this service's own map, not from the
        // order.
        const auto guest = std::ranges::find_if(guests, [&](const auto &one) { return one.second.pendingTable == order.guest.pendingTable; });
        if (guest != guests.end()) {
            // Called for the trace event of the lookup; its result is already known.
            findGuest(guest->first);
            return monitor.fire(UnitEvent::MultiChipVMOVPReceived, chip, order.otherCore, order.core, guest->first);
        }
        monitor.fire(UnitEvent::TableWalkVPTAddrInvalid, page);
        return monitor.fire(UnitEvent::InvalidVPTAddress, page, "Mulctichip VMOVP");
    }
    // A move with number 0 is for all interrupts and is not reported as the move of a single one.
    if (order.kind == MessageOrder::Move && order.id)
        monitor.fire(UnitEvent::MultiChipSETLPIBYMOVI, chip, order.core, order.otherCore, order.id);
}

void InterruptTranslationService::traceRouting(const MessageOrder &order) const
{
    using enum UnitEvent;
    const std::uint64_t core = cores.addressOf(order.core), other = cores.addressOf(order.otherCore);
    const std::uint16_t guest = order.guest.number;
    // Within this method isEnabled is the interrupt's setting and hides the service's method of
    // that name.
    const auto &[isEnabled, isGroup1, isNonMaskable, priority] = order.settings;
    switch (order.kind) {
    case MessageOrder::SetForGuest:
    case MessageOrder::ClearForGuest:
        // Only software interrupts of guests are traced as routed; other numbers pass without an
        // event.
        return order.id < firstPrivate ? router.fire(RouterVSGIInterruptForwarding, order.kind == MessageOrder::SetForGuest, guest, order.id, core) : void();
    case MessageOrder::ConfigureGuest:
        return configuration.hasNonMaskable ? router.fire(RouterVSGIConfigForwardingNMI, guest, order.id, core, isEnabled, isGroup1, priority, isNonMaskable)
                                            : router.fire(RouterVSGIConfigForwarding, guest, order.id, core, isEnabled, isGroup1, priority);
    case MessageOrder::MapGuest:
    case MessageOrder::UnmapGuest:
        return router.fire(RouterVMAPPForwarding, guest, core, order.properties, order.guest.pendingTable, order.doorbell, order.kind == MessageOrder::MapGuest, order.isEmpty,
                           order.isFirstOrLast, order.idBits);
    case MessageOrder::MoveGuest:
        // order.core is where the guest goes and otherCore where it was. If the destination is on
        // another chip, this one traces the source's side; if the old core is, the destination's
        // side. With both on this chip, the two events below fire, forwarding first.
        if (!receiver.hasOwnCore(order.core))
            return router.fire(RouterMChipVMOVPSrcForwarding, guest, other, order.core, order.doorbell);
        if (!receiver.hasOwnCore(order.otherCore))
            return router.fire(RouterMChipVMOVPDstForwarding, guest, order.otherCore, core, order.rings, order.doorbell);
        router.fire(RouterVMOVPForwarding, guest, other, core, order.rings, order.doorbell);
        return router.fire(RouterVMOVPperformForwarding, guest, other, core, order.rings, order.doorbell);
    default:
        return;
    }
}

}
