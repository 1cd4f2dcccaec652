#pragma once

#include "HostCode/CodeGen.h"
#include "Memory/DataSide/AccessCode.h"
#include "Translator/OpEmitter.h"

#include <array>
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <vector>

class CoreState;
class TranslationHolder;
struct PinnedRegister;

// Translates a loop of A64 code once more, as a whole, when it has been executed often.
//
// Its instructions are recorded first. By the time that code is written all of them are known: host registers hold the guest registers that
// the loop uses most, and condition flags are only stored where something may read them.
//
// The code handles the usual cases and calls nothing. In all others (memory that isn't at hand, a result that the host may get wrong), it
// goes back to ordinary code before that instruction. It also does so when the turn ends, and at the loop's end. Ordinary code enters it
// where it branches back.
class LoopTranslator final : public OpEmitter {
public:
    // Stubs that continue with ordinary code at the guest address in r12: "proceed" checks first whether the turn has ended.
    struct Ways {
        const std::uint8_t *proceed = nullptr, *goOnStraight = nullptr;
    };
    // Finds the host's vector instruction that does the same as an operation of the guest, or none.
    using FindInstruction = std::function<VectorInstruction(VectorTwoSource, const VectorForm &)>;

    LoopTranslator(CoreState &state, AccessCode &accessCode, FindInstruction findInstruction);

    // Begins to record a loop. Its instructions follow in the order of their addresses.
    void begin();
    // Whether the recorded loop can be translated.
    bool isComplete();
    // The guest addresses outside the loop to which it can lead.
    std::vector<std::uint64_t> exits() const;
    // Writes the translation, and returns its entry. The caller leads a branch of ordinary code there, whose distance is at "branch". Code
    // that comes to that branch has executed all instructions from straightFrom on.
    const std::uint8_t *write(TranslationHolder &holder, const Ways &ways, std::uint8_t *branch, std::uint64_t straightFrom);

    void unsupportedOperation(const char *name) override;

    void startInstruction(std::uint64_t address, InstCompileMode mode, std::uint32_t opcode, std::uint32_t size, std::uint32_t itState,
                          BranchTargetValidity validity) override;
    void countInstruction(std::uint64_t ticks) override { isPossible &= ticks == 1; }
    void setBranchType(bool isIndirect, bool, bool) override { isPossible &= !isIndirect; }
    void checkFloatingPointAccess(std::uint32_t accessMask, std::uint32_t) override { fpAccess |= accessMask; }
    void conditionalSkip(std::uint32_t condition, CGLabel &failed, BranchType branch) override;
    void placeLabel(CGLabel &) override {}

    void branchImmediate(bool link, std::int32_t offset) override;
    void compareAndBranch32(Reg rt, bool ifNonZero, std::int32_t offset) override { compareAndBranch(4, rt, ifNonZero, offset); }
    void compareAndBranch64(Reg rt, bool ifNonZero, std::int32_t offset) override { compareAndBranch(8, rt, ifNonZero, offset); }
    void testBitAndBranch32(Reg rt, std::uint32_t bit, bool ifNonZero, std::int32_t offset) override { testBitAndBranch(rt, bit & 31, ifNonZero, offset); }
    void testBitAndBranch64(Reg rt, std::uint32_t bit, bool ifNonZero, std::int32_t offset) override { testBitAndBranch(rt, bit, ifNonZero, offset); }

