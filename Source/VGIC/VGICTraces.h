#pragma once

#include "Framework/EventSource.h"
#include "VGIC/GIC.h"

#include <array>
#include <memory>
#include <string>

// The trace events of an interrupt controller of version 2 that is a component of its own.
class VGICTraces {
public:
    enum Event : std::uint8_t {
        // In the order of GIC::Frame
        InterfaceAccess, DistributorAccess, HypervisorAccess, GuestAccess,
        // In the order of GICSeverity
        TraceText, WarningText, ErrorText,
        FatalText, // never fired, but tools expect it
        LegacyFiqIn, LegacyIrqIn, SharedInput, Reset, Lock,
        IrqOut, FiqOut, WakeupIrq, WakeupFiq, VirtualIrq, VirtualFiq, Maintenance,
        Count
    };

    explicit VGICTraces(const GICStyle &style);

    // To be called once. The registry uses sources that belong to this object.
    void addTo(kq::ComponentTrace &registry);

    bool hearsTexts(GICSeverity severity) { return sources[eventOf(severity)]->isActive(); }
    template <class... Values>
    void fire(Event event, const Values &...values)
    {
        sources[event]->fire(values...);
    }
    // Texts are counted even if no tool follows them.
    void fireText(GICSeverity severity, const std::string &text);
    void fireAccess(GIC::Frame frame, const GIC::Access &access, unsigned offset, unsigned bytes, std::uint32_t value, bool isRead);

private:
    static unsigned eventOf(GICSeverity severity) { return TraceText + static_cast<unsigned>(severity); }

    std::array<std::unique_ptr<kq::EventSourceBase>, Count> sources;
    std::array<std::uint32_t, 3> textNumbers{};
};
