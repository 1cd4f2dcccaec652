/*
 * Takes commands of 32 bytes from a queue in memory and carries them out one by one.
 * processCommand reads and decodes a command, traces it, has execute pass it to its handler, and
 * lets complete turn the handler's outcome into trace events and error records. The handlers keep
 * the maps of devices, events, collections and guests, and tell cores about changes through order
 * and orderForGuest; synchronizing commands release such orders for one core. Events are keyed by
 * the address of their device's table, not by the device. An error can set isStalled, which has to
 * happen before processCommand decides whether to move readOffset on.
 */
#include "GIC/ErrorRecords.h"
#include "GIC/InterruptTranslationService.h"

#include <algorithm>
#include <utility>

// The commands that software puts into the queue of a translation service

namespace GICv3 {

namespace {

// The address mask keeps bits 16 to 51, so a queue starts at a multiple of 64 KB. The same bit 63
// marks a mapping as valid in the third word of a command, and VMOVP reads it there as the request
// to move a pending doorbell.
constexpr std::uint64_t valid = 1ull << 63, queueAddress = 0xFFFFFFFFF0000;
constexpr std::uint32_t commandSize = 32;

// The lowest byte of a command's first word holds these numbers. Their order matters: complete
// records errors only for numbers below firstForGuests, so an error of a guest command is traced
// but doesn't stop the service through complete.
enum Code : std::uint8_t {
    MOVI = 0x01,
    INT = 0x03,
    CLEAR = 0x04,
    SYNC = 0x05,
    MAPD = 0x08,
    MAPC = 0x09,
    MAPTI = 0x0A,
    MAPI = 0x0B,
    INV = 0x0C,
    INVALL = 0x0D,
    MOVALL = 0x0E,
    DISCARD = 0x0F,
    firstForGuests = 0x20,
    VMOVI = 0x21,
    VMOVP = 0x22,
    VSGI = 0x23,
    VSYNC = 0x25,
    VMAPP = 0x29,
    VMAPTI = 0x2A,
    VMAPI = 0x2B,
    VINV = 0x2C, // not a command of software: trace tools know INV for a guest by this number
    VINVALL = 0x2D,
    INVDB = 0x2E,
};

// The name is what trace tools see, and for MAPTI and VMAPTI it differs from the name in the
// enumeration.
struct CommandName {
    Code command;
    const char *name;
    bool isLater = false; // exists since version 4.1
};
// This is also the list of numbers that the queue accepts. VINV and firstForGuests are absent, so
// a command with one of these numbers counts as invalid. A new command needs an entry here and a
// case in execute, since without the case it would end in the default branch there, as INVDB does.
constexpr CommandName commandNames[] = {
    {MOVI, "MOVI"},   {INT, "INT"},         {CLEAR, "CLEAR"}, {SYNC, "SYNC"},   {MAPD, "MAPD"},     {MAPC, "MAPC"},       {MAPTI, "MAPVI"},
    {MAPI, "MAPI"},   {INV, "INV"},         {INVALL, "INVALL"}, {MOVALL, "MOVALL"}, {DISCARD, "DISCARD"}, {VMOVI, "VMOVI"},     {VMOVP, "VMOVP"},
    {VSYNC, "VSYNC"}, {VMAPP, "VMAPP"},     {VMAPTI, "VMAPVI"}, {VMAPI, "VMAPI"}, {VINVALL, "VINVALL"}, {VSGI, "VSGI", true}, {INVDB, "INVDB", true},
};

// Fields that several commands have
using Words = std::array<std::uint64_t, 4>;
// A first word of 0x000000050000000A, for example, is MAPTI for device 5.
std::uint32_t deviceOf(const Words &command) { return static_cast<std::uint32_t>(command[0] >> 32); }
std::uint32_t eventOf(const Words &command) { return static_cast<std::uint32_t>(command[1]); }
// Only the low 16 bits count, since the same word can also hold the address of a core and the
// valid bit.
std::uint16_t collectionOf(const Words &command) { return static_cast<std::uint16_t>(command[2]); }
// The guest shares its word with the event: 0x0000000300000007 means guest 3 and event 7. Bits
// above 47 are dropped.
std::uint16_t guestOf(const Words &command) { return static_cast<std::uint16_t>(command[1] >> 32); }
std::uint32_t doorbellOf(const Words &command) { return static_cast<std::uint32_t>(command[2] >> 32); }
std::uint64_t coreAddress(std::uint64_t word) { return word & 0xFFFFFFFFF0000; }

// A doorbell is delivered as a message to the hypervisor, so it needs a number from the range of
// messages. The value none is allowed as well and means that no doorbell is wanted.
constexpr bool isDoorbell(std::uint32_t id) { return id >= firstMessage || id == none; }

}

// --- The queue

void InterruptTranslationService::processCommands()
{
    // A command that stalls leaves readOffset where it is, so these two tests are also what ends
    // the loop then. If neither took a stall into account, the same command would be run again and
    // again.
    while (isEnabled() && hasCommands())
        processCommand();
}

// Carries out the next command of the queue. One that stops the service by an error stays there until software lets the service try again.
void InterruptTranslationService::processCommand()
{
    const std::uint64_t address = (queue & queueAddress) + readOffset;
    const qx::MemoryAttributes attributes = attributesOf(queue);
    // The offset wraps at the end of the queue: with 4096 bytes, the command at 4064 is followed
    // by the one at 0.
    const std::uint32_t next = (readOffset + commandSize) % queueSize();
    // Stands in error records for a command that couldn't be read or decoded. DISCARD has the same
    // number, but here the cause is 0, which gives the record 0x10F00.
    constexpr unsigned noCommand = 0x0F;
    Words command{};
    for (unsigned i = 0; i < command.size(); ++i) {
        const auto word = memory.read<std::uint64_t>(address + 8 * i, attributes);
        if (!word) {
            // Cause 0 never stalls the service, so the unreadable command is skipped and the queue
            // goes on with the next one.
            reportError(noCommand, 0);
            readOffset = next;
            return monitor.fire(UnitEvent::CommandReadError, address);
        }
        command[i] = *word;
    }
    // The enumeration has a fixed underlying type, so a byte without an enumerator is still a
    // valid value here and simply isn't found in the table.
    const auto number = static_cast<Code>(command[0] & 0xFF);
    const auto found = std::ranges::find(commandNames, number, &CommandName::command);
    // Commands that came with version 4.1 are as invalid as unknown numbers if the configuration
    // has no table of guests.
    const bool isValid = found != std::end(commandNames) && (!found->isLater || configuration.hasVirtualCoreTable);
    monitor.fire(UnitEvent::CommandDecode, readOffset, command[0], command[1], command[2], command[3], isValid, isValid ? found->name : "INVALID");
    if (!isValid) {
        reportError(noCommand, 0);
        readOffset = next;
        return monitor.fire(UnitEvent::CommandInvalidEncoding, address, kq::TraceBytes{command.data(), sizeof command});
    }
    // moveGuestEverywhere traces and completes the command separately for each service that takes
    // part, so neither is done here for this case.
    if (number == VMOVP && settings.movesGuestsForAll) {
        moveGuestEverywhere(command);
    } else {
        traceCommand(command);
        complete(number, execute(command));
    }
    // complete may just have stalled the service through reportError. The offset then keeps
    // pointing at the failed command, which is where software finds it and where a new attempt
    // starts.
    if (isStalled)
        return;
    readOffset = next;
    monitor.fire(UnitEvent::WideRegisterUpdated, readOffset, "GITS_CREADR");
}

// Sorts the outcomes of handlers. Done, Ignored and Unknown are only traced. Untold produces
// nothing, because the handler has told trace tools itself or there is nothing to tell. The others
// are errors: which trace event they cause depends on the command, and whether they are recorded
// depends on the command and the settings.
void InterruptTranslationService::complete(unsigned command, Outcome outcome)
{
    const auto tell = [&](bool isDone, std::uint32_t error) { monitor.fire(UnitEvent::CommandComplete, isDone, command, error); };
    constexpr unsigned clearInErrors = 5;
    // The command's number goes into bits 8 and up and the cause into the low byte: VMOVI (0x21)
    // with cause 3 gives 0x12103. CLEAR appears as 5 instead of its own number 4.
    const std::uint32_t error = 0x10000 | (command == CLEAR ? clearInErrors : command) << 8 | outcome;
    if (outcome == Done || outcome == Ignored || outcome == Unknown)
        return tell(outcome == Done, outcome);
    if (outcome == Untold)
        return;
    // The comparison relies on the order of the outcomes' values. Those below NoCore are traced
    // with their full code. From NoCore on, only INT, CLEAR, MAPC and MOVALL are traced here, and
    // with a plain Unknown or Ignored instead of the code.
    if (outcome < NoCore)
        tell(false, error);
    else if (command == INT || command == CLEAR)
        tell(false, Unknown);
    else if ((command == MAPC || command == MOVALL) && outcome <= NoOtherCore)
        tell(false, Ignored);
    const bool stopsAlways = command == MAPC && outcome == NoCore; // even without error records
    // For other commands, and for other causes of MAPC, nothing is recorded and nothing stalls
    // unless the settings ask for error records.
    if (command < firstForGuests && (settings.recordsErrors || stopsAlways))
        reportError(command == CLEAR ? clearInErrors : command, outcome);
}

// Most errors stop the service. Software chooses whether these are recorded as well.
void InterruptTranslationService::reportError(unsigned command, unsigned cause)
{
    // Causes from NoCore on, and 0, are marked for the receiver as a kind of their own. Among
    // these, 0 lets the service go on after any command, and the rest do so after MOVALL and INT,
    // and after MAPC if the core is off. Since complete passes CLEAR as 5, it isn't among the
    // exceptions, and such a cause stalls the service after CLEAR although it doesn't after INT.
    const bool hasOwnCode = cause >= NoCore || cause == 0;
    const bool goesOn = cause == 0 || (hasOwnCode && (command == MOVALL || command == INT || (command == MAPC && cause == CoreIsOff)));
    // Software has one switch for errors of INT, bit 2, and another for those of all other
    // commands, bit 3.
    const std::uint32_t recorded = command == INT ? 1 << 2 : 1 << 3;
    isStalled |= !goesOn;
    // The switches matter only for errors that stall. One after which the service goes on is
    // reported regardless, since the queue itself would show no sign of it.
    if (goesOn || functions & recorded)
        receiver.reportCommand(hasOwnCode, 0x10000 | command << 8 | cause);
}

// Runs before the command is executed, so its trace event comes ahead of those that the handler
// fires. The fields are taken as software wrote them, before any check.
void InterruptTranslationService::traceCommand(const Words &command) const
{
    using Event = UnitEvent;
    const std::uint32_t device = deviceOf(command), event = eventOf(command);
    const std::uint16_t collection = collectionOf(command), guest = guestOf(command);
    const std::uint64_t core = coreAddress(command[2]) >> 16;
    const bool isValid = command[2] & valid;
    const auto flag = [&](unsigned bit) { return (command[0] >> bit & 1) != 0; };
    // Without individual doorbells the field is shown as none, the value that mapGuestEvent then
    // stores, too.
    const auto ownDoorbell = [&] { return configuration.hasVirtualCoreTable && configuration.hasNoIndividualDoorbells ? +none : doorbellOf(command); };
    switch (static_cast<std::uint8_t>(command[0])) {
    case MOVI:
        return monitor.fire(Event::CommandMovI, device, event, collection);
    case INT:
        return monitor.fire(Event::CommandInt, device, event);
    case CLEAR:
        return monitor.fire(Event::CommandClear, device, event);
    case SYNC:
        return monitor.fire(Event::CommandSync, core);
    case MAPD:
        // The size is traced as it stands in the command, one less than the number of event bits
        // that mapDevice stores: 15 means 16 bits.
        return monitor.fire(Event::CommandMapD, isValid, device, command[2] & 0xFFFFFFFFFFF00, command[1] & 31);
    case MAPC:
        return monitor.fire(Event::CommandMapC, isValid, collection, core);
    case MAPTI:
        return monitor.fire(Event::CommandMapTI, device, event, command[1] >> 32, collection);
    case MAPI:
        return monitor.fire(Event::CommandMapI, device, event, collection);
    case INV:
        return monitor.fire(Event::CommandInv, device, event);
    case INVALL:
        return monitor.fire(Event::CommandInvAll, collection);
    case MOVALL:
        return monitor.fire(Event::CommandMovAll, numberOrAddress(coreAddress(command[2])), numberOrAddress(coreAddress(command[3])));
    case DISCARD:
        return monitor.fire(Event::CommandDiscard, device, event);
    case VMOVI:
        return monitor.fire(Event::CommandVMovI, device, guest, event, doorbellOf(command));
    case VMOVP:
        return monitor.fire(Event::CommandVMovP, guest, core, command[0] >> 32 & 0xFFFF, command[1] & 0xFFFF);
    case VSGI:
        // The priority has four bits in the command, at 20 to 23, and is traced in the upper half
        // of a byte: 0xA becomes 0xA0.
        return monitor.fire(Event::CommandVSGI, flag(9), guest, command[0] >> 32 & 15, flag(8), flag(10), command[0] >> 20 << 4 & 0xF0);
    case VSYNC:
        return monitor.fire(Event::CommandVSync, std::uint64_t{guest});
    case VMAPP:
        // The layout of VMAPP depends on the version. With a table of guests, the size has 8 bits
        // and is traced with 1 added; without it, the size has 5 bits and is traced as written.
        if (configuration.hasVirtualCoreTable)
            return monitor.fire(Event::CommandVMapPWithTable, isValid, guest, core, coreAddress(command[0]) >> 16, coreAddress(command[3]) >> 16, flag(9), event, flag(8), (command[3] & 0xFF) + 1);
        return monitor.fire(Event::CommandVMapP, isValid, guest, core, coreAddress(command[3]) >> 16, command[3] & 31);
    case VMAPTI:
        return monitor.fire(Event::CommandVMapTI, device, guest, event, command[2] & 0xFFFFFFFF, ownDoorbell());
    case VMAPI:
        return monitor.fire(Event::CommandVMapI, device, guest, event, ownDoorbell());
    case VINVALL:
        return monitor.fire(Event::CommandVInvAll, guest);
    case INVDB:
        return monitor.fire(Event::CommandInvDB, guest);
    default:
        return;
    }
}

InterruptTranslationService::Outcome InterruptTranslationService::execute(const Words &command)
{
    const auto number = static_cast<Code>(command[0] & 0xFF);
    switch (number) {
    case MOVI:
        return moveEvent(command);
    case INT:
    case CLEAR:
        // Both commands look up the event in the same way, and the fourth argument only names the
        // command in traces. Results that aren't listed are converted by value, so the numbers of
        // Translation must agree with those of Outcome for them.
        switch (const Translation result = request(deviceOf(command), eventOf(command), number == INT, number == INT ? "INT" : "CLEAR")) {
        case Translation::NoTarget:
        case Translation::NoEvent:
            return NotMapped;
        case Translation::NoCore:
            return NoCore;
        case Translation::CoreIsOff:
            return CoreIsOff;
        default:
            return static_cast<Outcome>(result);
        }
    case SYNC:
        return synchronize(command);
    case MAPD:
        return mapDevice(command);
    case MAPC:
        return mapCollection(command);
    case MAPTI:
        return mapEvent(command, static_cast<std::uint32_t>(command[1] >> 32), "MAPVI");
    case MAPI:
        return mapEvent(command, eventOf(command), "MAPI");
    case INV:
        return invalidate(command);
    case INVALL:
        return invalidateAll(command);
    case MOVALL:
        return moveAll(command);
    case DISCARD:
        return discardEvent(command);
    case VMOVI:
        return moveGuestEvent(command);
    // Reached from processCommand only if the settings don't make one service move the guest for
    // all. Otherwise moveGuestEverywhere calls moveGuest directly.
    case VMOVP:
        return moveGuest(command);
    case VSYNC:
        return synchronizeGuest(command);
    case VMAPP:
        return mapGuest(command);
    case VMAPTI:
        return mapGuestEvent(command, static_cast<std::uint32_t>(command[2]), "VMAPVI");
    case VMAPI:
        return mapGuestEvent(command, eventOf(command), "VMAPI");
    case VINVALL:
        return invalidateAllForGuest(command);
    case VSGI:
        return configureGuest(command);
    // Of the commands that processCommand lets through, only INVDB has no case above.
    default:
        return ringAnew(command);
    }
}

// Says why a core can't be the target of a command, or nothing if there is no objection. Without
// error records there is never an objection, not even to a missing core, so callers still have to
// test the core before they use it.
std::optional<InterruptTranslationService::Outcome> InterruptTranslationService::refusalOf(const std::optional<std::uint32_t> &core) const
{
    if (!settings.recordsErrors)
        return std::nullopt;
    if (!core)
        return NoCore;
    // Whether a core takes messages is asked only for the receiver's own cores. Any other core is
    // accepted.
    return !receiver.hasOwnCore(*core) || receiver.takesMessages(*core) ? std::nullopt : std::optional(CoreIsOff);
}

// --- Devices, their events, and collections of these

InterruptTranslationService::Outcome InterruptTranslationService::mapDevice(const Words &command)
{
    const std::uint32_t id = deviceOf(command);
    const auto size = static_cast<unsigned>(command[1] & 31);
    if (!checkDevice(id, "MAPD"))
        return WrongDevice;
    // Only the device is removed. Its events stay in the map under the address of their table, and
    // they count again once a device is mapped with that table.
    if (!(command[2] & valid)) {
        const bool wasMapped = devices.erase(id);
        monitor.fire(wasMapped ? UnitEvent::MAPDUnmap : UnitEvent::MAPDUnmapInvalid, id);
        // Completes the command here, so that the trace event about a superfluous size follows the
        // completion. Untold then keeps processCommand from telling it a second time.
        complete(MAPD, wasMapped ? Done : Ignored);
        if (size)
            monitor.fire(UnitEvent::MAPDUnmapInvalidSize);
        return Untold;
    }
    if (!checkEventBits(size + 1, "MAPD"))
        return WrongSize;
    // Events are sorted by table and then by number, so the first entry from {table, 0} on belongs
    // to the old table if that has any events at all. Mapping the device anew while events remain
    // is reported to trace tools but carried out.
    if (const auto old = devices.find(id); old != devices.end())
        if (const auto event = events.lower_bound({old->second.table, 0}); event != events.end() && event->first.first == old->second.table)
            monitor.fire(UnitEvent::MAPDMapUnpredRemap, id, old->second.table);
    // The field holds the number of bits minus one: 0 stands for 1 bit, 31 for 32.
    const Device &device = devices[id] = {size + 1, command[2] & 0xFFFFFFFFFFF00};
    monitor.fire(UnitEvent::MAPDMap, id, device.table, device.eventBits);
    return Done;
}

InterruptTranslationService::Outcome InterruptTranslationService::mapCollection(const Words &command)
{
    const std::uint16_t id = collectionOf(command);
    const std::uint64_t target = coreAddress(command[2]);
    if (!checkCollection(id, "MAPC"))
        return WrongCollection;
    if (!(command[2] & valid)) {
        if (target) {
            monitor.fire(UnitEvent::MAPCUnmapInvalidTarget);
            if (settings.recordsErrors)
                reportError(MAPC, NoCore);
        }
        if (!collections.erase(id)) {
            monitor.fire(UnitEvent::MAPCUnmapInvalid, id);
            return Ignored;
        }
        // Events that still refer to the collection keep its number and work again once it is
        // mapped anew. The test beforehand spares the walk through all events if nobody listens.
        if (monitor.isWanted(UnitEvent::MAPCUnmapUnpred))
            for (const auto &[place, event] : events)
                if (!event.isForGuest && event.target == id)
                    monitor.fire(UnitEvent::MAPCUnmapUnpred, id, place.first, place.second);
        monitor.fire(UnitEvent::MAPCUnmap, id);
        return Done;
    }
    const auto core = findCore(target, "MAPC");
    const bool isHere = !core || receiver.hasOwnCore(*core);
    // If cores are found by address and errors aren't recorded, a target without a core is
    // accepted. The collection is then stored, but no order goes out.
    if (!core && (settings.recordsErrors || !settings.findsCoresByAddress))
        return NoCore;
    if (const auto refusal = refusalOf(core))
        return *refusal;
    if (settings.findsCoresByAddress)
        monitor.fire(UnitEvent::MAPCMap, id, target);
    else if (isHere)
        monitor.fire(UnitEvent::MAPCMapMonolithic, id, target >> 16, addressOf(target));
    collections[id] = target;
    // Names no interrupt, just like the order of INVALL, so that the core reloads everything and
    // not the properties of a single interrupt.
    if (core)
        order({MessageOrder::Reload, *core});
    return Done;
}

InterruptTranslationService::Outcome InterruptTranslationService::mapEvent(const Words &command, std::uint32_t interrupt, const char *name)
{
    const std::uint32_t id = deviceOf(command), number = eventOf(command);
    const std::uint16_t collection = collectionOf(command);
    if (!checkDevice(id, name))
        return WrongDevice;
    if (!checkCollection(collection, name))
        return WrongCollection;
    const Device *const device = findDevice(id);
    if (!device) {
        monitor.fire(UnitEvent::MAPIInvalid, id, number, interrupt, collection);
        return NoDevice;
    }
    if (!checkEvent(number, device->eventBits, name))
        return WrongEvent;
    // MAPI uses the event's number as the interrupt, so a number that is too low is blamed on the
    // event, such as event 5, which would ask for interrupt 5. MAPTI has a field for the
    // interrupt, and the error names that.
    if (interrupt < firstMessage)
        return static_cast<Code>(command[0] & 0xFF) == MAPI ? WrongEvent : WrongInterrupt;
    if (events.contains({device->table, number}))
        monitor.fire(UnitEvent::MAPIUnpredRemap, id, number, interrupt, collection);
    // Replaces the whole entry. If the event belonged to a guest before, that mark and its
    // doorbell go back to their defaults.
    events[{device->table, number}] = {.interrupt = interrupt, .target = collection};
    // An event may be mapped before its collection. No core is known then, so none is told, and
    // the reload comes with the later MAPC.
    if (const std::uint64_t *const target = findCollection(collection))
        if (const auto core = findCore(*target, name))
            order({MessageOrder::Reload, *core, interrupt});
    monitor.fire(UnitEvent::MAPI, id, device->table, number, interrupt, collection);
    return Done;
}

InterruptTranslationService::Outcome InterruptTranslationService::moveEvent(const Words &command)
{
    const std::uint32_t id = deviceOf(command), number = eventOf(command);
    const std::uint16_t collection = collectionOf(command);
    if (!checkDevice(id, "MOVI"))
        return WrongDevice;
    if (!checkCollection(collection, "MOVI"))
        return WrongCollection;
    const Device *const device = findDevice(id);
    if (!device) {
        monitor.fire(UnitEvent::MOVIInvalidDevice, id, number, collection);
        return NoDevice;
    }
    if (!checkEvent(number, device->eventBits, "MOVI"))
        return WrongEvent;
    Event *const event = findEvent(*device, number);
    if (!event) {
        monitor.fire(UnitEvent::MOVIInvalidID, id, device->table, number, collection);
        return NoEvent;
    }
    // The old collection must be mapped as well, since its core is where the interrupt may be
    // pending. The target stays null if the old one is missing, so one test covers both, and the
    // trace event tells them apart.
    const std::uint64_t *const old = findCollection(event->target), *const target = old ? findCollection(collection) : nullptr;
    if (!target) {
        monitor.fire(UnitEvent::MOVIInvalidCollection, id, device->table, number, event->target, collection, old != nullptr);
        return NoCollection;
    }
    const auto from = findCore(*old, "MOVI"), to = findCore(*target, "MOVI");
    const std::uint16_t oldCollection = std::exchange(event->target, collection);
    // The interrupt's pending state has to follow only if the core really changes. Two collections
    // may lead to the same core, and then the new number in the event is enough.
    if (from && to && from != to)
        order({MessageOrder::Move, *from, event->interrupt, *to});
    if ((!from || receiver.hasOwnCore(*from)) && (!to || receiver.hasOwnCore(*to)))
        monitor.fire(UnitEvent::MOVI, id, device->table, number, event->interrupt, oldCollection, collection, from != to);
    return Done;
}

InterruptTranslationService::Outcome InterruptTranslationService::discardEvent(const Words &command)
{
    const std::uint32_t id = deviceOf(command), number = eventOf(command);
    if (!checkDevice(id, "DISCARD"))
        return WrongDevice;
    const Device *const device = findDevice(id);
    if (!device) {
        monitor.fire(UnitEvent::DISCARDInvalidDevice, id, number);
        return NoDevice;
    }
    if (!checkEvent(number, device->eventBits, "DISCARD"))
        return WrongEvent;
    if (!findEvent(*device, number)) {
        monitor.fire(UnitEvent::DISCARDInvalidID, id, device->table, number);
        return NoEvent;
    }
    // Clears the interrupt if it is pending, as CLEAR does. This must precede the removal of the
    // event, because the request finds the interrupt and its core through it.
    request(id, number, false, "DISCARD");
    events.erase({device->table, number});
    monitor.fire(UnitEvent::DISCARD, id, device->table, number);
    return Done;
}

InterruptTranslationService::Outcome InterruptTranslationService::moveAll(const Words &command)
{
    const std::uint64_t source = coreAddress(command[2]), target = coreAddress(command[3]);
    const auto from = findCore(source, "MOVALL"), to = from ? findCore(target, "MOVALL") : std::nullopt;
    const bool areHere = !from || !to || (receiver.hasOwnCore(*from) && receiver.hasOwnCore(*to));
    if (!settings.findsCoresByAddress) {
        // The target is looked up only if the source was found, so a known source here means that
        // the target is the missing one.
        if (!from || !to)
            return !settings.recordsErrors ? Ignored : from ? NoOtherCore : NoCore;
        // Both cores exist at this point, so a refusal can only mean that one is off. The source
        // is tested first and decides the outcome if both are.
        if (areHere)
            for (const auto &[core, outcome] : {std::pair{from, CoreIsOff}, {to, OtherCoreIsOff}})
                if (refusalOf(core))
                    return outcome;
    }
    // Where moveEvent names one interrupt, the 0 here asks for all that are pending on the core.
    if (from && to && from != to)
        order({MessageOrder::Move, *from, 0, *to});
    // With this setting the collections follow as well, so that later messages reach the new core
    // without a MAPC for each collection.
    if (settings.movesCollections && areHere)
        for (auto &[id, core] : collections)
            core = core == source ? target : core;
    monitor.fire(UnitEvent::MOVALL, numberOrAddress(source), numberOrAddress(target));
    return Done;
}

InterruptTranslationService::Outcome InterruptTranslationService::invalidate(const Words &command)
{
    const std::uint32_t id = deviceOf(command), number = eventOf(command);
    if (!checkDevice(id, "INV"))
        return WrongDevice;
    const Device *const device = findDevice(id);
    if (!device) {
        monitor.fire(UnitEvent::INVInvalidDevice, id, number);
        return NoDevice;
    }
    if (!checkEvent(number, device->eventBits, "INV"))
        return WrongEvent;
    const Event *const event = findEvent(*device, number);
    if (!event) {
        monitor.fire(UnitEvent::INVInvalidID, id, device->table, number);
        return NoEvent;
    }
    // For such an event the target is the number of a guest. It must not get to the search for
    // collections, where guest 3 would be taken for collection 3.
    if (event->isForGuest)
        return invalidateForGuest(id, number, *event);
    const std::uint64_t *const target = findCollection(event->target);
    if (!target) {
        monitor.fire(UnitEvent::INVInvalidCollection, id, device->table, number, event->target);
        return NotMapped;
    }
    const auto core = findCore(*target, "INV");
    const bool isHere = !core || receiver.hasOwnCore(*core);
    if (const auto refusal = refusalOf(core))
        return *refusal;
    // Gets here without a core only if errors aren't recorded, since refusalOf would have returned
    // NoCore otherwise.
    if (!core)
        return Untold;
    order({MessageOrder::Reload, *core, event->interrupt});
    if (isHere)
        monitor.fire(UnitEvent::INV, id, device->table, number, event->interrupt, event->target, addressOf(*target));
    return Done;
}

InterruptTranslationService::Outcome InterruptTranslationService::invalidateForGuest(std::uint32_t device, std::uint32_t number, const Event &event)
{
    const Guest *const guest = findGuest(event.target, "INV");
    if (!guest)
        return Untold;
    // mapGuestEvent stores an interrupt without comparing it with the guest's size, and the guest
    // may even be mapped later, so the range is checked when it is used.
    if (!checkEvent(event.interrupt, guest->idBits, "INV")) {
        // Traced here under the number VINV and returned as Untold. If the outcome went to
        // complete, it would count as an error of INV, which is below firstForGuests and could
        // stall the service.
        monitor.fire(UnitEvent::CommandComplete, false, VINV, 0x10000u | INV << 8 | WrongEvent);
        return Untold;
    }
    orderForGuest(event.target, *guest, {MessageOrder::ReloadForGuest, 0, event.interrupt});
    if (const auto core = cores.find(guest->core); core && receiver.hasOwnCore(*core))
        monitor.fire(UnitEvent::INV, device, devices[device].table, number, event.interrupt, 0, addressOf(guest->core));
    return Done;
}

InterruptTranslationService::Outcome InterruptTranslationService::invalidateAll(const Words &command)
{
    const std::uint16_t collection = collectionOf(command);
    if (!checkCollection(collection, "INVALL"))
        return WrongCollection;
    const std::uint64_t *const target = findCollection(collection);
    if (!target) {
        monitor.fire(UnitEvent::INVALLInvalid, collection);
        return NoCollection;
    }
    const auto core = findCore(*target, "INVALL");
    const bool isHere = !core || receiver.hasOwnCore(*core);
    if (const auto refusal = refusalOf(core))
        return *refusal;
    if (core)
        order({MessageOrder::Reload, *core});
    if (isHere)
        monitor.fire(UnitEvent::INVALL, collection, addressOf(*target));
    return Done;
}

InterruptTranslationService::Outcome InterruptTranslationService::synchronize(const Words &command)
{
    const auto core = findCore(coreAddress(command[2]), "SYNC");
    // Lets the orders go that earlier commands have given for this core, so that software can rely
    // on their effect after SYNC.
    if (core)
        releaseFor(*core);
    return core || settings.findsCoresByAddress ? Done : Ignored;
}

// --- Guests

InterruptTranslationService::Outcome InterruptTranslationService::mapGuest(const Words &command)
{
    const std::uint16_t id = guestOf(command);
    const bool hasTable = configuration.hasVirtualCoreTable, isMapped = command[2] & valid, isFirstOrLast = command[0] >> 8 & 1;
    const auto known = guests.find(id);
    // Software that unmaps a guest needn't say where it is.
    const std::uint64_t address = isMapped || known == guests.end() ? coreAddress(command[2]) : known->second.core;
    const std::uint64_t pendingTable = coreAddress(command[3]);
    const unsigned idBits = static_cast<unsigned>(command[3] & (hasTable ? 0xFF : 31)) + 1;
    const auto doorbell = static_cast<std::uint32_t>(command[1]);
    if (!checkTable(VirtualCores, id, "VMAPP"))
        return WrongGuest;
    // Each version checks something else: with a table of guests the doorbell, and only when
    // mapping, since an unmapping doesn't need one; without it the size of the guest's range of
    // interrupts.
    if (hasTable ? isMapped && !isDoorbell(doorbell) : !checkEventBits(idBits, "VMAPP"))
        return hasTable ? WrongInterrupt : WrongGuestSize;
    const auto core = findCore(address, "VMAPP");
    if (!core && !settings.findsCoresByAddress)
        return Ignored;
    // Goes out before this service looks at its own map, and so even for a guest that it doesn't
    // know. The order carries all that the core needs to write the guest's entry in the table of
    // guests.
    if (hasTable && core)
        order({.kind = isMapped ? MessageOrder::MapGuest : MessageOrder::UnmapGuest, .core = *core, .guest = {id, pendingTable}, .doorbell = doorbell,
               .properties = coreAddress(command[0]), .address = address, .idBits = idBits, .isFirstOrLast = isFirstOrLast, .isEmpty = (command[0] >> 9 & 1) != 0});
    if (!isMapped) {
        if (!guests.erase(id))
            return Untold;
        monitor.fire(UnitEvent::VMAPPUnmap, id);
        return Done;
    }
    guests[id] = {pendingTable, address, idBits};
    monitor.fire(UnitEvent::VMAPPMap, id, hasTable ? addressOf(address) : address >> 16, hasTable ? pendingTable : pendingTable >> 16);
    // Without a table of guests there was no order to map the guest, so its core is told to reload
    // its interrupts instead. The entry has to be stored first, because the order is directed by
    // it.
    if (!hasTable)
        orderForGuest(id, guests[id], {MessageOrder::ReloadForGuest});
    return Done;
}

InterruptTranslationService::Outcome InterruptTranslationService::mapGuestEvent(const Words &command, std::uint32_t interrupt, const char *name)
{
    const std::uint32_t device = deviceOf(command), number = eventOf(command);
    const std::uint16_t id = guestOf(command);
    std::uint32_t doorbell = doorbellOf(command);
    // Done ahead of the checks, so that a number which isn't a valid doorbell causes no error if
    // it would be dropped anyway.
    if (configuration.hasVirtualCoreTable && configuration.hasNoIndividualDoorbells && doorbell != none) {
        monitor.fire(UnitEvent::VMAPIIndividualDoorbellDisabled, id, number, doorbell);
        doorbell = none;
    }
    if (!checkDevice(device, name))
        return WrongDevice;
    if (!checkTable(VirtualCores, id, name))
        return WrongGuest;
    const Device *const found = findDevice(device);
    if (!found) {
        monitor.fire(UnitEvent::InvalidDeviceMap, device, number, name);
        return NoDevice;
    }
    if (!checkEvent(number, found->eventBits, name) || interrupt < firstMessage)
        return WrongEvent;
    if (!isDoorbell(doorbell))
        return WrongInterrupt;
    // The event is stored even if its guest isn't mapped yet. In that case the command ends below
    // without an order or a completion in the trace.
    events[{found->table, number}] = {.interrupt = interrupt, .target = id, .isForGuest = true, .doorbell = doorbell};
    const Guest *const guest = findGuest(id, name);
    if (!guest)
        return Untold;
    orderForGuest(id, *guest, {MessageOrder::ReloadForGuest, 0, interrupt});
    monitor.fire(UnitEvent::VMAPI, device, found->table, number, doorbell, interrupt, id);
    return Done;
}

InterruptTranslationService::Outcome InterruptTranslationService::moveGuestEvent(const Words &command)
{
    // VMOVI reports a guest number out of range with a code of its own, where the other commands
    // for guests use WrongGuest.
    constexpr auto wrongGuestHere = static_cast<Outcome>(0x03);
    const std::uint32_t device = deviceOf(command), number = eventOf(command);
    const std::uint16_t id = guestOf(command);
    if (!checkDevice(device, "VMOVI"))
        return WrongDevice;
    if (!checkTable(VirtualCores, id, "VMOVI"))
        return wrongGuestHere;
    const Device *const found = findDevice(device);
    if (!found) {
        monitor.fire(UnitEvent::InvalidDeviceMap, device, number, "VMOVI");
        return Untold;
    }
    if (!checkEvent(number, found->eventBits, "VMOVI"))
        return WrongEvent;
    Event *const event = findEvent(*found, number);
    if (!event) {
        monitor.fire(UnitEvent::InvalidDeviceMap, device, number, "VMOVI");
        return NoEvent;
    }
    if (!event->isForGuest)
        return NotForGuest;
    const Guest *const from = findGuest(event->target, "VMOVI");
    if (!from)
        return NoOldGuest;
    if (!checkEvent(event->interrupt, from->idBits, "VMOVI"))
        return WrongEvent;
    // The interrupt keeps its number in the move, so it has to fit into the range of the new guest
    // as well as that of the old one. All checks come before the first change, so a refused
    // command leaves the event as it was.
    const Guest *const to = findGuest(id, "VMOVI");
    if (!to)
        return NoNewGuest;
    if (!checkEvent(event->interrupt, to->idBits, "VMOVI"))
        return WrongEvent;

    const std::uint16_t old = std::exchange(event->target, id);
    // Bit 0 tells whether the command brings a new doorbell. This comes before the comparison of
    // guests, so VMOVI to the same guest can be used to change nothing but the doorbell.
    if (command[2] & 1)
        event->doorbell = doorbellOf(command);
    if (old == id)
        return Untold;
    // Two guest numbers can have the same table of pending bits. The bit is in the right place
    // then, and there is nothing to carry over.
    const bool moves = from->pendingTable != to->pendingTable;
    if (moves) {
        // Orders that still wait may set or clear this very bit, so all of them are carried out
        // before it is read. The bit in turn must be read before the order to clear it.
        release(orders.size());
        const bool wasPending = ResidentProcessor::isPending(memory, {old, from->pendingTable}, event->interrupt);
        orderForGuest(old, *from, {MessageOrder::ClearForGuest, 0, event->interrupt});
        if (wasPending)
            orderForGuest(id, *to, {.kind = MessageOrder::SetForGuest, .id = event->interrupt, .doorbell = event->doorbell});
    }
    monitor.fire(UnitEvent::VMOVI, device, number, event->interrupt, event->doorbell, old, id, moves);
    return Done;
}

InterruptTranslationService::Outcome InterruptTranslationService::moveGuest(const Words &command)
{
    const std::uint16_t id = guestOf(command);
    const std::uint64_t address = coreAddress(command[2]);
    const auto doorbell = static_cast<std::uint32_t>(command[3]);
    if (!checkTable(VirtualCores, id, "VMOVP"))
        return WrongGuest;
    if (configuration.hasVirtualCoreTable && !isDoorbell(doorbell))
        return WrongInterrupt;
    if (!findGuest(id, "VMOVP"))
        return NoGuest;
    const auto to = findCore(address, "VMOVP");
    // The guest stays where it was, since its entry is changed only after this test.
    if (!to)
        return Ignored;
    Guest &guest = guests[id];
    const std::uint64_t old = std::exchange(guest.core, address);
    const auto from = cores.find(old);
    // Orders for the old core have to take effect before the guest leaves it; those for the guest
    // would otherwise arrive after the move.
    if (from)
        releaseFor(*from);
    // With a table of guests, the new core takes over the guest's entry and perhaps its pending
    // doorbell, and the order is released at once. Without one, a move is just the new address in
    // this service's map.
    if (configuration.hasVirtualCoreTable && from) {
        order({.kind = MessageOrder::MoveGuest, .core = *to, .otherCore = *from, .guest = {id, guest.pendingTable}, .doorbell = doorbell, .rings = (command[2] & valid) != 0, .address = address, .oldAddress = addressOf(old)});
        releaseFor(*to);
    }
    return Done;
}

// VMOVP for all services that are enabled, this one included
void InterruptTranslationService::moveGuestEverywhere(const Words &command)
{
    using enum UnitEvent;
    const std::uint16_t id = guestOf(command);
    const std::uint64_t target = coreAddress(command[2]);
    // The router's events identify a service by its position in the list, the services' own events
    // by their number.
    const auto indexOf = [this](const InterruptTranslationService &service) {
        return std::ranges::find(all, &service, [](const auto &one) { return one.get(); }) - all.begin();
    };
    Words forwarded = command;
    // Removes the upper half of the first word, and below it the low 16 bits of the second, which
    // traceCommand shows as fields of VMOVP. The guest's number in bits 32 to 47 of the second
    // word remains.
    forwarded[0] &= 0xFFFFFFFF; // without the sequence number, by which software makes services wait for each other
    forwarded[1] &= ~std::uint64_t{0xFFFF};
    monitor.fire(VMOVPSynchronizationStarted, number(), id, target >> 16);
    monitor.fire(VMOVPSynchronization, true, number(), id, target);
    router.fire(RouterVMOVPSynchronization, false, indexOf(*this), id, target);
    for (const auto &service : all) {
        if (!service->isEnabled())
            continue;
        const auto index = indexOf(*service);
        router.fire(RouterVMOVPSynchronization, true, index, id, target);
        service->monitor.fire(VMOVPSynchronization, false, service->number(), id, target);
        // A service that hasn't mapped the guest has nothing to move, but it still acknowledges
        // below. The others complete the command under their own name, while only the service that
        // read it moves its queue on.
        if (service->findGuest(id, "VMOVP")) {
            service->traceCommand(forwarded);
            service->complete(VMOVP, service->moveGuest(forwarded));
        }
        service->monitor.fire(VMOVPSynchronizationAck, service->number());
        router.fire(RouterVMOVPSynchronizationAck, index);
    }
    monitor.fire(VMOVPSynchronizationDone, number());
    router.fire(RouterVMOVPSynchronizationDone);
}

InterruptTranslationService::Outcome InterruptTranslationService::synchronizeGuest(const Words &command)
{
    const std::uint16_t id = guestOf(command);
    if (!checkTable(VirtualCores, id, "VSYNC"))
        return WrongGuest;
    const Guest *const guest = findGuest(id, "VSYNC");
    if (!guest)
        return NoGuest;
    // Like SYNC, but for the core on which the guest is mapped now, so software needn't know which
    // one that is.
    if (const auto core = cores.find(guest->core))
        releaseFor(*core);
    return Done;
}

InterruptTranslationService::Outcome InterruptTranslationService::invalidateAllForGuest(const Words &command)
{
    const std::uint16_t id = guestOf(command);
    if (!checkTable(VirtualCores, id, "VINVALL"))
        return WrongGuest;
    const Guest *const guest = findGuest(id, "VINVALL");
    if (!guest)
        return NoGuest;
    // Without an interrupt's number the order covers all interrupts of the guest.
    orderForGuest(id, *guest, {MessageOrder::ReloadForGuest});
    return Done;
}

InterruptTranslationService::Outcome InterruptTranslationService::configureGuest(const Words &command)
{
    const std::uint16_t id = guestOf(command);
    const Guest *const guest = findGuest(id);
    if (!guest)
        return WrongGuest;
    const auto flag = [&](unsigned bit) { return (command[0] >> bit & 1) != 0; };
    const std::uint32_t interrupt = command[0] >> 32 & 15;
    // The shifts bring bits 20 to 23 into the upper half of the byte, and the conversion drops
    // everything above: a field of 5 gives priority 0x50. The non-maskable flag is ignored if the
    // configuration lacks the feature.
    const ResidentProcessor::SoftwareInterrupt wanted{flag(8), flag(10), configuration.hasNonMaskable && flag(11), static_cast<std::uint8_t>(command[0] >> 20 << 4)};
    const std::uint64_t core = addressOf(guest->core);
    // With bit 9 set, the command only clears the pending interrupt. The settings that it carries
    // are not applied.
    if (flag(9)) {
        monitor.fire(UnitEvent::VSGIInterruptSending, false, id, interrupt, core, number());
        orderForGuest(id, *guest, {MessageOrder::ClearForGuest, 0, interrupt});
        return Done;
    }
    if (configuration.hasNonMaskable)
        monitor.fire(UnitEvent::VSGIConfigSendingNMI, id, interrupt, core, number(), wanted.isEnabled, wanted.isGroup1, wanted.priority, wanted.isNonMaskable);
    else
        monitor.fire(UnitEvent::VSGIConfigSending, id, interrupt, core, number(), wanted.isEnabled, wanted.isGroup1, wanted.priority);
    orderForGuest(id, *guest, {.kind = MessageOrder::ConfigureGuest, .id = interrupt, .settings = wanted});
    return Done;
}

// INVDB: software has changed the properties of a guest's doorbell.
InterruptTranslationService::Outcome InterruptTranslationService::ringAnew(const Words &command)
{
    const std::uint16_t id = guestOf(command);
    const Guest *const guest = findGuest(id);
    if (!guest)
        return WrongGuest;
    // Leads to the core of the guest, which is the one that has to read the doorbell's properties
    // again.
    orderForGuest(id, *guest, {MessageOrder::ReloadDoorbell});
    return Done;
}

}
