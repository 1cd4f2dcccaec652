#pragma once

#include "Core/Interrupts/ActivePriorities.h"

#include <array>
#include <cstdint>

class CoreStateRuvel;
namespace kq {
class ParameterMap;
}

namespace cp {
class SerializationInterface;
}

namespace GICv3 {

class CPUInterface;

// The CPU interface that the guest of a hypervisor sees (ICV registers). The hypervisor writes the interrupts that it has
// for the guest into list registers, and a maintenance interrupt tells it when to look at them (ICH registers).
class VirtualCPUInterface {
public:
    VirtualCPUInterface(const kq::ParameterMap &parameters, CoreStateRuvel &core, CPUInterface &physical);

    void reset();
    void serialize(const char *name, cp::SerializationInterface &serializer);

    // --- The hypervisor's registers
    std::uint32_t readICH_HCR() const { return control; }
    void writeICH_HCR(std::uint32_t value);
    std::uint32_t readICH_VTR() const;
    std::uint32_t readICH_VMCR() const { return guestControl; }
    void writeICH_VMCR(std::uint32_t value);
    std::uint32_t readICH_MISR() const;
    std::uint32_t readICH_EISR() const;
    std::uint32_t readICH_ELRSR() const;
    std::uint32_t readICH_APR(unsigned group, unsigned index) const { return active.read(group ? Group::NonSecureOne : Group::Zero, index); }
    void writeICH_APR(std::uint32_t value, unsigned group, unsigned index);
    std::uint64_t readICH_LR(unsigned index) const { return lists[index]; }
    void writeICH_LR(std::uint64_t value, unsigned index);

    // Which accesses of the guest the hypervisor handles itself
    bool trapsCommonRegisters() const { return control >> 10 & 1; }
    bool trapsGroup0Registers() const { return control >> 11 & 1; }
    bool trapsGroup1Registers() const { return control >> 12 & 1; }
    bool trapsDeactivation() const { return control >> 14 & 1; }

    // --- The guest's registers, those of both groups by the group's number
    std::uint32_t readICV_IAR(unsigned group);
    std::uint32_t peekICV_IAR(unsigned group) const;
    std::uint32_t readICV_HPPIR(unsigned group) const;
    void writeICV_EOIR(std::uint32_t id, unsigned group);
    void writeICV_DIR(std::uint32_t id);
    std::uint32_t readICV_RPR() const { return active.running(); }
    std::uint32_t readICV_BPR(unsigned group) const;
    void writeICV_BPR(std::uint32_t value, unsigned group);
    std::uint32_t readICV_PMR() const { return guestControl >> 24; }
    void writeICV_PMR(std::uint32_t value);
    std::uint32_t readICV_IGRPEN(unsigned group) const { return guestControl >> group & 1; }
    void writeICV_IGRPEN(std::uint32_t value, unsigned group);
    std::uint32_t readICV_CTLR() const;
    void writeICV_CTLR(std::uint32_t value);

    unsigned listRegisters() const { return listCount; }
    unsigned activePriorityRegisters() const { return active.registers(); }

private:
    static constexpr unsigned maxLists = 16;

    // The list register of the interrupt that the guest would take next, or listCount.
    unsigned findCandidate() const;
    bool isSignalled(unsigned candidate) const;
    unsigned preemptionLevel(unsigned priority, unsigned group) const;
    void deactivate(unsigned list);
    void countUnlisted(std::uint32_t id);
    template <class Matches>
    std::uint32_t listsThat(Matches matches) const;
    void setGuestControl(std::uint32_t value);
    void update();

    CoreStateRuvel &core;
    CPUInterface &physical;
    const unsigned listCount, priorityBits, lowestBinaryPoint;
    const bool longIds, hasDeactivationTrap;

    std::array<std::uint64_t, maxLists> lists{};
    std::uint32_t control = 0;      // ICH_HCR_EL2
    std::uint32_t guestControl = 0; // ICH_VMCR_EL2
    ActivePriorities active;
    bool irq = false, fiq = false, maintenance = false;
};

}
