#pragma once

#include "Framework/EventSource.h"
#include "VGIC/GIC.h"

#include <array>
#include <memory>
#include <string>

// What a stand-alone interrupt controller of version 2 tells trace tools.
class VGICTraces {
public:
    enum Event : std::uint8_t {
        // In the order of GIC::Frame
        InterfaceAccess, DistributorAccess, HypervisorAccess, GuestAccess,
        // In the order of GICSeverity
        TraceText, WarningText, ErrorText,
        FatalText, // tools look for it, but nothing is that bad
        LegacyFiqIn, LegacyIrqIn, SharedInput, Reset, Lock,
        IrqOut, FiqOut, WakeupIrq, WakeupFiq, VirtualIrq, VirtualFiq, Maintenance,
        Count
    };

    explicit VGICTraces(const GICStyle &style);

    // Once; the sources belong to whoever has this.
    void addTo(kq::ComponentTrace &registry);

    bool hearsTexts(GICSeverity severity) { return sources[eventOf(severity)]->isActive(); }
    template <class... Values>
    void fire(Event event, const Values &...values)
    {
        sources[event]->fire(values...);
    }
    // Texts are numbered, whether anybody hears them or not.
    void fireText(GICSeverity severity, const std::string &text);
    void fireAccess(GIC::Frame frame, const GIC::Access &access, unsigned offset, unsigned bytes, std::uint32_t value, bool isRead);

private:
    static unsigned eventOf(GICSeverity severity) { return TraceText + static_cast<unsigned>(severity); }

    std::array<std::unique_ptr<kq::EventSourceBase>, Count> sources;
    std::array<std::uint32_t, 3> textNumbers{};
};
