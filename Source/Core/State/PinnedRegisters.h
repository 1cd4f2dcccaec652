#pragma once

#include "HostCode/HostOperands.h"

#include <array>

// General registers of the guest that translated code keeps in host registers, the same in all blocks: those that programs
// use most. The core state has their values only while translated code calls C++ through CoreState, or isn't running.
struct PinnedRegister {
    unsigned number;   // X0 to X30, in AArch32 R0 to R14
    HostRegister host; // one that calls keep
};

inline constexpr PinnedRegister pinnedRegisters[] = {
    {0, x64::r15}, {1, x64::rdi}, {2, x64::r14}, {3, x64::r13}, {4, x64::rsi},
};

// The number of the host register by that of the guest's
inline constexpr std::uint8_t notPinned = 0xff;
inline constexpr auto pinnedHosts = [] {
    std::array<std::uint8_t, 31> hosts;
    hosts.fill(notPinned);
    for (const PinnedRegister &pinned : pinnedRegisters)
        hosts[pinned.number] = pinned.host.number;
    return hosts;
}();
