#pragma once

#include "Bus/PartitionLabels.h"
#include "Core/Interrupts/Interrupt.h"
#include "GIC/Configuration.h"
#include "GIC/MessageOrder.h"
#include "GIC/UnitMonitor.h"
#include "GIC/ControllerTables.h"
#include "GIC/RegisterBlock.h"

#include "Framework/Signal.h"

#include <array>
#include <cstdint>
#include <deque>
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

// Turns the messages of devices into interrupts (LPIs) for cores, or for the virtual processors of guests. A device writes the
// number of an event. Software has assigned an interrupt and its destination to the event, by commands in a queue in memory.
class InterruptTranslationService {
public:
    static constexpr unsigned tableCount = 8;
    enum TableType : unsigned { NoTable, Devices, VirtualCores, PhysicalCores, Collections };

    // The controller's parameters for translation services, the same for all of them
    struct Settings {
        explicit Settings(const kq::ParameterMap &parameters);
        // Warns if tables are missing without which nothing can be translated.
        void checkTables(const Configuration::Warn &warn, bool hasVirtualMessages) const;

        struct Table {
            unsigned type, entryBytes;
            bool isFlat; // can't have two levels
        };
        std::array<Table, tableCount> tables;
        unsigned eventBits, deviceBits, entrySize;
        unsigned ownCollections;      // collections that the service holds itself, without a table in memory
        unsigned collectionBits;      // 0: 16 bits, which GITS_TYPER doesn't tell
        bool countsOwnCollections, findsCoresByAddress, movesCollections, hasSwappedIdentification, hasWideTranslater, alignsTables, forgetsWhenOff;
        bool movesGuestsForAll;       // VMOVP has to be sent to one service only, which tells the others
        unsigned sharedGuestTable;    // which affinity levels the cores with the same table of guests have in common
        std::vector<std::uint32_t> guestTableOwners; // for each service, the affinity of a core with the same table of guests
        bool isPartOfDistributor, hasLocalErrors; // only shown to software
        bool recordsErrors;           // records wrong commands, and stops at them
        bool delaysOrders;            // orders to redistributors wait until software needs their effect
        unsigned shownTables;         // the number of GITS_BASER registers that exist
        enum ErrorReport : std::uint8_t { None, InRegisters, WithInterrupt } errorReport;
    };
    // Commands name cores by the addresses of their frames, or by their numbers.
    struct Cores {
        std::function<std::optional<std::uint32_t>(std::uint64_t target)> find; // the core's number, if it exists
        std::function<std::uint64_t(std::uint32_t number)> addressOf;           // 0: the core has no frame
    };
    using Services = std::vector<std::unique_ptr<InterruptTranslationService>>;

    // "all" holds every service of the controller, this one included. The router tells trace tools of orders to redistributors.
    InterruptTranslationService(const Configuration &configuration, const Settings &settings, ControllerTables &memory, OrderReceiver &receiver, Cores cores, const Services &all,
                                const UnitMonitor &router);

    void reset();
    void serialize(cp::SerializationInterface &serializer);

    qx::RegisterFrame<InterruptTranslationService> &getRegisters() { return frame; }
    UnitMonitor &getMonitor() { return monitor; }

    // A device has written to the translation register.
    void translate(std::uint32_t device, std::uint32_t event);
    // Tell trace tools of an order that another chip has sent to this one, and that it has been carried out.
    void receivedOrder(const MessageOrder &order, std::uint8_t chip) const;
    void answersOrder(std::uint8_t chip) const { monitor.fire(UnitEvent::MultiChipForwardingLPICMDACKToDist, chip); }
    // Whether a message couldn't be translated, and software hasn't cleared that error yet.
    bool hasError() const { return errors & recordedError; }
    std::uint32_t number() const { return control >> 4 & 15; } // the number of this service in commands for guests
    std::function<void()> errorsChanged = [] {};
    // A reset that fires no trace event, to test checkpoints
    void forget();

private:
    using Words = std::array<std::uint64_t, 4>;
    static constexpr std::uint32_t recordedError = 1 << 4, moreErrors = 1 << 5; // GITS_STATUSR
    static std::span<const qx::FrameRow<InterruptTranslationService>> registerRows();
    std::uint32_t readGuestTableOwner() const;

