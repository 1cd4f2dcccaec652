#pragma once

// Observes single instructions of a core, each of which runs alone. The sampler chooses them by their number: it uses
// CoreScheduler::pauseAfter() to have the core check the time before such an instruction.
class InstructionSampler {
public:
    // Called when the core checks the time: it may have come to an instruction that is to be sampled.
    virtual void look() = 0;
    // Whether the next instruction is to be sampled.
    virtual bool isDue() const = 0;
    // Called before and after a sampled instruction. If it raises an exception, that has been taken when end() is called.
    virtual void begin() = 0;
    virtual void end() = 0;

protected:
    ~InstructionSampler() = default;
};
