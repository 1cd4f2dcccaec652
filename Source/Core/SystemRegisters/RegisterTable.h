#pragma once

class CoreFeatures;
class CoreStateRuvel;
class FineGrainedTraps;
class VMSA;
class SysCoproc;
struct IdentificationValues;

// The units of one core whose operations its system registers call. They must outlive the registers.
struct RegisterUnits {
    SysCoproc &registers;
    const CoreFeatures &features;
    CoreStateRuvel &state;
    VMSA &mmu;
    const IdentificationValues &identification;
    // Test benches can exempt cache maintenance by address from traps: to the point of coherency, or to that of unification.
    bool sparesCoherencyMaintenance = false, sparesUnificationMaintenance = false;
};

// Creates the architecture's AArch64 system registers and instructions, as far as the core implements them. Those to
// which the core's model gives a meaning (ACTLR_ELx, REVIDR_EL1) are the model's to define.
void defineSystemRegisters(const RegisterUnits &units);
// Shows debuggers those bits of the fine-grained trap registers that trap a trace unit's registers, after the unit has been added.
void showTraceTraps(SysCoproc &registers, const FineGrainedTraps &traps);