    // --- Calculations
    enum class Calculation { And, Or, Xor, Add, AddCarry, Subtract, SubtractCarry };
    enum class SecondOperand { AsItIs, Inverted };
    enum class Otherwise { Keep, Increment, Invert, Negate };
    enum class OutsideField { Zero, CopiesOfItsTopBit, Unchanged };
    struct Operand {
        Reg rm{};
        ShiftType shift = shiftNone;
        std::uint32_t amount = 0;
        bool isInverted = false;
        std::optional<std::uint64_t> constant{};
    };

#define SHIFTED_REGISTER(name, width, calculation, second) \
    void name(bool setFlags, Reg rd, Reg rn, Reg rm, ShiftType shift, std::uint32_t amount) override \
    { \
        calculate(Calculation::calculation, width, setFlags, rd, rn, {rm, shift, amount, SecondOperand::second == SecondOperand::Inverted}); \
    }
#define CONSTANT(name, width, calculation) \
    void name(bool setFlags, Reg rd, Reg rn, std::uint##width##_t value) override \
    { \
        calculate(Calculation::calculation, width / 8, setFlags, rd, rn, {.constant = value}); \
    }
#define CONDITIONAL_SELECT(name, width, otherwise) \
    void name(Reg rd, Reg rm, Reg rn, std::uint32_t condition) override { select(width, Otherwise::otherwise, rd, rm, rn, condition); }
#define CONDITIONAL_COMPARE_REGISTER(name, width, calculation) \
    void name(Reg rn, Reg rm, std::uint32_t condition, std::uint32_t nzcv) override \
    { \
        compareIf(condition, nzcv, Calculation::calculation, width, rn, {rm}); \
    }
#define CONDITIONAL_COMPARE_CONSTANT(name, width, calculation) \
    void name(std::uint32_t value, Reg rn, std::uint32_t condition, std::uint32_t nzcv) override \
    { \
        compareIf(condition, nzcv, Calculation::calculation, width, rn, {.constant = value}); \
    }
#define BITFIELD_MOVE(name, width, outside) \
    void name(Reg rd, Reg rn, std::uint32_t immr, std::uint32_t imms) override { moveBitfield(width, OutsideField::outside, rd, rn, immr, imms); }
#include "CodeGen/ArithmeticOperations.inc"
#undef SHIFTED_REGISTER
#undef CONSTANT
#undef CONDITIONAL_SELECT
#undef CONDITIONAL_COMPARE_REGISTER
#undef CONDITIONAL_COMPARE_CONSTANT
#undef BITFIELD_MOVE

    void moveRegisterShiftedRegister(Reg rd, Reg rn, ShiftType shift, Reg rm) override { shiftVariable(4, rd, rn, shift, rm); }
    void shiftVariable64(Reg rd, Reg rn, ShiftType shift, Reg rm) override { shiftVariable(8, rd, rn, shift, rm); }
    void moveImmediate(Reg rd, std::uint32_t value) override { moveConstant(rd, value); }
    void moveImmediate64(Reg rd, std::uint64_t value) override { moveConstant(rd, value); }
    void addressOfAlignedPc(Reg rd, std::int32_t offset) override;
    void addressOfPage(Reg rd, std::int32_t pages) override;
    void moveKeepHalfword64(Reg rd, std::uint32_t immediate, std::uint32_t index) override;
    void extractRegister32(Reg rd, Reg rn, Reg rm, std::uint32_t lsb) override { extract(4, rd, rn, rm, lsb); }
    void extractRegister64(Reg rd, Reg rn, Reg rm, std::uint32_t lsb) override { extract(8, rd, rn, rm, lsb); }
    void multiply(bool setFlags, bool accumulate, Reg rd, Reg rn, Reg rm, Reg ra) override;
    void multiplySubtract(Reg rd, Reg rn, Reg rm, Reg ra) override { multiplyAndAdd(4, shiftNone, true, rd, rn, rm, ra); }
    void multiplyAdd64(bool add, Reg rd, Reg rn, Reg rm, Reg ra, bool wide, bool isSigned) override;
    void signedMultiplyHigh64(Reg rd, Reg rn, Reg rm) override { multiplyHigh(true, rd, rn, rm); }
    void unsignedMultiplyHigh64(Reg rd, Reg rn, Reg rm) override { multiplyHigh(false, rd, rn, rm); }

    // --- Loads and stores
    struct Access {
        bool isStore;
        unsigned bytes;
        unsigned signExtension = 0; // bytes of the signed number that a load makes; 0: the load is unsigned
        Reg first{}, second{};
        bool isPair = false;
        bool isAligned = false; // an unaligned access is left to ordinary code
    };
    void loadImmediateOffset(std::uint32_t size, Reg rt, Reg rn, bool index, std::int32_t offset, bool writeback, bool unprivileged, bool ordered) override;
    void storeImmediateOffset(std::uint32_t size, Reg rt, Reg rn, bool index, std::int32_t offset, bool writeback, bool unprivileged, bool ordered) override;
    void loadRegisterOffset(std::uint32_t size, Reg rt, Reg rn, bool index, bool add, Reg rm, ShiftType extend, std::uint32_t amount, bool writeback,
                            bool unprivileged) override;
    void storeRegisterOffset(std::uint32_t size, Reg rt, Reg rn, bool index, bool add, Reg rm, ShiftType extend, std::uint32_t amount, bool writeback,
                             bool unprivileged) override;
    void loadImmediateOffset64(std::uint32_t size, Reg rt, Reg rn, Reg writeback, bool index, std::int32_t offset, bool unprivileged,
                               AcquireReleaseSemantic_t semantic) override;
    void storeImmediateOffset64(std::uint32_t size, Reg rt, Reg rn, Reg writeback, bool index, std::int32_t offset, bool unprivileged,
                                AcquireReleaseSemantic_t semantic) override;
    void loadRegisterOffset64(std::uint32_t size, Reg rt, Reg rn, Reg rm, ShiftType extend, std::uint32_t amount) override;
    void storeRegisterOffset64(std::uint32_t size, Reg rt, Reg rn, Reg rm, ShiftType extend, std::uint32_t amount) override;
    void loadPair64(std::uint32_t size, Reg rt, Reg rt2, Reg rn, bool index, std::int32_t offset, bool writeback, bool) override;
    void storePair64(std::uint32_t size, Reg rt, Reg rt2, Reg rn, bool index, std::int32_t offset, bool writeback, bool) override;
    void loadQImmediate(Reg qt, Reg rn, bool index, std::int32_t offset, bool writeback) override;
    void storeQImmediate(Reg qt, Reg rn, bool index, std::int32_t offset, bool writeback) override;
    void loadQRegisterOffset(Reg qt, Reg rn, Reg rm, ShiftType extend, std::uint32_t amount) override;
    void storeQRegisterOffset(Reg qt, Reg rn, Reg rm, ShiftType extend, std::uint32_t amount) override;
    void loadQPair(Reg qt, Reg qt2, Reg rn, bool index, std::int32_t offset, bool writeback) override;
    void storeQPair(Reg qt, Reg qt2, Reg rn, bool index, std::int32_t offset, bool writeback) override;

    // --- Floating point and vectors
    void fpSquareRoot(Reg rd, Reg rn, FpFormat format) override { calculateFp(PackedInstruction::sqrtp, rd, rn, rn, format); }
    void fpMultiply(Reg rd, Reg rn, Reg rm, FpFormat format) override { calculateFp(PackedInstruction::mulp, rd, rn, rm, format); }
    void fpDivide(Reg rd, Reg rn, Reg rm, FpFormat format) override { calculateFp(PackedInstruction::divp, rd, rn, rm, format); }
    void fpAdd(Reg rd, Reg rn, Reg rm, FpFormat format) override { calculateFp(PackedInstruction::addp, rd, rn, rm, format); }
    void fpSubtract(Reg rd, Reg rn, Reg rm, FpFormat format) override { calculateFp(PackedInstruction::subp, rd, rn, rm, format); }
    void fpConvertFromIntS32(Reg rd, Reg rn, FpFormat format) override { convertFromInteger(4, rd, rn, format); }
    void fpConvertFromIntS64(Reg rd, Reg rn, FpFormat format) override { convertFromInteger(8, rd, rn, format); }
    void fpMoveRegister(Reg rd, Reg rn, FpFormat format) override;
    void vectorTwoSource(VectorTwoSource operation, VectorForm form, Reg rd, Reg rn, Reg rm, MergeRegister merge) override;

private:
    // One instruction. Each register is a bit: 0 to 30 for X0 to X30, 31 for the stack pointer, and 32 on for V0 to V31.
    struct Step {
        std::uint64_t address;
        std::function<void(CodeGen &)> write;
        std::uint64_t reads = 0, writes = 0;
        std::uint8_t bytes = 16;     // size of the value in written vector registers, above which there are zeros
        std::uint64_t scalars = 0;   // vector registers read as scalars of this size, with zeros above them that get into the result
        bool mayLeave = false;       // the code may leave the loop, before it has changed anything
        bool alwaysLeaves = false;   // the code always leaves the loop here: ordinary code executes the instruction
        // Of a load or store: which memory it is expected to access
        std::uint32_t accessedBytes = 0;
        bool isStore = false;
        std::optional<AccessCode::Window> window{};
        std::optional<std::uint64_t> target{};
        bool isConditional = true;   // for a branch
        // For steps that set the condition flags: setFlagsAgain writes code that sets the host's flags once more, while the registers in
        // neededAgain are unchanged. After a difference, the host's carry is the opposite of the guest's.
        enum Flags : std::uint8_t { None, OfDifference, OfOthers } flags = None;
        std::function<void(CodeGen &)> setFlagsAgain{};
        std::uint64_t neededAgain = 0;
        bool readsFlags = false;
        bool storesFlags = false;
        bool storesFlagsItself = false;
    };
    // Which step has set the condition flags, or that they are in the core state.
    struct FlagState {
        static constexpr int unknown = -2, stored = -1;
        int setter = unknown;
        bool canSetAgain = false;
        bool operator==(const FlagState &) const = default;
    };
    using Bytes = std::array<std::uint8_t, 32>; // for each vector register, the size of its value, above which there are zeros

    static std::uint64_t bitOf(Reg reg);
    static Reg regOf(unsigned bit);
    static constexpr std::uint64_t vectors = ~std::uint64_t{0} << 32;
    Step &record(std::uint64_t reads, std::uint64_t writes, std::function<void(CodeGen &)> write);

    // --- What is found out before code is written
    bool contains(std::uint64_t address) const { return address >= steps.front().address && address <= steps.back().address; }
    std::size_t indexOf(std::uint64_t address) const { return (address - steps.front().address) / 4; }
    template <class Visit> void forEachNext(std::size_t step, Visit &&visit) const;
    void followFlags(const FlagState &atEntry);
    void followBytes();
    void followBytes(const Bytes &atEntry);
    void chooseRegisters();
    bool onlyWaits() const;

    // --- Guest registers
    std::optional<HostRegister> hostOf(Reg reg, unsigned size) const;
    std::optional<HostVector> vectorOf(Reg reg) const;
    HostMemory placeOf(Reg reg, unsigned size) const;
    HostRegister source(CodeGen &, Reg from, HostRegister scratch);
    HostRegister destination(Reg to, HostRegister scratch) const;
    void load(CodeGen &, HostRegister to, Reg from);
    void copy(CodeGen &, HostRegister to, Reg from);
    void store(CodeGen &, Reg to, HostRegister from);
    void loadOperand(CodeGen &, HostRegister to, const Operand &);
    template <class Use> void withOperand(CodeGen &, unsigned width, const Operand &, const Use &use);
    HostVector wholeSource(CodeGen &, Reg from, HostVector scratch);
    HostVector scalarSource(CodeGen &, Reg from, unsigned bytes, HostVector scratch);
    HostMemory vectorOperand(Reg from, unsigned bytes) const;
    HostVector vectorDestination(Reg to, std::initializer_list<Reg> sources, HostVector scratch) const;
    void storeVector(CodeGen &, Reg to, HostVector from);

    // --- Instructions
    void calculate(Calculation, unsigned width, bool setFlags, Reg rd, Reg rn, Operand);
    void writeCalculation(Calculation, unsigned width, bool setFlags, Reg rd, Reg rn, const Operand &);
    void writeFlagsAgain(CodeGen &, Calculation, unsigned width, Reg rd, Reg rn, const Operand &);
    void select(unsigned width, Otherwise, Reg rd, Reg rm, Reg rn, std::uint32_t condition);
    void compareIf(std::uint32_t condition, std::uint32_t nzcv, Calculation, unsigned width, Reg rn, Operand);
    void moveBitfield(unsigned width, OutsideField, Reg rd, Reg rn, unsigned immr, unsigned imms);
    void shiftVariable(unsigned width, Reg rd, Reg rn, ShiftType, Reg rm);
    void moveConstant(Reg rd, std::uint64_t value);
    void moveAddress(Reg rd, std::uint64_t address);
    void extract(unsigned width, Reg rd, Reg rn, Reg rm, unsigned lsb);
    void multiplyAndAdd(unsigned width, ShiftType extension, bool subtracts, Reg rd, Reg rn, Reg rm, Reg ra);
    void multiplyHigh(bool isSigned, Reg rd, Reg rn, Reg rm);
    void calculateFp(PackedInstruction, Reg rd, Reg rn, Reg rm, FpFormat);
    bool hasHostArithmetic() const;
    void checkScalar(HostVector result, unsigned bytes, bool maybeTiny);
    void checkVector(HostVector results, unsigned elementBytes, bool maybeTiny);
    void convertFromInteger(unsigned width, Reg rd, Reg rn, FpFormat);
    void compareAndBranch(unsigned width, Reg rt, bool ifNonZero, std::int32_t offset);
    void testBitAndBranch(Reg rt, std::uint32_t bit, bool ifNonZero, std::int32_t offset);
    // Whether a branch within the loop may skip the step.
    bool isAvoidable(std::size_t step) const;
    void branch(std::int32_t offset, std::uint64_t reads, std::function<HostCondition(CodeGen &)> isTaken);

    void access(const Access &, const GuestAddress &);
    void writeAccess(const Access &, const GuestAddress &);
    void chooseWindows();
    void moveElement(const Access &, Reg reg, const HostMemory &place);

    // --- Condition flags
    HostCondition testCondition(std::uint32_t condition);
    void storeFlags(CodeGen &, Step::Flags);
    void restoreFlags(CodeGen &);

    // --- Ways in and out
    void writeStep();
    void leaveIf(HostCondition); // leaves the loop before the current step, which has changed nothing yet
    void jumpBack(std::uint64_t target);
    void spendRestOfTurn();
    void leaveTo(CodeGen &, std::uint64_t target);
    void loadAddress(CodeGen &, HostRegister to, std::uint64_t address); // of guest code
    void giveBack(CodeGen &);
    bool isDisplaced(const PinnedRegister &) const;
    const std::uint8_t *writeEntry();
    void checkUpperParts(CGLabel &denied);
    void writeWaysOut(std::uint8_t *branch);

    CoreState &state;
    AccessCode &accessCode;
    const FindInstruction findInstruction;
    CodeGen code, cold;

    std::vector<Step> steps;
    bool isPossible = false;
    std::uint32_t fpAccess = 0;
    std::optional<std::uint32_t> condition; // of the branch that follows
    bool usesStackPointer = false;
    std::optional<AccessCode::Window> firstWindow;

    std::vector<FlagState> flagsAt; // at each step
    std::vector<Bytes> bytesAt;
    Bytes bytesNeeded{}; // at the entry
    static constexpr std::uint8_t inState = 0xff; // in place of a host register: the guest register stays in the core state
    std::array<std::uint8_t, 64> hosts{};
    std::uint64_t written = 0;

    TranslationHolder *holder = nullptr;
    Ways ways;
    std::map<std::uint64_t, CGLabel> labels;
    CGLabel interrupted, unusual; // ways out at the turn's end, and for what the loop's code can't do; the guest address is in rdx
    std::size_t current = 0; // index of the step that is being written
    CGLabel exit;
    bool isLeft = false; // the current step jumps to "exit"
    // The end of the code up to which the host's flags are those of the guest, and in which form
    const std::uint8_t *flagsEnd = nullptr;
    Step::Flags flagsInHost = Step::None;
    bool hadFlags = false, keepsFlags = false; // whether the host has the guest's flags before the current step, and after it

    // How often a translated loop may still be left soon after it was left before. When that is used up, its branch leads to ordinary code
    // again, which counts how often the loop is entered.
    struct Credit {
        std::int64_t lastBudget = 0;
        std::int32_t left = 0;
    };
    std::array<Credit, 256> credits;
    std::size_t nextCredit = 0;
};
