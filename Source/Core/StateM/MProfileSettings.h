#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <vector>

// Settings by which M-profile models differ although their cores have the same parts: values after a reset, details of behaviour, and what
// software can't change. In arrays of two, the second value is for the Non-secure state.
struct MProfileSettings {
    bool isBigEndian = false;           // for data; instructions are always little-endian
    bool enablesFloatingPoint = false;  // all software may use it after a reset
    bool nonSecureHandlesFaults = false; // BusFault, HardFault and NMI
    std::uint32_t flags = 0;            // NZCV after a reset
    std::uint32_t generalRegisters = 0; // value of each after a reset
    std::array<std::uint32_t, 2> tickCalibration{}; // used until the platform sets another value

    bool canChangeErrorBarrier = false, hasErrorBarrier = false; // AIRCR.IESB
    std::array<bool, 2> canChangeTiming{}, hasFixedTiming{};     // AIRCR.DIT

    bool fillsPastBuffers = false; // VIWDUP and VDWDUP go past the end of a buffer if its size or the offset isn't a multiple of the step

    // The order in which the words of a frame and of its floating-point part are accessed. If it is empty, MProfileFeatures has the order.
    struct FrameOrder {
        std::vector<std::uint8_t> general{}, floatingPoint{};
        bool beginsWithFloatingPoint = false;
    } pushOrder{}, popOrder{};
    bool hidesUpwards = false;          // hidden registers are saved in the order from R4 to R11
    bool allowsStackInPrivateBus = false;
    bool stacksPrecisely = true;        // the bus reports the result of each write to the stack at once
    bool tellsRefusedStoresLate = false; // faults of refused stores come only after the instruction
    // If saving registers causes two faults, the more urgent one is taken, and the other forgotten. With keepsStackingFault the other
    // becomes pending. With dropsStackingFault the later one is taken and the other forgotten, even if both are set.
    bool dropsStackingFault = false, keepsStackingFault = false;
    bool popsBeforeCheck = false;       // a return restores R0 to R3, R12 and LR even if it then fails, because access to the floating-point unit is denied
    bool clearsForgedSource = true;     // corrects return codes (EXC_RETURN.ES) with which Non-secure code claims to end a Secure exception
    bool forcesVectorFaults = false;    // if the bus refuses a vector, HFSR shows an escalated fault
    bool comparesGroupsFirst = false;   // of pending exceptions, the group priority decides first, and only then the whole priority
    bool fetchesVectors = true;         // vectors are read like instructions, not like data
    bool refusesUnalignedDeviceAccess = true;
    bool checksExclusivesFirst = false; // a store-exclusive without a reservation fails quietly, even if the access would fault
    bool cleansForNonSecure = false;    // Secure lines of the data cache that Non-secure software invalidates are written back
    std::uint32_t failingExclusives = 0; // percentage of store-exclusives that fail, to test software
    bool chainsHandlers = true;         // registers stay on the stack between exceptions that follow each other
    std::vector<std::uint32_t> configurationInformation{}; // values that software selects by CFGINFOSEL

    bool hasBranchCache = false;       // the loop and branch cache, which software can enable
    bool ignoresAnnouncements = false; // BF and similar instructions have no effect
    // Trace tools see branches that the cache has saved. Instructions that an announced branch replaces can look like NOPs.
    bool tracesSavedInstructions = false, showsNops = false;
    std::uint32_t ignoredValueBits = 0; // DWT_VMASK after a reset
    // A value for registers that the architecture calls UNKNOWN: R0 to R3, R12 and the flags when a handler begins, and the floating-point
    // registers after a return that locks the core up instead of restoring them.
    std::optional<std::uint32_t> unknownRegisters{};
    bool keepsUnknownRegistersOfSecure = true; // R0 to R3, R12 and the flags stay as they are when a Secure handler interrupts Secure code
    std::optional<std::uint32_t> savedRegisters{}; // what a Secure handler finds in R4 to R11 if a Non-secure one before it had them saved
    std::optional<std::uint32_t> registersOfFailedReturn{}; // value of R0 to R12 and the flags after a return that locks the core up
    bool changesHaltedOnly = false; // external debuggers can write to other than debug registers only while the core is halted

    bool completesReturnCodes = false; // a return code is valid even if software has cleared its upper bits
    bool refusesFloatingPointReturns = false; // a return code is invalid if it tells of floating-point registers in the frame, which the core lacks

    // Kinds of loads that fault if the new stack pointer is below the limit, a bit for each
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
    // When Non-secure code may reach a gateway (SG) without a branch: never, always, or only after a 32-bit instruction or a barrier.
    enum StraightEntry : std::uint32_t { Never, Always, BehindTwoHalfwords, BehindBarrier };
    StraightEntry straightEntry = Always;
    bool tellsUndefinedFirst = false; // an instruction that doesn't exist is reported as undefined, even if access to its coprocessor is denied

    bool sharesFaultAddress = true; // MMFAR, BFAR and SFAR are the same register
    bool keepsFaultAddress = false; // a later fault doesn't change the address until software has cleared the earlier one
    bool hasAuxiliaryFaults = true; // AFSR
    // Changes of FAULTMASK by CPS, and of SHCSR and ICSR, take effect only at the next context synchronisation.
    bool delaysFaultmask = false, delaysExceptionControl = false;
    bool tellsFailedPort = false;   // AFSR shows the port on which the bus has refused an access

    // Values that reads of registers give instead of the real ones, by offset: for test benches that compare models
    struct ReadOverride {
        std::uint32_t keeps = ~0u, adds = 0; // reads give (value & keeps) | adds
    };
    std::map<std::uint32_t, ReadOverride> readOverrides{};

    bool breaksInside = true;          // breakpoints can be at the second halfword of an instruction
    bool splitsUnalignedWords = false; // watchpoints compare the value of an unaligned access in parts
    bool isCompared = false; // a test bench compares the core with another model, and decides when exceptions come
    bool hidesDebugRegisters = false; // from software on the core
    // For smart card chips: the bits of SFCR by which software can enable protections against attacks. With tamper features the register is
    // ATFCR, which Secure software can open to Non-secure software.
    std::uint32_t securityFeatures = 0;
    bool hasTamperFeatures = false, enablesTamperFeatures = false;
    std::uint32_t softwareLocks = 0;  // debug units (ITM, DWT, FPB) that software has to unlock before it writes to them, a bit for each

    // --- Registers that software can't change, a bit for each. These are the values until the platform drives the inputs for them.
    // InstructionBlocks and DataBlocks say which blocks of the coupled memories are Secure.
    enum Lock : std::uint32_t { AttributionUnit, SecureProtectionUnit, NonSecureProtectionUnit, SecureVectorTable, NonSecureVectorTable, CoupledMemories, PeripheralPort, InstructionBlocks, DataBlocks, CacheAccess, TamperFeatures, LockCount };
    std::uint32_t locks = 0;
    // Settings of AIRCR that Secure software can change
    bool canPrioritizeSecure = true, canChooseFaultHandler = true;
    // Interrupts that permanently belong to one security state
    std::array<std::uint32_t, 16> secureInterrupts{}, nonSecureInterrupts{};
};