    struct Device {
        unsigned eventBits;
        std::uint64_t table; // address of the device's table of events: only a key for them, nothing is stored there
    };
    struct Event {
        std::uint32_t interrupt;
        std::uint16_t target;            // number of a collection, or of a guest's virtual processor
        bool isForGuest = false;
        std::uint32_t doorbell = none;   // interrupt that the hypervisor gets while the guest is away
    };
    struct Guest {
        std::uint64_t pendingTable, core;
        unsigned idBits;
    };

    // The result of a command. Error records show it below the command's number.
    enum Outcome : std::uint32_t {
        Done = 0,
        WrongDevice = 0x01,
        WrongSize = 0x02,
        WrongCollection = 0x03,
        NoDevice = 0x04,
        WrongEvent = 0x05,
        WrongInterrupt = 0x06,
        NoEvent = 0x07,
        NoCollection = 0x09,
        NotMapped = 0x10,
        WrongGuest = 0x11,
        WrongGuestSize = 0x12,
        NoGuest = 0x14,
        NotForGuest = 0x15,
        NoOldGuest = 0x16,
        NoNewGuest = 0x17,
        // These are found only where errors are recorded.
        NoCore = 0x20,
        NoOtherCore = 0x21,
        CoreIsOff = 0x23, // the core has messages (LPIs) switched off
        OtherCoreIsOff = 0x24,
        Ignored = 0x888888,
        Unknown = 0xFFFFFF,
        Untold, // nothing to report, or the command has reported it already
    };
    // The result of a device's message, by the numbers of trace tools
    enum class Translation : std::uint32_t { Done = 0, WrongDevice = 1, NoDevice = 4, WrongEvent = 5, NoTarget = 9, NoEvent = 10, CoreIsOff = 11, NoCore = 13 };
    // Why a message couldn't be translated, as GITS_UMSIR shows it
    enum Reason : unsigned { IsOff = 0, WrongNumber = 2, UnknownDevice = 3, EventTooLarge = 4, UnknownEvent = 5, UnknownCollection = 7, UnknownGuest = 9 };

    // --- Registers
    std::uint32_t readControl(const qx::RegisterAccess &access);
    std::uint64_t readType() const;
    bool isQuiescent() const;
    void writeControl(std::uint32_t value);
    void writeQueue(std::uint64_t value);
    void writeQueueEnd(std::uint64_t value);
    void writeTable(unsigned index, std::uint64_t value);
    void writeErrors(std::uint32_t ones);
    void recordError(std::uint32_t device, std::uint32_t event, Reason reason);
    bool isEnabled() const { return control & 1; }
    qx::MemoryAttributes attributesOf(std::uint64_t base) const;

    // --- The command queue
    std::uint32_t queueSize() const { return ((queue & 0xFF) + 1) * 0x1000; }
    bool hasCommands() const;
    void processCommands();
    void processCommand();
    Outcome execute(const Words &command);
    void complete(unsigned command, Outcome outcome);
    void reportError(unsigned command, unsigned cause);
    void traceCommand(const Words &command) const;

