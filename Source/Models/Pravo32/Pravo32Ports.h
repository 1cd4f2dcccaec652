#pragma once

#include "Bus/Bus.h"
#include "Framework/Signal.h"

#include <array>
#include <cstdint>
#include <vector>

namespace kq {
class Component;
}
class Pravo32Registers;
class VGIC_Component;

// The ports that only clusters of 32-bit products have.
class Pravo32Ports {
public:
    static constexpr std::uint32_t maxCores = 4;

    // Without an interrupt controller of its own the cluster has none of its outputs.
    Pravo32Ports(kq::Component &cluster, qx::Bus &busMaster, std::vector<Pravo32Registers *> registers, VGIC_Component *controller);

    // What the interrupt controller tells a core.
    void driveInterrupts(std::uint32_t core, bool irq, bool fiq);

private:
    void onLineLength(kq::Signal::State level);
    void onLevel2Reset(kq::Signal::State level);
    void onLock(kq::Signal::State level);

    const std::vector<Pravo32Registers *> registers;
    VGIC_Component *const controller;
    std::array<kq::Signal, maxCores> irqOutputs, fiqOutputs; // "irqout", "fiqout"
    kq::Signal lineLength;                                   // "iminln"
    kq::Signal level2Reset, lock;                            // "l2reset", "cfgsdisable"
};
