#pragma once

#include <array>
#include <cstdint>
#include <vector>

// What only cores of the M profile have: their interrupt controller, timer and memory protection. Of two values in an array
// the second is that of the Non-secure state.
struct MProfileFeatures {
    std::uint32_t interruptCount = 32;
    std::array<std::uint32_t, 16> disabledInterrupts{}; // a bit for each that isn't there
    std::uint32_t priorityBits = 2;
    std::array<std::uint32_t, 2> protectedRegions{}; // of the memory protection units
    // Numbers of regions that aren't there select others, unless they are ignored. Of large numbers only four bits count.
    bool ignoresUnknownRegions = false, keepsFourRegionBits = true;
    std::uint32_t regionAddressMask = 0xFFFFFFFF; // of their bases and limits
    bool hasSysTick = true;
    bool hasNonSecureSysTick = false;     // besides the Secure one
    bool hasBitBand = false;              // words that stand for the bits of others
    bool hasSignalProcessing = false;     // the DSP extension
    bool hasUnprivileged = true;          // code can run without privileges
    bool sleepsOnExit = true;             // SCR.SLEEPONEXIT has an effect
    bool refusesUnalignedBranches = false; // whose target is loaded from an address that isn't a multiple of four

    // --- Floating point
    std::uint32_t floatingPointVersion = 0; // 4, or 5, which has more ways to round and to choose
    bool hasDoublePrecision = false;

    // --- Version 8.1
    bool hasVersion8_1 = false;
    bool hasLoops = false;             // that cost no branches
    std::uint32_t vectorLevel = 0;     // 1: vectors of integers; 2: and of floating-point numbers
    std::uint32_t beatsPerTick = 2;    // of vector instructions: 1, 2 or 4
    bool signsReturnAddresses = false; // with codes that tell a program its own
    bool hasAtomicTicks = false;       // a fault takes back what vector instructions have changed in its tick
    enum InstructionText : std::uint8_t { AsManuals, AsFields, AsOthers };
    InstructionText instructionText = AsManuals; // how trace tools and debuggers read the instructions of this version

    // --- Security attribution: what lies in no region is Secure.
    struct AttributedRegion {
        std::uint32_t base = 0, limit = 0; // as software writes them, in SAU_RBAR and SAU_RLAR
    };
    std::vector<AttributedRegion> attributedRegions; // with their values after a reset
    std::uint32_t attributionControl = 0;            // SAU_CTRL after a reset

    // --- Registers: the bits that software can change
    std::array<std::uint32_t, 2> vectorTableMask{}; // 0: the vectors stay where they are after a reset
    std::array<std::uint32_t, 2> vectorTable{};     // after a reset
    std::uint32_t auxiliaryControlMask = 0;
    std::uint32_t configurationMask = 0;  // CCR
    std::uint32_t configuration = 0;      // what it has after a reset besides what all have

    std::uint32_t cpuid = 0;
    std::array<std::uint32_t, 14> featureRegisters{}; // ID_PFR0 to ID_ISAR5
    std::uint32_t cacheLevels = 0, cacheType = 0;     // CLIDR and CTR
    std::uint32_t peripheralId = 0;       // of the system control space
    std::uint32_t romTableId = 0xBB000;
    std::array<std::uint32_t, 3> unitIds{0xBB001, 0xBB001, 0xBB001}; // of ITM, DWT and FPB
    std::uint32_t componentId = 0xB105E00D;

    // The order in which exceptions save registers, and in which the return reads them: as they lie, the last first, or the
    // return address and the status first.
    enum FrameOrder { Upwards, Downwards, AddressFirst };
    FrameOrder pushOrder = Downwards, popOrder = Upwards;
};
