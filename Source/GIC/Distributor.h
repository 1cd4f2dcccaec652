#pragma once

#include "GIC/DistributorInterruptSet.h"
#include "GIC/Redistributor.h"

#include <memory>
#include <vector>

namespace cp {
class SerializationInterface;
}

namespace GICv3 {

class QXBusMaster;

// The part of the interrupt controller that all cores share: it has the shared interrupts, chooses a core for each, and
// takes interrupts that software sends to where they belong. Interrupts are routed by affinity only.
class Distributor {
public:
    struct Configuration {
        unsigned sharedInterrupts = 224;
        unsigned priorityBits = 5;
        bool hasTwoSecurityStates = true;
        bool hasAffinity3 = false;
        std::uint32_t identification = 0; // GICD_IIDR
        // Interrupts that devices send as messages (LPIs), and that software may send through the redistributors' registers
        bool hasMessages = false, hasDirectMessages = false;
        unsigned idBits = 16;
    };

    Distributor(const Configuration &configuration, QXBusMaster &memory);
    Distributor(const Distributor &) = delete;
    Distributor &operator=(const Distributor &) = delete;

    // Before anything else, in the order of their frames.
    Redistributor &addRedistributor(std::uint32_t affinity, std::uint32_t number);
    const std::vector<std::unique_ptr<Redistributor>> &getRedistributors() const { return redistributors; }

    void reset();
    // With all redistributors
    void serialize(cp::SerializationInterface &serializer);
    void setSharedInput(std::uint32_t id, bool level);

    // --- Registers, in words
    static constexpr unsigned frameSize = 0x10000;
    std::uint32_t read(unsigned offset, bool nonSecure) const;
    void write(unsigned offset, std::uint32_t value, unsigned bytes, bool nonSecure);
    // The identification registers at the end of each frame, which differ only in the part number
    static constexpr unsigned identificationOffset = 0xFFD0;
    static std::uint32_t readIdentification(unsigned offset, unsigned part);

    // --- For the redistributors
    bool hasSecurity() const { return configuration.hasTwoSecurityStates && !(control & securityDisabled); }
    GroupFlags enabledGroups() const;
    const Configuration &getConfiguration() const { return configuration; }
    QXBusMaster &getMemory() { return memory; }
    void sendSGI(const Redistributor &source, const Command &request);
    // What a core did with an interrupt
    void activated(std::uint32_t id, const Redistributor &core);
    void released(std::uint32_t id, const Redistributor &core);
    void deactivated(std::uint32_t id, GroupFlags allowed);
    // A core has fallen asleep or woken up, or has switched groups on or off.
    void coreChanged();

private:
    enum Control : std::uint32_t {
        EnableGroup0 = 1,
        EnableGroup1NonSecure = 2,
        EnableGroup1Secure = 4,
        affinityRouting = 3 << 4,
        securityDisabled = 1 << 6,
    };
    struct Route {
        std::uint32_t affinity = 0;
        bool toAny = false;
        Redistributor *offeredTo = nullptr;
        const Redistributor *lastTaker = nullptr;
    };

    Route &routeOf(std::uint32_t id) { return routes[id - firstShared]; }
    void writeControl(std::uint32_t value, bool nonSecure);
    std::uint32_t readControl(bool nonSecure) const;
    std::uint32_t readType() const;
    bool mayRoute(std::uint32_t id, bool nonSecure) const;
    void setByMessage(std::uint32_t id, bool on, bool nonSecure);

    void offerInterrupt(std::uint32_t id);
    void withdrawInterrupt(std::uint32_t id);
    Redistributor *chooseCore(const Route &route, Group group) const;

    const Configuration configuration;
    QXBusMaster &memory;
    DistributorInterruptSet interrupts;
    std::vector<Route> routes; // of the shared interrupts
    std::vector<std::unique_ptr<Redistributor>> redistributors;
    std::uint32_t control = 0; // GICD_CTLR
};

}
