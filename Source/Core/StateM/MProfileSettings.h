#pragma once

#include <array>
#include <cstdint>

// What hosts choose of an M-profile core beyond what it consists of: how it is after a reset, and what software can't change. Of
// two values in an array the second is that of the Non-secure state.
struct MProfileSettings {
    bool isBigEndian = false;           // data are
    bool enablesFloatingPoint = false;  // for all software
    bool nonSecureHandlesFaults = false; // bus faults, HardFaults and NMI
    std::uint32_t flags = 0;            // NZCV
    std::uint32_t generalRegisters = 0; // each one
    std::array<std::uint32_t, 2> tickCalibration{}; // until the platform says another one

    bool canChangeErrorBarrier = false, hasErrorBarrier = false; // AIRCR.IESB
    std::array<bool, 2> canChangeTiming{}, hasFixedTiming{};     // AIRCR.DIT

    bool fillsPastBuffers = false; // VIWDUP and VDWDUP do, where the place or the size isn't a multiple of the step

    bool completesReturnCodes = false; // whose upper bits software has cleared

    bool sharesFaultAddress = true; // MMFAR, BFAR and SFAR are one register
    bool tellsFailedPort = false;   // AFSR does, after an access that the bus refused

    bool hidesDebugRegisters = false; // from software of the core
    // Of chips for cards: what software can switch on against attacks, and a state that may let the other one do so
    std::uint32_t securityFeatures = 0;
    bool hasTamperFeatures = false, enablesTamperFeatures = false;
    std::uint32_t softwareLocks = 0;  // of ITM, DWT and FPB: a bit for each that software has to unlock before it writes

    // --- Registers that software can't change, unless the platform lets it: a bit for each
    enum Lock : std::uint32_t { AttributionUnit, SecureProtectionUnit, NonSecureProtectionUnit, SecureVectorTable, NonSecureVectorTable, CoupledMemories, PeripheralPort, InstructionBlocks, DataBlocks, CacheAccess, TamperFeatures, LockCount };
    std::uint32_t locks = 0;
    // What Secure software can choose in AIRCR
    bool canPrioritizeSecure = true, canChooseFaultHandler = true;
    // Interrupts that always belong to one state
    std::array<std::uint32_t, 16> secureInterrupts{}, nonSecureInterrupts{};
};
