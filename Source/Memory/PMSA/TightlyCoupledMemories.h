#pragma once

#include "Bus/BusSlaveControl.h"
#include "Bus/ErrorRanges.h"
#include "Bus/QXBusMapperControl.h"
#include "Features/CoreCacheConfiguration.h"
#include "Framework/Component.h"
#include "Memory/PMSA/CoupledMemoryGate.h"

#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <string>

namespace cp {
class SerializationInterface;
}

// The tightly coupled memories of a core. Each answers accesses to a window of the core's addresses, before caches and buses do.
class TightlyCoupledMemories {
public:
    // The memories are children of the owner. The configuration has their state after a reset.
    TightlyCoupledMemories(kq::Component &owner, const std::string &core, const CoreCacheConfiguration &configuration);

    // The ports for the core's data and instruction accesses
    kq::Port &coreSide(bool isData) { return ways[isData].mapper->findPort("qxbus_s"); }
    kq::Port &busSide(bool isData) { return ways[isData].mapper->findPort("qxbus_m", 0); }

    std::size_t count() const { return memories.size(); }
    std::uint32_t getSize(std::size_t memory) const { return memories[memory].size; }
    // At most getLargestSize()
    void setSize(std::size_t memory, std::uint32_t size);
    std::uint32_t getLargestSize(std::size_t memory) const;
    // The port by which other masters access a memory. Addresses count from its start.
    kq::Port &memoryPort(std::size_t memory) { return memories[memory].slave->findPort("qxbus_s"); }
    // Removes the memory's own debug interface, because debuggers get a better one by the same name.
    void hideFromDebuggers(std::size_t memory) { memories[memory].slave->unregisterOskiInterface(""); }
    qx::BusSlaveControl &contents(std::size_t memory) { return memories[memory].control; }
    // Has the memories answer as well at addresses with this bit set.
    void setAlias(std::uint32_t bit) { alias = bit; }
    // Has accesses to a memory checked from now on: see CoupledMemoryGate.
    CoupledMemoryGate &addGate(std::size_t memory, const std::string &traceName, std::uint32_t blockBytes);
    CoupledMemoryGate *getGate(std::size_t memory) { return memories[memory].gate.get(); }

    struct Window {
        std::uint32_t base = 0;
        bool isEnabled = false;
        bool isEnabledForHypervisor = false; // for accesses that the bus marks as those of a hypervisor
        bool operator==(const Window &) const = default;
    };
    const Window &getWindow(std::size_t memory) const { return memories[memory].window; }
    void setWindow(std::size_t memory, Window window);

    std::function<void()> onWindowChange;

    // Has writes of debuggers go both to the coupled memory, even if it is disabled, and to the memory that it covers.
    void duplicateDebuggerWrites() { duplicator = std::make_unique<Duplicator>(*this); }

    // Whether only a hypervisor can access the memories.
    void hideFromGuests(bool areHidden);

    // Has accesses to a range cause errors, as the platform wants for tests. False if the range isn't in the memory.
    bool setErrors(std::size_t memory, std::uint64_t offset, std::uint64_t length, qx::ErrorRanges::Error error);
    void clearErrors(std::size_t memory);
    // Whether an access, by whatever master, fails because of such an error. Reports the error.
    bool failsAt(std::size_t memory, std::uint64_t offset) const;
    std::function<void(bool isFatal)> onError;

    void reset();
    void serialize(cp::SerializationInterface &serializer);

private:
    struct Memory {
        kq::Component *slave = nullptr; // null if the core can't have this memory
        std::uint32_t size = 0;
        qx::BusSlaveControl control;
        Window window;
        qx::ErrorRanges errors;
        std::unique_ptr<CoupledMemoryGate> gate; // null if accesses aren't checked
    };
    struct Way {
        kq::Component *mapper = nullptr;
        qx::QXBusMapperControl control;
    };
    class Duplicator final : public qx::RemapTransactionIntermediary {
    public:
        explicit Duplicator(TightlyCoupledMemories &memories) : memories(memories) {}
        qx::Tx_Result interceptRead(std::uint64_t address, qx::TransactionRecord &record, Continuation &next) override { return next.forward(address, record); }
        qx::Tx_Result interceptWrite(std::uint64_t address, qx::TransactionRecord &record, Continuation &next) override;

    private:
        TightlyCoupledMemories &memories;
    };
    std::uint64_t offsetIn(std::size_t memory, std::uint64_t address) const; // offset in the memory's window; beyond the memory's size if the address isn't there
    std::uint32_t route(qx::RemapRequest &request);
    void windowsChanged();

    const CoreCacheConfiguration &configuration;
    std::deque<Memory> memories;
    std::uint32_t alias = 0;
    bool areHiddenFromGuests = false;
    std::unique_ptr<Duplicator> duplicator; // null unless debuggers' writes are duplicated
    Way ways[2]; // for instructions and for data
};
