#pragma once

#include "Core/Unpredictable/UnpredictablePolicy.h"
#include "Translator/Reg.h"

#include <cstdint>
#include <vector>

class DelayedOpEmitter;
struct DecodedInst;

// Says what an instruction comes to that the architecture calls UNPREDICTABLE. Decoders report each such case and hand
// over the operands that it is about; then they go on with what is left of them. A modifier can also put something else
// in place of the whole instruction.
class UnpredictableDecodeModifier {
public:
    enum Case : std::uint32_t {
        FixedBits = 0,         // bits that should be 0 or 1 aren't
        ExpectedNoRegister = 4,
        RegisterOverlap = 10,  // the values are the fields that name the same register
        DebugState = 33,       // not for use while the core is halted
    };
    enum Field : std::uint32_t { Rn = 1, Rs = 4, Rt = 8, Rt2 = 9 };

    virtual ~UnpredictableDecodeModifier() = default;

    void beginInstruction();
    void recordCase(std::uint32_t kind, std::uint32_t value1 = 0, std::uint32_t value2 = 0, std::uint64_t value3 = 0);
    const std::vector<DecodeCaseReport> &getCases() const { return cases; }

    // The instruction is to be decoded as if the masked bits had these values.
    void fixedBits(DecodedInst &instruction, std::uint32_t mask, std::uint32_t value);
    virtual void loadWritebackOverlap(Reg /*rt*/, Reg /*rn*/, bool & /*writeback*/) {}
    virtual void storeWritebackOverlap() {}
    virtual void storeExclusiveOverlap() {}
    virtual void loadPairOverlap() {}

    // Puts the replacement in place, if there is one.
    void instructionDecoded(DelayedOpEmitter &ops);

protected:
    enum class Replacement { None, NoOperation, Undefined };
    void replaceWith(Replacement newReplacement) { replacement = newReplacement; }

private:
    std::vector<DecodeCaseReport> cases;
    Replacement replacement = Replacement::None;
};
