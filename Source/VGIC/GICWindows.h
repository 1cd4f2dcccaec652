#pragma once

#include "Bus/CoreWindow.h"
#include "VGIC/GIC.h"

#include <memory>
#include <string>
#include <vector>

namespace kq {
class ParameterMap;
}
class VGIC_Component;

// Makes a cluster's interrupt controller visible to the cluster's cores: accesses to the cluster's peripheral base go there instead of
// to the bus. Each core finds its own registers.
class GICWindows {
public:
    struct Kind {
        bool hasFramesOfOthers = false; // after its own hypervisor frame, a core finds those of all cores
        bool refusesReads = false;      // reads outside of the frames fail; otherwise they return zeros
    };
    // The parameters are those of the cluster.
    GICWindows(const std::string &name, const kq::ParameterMap &parameters, const Kind &kind, VGIC_Component &controller);

    // Moves the registers to another base address.
    void moveTo(std::uint64_t newBase);

    qx::CoreWindow &window(unsigned core) { return *windows[core]; }
    // Adds a window for other masters of the platform. A master whose number is a core's sees that core's registers, any other those of
    // the first core.
    qx::CoreWindow &addForOthers() { return add(byMaster); }

private:
    struct Frame {
        GIC::Frame frame;
        std::uint64_t start, size;
    };

    static constexpr std::uint32_t byMaster = ~0u;

    qx::CoreWindow &add(std::uint32_t core);
    std::uint32_t route(qx::RemapRequest &request);
    template <class Transaction, class Access>
    qx::Tx_Result access(std::uint32_t core, Transaction transaction, const Access &access);
    qx::Tx_Result read(std::uint32_t core, qx::ReadTransaction transaction);
    qx::Tx_Result debugRead(std::uint32_t core, qx::ReadTransaction transaction);
    qx::Tx_Result write(std::uint32_t core, qx::WriteTransaction transaction);

    const std::string name;
    VGIC_Component &controller;
    const Kind kind;
    std::uint64_t base;
    const std::uint64_t size;
    const std::vector<Frame> frames;
    std::vector<std::unique_ptr<qx::CoreWindow>> windows;
};
