#pragma once

#include <cstdint>

// How a 64-bit core can be debugged, by its own software and from outside.
struct DebugFeatures {
    // Of the debug architecture: 3 as version 8 began, 4 with version 8.1, 5 with 8.2, 6 with 8.4, 7 with 8.8.
    std::uint32_t level = 3;
    bool hasDoubleLock = true;
    bool trapsDoubleLock = true;  // with the other locks, also where there is none
    bool hasSampling = true;      // of the program counter
    // Later versions do so in the performance monitors.
    bool samplesProgramCounter() const { return hasSampling && level < 5; }
    bool samplesInMonitors() const { return hasSampling && level >= 5; }
    std::uint64_t romAddress = 0; // as software finds it; bits 1 and 0 say that it is valid

    // Before version 8, a halted core executes A32 code that sees the program's own status, and software starts without a lock
    // unless the core has Hyp mode.
    bool isClassic = false;
    bool isLockedAtReset = true;

    // A breakpoint that can't match contexts, and is to, matches its address; else nothing.
    bool ignoresContextOfBreakpoints = false;
    bool ignoresReservedStates = false; // a point for states that EL3 would tell apart is off without EL3, else it ignores them
    bool catchesVectorsByException = true; // in AArch32; otherwise whoever fetches from a vector is caught
    bool watchesMaintenanceInAArch32 = false; // that discards data; in AArch64 it always is watched
    bool hasIdentificationForUsers = true; // in AArch32 applications of a kernel that can only be AArch64

    // Which writes take effect at the next context synchronization; they are read back at once.
    bool delaysPoints = false; // to breakpoints, watchpoints and vector catches
    bool delaysLock = false;
    bool delaysTriggers = false; // to the cross triggers, by software
    std::uint32_t delayedMonitorControl = 0; // bits of MDSCR_EL1

    // What an external debugger meets. A core that is to stop at an exception level does so when it gets there, or, before
    // version 8.2, wherever it is at that level.
    bool catchesWholeLevels = false;
    bool stepsBeforeCatching = false;    // when a step is due as well
    bool forgetsCatchOnHalting = false;  // from level 7 on, where EDESR shows it
    bool hasAuxiliaryControl = false;    // EDACR
    bool showsOpenWidthsAsAArch64 = false; // in EDSCR.RW, of levels below those in AArch32
    bool hidesErrorRecords = false;      // in EDPFR
    bool ignoresFirstSample = false;     // of the program counter, in the performance monitors

    bool entrySynchronizes = false;     // Debug state begins with a context synchronization; it always ends with one
    bool alignsRestartAddress = false;  // of T32 code
    bool openChannelWhileHalted = false; // the traps of the channel's other registers don't hold then

    bool hasTraceRegisters = true; // for software, once a plug-in brings a trace unit

    bool locksNeedPermission = false;   // to debug the core from outside, for which the registers are locked

    // A bit for each of the inputs DBGEN and SPIDEN; those without one are asserted for good.
    std::uint32_t authenticationInputs = 15;
};
