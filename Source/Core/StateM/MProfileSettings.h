#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <vector>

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

    // The words of a frame, and of its floating-point part, by place. Without any, the order is that of MProfileFeatures.
    struct FrameOrder {
        std::vector<std::uint8_t> general{}, floatingPoint{};
        bool beginsWithFloatingPoint = false;
    } pushOrder{}, popOrder{};
    bool hidesUpwards = false;          // R4 to R11 are saved from R4 on
    bool allowsStackInPrivateBus = false;
    bool stacksPrecisely = true;        // The bus answers each write to the stack at once.
    bool tellsRefusedStoresLate = false; // when their instructions are over
    // Of a fault of memory and a later one while registers are saved, the more urgent counts, or always the later one. The other
    // one is forgotten, or becomes pending.
    bool dropsStackingFault = false, keepsStackingFault = false;
    bool popsBeforeCheck = false;       // R0 to R3, R12 and LR, before a return may find that floating point is denied
    bool clearsForgedSource = true;     // of a return code with which the Non-secure state pretends to end a Secure exception
    bool forcesVectorFaults = false;    // HFSR tells of a vector that the bus refuses as if another fault had become a HardFault
    bool comparesGroupsFirst = false;   // of exceptions that are pending
    bool fetchesVectors = true;         // as it does instructions
    bool refusesUnalignedDeviceAccess = true;
    bool checksExclusivesFirst = false; // A store-exclusive without a reservation fails where it would fault.
    bool cleansForNonSecure = false;    // what its software invalidates in the data cache
    std::uint32_t failingExclusives = 0; // so many store-exclusives of a hundred, to test software
    bool chainsHandlers = true;         // Registers stay on the stack from one exception to the next.
    std::vector<std::uint32_t> configurationInformation{}; // what software selects with CFGINFOSEL

    bool hasBranchCache = false;       // of loops and announced branches, where software switches it on
    bool ignoresAnnouncements = false; // BF and its like do nothing
    // Trace tools see instructions that the cache has saved; those that announced branches replace may look like NOPs.
    bool tracesSavedInstructions = false, showsNops = false;
    std::uint32_t ignoredValueBits = 0; // DWT_VMASK after a reset
    // An exception leaves this in R0 to R3 and R12, unless both states are the Secure one, and a return that locks the core up in
    // the floating-point registers, if it was to restore any.
    std::optional<std::uint32_t> unknownRegisters{};
    bool keepsUnknownRegistersOfSecure = true;
    std::optional<std::uint32_t> registersOfFailedReturn{}; // R0 to R12 and the flags, where it locks the core up
    bool changesHaltedOnly = false; // Debuggers outside change other registers than those for debug only while the core is halted.

    bool completesReturnCodes = false; // whose upper bits software has cleared

    // Loads whose new stack pointer may be below the limit, or not: a bit for each kind
    enum LimitedLoads : std::uint32_t { Exclusive = 1 << 0, Acquiring = 1 << 1, OfFloatingPoint = 1 << 2 };
    std::uint32_t limitedLoads = Exclusive | Acquiring | OfFloatingPoint;
    static constexpr std::uint32_t limitedLoad(std::uint32_t word) // 0 for all other instructions
    {
        const auto matches = [word](std::uint32_t mask, std::uint32_t value) { return (word & mask) == value; };
        if (matches(0xFFF00F8F, 0xE8D00F8F))
            return Acquiring;
        if (matches(0xFFF00FEF, 0xE8D00F4F) || matches(0xFFF00F00, 0xE8500F00))
            return Exclusive;
        return matches(0xFE100E00, 0xEC100A00) ? +OfFloatingPoint : 0;
    }
    // The Non-secure state may come to a gateway without a branch: always, or behind an instruction of two halfwords or a barrier.
    enum StraightEntry : std::uint32_t { Never, Always, BehindTwoHalfwords, BehindBarrier };
    StraightEntry straightEntry = Always;
    bool tellsUndefinedFirst = false; // that an instruction doesn't exist, not that nobody may use its coprocessor

    bool sharesFaultAddress = true; // MMFAR, BFAR and SFAR are one register
    bool keepsFaultAddress = false; // as long as it is valid, which it is until software clears the fault
    bool hasAuxiliaryFaults = true; // AFSR
    // Software changes FAULTMASK by CPS, and SHCSR and ICSR, only with the next synchronisation of the context.
    bool delaysFaultmask = false, delaysExceptionControl = false;
    bool tellsFailedPort = false;   // AFSR does, after an access that the bus refused

    // What registers read as, by offset, whatever they hold: for test benches that compare models
    struct ReadOverride {
        std::uint32_t keeps = ~0u, adds = 0;
    };
    std::map<std::uint32_t, ReadOverride> readOverrides{};

    bool breaksInside = true;          // Breakpoints can be at the second halfword of an instruction.
    bool splitsUnalignedWords = false; // for watchpoints that compare values
    bool isCompared = false; // with another model: debuggers decide when exceptions happen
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
