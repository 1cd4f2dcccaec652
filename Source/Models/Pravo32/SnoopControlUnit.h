#pragma once

#include "Bus/Bus.h"
#include "Bus/QXBusMapper.h"
#include "Bus/QXBusMapperControl.h"
#include "Bus/RegisterFrame.h"
#include "Framework/SerializationInterface.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <vector>

// Shows which cores of a cluster take part in coherency, decides which of them may access the cluster's private units, and sends the
// accesses to some windows of addresses to buses of their own.
class SnoopControlUnit {
public:
    struct Kind {
        bool isOfRProfile = false;  // software can't move the windows, one of which is for peripherals
        std::uint32_t switches = 0; // bits that software can set in the control register; the first enables the unit
        std::uint32_t errorSwitches = 0; // further ones, if the unit corrects errors
        unsigned fastPorts = 0;     // windows that lead to the peripherals of one core each
    };
    // Accesses outside all windows go to the first output, except where cores share two buses: see route().
    SnoopControlUnit(kq::Component &cluster, unsigned cores, const Kind &kind, std::span<qx::Bus *const> outputs);

    static constexpr std::size_t mainWindow = 0, peripheralWindow = 1, fastWindows = 2, windowCount = 6;
    // The windows that take effect at a reset
    struct Window {
        std::uint32_t start = 0, end = 0;
        bool contains(std::uint64_t address) const { return address >= start && address <= end; }
    };
    std::array<Window, windowCount> windowsAtReset;
    bool filtersAtReset = false;
    bool hasErrorSwitches = true; // from the next reset on
    std::vector<const std::uint32_t *> masters; // the numbers of the cores on the bus, which resets may change

    void reset();
    void serialize(cp::SerializationInterface &serializer);
    // Where the cluster's accesses arrive
    kq::Port &getInput() const { return mapper->findPort("qxbus_s"); }

    void setCoherent(unsigned core, bool isCoherent);
    void setCacheSize(unsigned core, std::uint32_t bytes); // 0 without a cache
    void setPowerStatusAtReset(unsigned core, std::uint32_t status);

    // Non-secure software may use a core's private timer, and the global one.
    std::function<void(unsigned core, bool ofPrivateTimer, bool ofGlobalTimer)> onTimerPermission;
    std::function<void(unsigned core, std::uint32_t status)> onPowerStatus;

    qx::RegisterFrame<SnoopControlUnit> registers;

    // --- What the registers do. The requester is the number of the core.
    std::uint32_t control = 0, configuration, powerStatus = 0, access = 0xF, secureAccess = 0;
    void writeControl(std::uint64_t value);
    void writePowerStatus(std::uint64_t value);
    template <std::uint32_t Window::*bound, std::size_t first> std::uint64_t readWindow(unsigned index) const { return windows[first + index].*bound; }
    template <std::uint32_t Window::*bound> void writeWindow(std::uint64_t value);
    void writeSecureAccess(std::uint64_t value);
    void ignore(std::uint64_t) {}

private:
    static constexpr std::uint32_t FilterEnable = 2;

    std::uint32_t route(qx::RemapRequest &request);

public:
    const Kind kind;

private:
    const unsigned cores;
    std::uint32_t writableControl = 0;
    std::array<Window, windowCount> windows;
    std::uint32_t powerStatusAtReset = 0;
    qx::QXBusMapper *const mapper; // a child of the cluster
    qx::QXBusMapperControl mapperControl;
};
