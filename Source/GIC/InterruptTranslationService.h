#pragma once

#include "Bus/PartitionLabels.h"
#include "Core/Interrupts/Interrupt.h"
#include "GIC/UnitMonitor.h"
#include "GIC/QXBusMaster.h"
#include "GIC/RegisterBlock.h"

#include "Framework/Signal.h"

#include <array>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <vector>

namespace cp {
class SerializationInterface;
}
namespace kq {
class ParameterMap;
}

namespace GICv3 {

struct Configuration;
class Distributor;
struct MessageOrder;

// Turns the messages of devices into interrupts (LPIs) for cores, or for the virtual processors of guests. A device writes
// the number of an event; software has said, by commands that it leaves in memory, which interrupt that is and where it goes.
class InterruptTranslationService {
public:
    static constexpr unsigned tableCount = 8;
    enum TableType : unsigned { NoTable, Devices, VirtualCores, PhysicalCores, Collections };

    // What the parameters of the controller say of all its services
    struct Settings {
        explicit Settings(const kq::ParameterMap &parameters);

        struct Table {
            unsigned type, entryBytes;
            bool isFlat; // always
        };
        std::array<Table, tableCount> tables;
        unsigned eventBits, deviceBits, entrySize;
        unsigned ownCollections;      // that need no memory
        unsigned collectionBits;      // 0: 16, and nobody can tell
        bool countsOwnCollections, findsCoresByAddress, movesCollections, hasSwappedIdentification, hasWideTranslater, alignsTables, forgetsWhenOff;
        bool movesGuestsForAll;       // one command is enough for all services
        unsigned sharedGuestTable;    // by how many levels of affinity
        std::vector<std::uint32_t> guestTableOwners; // for each service, a core that uses the same
        enum ErrorReport : std::uint8_t { None, InRegisters, WithInterrupt } errorReport;
    };
    // Commands name cores by the addresses of their frames, or by their numbers, which this returns if there is such a core.
    using FindCore = std::function<std::optional<std::uint32_t>(std::uint64_t target)>;
    using Services = std::vector<std::unique_ptr<InterruptTranslationService>>;

    // All services are those of the controller, this one included.
    InterruptTranslationService(const Configuration &configuration, const Settings &settings, QXBusMaster &memory, Distributor &distributor, FindCore findCore, const Services &all);

    void reset();
    void serialize(cp::SerializationInterface &serializer);

    qx::RegisterFrame<InterruptTranslationService> &getRegisters() { return frame; }
    UnitMonitor &getMonitor() { return monitor; }

    // A device's write to the translation register
    void translate(std::uint32_t device, std::uint32_t event);
    kq::Signal errorInterrupt; // set while software hasn't seen to a message that nobody wanted

private:
    using Words = std::array<std::uint64_t, 4>;
    static std::span<const qx::FrameRow<InterruptTranslationService>> registerRows();
    std::uint32_t readGuestTableOwner() const;

    struct Device {
        unsigned eventBits;
        std::uint64_t table; // tells devices' events apart, which lie in memory nowhere
    };
    struct Event {
        std::uint32_t interrupt;
        std::uint16_t target;            // a collection, or a guest's processor
        bool isForGuest = false;
        std::uint32_t doorbell = none;   // while the guest is away
    };
    struct Guest {
        std::uint64_t pendingTable, core;
        unsigned idBits;
    };

    std::uint64_t readType() const;
    std::optional<std::uint64_t> readMemory(std::uint64_t address);
    bool isQuiescent() const { return !enabled; } // everything else is done at once
    void writeControl(std::uint32_t value);
    void writeQueue(std::uint64_t value);
    void writeQueueEnd(std::uint64_t value);
    void writeTable(unsigned index, std::uint64_t value);
    void writeErrors(std::uint32_t ones);
    void recordError(std::uint32_t device, std::uint32_t event);

    void processCommands();
    void execute(const Words &command);
    void traceCommand(const Words &command) const;
    bool hasRoom(TableType type, std::uint32_t index);
    bool hasCollection(std::uint32_t collection);
    unsigned lastCollection() const { return settings.collectionBits ? (2u << (settings.collectionBits - 1)) - 1 : 0xFFFF; }

    void mapDevice(const Words &command);
    void mapCollection(const Words &command);
    void mapEvent(const Words &command, std::uint32_t interrupt);
    void moveEvent(const Words &command);
    void discardEvent(const Words &command);
    void moveAll(const Words &command);

    // --- Commands for guests
    void executeForGuests(const Words &command);
    void mapGuest(const Words &command);
    void mapGuestEvent(const Words &command, std::uint32_t interrupt);
    void moveGuestEvent(const Words &command);
    void moveGuest(const Words &command);
    void configureGuest(const Words &command);
    void sendToGuest(std::uint16_t id, std::uint32_t interrupt);
    Device *findDevice(std::uint32_t id);
    Event *findEvent(std::uint32_t device, std::uint32_t event);
    // At the core of a collection or of a guest, whatever chip it is on. False when there is none.
    bool tellCollection(std::uint16_t collection, MessageOrder order);
    bool tellGuest(std::uint16_t id, MessageOrder order);
    bool setPending(std::uint32_t device, std::uint32_t event, bool isPending);

    const Configuration &configuration;
    const Settings &settings;
    QXBusMaster &memory;
    Distributor &distributor;
    const FindCore findCore;
    const Services &all;

    bool enabled = false;
    std::uint32_t number = 0; // by which software names this service in commands for guests
    std::uint64_t queue = 0; // GITS_CBASER
    std::uint32_t writeOffset = 0, readOffset = 0;
    std::array<std::uint64_t, tableCount> tables{}; // GITS_BASER
    std::uint32_t errors = 0;                       // GITS_STATUSR
    qx::MemoryPartition partition;
    std::uint64_t wrongMessage = 0;                 // GITS_UMSIR

    std::map<std::uint32_t, Device> devices;
    std::map<std::pair<std::uint64_t, std::uint32_t>, Event> events; // by table and number
    std::map<std::uint16_t, std::uint64_t> collections;
    std::map<std::uint16_t, Guest> guests;

    Identification identification;
    UnitMonitor monitor;
    qx::RegisterFrame<InterruptTranslationService> frame;
};

}
