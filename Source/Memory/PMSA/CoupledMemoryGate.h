#pragma once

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

// Stands before a coupled memory. Software may divide it into blocks and say which of them the Non-secure state owns: the other
// state finds nothing there. Trace tools see the accesses.
class CoupledMemoryGate final : public qx::RemapTransactionIntermediary {
public:
    // Blocks of no bytes: the memory isn't divided.
    CoupledMemoryGate(const std::string &traceName, std::uint32_t memoryBytes, std::uint32_t blockBytes);

    bool hasBlocks() const { return blockBytes != 0; }
    // Nothing passes unseen.
    bool isNeeded() { return hasBlocks() || isTraced(); }
    enum Path : std::uint64_t { OfCore, OfOtherMasters }; // the intermediary's argument; the latter never fail

    qx::Tx_Result interceptRead(std::uint64_t offset, qx::TransactionRecord &record, Continuation &next) override;
    qx::Tx_Result interceptWrite(std::uint64_t offset, qx::TransactionRecord &record, Continuation &next) override;

    // From now on. False when it did already.
    bool countAccesses()
    {
        if (std::exchange(isCounted, true))
            return false;
        onChange();
        return true;
    }
    std::uint64_t getAccessCount() const { return accessCount; }

    // The last access that it kept from the memory failed.
    bool hasRefused() const { return refused; }

    void reset();
    void serialize(cp::SerializationInterface &serializer);
    void publishTraceSources(kq::ComponentTrace &registry);
    std::function<void()> onChange; // Accesses may take another way from now on.

    // --- Registers
    std::uint32_t readConfiguration() const;
    std::uint32_t readControl() const { return control; }
    void writeControl(std::uint32_t value);
    std::uint32_t readOwners(std::uint32_t word) const { return word < owners.size() ? owners[word] : 0; }
    void writeOwners(std::uint32_t word, std::uint32_t value);

private:
    enum Control : std::uint32_t { FailsAccesses = 1, controlBits = 3 };
    enum class Verdict { Passes, IsIgnored, Fails };

    bool isTraced() { return isCounted || accesses.isActive() || ignoredAccesses.isActive(); }
    Verdict judge(std::uint64_t offset, const qx::MemoryAttributes &attributes) const;
    template <bool isRead>
    qx::Tx_Result intercept(std::uint64_t offset, qx::TransactionRecord &record, Continuation &next);

    const std::uint32_t blockBytes, blockCount;
    std::uint32_t control = controlBits;
    bool refused = false, isCounted = false;
    std::uint64_t accessCount = 0;
    std::vector<std::uint32_t> owners; // a bit for each block of the Non-secure state
    struct Source : kq::EventSourceBase {
        Source(CoupledMemoryGate &gate, const char *name, std::span<const kq::TraceField> fields);
        void activationChanged(bool) override { gate.onChange(); }
        CoupledMemoryGate &gate;
    };
    const std::string name, ignoredName;
    Source accesses, ignoredAccesses;
};
