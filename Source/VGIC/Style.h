#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace kq {
class ParameterMap;
}

// The variant of an interrupt controller of version 1 or 2. Each processor design has its own.
struct GICStyle {
    // --- Chosen for each controller
    unsigned cores = 1;
    unsigned interrupts = 32; // including private ones
    // Version 2 has registers for active priorities, separate ends and deactivations, and interfaces for guests.
    bool isVersion2 = true;
    unsigned listRegisters = 1;

    // --- The same for all controllers of a style
    unsigned architecture = 1; // as software reads it
    unsigned maxCores = 4, maxInterrupts = 1020;
    std::uint32_t distributorId = 0x0100043B, interfaceId = 0x3901043B; // GICD_IIDR, GICC_IIDR
    std::uint16_t privateInputs = 0xF800;                               // which of the interrupts 16 to 31 there are
    std::uint32_t privateConfiguration = 0x7DC00000;                    // GICD_ICFGR1 after reset
    bool hasSecurity = true;
    unsigned priorityBits = 5;
    unsigned lockable = 31; // number of shared interrupts that "cfgsdisable" locks
    // Private interrupts that a core's IRQ and FIQ inputs become while its interface drives the outputs
    std::optional<std::uint8_t> irqInput = 31, fiqInput = 28;
    bool showsInputs = false;          // has GICD_PPISR and GICD_SPISR
    bool acknowledgeEndsLevel = false; // a level is only looked at again when the line changes or the interrupt ends
    bool needsGroupForInput = false;   // changes of a line are ignored while its group is disabled in the distributor
    bool hasSenderBytes = true;        // GICD_SPENDSGIR can be accessed by bytes
    bool hasHalfwords = false;         // registers with a byte for each interrupt can be accessed by halfwords
    std::uint32_t physicalIdMask = 0x3FF; // bits of a physical interrupt number that list registers keep if that interrupt doesn't exist

    // Nothing if there is no style of this name. The version is that of the interface to the processor; below 1 means version 1. The
    // parameters may have other identification registers and private interrupts.
    static std::optional<GICStyle> make(std::string_view name, unsigned cores, unsigned interrupts, unsigned version, unsigned listRegisters = 4,
                                        const kq::ParameterMap *parameters = nullptr);
};
