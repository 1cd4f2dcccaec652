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

// The tightly coupled memories of a core. Each answers within a window of the core's addresses, in front of caches and bus.
class TightlyCoupledMemories {
public:
    // They are children of the owner. The records say what they are like after each reset.
    TightlyCoupledMemories(kq::Component &owner, const std::string &core, const CoreCacheConfiguration &configuration);

    // On the core's way to data and to instructions
    kq::Port &coreSide(bool isData) { return ways[isData].mapper->findPort("qxbus_s"); }
    kq::Port &busSide(bool isData) { return ways[isData].mapper->findPort("qxbus_m", 0); }

    std::size_t count() const { return memories.size(); }
    std::uint32_t getSize(std::size_t memory) const { return memories[memory].size; }
    // Up to the largest one
    void setSize(std::size_t memory, std::uint32_t size);
    std::uint32_t getLargestSize(std::size_t memory) const;
    // Where others reach a memory: addresses count from its start.
    kq::Port &memoryPort(std::size_t memory) { return memories[memory].slave->findPort("qxbus_s"); }
    // Debuggers find something better under its name.
    void hideFromDebuggers(std::size_t memory) { memories[memory].slave->unregisterOskiInterface(""); }
    qx::BusSlaveControl &contents(std::size_t memory) { return memories[memory].control; }
    // The memories also answer where this bit of an address is set.
    void setAlias(std::uint32_t bit) { alias = bit; }
    // Stands before a memory from then on; see there.
    CoupledMemoryGate &addGate(std::size_t memory, const std::string &traceName, std::uint32_t blockBytes);
    CoupledMemoryGate *getGate(std::size_t memory) { return memories[memory].gate.get(); }

    struct Window {
        std::uint32_t base = 0;
        bool isEnabled = false;
        bool isEnabledForHypervisor = false; // where buses tell that it is one
        bool operator==(const Window &) const = default;
    };
    const Window &getWindow(std::size_t memory) const { return memories[memory].window; }
    void setWindow(std::size_t memory, Window window);

    std::function<void()> onWindowChange;

    // What debuggers write goes to the memory, whether it is on or off, and to what lies behind it.
    void duplicateDebuggerWrites() { duplicator = std::make_unique<Duplicator>(*this); }

    // Only a hypervisor finds them.
    void hideFromGuests(bool areHidden);

    // Errors that a platform wants to happen. The answer is whether the range lies in the memory.
    bool setErrors(std::size_t memory, std::uint64_t offset, std::uint64_t length, qx::ErrorRanges::Error error);
    void clearErrors(std::size_t memory);
    std::function<void(bool isFatal)> onError;

    void reset();
    void serialize(cp::SerializationInterface &serializer);

private:
    struct Memory {
        kq::Component *slave = nullptr; // null: there never is anything
        std::uint32_t size = 0;
        qx::BusSlaveControl control;
        Window window;
        qx::ErrorRanges errors;
        std::unique_ptr<CoupledMemoryGate> gate; // or null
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
    std::uint64_t offsetIn(std::size_t memory, std::uint64_t address) const; // of its window, or beyond its size
    std::uint32_t route(qx::RemapRequest &request);
    void windowsChanged();

    const CoreCacheConfiguration &configuration;
    std::deque<Memory> memories;
    std::uint32_t alias = 0;
    bool areHiddenFromGuests = false;
    std::unique_ptr<Duplicator> duplicator; // or null
    Way ways[2]; // of instructions and of data
};
