#pragma once

#include <array>
#include <cstdint>
#include <functional>

namespace cp {
class SerializationInterface;
}

// What the guest of a hypervisor takes for the interface of its core to the interrupt controller. The hypervisor writes
// the interrupts that it has for the guest into list registers; a maintenance interrupt tells when it should look at them.
class GICVirtualInterface {
public:
    static constexpr unsigned listRegisters = 4;

    struct Outputs {
        bool irq = false, fiq = false, maintenance = false;
        bool operator==(const Outputs &) const = default;
    };
    using Drive = std::function<void(const Outputs &)>;
    // Ends a physical interrupt that the guest has handled.
    using Deactivate = std::function<void(unsigned id)>;

    GICVirtualInterface(Drive drive, Deactivate deactivate)
        : drive(std::move(drive))
        , deactivatePhysical(std::move(deactivate))
    {
    }

    void reset();
    void serialize(cp::SerializationInterface &serializer);

    // The hypervisor's registers (GICH), and the guest's (GICV).
    std::uint32_t readControl(unsigned offset) const;
    void writeControl(unsigned offset, std::uint32_t value);
    std::uint32_t readInterface(unsigned offset, bool isDebugger);
    void writeInterface(unsigned offset, std::uint32_t value);

private:
    static constexpr unsigned none = 1023, otherGroup = 1022, endOfInterrupts = 1020;

    // The list register of the interrupt that the guest would take next, or listRegisters.
    unsigned findCandidate() const;
    bool isSignalled(unsigned candidate) const;
    std::uint32_t viewOf(std::uint32_t list, bool aliased) const;
    std::uint32_t highestPending(bool aliased) const;
    std::uint32_t acknowledge(bool aliased, bool isDebugger);
    void end(std::uint32_t value);
    void deactivate(unsigned id, bool isCounted);
    std::uint32_t maintenanceReasons() const;
    template <class Matches>
    std::uint32_t listsThat(Matches matches) const;
    void update();

    const Drive drive;
    const Deactivate deactivatePhysical;

    std::array<std::uint32_t, listRegisters> lists{};
    std::uint32_t control = 0;          // GICH_HCR
    std::uint32_t guestControl = 0;     // GICV_CTLR
    unsigned priorityMask = 0;          // of 32 levels, as all priorities here
    std::array<unsigned, 2> binaryPoint{2, 3};
    std::uint32_t activePriorities = 0; // a bit for each
    Outputs outputs;
};
