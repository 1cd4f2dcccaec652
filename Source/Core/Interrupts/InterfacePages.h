#pragma once

#include "Core/Interrupts/CPUInterface.h"
#include "Bus/CoreWindow.h"
#include "Framework/Component.h"
#include "Framework/ComponentTrace.h"
#include "Framework/TraceSource.h"

#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace GICv3 {

// Gives software for version 2 of the interrupt controller access to the CPU interfaces of a cluster, in pages of memory at the cluster's
// peripheral base. Each core finds its own interface there. Other accesses to these addresses go on to the bus, or have no effect.
class InterfacePages final : public kq::Component {
public:
    // The parameters are those of the cluster.
    InterfacePages(const std::string &name, kq::SimulationContext *context, const kq::ParameterMap &parameters, std::vector<CPUInterface *> interfaces);

    static bool areWanted(const kq::ParameterMap &parameters);

    qx::CoreWindow &window(unsigned core) { return *windows[core]; }
    // Moves the pages to another address.
    void moveTo(std::uint64_t newBase);

private:
    enum class Owner { Bus, Own, Hypervisor, HypervisorOfOther, Guest };
    struct Area {
        std::uint64_t start, size;
        Owner owner;
        const char *name; // for trace tools
        const char *text; // for messages to the user
    };

    void askAgain();
    Area placeDistributor(const kq::ParameterMap &parameters);
    void checkGuestPages(std::uint64_t guest, std::uint64_t alias);
    void print() const;
    const Area *find(std::uint64_t offset) const;
    std::uint32_t route(qx::RemapRequest &request);
    qx::Tx_Result read(std::uint32_t core, qx::ReadTransaction transaction) { return access(core, transaction, false, false); }
    qx::Tx_Result debugRead(std::uint32_t core, qx::ReadTransaction transaction) { return access(core, transaction, false, true); }
    qx::Tx_Result write(std::uint32_t core, qx::WriteTransaction transaction) { return access(core, transaction, true, false); }
    qx::Tx_Result debugWrite(std::uint32_t core, qx::WriteTransaction transaction) { return access(core, transaction, true, true); }
    template <class Transaction>
    qx::Tx_Result access(std::uint32_t core, const Transaction &transaction, bool isWrite, bool isDebugger);

    std::uint64_t base;
    bool isPlaced = false; // moveTo has been called
    const std::uint64_t size;
    std::vector<Area> areas;
    const std::vector<CPUInterface *> interfaces; // by core
    std::vector<std::unique_ptr<qx::CoreWindow>> windows;

    kq::ComponentTrace traces;
    trace_source_t<std::uint64_t, bool, bool, std::uint64_t, trace_fixed_length_string<10>> decoded;
    struct PassedSource final : trace_source_t<std::uint64_t, bool> {
        using trace_source_t::trace_source_t;
        void activationChanged(bool) override { onChange(); }
        std::function<void()> onChange;
    } passed;
};

}
