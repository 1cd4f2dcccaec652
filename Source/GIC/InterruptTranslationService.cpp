#include "GIC/InterruptTranslationService.h"

#include "GIC/Distributor.h"
#include "GIC/QXBusMaster.h"
#include "GIC/Redistributor.h"
#include "GIC/RegisterHalves.h"

namespace GICv3 {

namespace {

constexpr unsigned endOfFrame = 0x10000, partNumber = 0x494;
enum Register : unsigned { CTLR = 0x00, IIDR = 0x04, TYPER = 0x08, CBASER = 0x80, CWRITER = 0x88, CREADR = 0x90, BASER = 0x100 };

constexpr std::uint64_t valid = 1ull << 63, twoLevels = 1ull << 62;
constexpr std::uint64_t queueAddress = 0xFFFFFFFFF0000, implementedQueue = 0xB8EFFFFFFFFF0CFF;
constexpr std::uint32_t offsetMask = 0xFFFE0, commandSize = 32, pageSize = 0x1000;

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
};

// Fields that several commands have
using Words = std::array<std::uint64_t, 4>;
std::uint32_t deviceOf(const Words &command) { return static_cast<std::uint32_t>(command[0] >> 32); }
std::uint32_t eventOf(const Words &command) { return static_cast<std::uint32_t>(command[1]); }
std::uint16_t collectionOf(const Words &command) { return static_cast<std::uint16_t>(command[2]); }
std::uint64_t coreAddress(std::uint64_t word) { return word & 0xFFFFFFFFF0000; }

constexpr bool fits(std::uint64_t value, unsigned bits) { return value >> bits == 0; }

}

InterruptTranslationService::InterruptTranslationService(const Configuration &configuration, QXBusMaster &memory, FindCore findCore)
    : configuration(configuration)
    , memory(memory)
    , findCore(std::move(findCore))
{
    reset();
}

void InterruptTranslationService::reset()
{
    enabled = false;
    queue = 0;
    writeOffset = readOffset = 0;
    constexpr unsigned types[tableCount] = {Devices, Collections};
    for (unsigned i = 0; i < tableCount; ++i)
        tables[i] = std::uint64_t{types[i]} << 56 | std::uint64_t{entrySize - 1} << 48;
}

// --- Registers

std::uint64_t InterruptTranslationService::readType() const
{
    constexpr std::uint64_t physical = 1, coresByAddress = 1 << 19;
    return physical | (entrySize - 1) << 4 | (configuration.eventBits - 1) << 8 | (configuration.deviceBits - 1) << 13 | coresByAddress;
}

std::uint32_t InterruptTranslationService::read(unsigned offset) const
{
    constexpr std::uint32_t quiescent = 1u << 31;
    if (offset >= Distributor::identificationOffset && offset < endOfFrame)
        return Distributor::readIdentification(offset, partNumber);
    const auto half = [offset](std::uint64_t value) { return halfOf(value, offset / 4 % 2); };
    if (offset >= BASER && offset < BASER + 8 * tableCount)
        return half(tables[(offset - BASER) / 8]);
    switch (offset & ~4u) {
    case CTLR:
        return offset == IIDR ? configuration.identification : enabled ? 1 : quiescent;
    case TYPER:
        return half(readType());
    case CBASER:
        return half(queue);
    case CWRITER:
        return half(writeOffset);
    case CREADR:
        return half(readOffset);
    default:
        return 0;
    }
}

void InterruptTranslationService::write(unsigned offset, std::uint32_t value)
{
    const unsigned half = offset / 4 % 2;
    if (offset >= BASER && offset < BASER + 8 * tableCount) {
        constexpr std::uint64_t readOnly = 0x071F000000000000;
        std::uint64_t &table = tables[(offset - BASER) / 8];
        if (!enabled)
            table = (withHalf(table, value, half) & ~readOnly) | (table & readOnly);
        return;
    }
    switch (offset) {
    case CTLR:
        enabled = value & 1;
        break;
    case CBASER:
    case CBASER + 4:
        if (enabled)
            return;
        queue = withHalf(queue, value, half) & implementedQueue;
        readOffset = 0;
        break;
    case CWRITER:
        writeOffset = value & offsetMask;
        break;
    default:
        return;
    }
    processCommands();
}

// --- Commands

void InterruptTranslationService::processCommands()
{
    const std::uint32_t size = ((queue & 0xFF) + 1) * pageSize;
    while (enabled && queue & valid && readOffset != writeOffset && writeOffset < size) {
        Words command{};
        for (unsigned i = 0; i < command.size(); ++i)
            command[i] = memory.read<std::uint64_t>((queue & queueAddress) + readOffset + 8 * i).value_or(0);
        readOffset = (readOffset + commandSize) % size;
        execute(command);
    }
}

