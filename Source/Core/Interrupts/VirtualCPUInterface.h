#pragma once

#include "Bus/RegisterFrame.h"
#include "Core/Interrupts/AccessMonitor.h"
#include "Core/Interrupts/ActivePriorities.h"

#include <array>
#include <cstdint>
#include <map>
#include <span>
#include <utility>

class CoreStateRuvel;
namespace kq {
class ParameterMap;
}

namespace cp {
class SerializationInterface;
}

namespace GICv3 {

class CPUInterface;

// The virtual CPU interface of a hypervisor's guest (ICV registers, or GICV in memory). The hypervisor writes the interrupts that it has
// for the guest to list registers, and gets a maintenance interrupt when it has to look at them (ICH registers, or GICH in memory). The
// redistributor can also give the guest interrupts directly.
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
    std::uint32_t readICH_EISR() const { return static_cast<std::uint32_t>(endedLists()); }
    std::uint32_t readICH_ELRSR() const { return static_cast<std::uint32_t>(emptyLists()); }
    std::uint32_t readICH_APR(unsigned group, unsigned index) const;
    void writeICH_APR(std::uint32_t value, unsigned group, unsigned index);
    std::uint64_t readICH_LR(unsigned index) const
    {
        const auto late = writtenLists.find(index);
        return late == writtenLists.end() ? lists[index] : late->second;
    }
    void writeICH_LR(std::uint64_t value, unsigned index);

    // Which of the guest's accesses trap to the hypervisor
    bool trapsCommonRegisters() const { return control >> 10 & 1; }
    bool trapsGroup0Registers() const { return control >> 11 & 1; }
    bool trapsGroup1Registers() const { return control >> 12 & 1; }
    bool trapsDeactivation() const { return control >> 14 & 1; }

    // --- The guest's registers. Those that both groups have are selected by the group's number.
    // Reading takes the interrupt, unless a debugger reads.
    std::uint32_t readICV_IAR(unsigned group, bool takes);
    std::uint32_t readICV_NMIAR1(bool takes);
    std::uint32_t readICV_HPPIR(unsigned group) const;
    void writeICV_EOIR(std::uint32_t id, unsigned group) { end(id, 1u << group, group ? "ICV_EOIR1_EL1" : "ICV_EOIR0_EL1"); }
    void writeICV_DIR(std::uint32_t id) { deactivateById(id, false); }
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
    std::uint64_t listAt(unsigned index) const { return lists[index]; }
    unsigned activePriorityRegisters() const { return active.registers(); }
    bool hasLongIds() const { return longIds; }
    std::uint64_t readInjected() const { return injected; }

    // --- An interrupt that the redistributor gives directly to the guest
    void receiveInterrupt(std::uint32_t id, bool isGroup1, std::uint8_t priority);
    void withdrawInterrupt(std::uint32_t id);
    // Gives the interrupt back to the redistributor.
    void returnInterrupt();

    void update();
    void coreChanged()
    {
        if (control & 1 && seenState != coreState())
            update();
    }
    void systemRegistersChanged() { setGuestControl(guestControl); }

    // --- Writes that wait for a barrier
    struct Settings {
        std::uint32_t control, guestControl;
    };
    Settings getSettings() const { return {control, guestControl}; }
    void setSettings(const Settings &settings)
    {
        control = settings.control;
        guestControl = settings.guestControl;
    }
    bool hasWrittenLists() const { return !writtenLists.empty(); }
    void applyWrittenLists();
    void settingsChanged();
    void forgetOutputs() { maintenance = false; }

private:
    static constexpr unsigned maxLists = 64;
    static std::span<const qx::FrameRow<VirtualCPUInterface>> hypervisorRows();
    static std::span<const qx::FrameRow<VirtualCPUInterface>> guestRows();

    // The interrupt that the guest would take next: the number of a list register, listCount for the redistributor's interrupt, or nothing.
    static constexpr unsigned nothing = ~0u;
    unsigned findCandidate() const;
    std::uint64_t candidateAt(unsigned place) const { return place == listCount ? injected : lists[place]; }
    bool isSignalled(unsigned candidate) const;
    unsigned preemptionLevel(unsigned priority, unsigned group) const;
    void take(unsigned candidate);
    void checkOthers(unsigned taken, std::uint64_t list) const;
    // Ends an interrupt of one of these groups, a bit for each. For software of version 2, the number contains the sender.
    void end(std::uint32_t id, unsigned groups, const char *reg, bool isLegacy = false);
    void deactivateById(std::uint32_t id, bool isLegacy);
    std::uint32_t idFor(std::uint64_t list, bool isLegacy) const;
    void deactivate(unsigned list);
    void countUnlisted(std::uint32_t id);
    // The group whose active priorities count. A guest without system registers has only one set of them.
    Group priorityGroup(unsigned group) const;
    bool canReceive() const;
    // The part of the core's state on which the signals to the guest depend
    unsigned coreState() const;
    // The list registers that match, a bit for each
    template <class Matches>
    std::uint64_t listsThat(Matches matches) const;
    std::uint64_t endedLists() const; // those whose end the hypervisor wants to know of
    std::uint64_t emptyLists() const;
    void setGuestControl(std::uint32_t value);

    // --- In memory
    std::uint64_t fitList(std::uint64_t value) const;
    void setList(std::uint64_t list, unsigned index);
    std::uint32_t readListPage(unsigned index) const;
    void writeListPage(std::uint32_t value, unsigned index);
    std::uint32_t acknowledgePage(bool onlyGroup1, bool takes);
    std::uint32_t pendingPage(bool onlyGroup1) const;
    void writeControlPage(std::uint32_t value);

    CoreStateRuvel &core;
    CPUInterface &physical;
    const unsigned listCount, priorityBits, lowestBinaryPoint;
    const bool longIds, hasDeactivationTrap, canMaskInjected, reportsErrors, countsSGIs, hasFixedFiqEnable;

    std::array<std::uint64_t, maxLists> lists{};
    std::map<unsigned, std::uint64_t> writtenLists; // delayed writes that wait for a barrier
    std::uint64_t injected = 0;     // the interrupt that the redistributor has given, in the format of a list register
    std::uint32_t control = 0;      // ICH_HCR_EL2
    std::uint32_t guestControl = 0; // ICH_VMCR_EL2
    ActivePriorities active;
    bool irq = false, fiq = false, maintenance = false;
    static constexpr unsigned unknownState = ~0u;
    unsigned seenState = unknownState; // coreState() at the last update
    std::uint32_t tracedReasons = 0; // reasons of the maintenance interrupt, as reported last

public:
    AccessMonitor hypervisorAccesses, accesses;
    qx::RegisterFrame<VirtualCPUInterface> hypervisorPage, page; // GICH, GICV
};

}
