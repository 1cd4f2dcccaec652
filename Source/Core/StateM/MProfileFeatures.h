#pragma once

#include <array>
#include <cstdint>

// What only cores of the M profile have: their interrupt controller, timer and memory protection.
struct MProfileFeatures {
    std::uint32_t interruptCount = 32;
    std::uint32_t disabledInterrupts = 0; // a bit for each of the first 32 that isn't there
    std::uint32_t priorityBits = 2;
    std::uint32_t protectedRegions = 0;   // of the memory protection unit
    bool hasSysTick = true;
    bool hasBitBand = false;              // words that stand for the bits of others
    bool hasSignalProcessing = false;     // the DSP extension
    bool hasUnprivileged = true;          // code can run without privileges
    bool sleepsOnExit = true;             // SCR.SLEEPONEXIT has an effect

    // Registers: the bits that software can change
    std::uint32_t vectorTableMask = 0;    // 0: the vectors stay at address 0
    std::uint32_t auxiliaryControlMask = 0;
    std::uint32_t configurationMask = 0;  // CCR

    std::uint32_t cpuid = 0;
    std::array<std::uint32_t, 14> featureRegisters{}; // ID_PFR0 to ID_ISAR5
    std::uint32_t peripheralId = 0;       // of the system control space

    // A return from an exception reads its address and the status first, or in the order in which they lie.
    bool popsAddressFirst = false;
};
