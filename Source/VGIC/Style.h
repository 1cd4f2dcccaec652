#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace kq {
class ParameterMap;
}

// What an interrupt controller of version 1 or 2 has: each processor brings its own style of it.
struct GICStyle {
    // How large it is made, and what it does
    unsigned cores = 1;
    unsigned interrupts = 32; // with the private ones
    // Of version 2: active priorities in registers, ends and deactivations apart, guests' interfaces.
    bool isVersion2 = true;
    unsigned listRegisters = 1;

    // --- What a style fixes
    unsigned architecture = 1; // the version that software reads
    unsigned maxCores = 4, maxInterrupts = 1020;
    std::uint32_t distributorId = 0x0100043B, interfaceId = 0x3901043B; // GICD_IIDR, GICC_IIDR
    std::uint16_t privateInputs = 0xF800;                               // which of the interrupts 16 to 31 there are
    std::uint32_t privateConfiguration = 0x7DC00000;                    // GICD_ICFGR1 after reset
    bool hasSecurity = true;
    unsigned priorityBits = 5;
    unsigned lockable = 31; // shared interrupts that an input can lock
    // Private interrupts that a core's IRQ and FIQ inputs become while its interface drives the outputs
    std::optional<std::uint8_t> irqInput = 31, fiqInput = 28;
    bool showsInputs = false;          // has GICD_PPISR and GICD_SPISR
    bool acknowledgeEndsLevel = false; // a level is only looked at again when the line changes or the interrupt ends
    bool needsGroupForInput = false;   // lines that change while their group is off in the distributor aren't noticed
    bool hasSenderBytes = true;        // GICD_SPENDSGIR can be accessed by bytes
    bool hasHalfwords = false;         // so can what has bytes
    std::uint32_t physicalIdMask = 0x3FF; // for list registers that name an interrupt that there isn't

    // Null for a name that no style has. The version is that of the interface to the processor; below 1 is version 1. From
    // the parameters, if there are any, come the identification registers and which private interrupts there are.
    static std::optional<GICStyle> make(std::string_view name, unsigned cores, unsigned interrupts, unsigned version, unsigned listRegisters = 4,
                                        const kq::ParameterMap *parameters = nullptr);
};
