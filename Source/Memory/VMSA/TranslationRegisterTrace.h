#pragma once

class CoreState;

// Tells trace tools of translation registers that change without an instruction that names them.
class TranslationRegisterTrace {
public:
    // After a reset, values that the architecture leaves UNKNOWN can be left out.
    TranslationRegisterTrace(CoreState &core, bool hidesUnknown);

    void wereReset();
    void hasTagFault(unsigned level); // in TFSR_ELx; level 0 stands for TFSRE0_EL1

private:
    CoreState &core;
    const bool hidesUnknown;
};
