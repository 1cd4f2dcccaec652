#pragma once

#include "Bus/Bus.h"
#include "Bus/RemapTransactionIntermediary.h"
#include "Bus/TransactionGenerator.h"
#include "Framework/Component.h"
#include "Framework/ComponentTrace.h"
#include "Framework/WatchedSource.h"

#include <cstdint>
#include <functional>
#include <memory>

namespace kq {
class OskiBase;
}

// Performs the atomic accesses of real-time cores to their fast RAM, as a read and a write. While trace tools watch these accesses, cores
// may not perform them directly in host memory.
class FastMemoryAtomics final : public kq::Component, public qx::RemapTransactionIntermediary {
public:
    FastMemoryAtomics(const std::string &instanceName, kq::SimulationContext *context);
    ~FastMemoryAtomics() override;

    bool isWatched() const { return performed.isActive(); }
    std::function<void()> onWatch; // trace tools begin or end to watch the accesses

    qx::Bus memory;

private:
    qx::Tx_Result interceptRead(std::uint64_t address, qx::TransactionRecord &record, Continuation &next) override;
    qx::Tx_Result interceptWrite(std::uint64_t address, qx::TransactionRecord &record, Continuation &next) override { return next.forward(address, record); }

    qx::TransactionGenerator accesses;
    kq::ComponentTrace traces;
    kq::WatchedSource performed;
    std::unique_ptr<kq::OskiBase> view;
};