void InterruptTranslationService::execute(const Words &command)
{
    const std::uint32_t device = deviceOf(command), event = eventOf(command);
    switch (static_cast<std::uint8_t>(command[0])) {
    case MOVI:
        return moveEvent(command);
    case INT:
        return withTarget(device, event, [](Redistributor &core, std::uint32_t id) { core.setMessage(id, true); });
    case CLEAR:
        return withTarget(device, event, [](Redistributor &core, std::uint32_t id) { core.setMessage(id, false); });
    case MAPD:
        return mapDevice(command);
    case MAPC:
        return mapCollection(command);
    case MAPTI:
        return mapEvent(command, static_cast<std::uint32_t>(command[1] >> 32));
    case MAPI:
        return mapEvent(command, event);
    case INV:
        return withTarget(device, event, [](Redistributor &core, std::uint32_t id) { core.messageChanged(id); });
    case INVALL:
        if (Redistributor *const core = coreOf(collectionOf(command)))
            core->allMessagesChanged();
        return;
    case MOVALL:
        return moveAll(command);
    case DISCARD:
        return discardEvent(command);
    case SYNC: // everything is done at once
    default:
        return;
    }
}

// Whether software has given the memory for an entry. The entries themselves are kept here.
bool InterruptTranslationService::hasRoom(unsigned table, std::uint32_t index) const
{
    constexpr unsigned pageSizes[] = {0x1000, 0x4000, 0x10000, 0x10000};
    const std::uint64_t reg = tables[table], page = pageSizes[reg >> 8 & 3], pages = (reg & 0xFF) + 1, perPage = page / entrySize;
    if (!(reg & valid))
        return false;
    if (!(reg & twoLevels))
        return index < pages * perPage;
    const std::uint64_t upper = reg & 0xF000, address = page == 0x10000 ? (reg & 0xFFFFFFFF0000) | upper << 36 : reg & 0xFFFFFFFFF000;
    return index / perPage < pages * page / 8 && memory.read<std::uint64_t>(address + index / perPage * 8).value_or(0) & valid;
}

void InterruptTranslationService::mapDevice(const Words &command)
{
    const std::uint32_t id = deviceOf(command);
    const auto eventBits = static_cast<unsigned>(command[1] & 31) + 1;
    if (!fits(id, configuration.deviceBits) || !hasRoom(0, id))
        return;
    if (!(command[2] & valid))
        devices.erase(id);
    else if (eventBits <= configuration.eventBits)
        devices[id] = {eventBits, command[2] & 0xFFFFFFFFFFF00};
}

void InterruptTranslationService::mapCollection(const Words &command)
{
    const std::uint16_t id = collectionOf(command);
    if (!hasRoom(1, id))
        return;
    if (!(command[2] & valid)) {
        collections.erase(id);
        return;
    }
    collections[id] = coreAddress(command[2]);
    if (Redistributor *const core = coreOf(id))
        core->allMessagesChanged();
}

void InterruptTranslationService::mapEvent(const Words &command, std::uint32_t interrupt)
{
    const Device *const device = findDevice(deviceOf(command));
    const std::uint16_t collection = collectionOf(command);
    if (!device || !hasRoom(1, collection) || !fits(eventOf(command), device->eventBits) || interrupt < firstMessage)
        return;
    events[{device->table, eventOf(command)}] = {interrupt, collection};
    if (Redistributor *const core = coreOf(collection))
        core->messageChanged(interrupt);
}

void InterruptTranslationService::moveEvent(const Words &command)
{
    Event *const event = findEvent(deviceOf(command), eventOf(command));
    const std::uint16_t collection = collectionOf(command);
    if (!event || !collections.contains(event->collection) || !collections.contains(collection))
        return;
    Redistributor *const from = coreOf(event->collection), *const to = coreOf(collection);
    event->collection = collection;
    if (from && to && from != to)
        from->moveMessage(event->interrupt, *to);
}

void InterruptTranslationService::discardEvent(const Words &command)
{
    withTarget(deviceOf(command), eventOf(command), [](Redistributor &core, std::uint32_t id) { core.setMessage(id, false); });
    if (const Device *const device = findDevice(deviceOf(command)))
        events.erase({device->table, eventOf(command)});
}

void InterruptTranslationService::moveAll(const Words &command)
{
    Redistributor *const from = findCore(coreAddress(command[2])), *const to = findCore(coreAddress(command[3]));
    if (from && to && from != to)
        from->moveAllMessages(*to);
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

Redistributor *InterruptTranslationService::coreOf(std::uint16_t collection)
{
    const auto found = collections.find(collection);
    return found == collections.end() ? nullptr : findCore(found->second);
}

template <class Act>
void InterruptTranslationService::withTarget(std::uint32_t device, std::uint32_t event, Act act)
{
    const Event *const found = findEvent(device, event);
    if (Redistributor *const core = found ? coreOf(found->collection) : nullptr)
        act(*core, found->interrupt);
}

void InterruptTranslationService::translate(std::uint32_t device, std::uint32_t event)
{
    if (enabled && queue & valid)
        withTarget(device, event, [](Redistributor &core, std::uint32_t id) { core.setMessage(id, true); });
}

}
