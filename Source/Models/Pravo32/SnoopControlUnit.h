#pragma once

#include "Bus/Bus.h"
#include "Bus/QXBusMapper.h"
#include "Bus/QXBusMapperControl.h"
#include "Bus/RegisterFrame.h"
#include "Framework/SerializationInterface.h"

#include <cstdint>
#include <functional>

// Tells the cores of a cluster which of them take part in coherency, decides who of them may do what with the cluster's
// private units, and sends the accesses of a window to a bus of its own.
class SnoopControlUnit {
public:
    // Some products can switch more on and off, without effect here.
    SnoopControlUnit(kq::Component &cluster, unsigned cores, std::uint32_t switches, qx::Bus &mainBus, qx::Bus &filteredBus);

    // What a reset makes of the window
    struct Filter {
        std::uint32_t start = 0, end = 0;
        bool isEnabled = false;
    };
    Filter filterAtReset;

    void reset();
    void serialize(cp::SerializationInterface &serializer);
    // Where the cluster's accesses arrive
    kq::Port &getInput() const { return mapper->findPort("qxbus_s"); }

    void setCoherent(unsigned core, bool isCoherent);
    // In codes: 16, 32 or 64 KB
    void setTagSize(unsigned core, std::uint32_t code);
    void setPowerStatusAtReset(unsigned core, std::uint32_t status);

    // Non-secure software may use a core's private timer, and the global one.
    std::function<void(unsigned core, bool ofPrivateTimer, bool ofGlobalTimer)> onTimerPermission;
    std::function<void(unsigned core, std::uint32_t status)> onPowerStatus;

    qx::RegisterFrame<SnoopControlUnit> registers;

    // --- What the registers do. The requester is the number of the core.
    std::uint32_t control = 0, configuration, powerStatus = 0, filterStart = 0, filterEnd = 0, access = 0xF, secureAccess = 0;
    void writeControl(std::uint64_t value);
    void writePowerStatus(std::uint64_t value);
    void writeFilterStart(std::uint64_t value) { setFilter(static_cast<std::uint32_t>(value), filterEnd); }
    void writeFilterEnd(std::uint64_t value) { setFilter(filterStart, static_cast<std::uint32_t>(value)); }
    void writeSecureAccess(std::uint64_t value);
    void ignore(std::uint64_t) {}

private:
    enum Control : std::uint32_t { IsOn = 1, FilterEnable = 2 };

    void setFilter(std::uint32_t start, std::uint32_t end);
    std::uint32_t route(qx::RemapRequest &request);

    const unsigned cores;
    const std::uint32_t writableControl;
    std::uint32_t powerStatusAtReset = 0;
    qx::QXBusMapper *const mapper; // a child of the cluster
    qx::QXBusMapperControl mapperControl;
};
