#pragma once

#include <cstdint>

// How a 64-bit core can be debugged, by its own software and by external debuggers.
struct DebugFeatures {
    // Version of the debug architecture: 3 as version 8 began, 4 with version 8.1, 5 with 8.2, 6 with 8.4, 7 with 8.8.
    std::uint32_t level = 3;
    bool hasDoubleLock = true;
    bool trapsDoubleLock = true;  // MDCR_ELx.TDOSA also traps OSDLR, even if there is no double lock
    bool hasSampling = true;      // the program counter can be sampled
    // By registers of the debug unit, or from version 8.2 on of the performance monitors.
    bool samplesProgramCounter() const { return hasSampling && level < 5; }
    bool samplesInMonitors() const { return hasSampling && level >= 5; }
    std::uint64_t romAddress = 0; // MDRAR_EL1, whose bits 1 and 0 tell that the address is valid

    // The debug state of version 7: a halted core executes A32 instructions, which see the program's own status. The OS lock is only
    // set after a reset if the core has Hyp mode.
    bool isClassic = false;
    bool isLockedAtReset = true;

    // A breakpoint that is set to match contexts, but can't, matches its address; otherwise it never matches.
    bool ignoresContextOfBreakpoints = false;
    bool ignoresReservedStates = false; // without EL3, breakpoints and watchpoints for reserved combinations of states are off; otherwise bits that only EL3 needs are ignored
    bool catchesVectorsByException = true; // AArch32 vector catch reacts to the exception itself; otherwise to any instruction fetch from the vector
    bool watchesMaintenanceInAArch32 = false; // AArch32 cache maintenance that discards data hits watchpoints, as in AArch64
    bool hasIdentificationForUsers = true; // AArch32 applications find DBGDIDR and its like even if EL1 can only be AArch64

    // Writes that take effect at the next context synchronization. Reads return the new value at once.
    bool delaysPoints = false; // to the registers of breakpoints, watchpoints and vector catches
    bool delaysLock = false;
    bool delaysTriggers = false; // by software, to registers of the cross-trigger interface
    std::uint32_t delayedMonitorControl = 0; // bits of MDSCR_EL1 for which this holds

    // --- External debuggers. An exception catch halts the core when it enters the exception level or, before version 8.2, whenever it is
    // there.
    bool catchesWholeLevels = false;
    bool stepsBeforeCatching = false;    // if a halting step is due at the same time
    bool forgetsCatchOnHalting = false;  // EDESR.EC, which level 7 introduced, is cleared when the core halts for it
    bool hasAuxiliaryControl = false;    // EDACR exists
    bool showsOpenWidthsAsAArch64 = false; // EDSCR.RW shows AArch64 for all levels below one in AArch32
    bool hidesErrorRecords = false;      // EDPFR doesn't show the RAS extension
    bool ignoresFirstSample = false;     // first sample of the program counter in the performance monitors

    bool entrySynchronizes = false;     // entering Debug state is a context synchronization, as leaving it always is
    bool alignsRestartAddress = false;  // clears bit 0 of the PC when AArch32 code is resumed
    bool openChannelWhileHalted = false; // in Debug state, registers of the communications channel aren't trapped

    bool hasTraceRegisters = true; // software can access a trace unit, if a plug-in adds one

    bool locksNeedPermission = false;   // external debuggers can access the OS lock only if invasive debugging is permitted

    // Which of the inputs DBGEN and SPIDEN and their like exist, a bit for each. The others count as asserted.
    std::uint32_t authenticationInputs = 15;
};
