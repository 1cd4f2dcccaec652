#pragma once

#include "Bus/RemapRequest.h"
#include "Bus/RemapTransactionIntermediary.h"
#include "Framework/EventSource.h"

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <utility>
#include <vector>

namespace cp {
class SerializationInterface;
}
namespace kq {
class ComponentTrace;
}

// Checks accesses to a tightly coupled memory. Software can divide the memory into blocks and choose which security state owns each: the
// other state can't access it. Trace tools see the accesses.
class CoupledMemoryGate final : public qx::RemapTransactionIntermediary {
public:
    // blockBytes is 0 if the memory isn't divided.
    CoupledMemoryGate(const std::string &traceName, std::uint32_t memoryBytes, std::uint32_t blockBytes);

    bool hasBlocks() const { return blockBytes != 0; }
    // Whether accesses must go through here: to be checked or traced.
    bool isNeeded() { return hasBlocks() || isTraced(); }
    enum Path : std::uint64_t { OfCore, OfOtherMasters }; // refused accesses of other masters don't fail, but are ignored
    // Has the accesses to a page go through here. It has been decided where in the memory the page lies.
    void interpose(qx::RemapRequest &request, Path path);

    qx::Tx_Result interceptRead(std::uint64_t offset, qx::TransactionRecord &record, Continuation &next) override;
    qx::Tx_Result interceptWrite(std::uint64_t offset, qx::TransactionRecord &record, Continuation &next) override;

    // Begins to count accesses, for performance counters. False if they were counted already.
    bool countAccesses()
    {
        if (std::exchange(isCounted, true))
            return false;
        onChange();
        return true;
    }
    std::uint64_t getAccessCount() const { return accessCount; }

    // For the cause of a fault: whether the last access that was refused here failed, and wasn't just ignored.
    bool hasRefused() const { return refused; }

    void reset();
    void serialize(cp::SerializationInterface &serializer);
    void publishTraceSources(kq::ComponentTrace &registry);
    std::function<void()> onChange; // isNeeded() or the owner of a block may have changed: pages must be mapped again

    // --- Registers
    std::uint32_t readConfiguration() const;
    std::uint32_t readControl() const { return control; }
    void writeControl(std::uint32_t value);
    std::uint32_t readOwners(std::uint32_t word) const { return word < owners.size() ? owners[word] : 0; }
    void writeOwners(std::uint32_t word, std::uint32_t value);

private:
    enum Control : std::uint32_t { FailsAccesses = 1, controlBits = 3 }; // the other bit has no effect
    enum class Verdict { Passes, IsIgnored, Fails };

    bool isTraced() { return isCounted || accesses.isActive() || ignoredAccesses.isActive(); }
    Verdict judge(std::uint64_t offset, const qx::MemoryAttributes &attributes) const;
    template <bool isRead>
    qx::Tx_Result intercept(std::uint64_t offset, qx::TransactionRecord &record, Continuation &next);

    const std::uint32_t blockBytes, blockCount;
    std::uint32_t control = controlBits;
    bool refused = false, isCounted = false;
    std::uint64_t accessCount = 0;
    std::vector<std::uint32_t> owners; // a bit for each block: set if the Non-secure state owns it
    struct Source : kq::EventSourceBase {
        Source(CoupledMemoryGate &gate, const char *name, std::span<const kq::TraceField> fields);
        void activationChanged(bool) override { gate.onChange(); }
        CoupledMemoryGate &gate;
    };
    const std::string name, ignoredName;
    Source accesses, ignoredAccesses;
};