    // --- Looking up what a command refers to; trace tools are told if it doesn't exist
    unsigned tableOf(TableType type) const;
    bool checkTable(TableType type, std::uint32_t index, const char *name);
    bool checkDevice(std::uint32_t device, const char *name);
    bool checkCollection(std::uint32_t collection, const char *name);
    bool checkEvent(std::uint32_t event, unsigned bits, const char *name) const;
    bool checkEventBits(unsigned bits, const char *name) const;
    unsigned lastCollection() const { return settings.collectionBits ? (2u << (settings.collectionBits - 1)) - 1 : 0xFFFF; }
    const Device *findDevice(std::uint32_t id) const;
    Event *findEvent(const Device &device, std::uint32_t event);
    const std::uint64_t *findCollection(std::uint16_t id) const;
    const Guest *findGuest(std::uint16_t id, const char *name = nullptr) const;
    std::optional<std::uint32_t> findCore(std::uint64_t target, const char *name) const;
    std::uint64_t addressOf(std::uint64_t target) const;
    std::uint64_t numberOrAddress(std::uint64_t target) const { return settings.findsCoresByAddress ? target : target >> 16; }
    // The error for a core that can't take messages. Cores of other chips are checked there.
    std::optional<Outcome> refusalOf(const std::optional<std::uint32_t> &core) const;

    // --- Commands
    Outcome mapDevice(const Words &command);
    Outcome mapCollection(const Words &command);
    Outcome mapEvent(const Words &command, std::uint32_t interrupt, const char *name);
    Outcome moveEvent(const Words &command);
    Outcome discardEvent(const Words &command);
    Outcome moveAll(const Words &command);
    Outcome invalidate(const Words &command);
    Outcome invalidateForGuest(std::uint32_t device, std::uint32_t number, const Event &event);
    Outcome invalidateAll(const Words &command);
    Outcome synchronize(const Words &command);

    // --- Commands for guests
    Outcome mapGuest(const Words &command);
    Outcome mapGuestEvent(const Words &command, std::uint32_t interrupt, const char *name);
    Outcome moveGuestEvent(const Words &command);
    Outcome moveGuest(const Words &command);
    void moveGuestEverywhere(const Words &command);
    Outcome synchronizeGuest(const Words &command);
    Outcome invalidateAllForGuest(const Words &command);
    Outcome configureGuest(const Words &command);
    Outcome ringAnew(const Words &command);
    void sendToGuest(std::uint16_t id, std::uint32_t interrupt);

    // --- Orders to redistributors. They may wait here until a message or software needs their effect.
    void order(const MessageOrder &order);
    void orderForGuest(std::uint16_t id, const Guest &guest, MessageOrder order);
    void release(std::size_t count);
    void releaseFor(std::uint32_t core);
    void carryOut(const MessageOrder &order);
    void traceRouting(const MessageOrder &order) const;
    void traceSending(const MessageOrder &order, std::uint8_t chip) const;

    Translation request(std::uint32_t device, std::uint32_t event, bool isSet, const char *name);
    Translation requestForGuest(std::uint32_t device, std::uint32_t number, const Event &event, bool isSet, const char *name);

    const Configuration &configuration;
    const Settings &settings;
    ControllerTables &memory;
    OrderReceiver &receiver;
    const Cores cores;
    const Services &all;
    const UnitMonitor &router;

    std::uint32_t control = 0;   // GITS_CTLR
    std::uint32_t functions = 0; // GITS_FCTLR
    std::uint64_t queue = 0;     // GITS_CBASER
    std::uint32_t writeOffset = 0, readOffset = 0;
    bool isStalled = false, hasRetried = false;
    std::array<std::uint64_t, tableCount> tables{}; // GITS_BASER
    std::uint32_t errors = 0;                       // GITS_STATUSR
    qx::MemoryPartition partition;
    std::uint64_t wrongMessage = 0;                 // GITS_UMSIR
    std::deque<MessageOrder> orders;

    std::map<std::uint32_t, Device> devices;
    std::map<std::pair<std::uint64_t, std::uint32_t>, Event> events; // by the device's table and the event's number
    std::map<std::uint16_t, std::uint64_t> collections;
    std::map<std::uint16_t, Guest> guests;

    Identification identification;
    UnitMonitor monitor;
    qx::RegisterFrame<InterruptTranslationService> frame;
};

}
