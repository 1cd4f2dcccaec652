#pragma once

#include "Core/State/CoreStateTran.h"

class CodeGen;
struct HostRegister;
enum class HostCondition : std::uint8_t;

// Writes host code that reads, writes and tests the state. The profiles replace what their registers need.
//
// rax and r10 may change in any of them unless they are operands, others only where it says so.
class CoreStateEmitters : public CoreStateTran {
public:
    using CoreStateTran::CoreStateTran;

    // --- Registers. One without storage in the view reads as zero; a write to it is dropped.
    virtual void emitLoadRegister64(CodeGen &, HostRegister to, RegisterId);
    virtual void emitLoadRegister32(CodeGen &, HostRegister to, RegisterId);
    virtual void emitStoreRegister64(CodeGen &, RegisterId, HostRegister from);
    virtual void emitStoreRegister32(CodeGen &, RegisterId, HostRegister from);

    // As the extended-register instructions do it, from the 64-bit view.
    enum class Extend : std::uint8_t { None, ZeroByte, ZeroHalf, ZeroWord, SignByte, SignHalf, SignWord };
    void emitLoadRegisterExtended(CodeGen &, HostRegister to, RegisterId, Extend);

    // Bits 63:0 (half 0) or 127:64 (half 1) of a vector register.
    void emitLoadVectorHalf64(CodeGen &, HostRegister to, RegisterId, unsigned half);
    void emitStoreQRegisterHigh(CodeGen &, RegisterId, HostRegister from);

    // --- Condition flags. The first group takes them from the host's flags, which don't survive.
    void emitStoreNZCVAdd(CodeGen &);
    void emitStoreNZCVSub(CodeGen &); // the guest's carry is the opposite of the host's borrow
    void emitStoreNZ(CodeGen &, bool clearCV); // after an instruction that leaves the host's carry and overflow clear
    void emitSetNZCV(CodeGen &, unsigned nzcv);
    // Between the flags and bits 31:28 of a register, whose other bits read as zero. Storing changes the register.
    void emitLoadNZCV(CodeGen &, HostRegister to);
    void emitStoreNZCV(CodeGen &, HostRegister from);
    // The host's carry flag becomes the guest's.
    void emitCarryToHost(CodeGen &);

    // Tests one of the 16 conditions. Returns the host condition under which it passes.
    HostCondition emitTestCondition(CodeGen &, unsigned condition);
    // The same while the host's flags are the guest's, as they are behind emitStoreNZCVAdd, emitStoreNZCVSub and this:
    void emitFlagsToHost(CodeGen &);
    static HostCondition emitTestHostFlags(CodeGen &, unsigned condition);

    // --- Other program status
    // Into the lowest bits.
    void emitLoadGe(CodeGen &, HostRegister to);
    void emitStoreGe(CodeGen &, HostRegister from); // in the bits where the CPSR has them, the others zero
    void emitSetQFlag(CodeGen &);
    virtual void emitSetItState(CodeGen &, unsigned itState);

    // --- Tests; the zero flag has the answer
    // Not zero: a reason in the mask denies the instruction; ecx holds the reasons.
    virtual void emitTestAccessTrapBits(CodeGen &, std::uint32_t mask);

    // --- Floating-point status
    void emitLoadFpscr(CodeGen &, HostRegister to);
    void emitLoadFpscrStatus(CodeGen &, HostRegister to);

    // --- A64 code names guest addresses by their distance from the page that it was translated from: processes that have
    // the page at different addresses can share it. Flags and other registers stay as they are.
    void emitLoadCodeAddress(CodeGen &, HostRegister to, std::int64_t distance);
    // Before code of the page that the guest address in r12 lies in. Changes r12 and the flags.
    void emitEnterCodePage(CodeGen &);

    // --- What translated code keeps in host registers: the tick budget, from which the instruction count follows, the
    // floating-point flags, and some of the guest's general registers, which lie elsewhere in AArch32. The code changes rax
    // and the flags.
    void emitLoadSchedulerWords(CodeGen &, bool isAArch64);
    // Pays what the code owes. The flags say "greater" as long as it may go on: there is time left, and no run flag set.
    void emitCompareTime(CodeGen &);
    void emitStoreSchedulerWords(CodeGen &, bool isAArch64);
    // The guest's registers alone.
    void emitLoadPinnedRegisters(CodeGen &, bool isAArch64);
    void emitStorePinnedRegisters(CodeGen &, bool isAArch64);
    // What code keeps for a while in xmm6 to xmm15, which host calls change.
    void emitLoadVectorCopies(CodeGen &);
    void emitStoreVectorCopies(CodeGen &);

private:
    template <class Visit> void forEachPinnedRegister(bool isAArch64, Visit &&visit);
};
