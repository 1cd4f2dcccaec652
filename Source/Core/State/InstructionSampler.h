#pragma once

// Has a core run single instructions alone, and looks at what they do. It finds them by their number: while it waits for
// one, CoreScheduler::pauseAfter() has the core look at its time there.
class InstructionSampler {
public:
    // The core looks at its time; translated code may have come to an instruction that is to be sampled.
    virtual void look() = 0;
    // The next instruction is one.
    virtual bool isDue() const = 0;
    // Before and after it. An exception that it raises has been taken by then.
    virtual void begin() = 0;
    virtual void end() = 0;

protected:
    ~InstructionSampler() = default;
};
