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

// Makes the atomic accesses to the fast RAM of real-time cores, with a read and a write. While tools want to see them, no core may
// make them itself.
class FastMemoryAtomics final : public kq::Component, public qx::RemapTransactionIntermediary {
public:
    FastMemoryAtomics(const std::string &instanceName, kq::SimulationContext *context);
    ~FastMemoryAtomics() override;

    bool isWatched() const { return performed.isActive(); }
    std::function<void()> onWatch; // or its end

    qx::Bus memory;

private:
    qx::Tx_Result interceptRead(std::uint64_t address, qx::TransactionRecord &record, Continuation &next) override;
    qx::Tx_Result interceptWrite(std::uint64_t address, qx::TransactionRecord &record, Continuation &next) override { return next.forward(address, record); }

    qx::TransactionGenerator accesses;
    kq::ComponentTrace traces;
    kq::WatchedSource performed;
    std::unique_ptr<kq::OskiBase> view;
};
