#pragma once

#include "HostCode/HostOperands.h"

#include <array>

// General registers of the guest that translated code keeps in host registers, the same in all blocks: those that programs use most. Their
// values are in the core state only while translated code calls C++ through CoreState, or isn't running.
struct PinnedRegister {
    unsigned number;   // X0 to X30; 31: the stack pointer
    unsigned number32; // in AArch32: R0 to R14
    HostRegister host; // preserved by calls
};

inline constexpr PinnedRegister pinnedRegisters[] = {
    {0, 0, x64::rdi}, {1, 1, x64::rsi}, {2, 2, x64::r15}, {3, 3, x64::r14}, {31, 4, x64::r13},
};

// For each guest register, the number of its host register
using PinnedHosts = std::array<std::uint8_t, 32>;
inline constexpr std::uint8_t notPinned = 0xff;
inline constexpr PinnedHosts hostsOf(unsigned PinnedRegister::*number)
{
    PinnedHosts hosts;
    hosts.fill(notPinned);
    for (const PinnedRegister &pinned : pinnedRegisters)
        hosts[pinned.*number] = pinned.host.number;
    return hosts;
}
inline constexpr PinnedHosts pinnedHosts = hostsOf(&PinnedRegister::number), pinnedHosts32 = hostsOf(&PinnedRegister::number32);
