#include "GIC/InterruptTranslationService.h"

#include "Core/Interrupts/Affinity.h"
#include "Framework/ParameterMap.h"
#include "GIC/Distributor.h"
#include "GIC/MessageOrder.h"

#include <algorithm>
#include <utility>

namespace GICv3 {

namespace {

constexpr std::uint64_t valid = 1ull << 63, twoLevels = 1ull << 62;
constexpr std::uint64_t queueAddress = 0xFFFFFFFFF0000, implementedQueue = 0xB8EFFFFFFFFF0CFF;
constexpr std::uint32_t offsetMask = 0xFFFE0, commandSize = 32, pageSize = 0x1000;
constexpr std::uint64_t fixedTableFields = 0x071F000000000000; // type and size of entries

enum Command : std::uint8_t {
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
    VMOVI = 0x21,
    VMOVP = 0x22,
    VSGI = 0x23,
    VSYNC = 0x25,
    VMAPP = 0x29,
    VMAPTI = 0x2A,
    VMAPI = 0x2B,
    VINVALL = 0x2D,
    INVDB = 0x2E,
};

// Fields that several commands have
using Words = std::array<std::uint64_t, 4>;
std::uint32_t deviceOf(const Words &command) { return static_cast<std::uint32_t>(command[0] >> 32); }
std::uint32_t eventOf(const Words &command) { return static_cast<std::uint32_t>(command[1]); }
std::uint16_t collectionOf(const Words &command) { return static_cast<std::uint16_t>(command[2]); }
std::uint16_t guestOf(const Words &command) { return static_cast<std::uint16_t>(command[1] >> 32); }
std::uint32_t doorbellOf(const Words &command) { return static_cast<std::uint32_t>(command[2] >> 32); }
std::uint64_t coreAddress(std::uint64_t word) { return word & 0xFFFFFFFFF0000; }

constexpr bool fits(std::uint64_t value, unsigned bits) { return value >> bits == 0; }

}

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
    , errorReport(static_cast<ErrorReport>(std::min(parameters.getUint32("report-MSI-error-via-statusr"), 2u)))
{
    for (unsigned i = 0; i < tableCount; ++i) {
        const std::string name = "GITS_BASER" + std::to_string(i);
        tables[i] = {parameters.getUint32(name + "-type"), std::max(parameters.getUint32(name + "-entry-bytes"), 1u), parameters.getBool(name + "-indirect-RAZ")};
    }
}

InterruptTranslationService::InterruptTranslationService(const Configuration &configuration, const Settings &settings, QXBusMaster &memory, Distributor &distributor, FindCore findCore, const Services &all)
    : configuration(configuration)
    , settings(settings)
    , memory(memory)
    , distributor(distributor)
    , findCore(std::move(findCore))
    , all(all)
    , identification(configuration.translationId, 0x494, configuration.architecture())
    , frame(*this, registerRows(), &monitor)
{
    reset();
}

void InterruptTranslationService::reset()
{
    enabled = false;
    number = 0;
    queue = 0;
    writeOffset = readOffset = 0;
    for (unsigned i = 0; i < tableCount; ++i) {
        const auto &[type, bytes, isFlat] = settings.tables[i];
        tables[i] = type ? std::uint64_t{type} << 56 | std::uint64_t{(std::min(bytes, 256u) - 1) & 31} << 48 : 0;
    }
    errors = 0;
    wrongMessage = 0;
    partition = {};
}

std::optional<std::uint64_t> InterruptTranslationService::readMemory(std::uint64_t address)
{
    qx::MemoryAttributes attributes = QXBusMaster::usual;
    configuration.partitionLabels.apply(attributes, partition);
    return memory.read<std::uint64_t>(address, attributes);
}

// --- Registers

std::span<const qx::FrameRow<InterruptTranslationService>> InterruptTranslationService::registerRows()
{
    using S = InterruptTranslationService;
    using Access = qx::RegisterAccess;
    using enum qx::Merging;
    constexpr auto implementation = [](S &s, const Access &) -> std::uint64_t { return s.configuration.implementation; };
    constexpr auto isUsual = [](const S &s, unsigned) { return !s.settings.hasSwappedIdentification; };
    constexpr auto isSwapped = [](const S &s, unsigned) { return s.settings.hasSwappedIdentification; };
    constexpr auto later = [](const S &s, unsigned) { return s.configuration.isLaterProduct; };
    constexpr auto earlier = [](const S &s, unsigned) { return !s.configuration.isLaterProduct; };
    constexpr auto reportsErrors = [](const S &s, unsigned) { return s.settings.errorReport != Settings::None && !s.configuration.isLaterProduct; };
    constexpr auto wide = [](const S &s, unsigned) { return s.settings.hasWideTranslater; };
    constexpr auto guestTable = [](const S &s, unsigned) { return s.configuration.hasVirtualCoreTable; };
    constexpr auto partitions = [](const S &s, unsigned) { return s.configuration.hasPartitions; };
    constexpr auto nothing = qx::constant<0>;
    constexpr auto ignore = [](S &, std::uint64_t, const Access &) {};
    constexpr auto translateWide = [](S &s, std::uint64_t value, const Access &access) {
        const auto device = static_cast<std::uint32_t>(value >> 32);
        s.translate(device ? device : access.requester, static_cast<std::uint32_t>(value));
    };

    static constexpr qx::FrameRow<S> rows[] = {
        {0x0000, "GITS_CTLR", [](S &s, const Access &) -> std::uint64_t { return s.enabled | s.number << 4 | std::uint64_t{s.isQuiescent()} << 31; }, qx::set<&S::writeControl>},
        {0x0004, "GITS_IIDR", implementation, nullptr, {.exists = isUsual}},
        {0x0008, "GITS_TYPER", qx::get<&S::readType>, nullptr, {.bytes = 8, .exists = isUsual}},
        {0x0004, "GITS_TYPER", qx::get<&S::readType>, nullptr, {.bytes = 8, .exists = isSwapped}},
        {0x0010, "GITS_MPAMIDR", [](S &s, const Access &) -> std::uint64_t { return s.configuration.partitionLimits(); }, nullptr, {.exists = partitions}},
        {0x0014, "GITS_PARTIDR", [](S &s, const Access &) -> std::uint64_t { return s.partition.toRegister(); },
         [](S &s, std::uint64_t value, const Access &) { s.partition = s.configuration.partitionOf(static_cast<std::uint32_t>(value)); }, {.exists = partitions}},
        {0x0018, "GITS_MPIDR", qx::get<&S::readGuestTableOwner>, nullptr, {.exists = guestTable}},
        {0x0020, "GITS_FCTLR", nothing, ignore, {.exists = later}},
        {0x0028, "GITS_OPR", nothing, ignore, {.bytes = 8, .exists = later}},
        {0x0030, "GITS_OPSR", nothing, nullptr, {.bytes = 8, .exists = later}},
        {0x0040, "GITS_STATUSR", qx::get<&S::errors>, qx::set<&S::writeErrors>, {.merging = Zero, .exists = reportsErrors}},
        {0x0048, "GITS_UMSIR", qx::get<&S::wrongMessage>, nullptr, {.bytes = 8, .exists = reportsErrors}},
        {0x0080, "GITS_CBASER", qx::get<&S::queue>, qx::set<&S::writeQueue>, {.bytes = 8}},
        {0x0088, "GITS_CWRITER", qx::get<&S::writeOffset>, qx::set<&S::writeQueueEnd>, {.bytes = 8}},
        {0x0090, "GITS_CREADR", qx::get<&S::readOffset>, nullptr, {.bytes = 8}},
        {0x0100, "GITS_BASER#", qx::get<&S::tables>, [](S &s, std::uint64_t value, const Access &access) { s.writeTable(access.index, value); }, {.count = tableCount, .bytes = 8}},
        {0xF000, "GITS_CFGID", nothing, nullptr, {.exists = later}},
        identificationRegisters<S, &S::identification>(0xFFD0, "GITS_PIDR#", 4),
        identificationRegisters<S, &S::identification>(0xFFE0, "GITS_PIDR#", 0),
        componentRegisters<S>(0xFFF0, "GITS_CIDR#"),
        // A device is known by its number on the bus, or says it itself.
        {0x10040, "GITS_TRANSLATER", nullptr, [](S &s, std::uint64_t event, const Access &access) { s.translate(access.requester, static_cast<std::uint32_t>(event)); }, {.merging = Zero, .exists = earlier}},
        {0x10040, "GITS_TRANSLATE64R", nullptr, translateWide, {.bytes = 8, .merging = Zero, .exists = later}},
        {0x10048, "GITS_TRANSLATE64R", nullptr, translateWide, {.bytes = 8, .merging = Zero, .exists = wide}},
        {0x20020, "GITS_SGIR", nullptr, [](S &s, std::uint64_t value, const Access &) { s.sendToGuest(static_cast<std::uint16_t>(value >> 32), value & 15); },
         {.bytes = 8, .merging = Zero, .exists = guestTable}},
    };
    return rows;
}

std::uint64_t InterruptTranslationService::readType() const
{
    const Settings &s = settings;
    constexpr std::uint64_t physical = 1;
    return physical | configuration.hasVirtualMessages << 1 | s.countsOwnCollections << 2 | ((s.entrySize - 1) & 15) << 4 | (s.eventBits - 1) << 8
         | (s.deviceBits - 1) << 13 | s.findsCoresByAddress << 19 | std::uint64_t{s.ownCollections} << 24
         | std::uint64_t{s.collectionBits ? s.collectionBits - 1 : 0} << 32 | std::uint64_t{s.collectionBits != 0} << 36
         | std::uint64_t{s.movesGuestsForAll} << 37 | std::uint64_t{configuration.hasPartitions} << 38 | std::uint64_t{configuration.hasVirtualCoreTable} << 39 | std::uint64_t{configuration.hasVirtualCoreTable} << 40
         | std::uint64_t{configuration.hasVirtualCoreTable ? s.sharedGuestTable : 0} << 41 | std::uint64_t{configuration.hasVirtualCoreTable && configuration.hasNoIndividualDoorbells} << 43
         | std::uint64_t{s.errorReport != Settings::None} << 44 | std::uint64_t{s.errorReport == Settings::WithInterrupt} << 45 | std::uint64_t{s.forgetsWhenOff} << 46;
}

std::uint32_t InterruptTranslationService::readGuestTableOwner() const
{
    constexpr std::uint32_t levels[] = {0, 0xFF000000, 0xFFFF0000, 0xFFFFFF00};
    const auto own = std::ranges::find(all, this, [](const auto &service) { return service.get(); }) - all.begin();
    const std::size_t index = settings.guestTableOwners.size() > 1 ? own : 0;
    return index < settings.guestTableOwners.size() ? settings.guestTableOwners[index] & levels[settings.sharedGuestTable] : 0;
}

void InterruptTranslationService::writeControl(std::uint32_t value)
{
    enabled = value & 1;
    if (configuration.hasVirtualMessages)
        number = value >> 4 & 15;
    processCommands();
}

void InterruptTranslationService::writeQueue(std::uint64_t value)
{
    if (!isQuiescent())
        return;
    queue = value & implementedQueue;
    readOffset = 0;
}

void InterruptTranslationService::writeQueueEnd(std::uint64_t value)
{
    writeOffset = value & offsetMask;
    processCommands();
}

void InterruptTranslationService::writeTable(unsigned index, std::uint64_t value)
{
    if (!settings.tables[index].type || !isQuiescent())
        return;
    std::uint64_t &table = tables[index];
    table = (value & ~fixedTableFields) | (table & fixedTableFields);
    if (settings.tables[index].isFlat)
        table &= ~twoLevels;
}

// --- Messages that nobody wants

void InterruptTranslationService::recordError(std::uint32_t device, std::uint32_t event)
{
    constexpr std::uint32_t recorded = 1 << 4, more = 1 << 5, unmapped = 1 << 6;
    if (settings.errorReport == Settings::None)
        return;
    if (errors & recorded) {
        errors |= more;
        return;
    }
    errors |= recorded | unmapped;
    wrongMessage = std::uint64_t{device} << 32 | event;
    if (settings.errorReport == Settings::WithInterrupt)
        errorInterrupt.drive(true);
}

void InterruptTranslationService::writeErrors(std::uint32_t ones)
{
    constexpr std::uint32_t recorded = 1 << 4, more = 1 << 5;
    if (settings.errorReport == Settings::WithInterrupt && errors & ones & recorded)
        errorInterrupt.drive(false);
    errors &= ~(ones & (recorded | more));
}

// --- Commands

void InterruptTranslationService::processCommands()
{
    const std::uint32_t size = ((queue & 0xFF) + 1) * pageSize;
    while (enabled && queue & valid && readOffset != writeOffset && writeOffset < size) {
        Words command{};
        for (unsigned i = 0; i < command.size(); ++i)
            if (const auto word = readMemory((queue & queueAddress) + readOffset + 8 * i))
                command[i] = *word;
            else
                monitor.fire(UnitEvent::CommandReadError, (queue & queueAddress) + readOffset);
        readOffset = (readOffset + commandSize) % size;
        traceCommand(command);
        execute(command);
    }
}

void InterruptTranslationService::traceCommand(const Words &command) const
{
    using enum UnitEvent;
    const std::uint32_t device = deviceOf(command), event = eventOf(command);
    const std::uint16_t collection = collectionOf(command), guest = guestOf(command);
    const std::uint64_t core = coreAddress(command[2]) >> 16;
    const bool isValid = command[2] & valid;
    const auto flag = [&](unsigned bit) { return (command[0] >> bit & 1) != 0; };
    switch (static_cast<std::uint8_t>(command[0])) {
    case MOVI:
        return monitor.fire(CommandMovI, device, event, collection);
    case INT:
        return monitor.fire(CommandInt, device, event);
    case CLEAR:
        return monitor.fire(CommandClear, device, event);
    case SYNC:
        return monitor.fire(CommandSync, core);
    case MAPD:
        return monitor.fire(CommandMapD, isValid, device, command[2] & 0xFFFFFFFFFFF00, command[1] & 31);
    case MAPC:
        return monitor.fire(CommandMapC, isValid, collection, core);
    case MAPTI:
        return monitor.fire(CommandMapTI, device, event, command[1] >> 32, collection);
    case MAPI:
        return monitor.fire(CommandMapI, device, event, collection);
    case INV:
        return monitor.fire(CommandInv, device, event);
    case INVALL:
        return monitor.fire(CommandInvAll, collection);
    case MOVALL:
        return monitor.fire(CommandMovAll, coreAddress(command[2]), coreAddress(command[3]));
    case DISCARD:
        return monitor.fire(CommandDiscard, device, event);
    case VMOVI:
        return monitor.fire(CommandVMovI, device, guest, event, doorbellOf(command));
    case VMOVP:
        return monitor.fire(CommandVMovP, guest, core, command[0] >> 32 & 0xFFFF, command[1] & 0xFFFF);
    case VSGI:
        return monitor.fire(CommandVSGI, flag(9), guest, command[0] >> 32 & 15, flag(8), flag(10), command[0] >> 20 << 4 & 0xF0);
    case VSYNC:
        return monitor.fire(CommandVSync, std::uint64_t{guest});
    case VMAPP:
        return monitor.fire(CommandVMapP, isValid, guest, core, coreAddress(command[3]) >> 16, command[3] & 31);
    case VMAPTI:
        return monitor.fire(CommandVMapTI, device, guest, event, command[2] & 0xFFFFFFFF, doorbellOf(command));
    case VMAPI:
        return monitor.fire(CommandVMapI, device, guest, event, doorbellOf(command));
    case VINVALL:
        return monitor.fire(CommandVInvAll, guest);
    case INVDB:
        return monitor.fire(CommandInvDB, guest);
    default:
        return;
    }
}

void InterruptTranslationService::execute(const Words &command)
{
    const std::uint32_t device = deviceOf(command), event = eventOf(command);
    switch (static_cast<std::uint8_t>(command[0])) {
    case MOVI:
        return moveEvent(command);
    case INT:
        setPending(device, event, true);
        return;
    case CLEAR:
        setPending(device, event, false);
        return;
    case MAPD:
        return mapDevice(command);
    case MAPC:
        return mapCollection(command);
    case MAPTI:
        return mapEvent(command, static_cast<std::uint32_t>(command[1] >> 32));
    case MAPI:
        return mapEvent(command, event);
    case INV:
        if (const Event *const found = findEvent(device, event))
            found->isForGuest ? tellGuest(found->target, {MessageOrder::ReloadForGuest, 0, found->interrupt}) : tellCollection(found->target, {MessageOrder::Reload, 0, found->interrupt});
        return;
    case INVALL:
        tellCollection(collectionOf(command), {MessageOrder::Reload});
        return;
    case MOVALL:
        return moveAll(command);
    case DISCARD:
        return discardEvent(command);
    case SYNC: // everything is done at once
    case VSYNC:
        return;
    default:
        if (configuration.hasVirtualMessages)
            executeForGuests(command);
    }
}

// Whether software has given the memory for an entry. The entries themselves are kept here.
bool InterruptTranslationService::hasRoom(TableType type, std::uint32_t index)
{
    constexpr unsigned pageSizes[] = {0x1000, 0x4000, 0x10000, 0x10000};
    const auto found = std::ranges::find(settings.tables, type, &Settings::Table::type);
    if (found == settings.tables.end())
        return false;
    const std::uint64_t reg = tables[found - settings.tables.begin()], page = pageSizes[reg >> 8 & 3], pages = (reg & 0xFF) + 1, perPage = page / found->entryBytes;
    if (!(reg & valid))
        return false;
    if (!(reg & twoLevels))
        return index < pages * perPage;
    const std::uint64_t upper = reg & 0xF000;
    std::uint64_t address = page == 0x10000 ? (reg & 0xFFFFFFFF0000) | upper << 36 : reg & 0xFFFFFFFFF000;
    if (settings.alignsTables)
        address &= ~(page - 1);
    return index / perPage < pages * page / 8 && readMemory(address + index / perPage * 8).value_or(0) & valid;
}

bool InterruptTranslationService::hasCollection(std::uint32_t collection)
{
    if (collection > lastCollection())
        return false;
    const bool hasTable = std::ranges::find(settings.tables, Collections, &Settings::Table::type) != settings.tables.end();
    if (collection < settings.ownCollections && (settings.countsOwnCollections || !hasTable))
        return true;
    return hasRoom(Collections, collection - (settings.countsOwnCollections ? settings.ownCollections : 0));
}

void InterruptTranslationService::mapDevice(const Words &command)
{
    const std::uint32_t id = deviceOf(command);
    const auto eventBits = static_cast<unsigned>(command[1] & 31) + 1;
    if (!fits(id, settings.deviceBits) || !hasRoom(Devices, id))
        return;
    if (!(command[2] & valid))
        devices.erase(id);
    else if (eventBits <= settings.eventBits)
        devices[id] = {eventBits, command[2] & 0xFFFFFFFFFFF00};
}

void InterruptTranslationService::mapCollection(const Words &command)
{
    const std::uint16_t id = collectionOf(command);
    if (!hasCollection(id))
        return;
    if (!(command[2] & valid)) {
        collections.erase(id);
        return;
    }
    collections[id] = coreAddress(command[2]);
    tellCollection(id, {MessageOrder::Reload});
}

void InterruptTranslationService::mapEvent(const Words &command, std::uint32_t interrupt)
{
    const Device *const device = findDevice(deviceOf(command));
    const std::uint16_t collection = collectionOf(command);
    if (!device || !hasCollection(collection) || !fits(eventOf(command), device->eventBits) || interrupt < firstMessage)
        return;
    events[{device->table, eventOf(command)}] = {.interrupt = interrupt, .target = collection};
    tellCollection(collection, {MessageOrder::Reload, 0, interrupt});
}

void InterruptTranslationService::moveEvent(const Words &command)
{
    Event *const event = findEvent(deviceOf(command), eventOf(command));
    const std::uint16_t collection = collectionOf(command);
    if (!event || event->isForGuest || !collections.contains(event->target) || !collections.contains(collection))
        return;
    const auto from = findCore(collections[event->target]), to = findCore(collections[collection]);
    event->target = collection;
    if (from && to && from != to)
        distributor.carryOut({MessageOrder::Move, *from, event->interrupt, *to});
}

void InterruptTranslationService::discardEvent(const Words &command)
{
    setPending(deviceOf(command), eventOf(command), false);
    if (const Device *const device = findDevice(deviceOf(command)))
        events.erase({device->table, eventOf(command)});
}

void InterruptTranslationService::moveAll(const Words &command)
{
    const std::uint64_t source = coreAddress(command[2]), target = coreAddress(command[3]);
    const auto from = findCore(source), to = findCore(target);
    if (!from || !to || from == to)
        return;
    distributor.carryOut({MessageOrder::Move, *from, 0, *to});
    if (settings.movesCollections)
        for (auto &[id, core] : collections)
            core = core == source ? target : core;
}

// --- Guests

void InterruptTranslationService::executeForGuests(const Words &command)
{
    switch (static_cast<std::uint8_t>(command[0])) {
    case VMAPP:
        return mapGuest(command);
    case VMAPTI:
        return mapGuestEvent(command, static_cast<std::uint32_t>(command[2]));
    case VMAPI:
        return mapGuestEvent(command, eventOf(command));
    case VMOVI:
        return moveGuestEvent(command);
    case VMOVP:
        for (const auto &service : all)
            if (service.get() == this || (settings.movesGuestsForAll && service->enabled))
                service->moveGuest(command);
        return;
    case VINVALL:
        tellGuest(guestOf(command), {MessageOrder::ReloadForGuest});
        return;
    case VSGI:
        if (configuration.hasVirtualCoreTable)
            configureGuest(command);
        return;
    case INVDB:
        if (configuration.hasVirtualCoreTable)
            tellGuest(guestOf(command), {MessageOrder::ReloadDoorbell});
        return;
    default:
        return;
    }
}

bool InterruptTranslationService::tellGuest(std::uint16_t id, MessageOrder order)
{
    const auto guest = guests.find(id);
    const auto core = guest == guests.end() ? std::nullopt : findCore(guest->second.core);
    if (!core)
        return false;
    order.core = *core;
    order.guest = {id, guest->second.pendingTable};
    distributor.carryOut(order);
    return true;
}

void InterruptTranslationService::mapGuest(const Words &command)
{
    const std::uint16_t id = guestOf(command);
    const std::uint64_t address = coreAddress(command[2]), pendingTable = coreAddress(command[3]);
    const unsigned idBits = static_cast<unsigned>(command[3] & 31) + 1;
    const auto doorbell = static_cast<std::uint32_t>(command[1]);
    const bool isMapped = command[2] & valid, hasTable = configuration.hasVirtualCoreTable, isFirstOrLast = command[0] >> 8 & 1;
    const auto core = findCore(address);
    if (!hasRoom(VirtualCores, id) || idBits > settings.eventBits || !core || (hasTable && isMapped && doorbell < firstMessage && doorbell != none))
        return;
    if (isMapped) {
        if (hasTable)
            distributor.carryOut({.kind = MessageOrder::MapGuest, .core = *core, .guest = {id, pendingTable}, .doorbell = doorbell, .properties = coreAddress(command[0]), .address = address, .idBits = idBits});
        guests[id] = {pendingTable, address, idBits};
    } else {
        if (hasTable && isFirstOrLast)
            distributor.carryOut({.kind = MessageOrder::UnmapGuest, .core = *core, .guest = {id, pendingTable}});
        guests.erase(id);
    }
}

void InterruptTranslationService::mapGuestEvent(const Words &command, std::uint32_t interrupt)
{
    const Device *const device = findDevice(deviceOf(command));
    const std::uint16_t id = guestOf(command);
    const std::uint32_t doorbell = configuration.hasVirtualCoreTable && configuration.hasNoIndividualDoorbells ? +none : doorbellOf(command);
    if (!device || !hasRoom(VirtualCores, id) || !fits(eventOf(command), device->eventBits) || interrupt < firstMessage || (doorbell < firstMessage && doorbell != none))
        return;
    events[{device->table, eventOf(command)}] = {.interrupt = interrupt, .target = id, .isForGuest = true, .doorbell = doorbell};
    tellGuest(id, {MessageOrder::ReloadForGuest, 0, interrupt});
}

void InterruptTranslationService::moveGuestEvent(const Words &command)
{
    Event *const event = findEvent(deviceOf(command), eventOf(command));
    const std::uint16_t id = guestOf(command);
    if (!event || !event->isForGuest || !guests.contains(event->target) || !guests.contains(id) || !fits(event->interrupt, guests[id].idBits))
        return;
    if (command[2] & 1)
        event->doorbell = doorbellOf(command);
    const std::uint16_t old = std::exchange(event->target, id);
    if (guests[old].pendingTable == guests[id].pendingTable)
        return;
    const bool wasPending = ResidentProcessor::isPending(memory, {old, guests[old].pendingTable}, event->interrupt);
    tellGuest(old, {MessageOrder::ClearForGuest, 0, event->interrupt});
    if (wasPending)
        tellGuest(id, {.kind = MessageOrder::SetForGuest, .id = event->interrupt, .doorbell = event->doorbell});
}

void InterruptTranslationService::moveGuest(const Words &command)
{
    const auto guest = guests.find(guestOf(command));
    const std::uint64_t address = coreAddress(command[2]);
    const auto to = findCore(address);
    if (guest == guests.end() || !to)
        return;
    const auto from = findCore(std::exchange(guest->second.core, address));
    if (configuration.hasVirtualCoreTable && from)
        distributor.carryOut({.kind = MessageOrder::MoveGuest, .core = *to, .otherCore = *from, .guest = {guest->first, guest->second.pendingTable},
                              .doorbell = static_cast<std::uint32_t>(command[3]), .rings = (command[2] & valid) != 0, .address = address});
}

void InterruptTranslationService::configureGuest(const Words &command)
{
    const auto flag = [&](unsigned bit) { return (command[0] >> bit & 1) != 0; };
    const std::uint32_t interrupt = command[0] >> 32 & 15;
    const ResidentProcessor::SoftwareInterrupt wanted{flag(8), flag(10), configuration.hasNonMaskable && flag(11), static_cast<std::uint8_t>(command[0] >> 20 << 4)};
    const bool clears = flag(9);
    tellGuest(guestOf(command), {.kind = clears ? MessageOrder::ClearForGuest : MessageOrder::ConfigureGuest, .id = interrupt, .settings = wanted});
}

void InterruptTranslationService::sendToGuest(std::uint16_t id, std::uint32_t interrupt)
{
    if (enabled)
        tellGuest(id, {MessageOrder::SetForGuest, 0, interrupt});
}

// --- Translation

InterruptTranslationService::Device *InterruptTranslationService::findDevice(std::uint32_t id)
{
    const auto device = devices.find(id);
    return device == devices.end() ? nullptr : &device->second;
}

InterruptTranslationService::Event *InterruptTranslationService::findEvent(std::uint32_t device, std::uint32_t event)
{
    const Device *const owner = findDevice(device);
    const auto found = owner && fits(event, owner->eventBits) ? events.find({owner->table, event}) : events.end();
    return found == events.end() ? nullptr : &found->second;
}

bool InterruptTranslationService::tellCollection(std::uint16_t collection, MessageOrder order)
{
    const auto found = collections.find(collection);
    const auto core = found == collections.end() ? std::nullopt : findCore(found->second);
    if (!core)
        return false;
    order.core = *core;
    distributor.carryOut(order);
    return true;
}

bool InterruptTranslationService::setPending(std::uint32_t device, std::uint32_t event, bool isPending)
{
    const Event *const found = findEvent(device, event);
    if (!found)
        return false;
    if (!found->isForGuest)
        return tellCollection(found->target, {isPending ? MessageOrder::Set : MessageOrder::Clear, 0, found->interrupt});
    return tellGuest(found->target, {.kind = isPending ? MessageOrder::SetForGuest : MessageOrder::ClearForGuest, .id = found->interrupt, .doorbell = found->doorbell});
}

void InterruptTranslationService::translate(std::uint32_t device, std::uint32_t event)
{
    monitor.fire(UnitEvent::TranslationStarted, device, event, true);
    const bool isOn = enabled && queue & valid, isTranslated = isOn && setPending(device, event, true);
    monitor.fire(UnitEvent::Translated, device, event, isTranslated);
    if (isOn && !isTranslated)
        recordError(device, event);
}

}
