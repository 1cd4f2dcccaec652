#pragma once

#include "VGIC/GICReporter.h"
#include "VGIC/Style.h"

#include <array>
#include <cstdint>
#include <functional>
#include <string>
#include <vector>

namespace cp {
class SerializationInterface;
}

// The interface that a core offers to the guest of a hypervisor: to the guest, it looks like that to the real interrupt controller.
// The hypervisor writes the guest's interrupts into list registers, and gets a maintenance interrupt when these need attention.
class GICVirtualInterface {
public:
    struct Outputs {
        bool irq = false, fiq = false, maintenance = false;
        bool operator==(const Outputs &) const = default;
    };
    using Changed = std::function<void()>; // called when the outputs have changed
    // What has become of the physical interrupt behind one that the guest has ended. Refused: it is Secure.
    enum class Deactivated : std::uint8_t { Refused, WasInactive, Done };
    using Deactivate = std::function<Deactivated(unsigned id)>;
    using IsSecure = std::function<bool(unsigned id)>;

    GICVirtualInterface(unsigned core, const GICStyle &style, const GICMessages &messages, Changed changed, Deactivate deactivate, IsSecure isSecure);

    void reset();
    void serialize(cp::SerializationInterface &serializer);
    const Outputs &getOutputs() const { return outputs; }

    // The hypervisor's registers (GICH), and the guest's (GICV).
    std::uint32_t readControl(unsigned offset) const;
    void writeControl(unsigned offset, std::uint32_t value);
    std::uint32_t readInterface(unsigned offset, bool isDebugger);
    void writeInterface(unsigned offset, std::uint32_t value);

private:
    static constexpr unsigned none = 1023, otherGroup = 1022, endOfInterrupts = 1020;

    // The list register with the interrupt that the guest would take next; lists.size() if there is none.
    unsigned findCandidate() const;
    bool isSignalled(unsigned candidate) const;
    std::uint32_t viewOf(std::uint32_t list, bool aliased) const;
    std::uint32_t highestPending(bool aliased) const;
    std::uint32_t acknowledge(bool aliased, bool isDebugger);
    std::uint32_t maintenanceReasons() const;
    template <class Matches>
    std::uint64_t listsThat(Matches matches) const;
    void writeList(unsigned number, std::uint32_t value);
    void update();

    // --- Ends of interrupts
    enum class Ending : std::uint8_t { End, AliasedEnd, Deactivation };
    void end(std::uint32_t value, Ending how);
    void complete(std::uint32_t value, Ending how, bool isCounted);
    void reportCompletion(const std::vector<unsigned> &matching, std::uint32_t value, Ending how) const;
    std::string print(const std::vector<unsigned> &numbers) const;

    const unsigned core;
    const GICStyle &style;
    const GICMessages &messages;
    const Changed changed;
    const Deactivate deactivatePhysical;
    const IsSecure isSecure;

    std::vector<std::uint32_t> lists;
    std::uint32_t control = 0;      // GICH_HCR
    std::uint32_t guestControl = 0; // GICV_CTLR
    unsigned priorityMask = 0;      // priorities have 32 levels here
    static constexpr unsigned smallestBinaryPoint = 2;
    std::array<unsigned, 2> binaryPoint{smallestBinaryPoint, smallestBinaryPoint + 1};
    std::uint32_t activePriorities = 0; // a bit for each priority level
    Outputs outputs;
};
