#pragma once

#include "HostCode/CGLabel.h"
#include "HostCode/HostCallBuilder.h"
#include "HostCode/HostOperands.h"
#include "HostCode/StreamAllocator.h"

#include <cassert>
#include <cstdint>
#include <utility>

// Writes x86-64 code into one stream of a StreamAllocator, one method for each host instruction:
//
//     using namespace x64;
//     CGLabel done;
//     code.cmp(variable(&state.recordsBranches), 0);
//     code.jump(HostCondition::Equal, done);
//     code.callHost(hostRoutine<&CoreState::traceSkippedBranch>, &state, r12);
//     code.bind(done);
//
// The operand size is that of the register, or of the memory operand where there is none. When a block of the stream
// is full, the writer goes on in the next one behind a jump; nobody above notices.
class CodeGen {
public:
    // With a base, the code relies on rbx holding that address: fields near it need no address of their own.
    // r10 has the value of the other variable, which must be near: see restoreR10.
    explicit CodeGen(const void *base = nullptr, const void *inR10 = nullptr)
        : inR10(inR10)
        , base(static_cast<const std::uint8_t *>(base))
        , baseRelative(base != nullptr)
    {
    }
    CodeGen(const CodeGen &) = delete;
    CodeGen &operator=(const CodeGen &) = delete;

    // Between the two, code goes to the stream, after what the stream already has.
    void open(StreamAllocator &owner, StreamAllocator::Stream stream);
    void close();

    // What is written next goes where the other one has been writing, and owes what that does, until this is called again.
    void changePlaces(CodeGen &other);

    // Where the next instruction goes.
    std::uint8_t *cursor();
    // Starts a piece of code that is only jumped to or called: at a multiple of 16, and not on a jump between blocks.
    std::uint8_t *startRoutine();
    void align(unsigned bytes); // with instructions that do nothing

    // Puts instructions that do nothing in place of those written there, unless they lie in two blocks.
    static void erase(std::uint8_t *begin, std::uint8_t *end);

    void bind(CGLabel &label);

    // Jumps over less than 128 bytes are shorter. Those bytes, and the jumps, must lie in one block.
    void keepTogether(unsigned bytes);
    void jump(HostCondition, NearLabel &target);
    void bind(NearLabel &label);

    // The guest's instructions cost ticks. Code that runs straight through owes them to the tick budget, and pays for all of
    // them at once before anything else can happen: at each jump, call and label, or where its writer wants it.
    void owe(std::int32_t ticks) { owedTicks += ticks; }
    void pay() // leaves the flags alone
    {
        if (owedTicks)
            payDebt();
    }
    void payAndCompare(); // the flags are those of what is left, compared with zero
    // To rarely taken code and back without paying: that code owes the same, pays when it goes elsewhere, and on its way back
    // gets it again (a negative debt).
    std::int32_t debt() const { return owedTicks; }
    void jumpOwing(HostCondition, CGLabel &target);
    void bindOwing(CGLabel &label) { label.bind(cursor()); }

    const void *baseAddress() const { return base; }
    // Whether rbx holds the base here.
    void setBaseRelative(bool loaded) { baseRelative = loaded && base; }
    // Else r10 is used up by each operand there.
    bool isNearBase(std::int64_t address) const;

    // Whoever has changed r10 says so behind it: the next instruction, or label, comes behind one that loads it again. Calls of the host and
    // operands out of rbx's reach do that by themselves.
    void restoreR10()
    {
        if (inR10 && !endOfBlock)
            endOfBlock = std::exchange(end, position);
    }
    const void *inR10; // null while it is scratch

    // Words pushed since this code was entered by a call; push and pop count. Where two paths join, the writer of the
    // code sets it right.
    unsigned stackDepth = 0;

    // Calls of host routines written so far. Each changes all vector registers.
    unsigned hostCalls = 0;

    // --- Moves
    void mov(HostRegister to, HostRegister from)
    {
        if (to != from || to.size == 4) // which clears the upper half
            sized(0x8a, to, from);
    }
    void mov(HostRegister to, const HostMemory &from) { sized(0x8a, to, from); }
    void mov(const HostMemory &to, HostRegister from)
    {
        assert(from.number != x64::r10.number || to.base != HostMemory::none || isNearBase(to.displacement));
        sized(0x88, from, to);
    }
    void mov(const HostMemory &to, HostImmediate value); // 64-bit: sign-extended from 32 bits
    void mov(HostRegister to, HostImmediate value);      // the shortest form that leaves the flags alone
    void movzx(HostRegister to, HostRegister from);      // to 64 bits from the size of "from"
    void movzx(HostRegister to, const HostMemory &from)
    {
        if (from.size >= 4)
            mov(to.as(from.size), from);
        else
            instruction(0, from.size == 1 ? 0x0fb6 : 0x0fb7, to.number, from);
    }
    void movsx(HostRegister to, HostRegister from);
    void movsx(HostRegister to, const HostMemory &from);
    void lea(HostRegister to, const HostMemory &from) { instruction(0, 0x8d, to.number, from, rexFor(to)); }
    void prefetch(const HostMemory &from) { instruction(0, 0x0f18, 1, from); } // its line is wanted soon
    void push(HostRegister);
    void pop(HostRegister);
    void bswap(HostRegister);
    void cmov(HostCondition, HostRegister to, HostRegister from);
    void set(HostCondition, HostRegister to); // the low byte only
    void set(HostCondition, const HostMemory &to);

    // --- Arithmetic and logic. A 64-bit operand takes constants that fit 32 bits signed; for others load a register.
    void add(HostRegister to, HostRegister from) { arithmetic(0, to, from); }
    void add(HostRegister to, const HostMemory &from) { arithmetic(0, to, from); }
    void add(const HostMemory &to, HostRegister from) { arithmetic(0, to, from); }
    void add(HostRegister to, HostImmediate value) { arithmetic(0, to, value); }
    void add(const HostMemory &to, HostImmediate value) { arithmetic(0, to, value); }
    void or_(HostRegister to, HostRegister from) { arithmetic(1, to, from); }
    void or_(HostRegister to, const HostMemory &from) { arithmetic(1, to, from); }
    void or_(const HostMemory &to, HostRegister from) { arithmetic(1, to, from); }
    void or_(HostRegister to, HostImmediate value) { arithmetic(1, to, value); }
    void or_(const HostMemory &to, HostImmediate value) { arithmetic(1, to, value); }
    void adc(HostRegister to, HostRegister from) { arithmetic(2, to, from); }
    void adc(HostRegister to, const HostMemory &from) { arithmetic(2, to, from); }
    void adc(const HostMemory &to, HostRegister from) { arithmetic(2, to, from); }
    void adc(HostRegister to, HostImmediate value) { arithmetic(2, to, value); }
    void adc(const HostMemory &to, HostImmediate value) { arithmetic(2, to, value); }
    void sbb(HostRegister to, HostRegister from) { arithmetic(3, to, from); }
    void sbb(HostRegister to, const HostMemory &from) { arithmetic(3, to, from); }
    void sbb(const HostMemory &to, HostRegister from) { arithmetic(3, to, from); }
    void sbb(HostRegister to, HostImmediate value) { arithmetic(3, to, value); }
    void sbb(const HostMemory &to, HostImmediate value) { arithmetic(3, to, value); }
    void and_(HostRegister to, HostRegister from) { arithmetic(4, to, from); }
    void and_(HostRegister to, const HostMemory &from) { arithmetic(4, to, from); }
    void and_(const HostMemory &to, HostRegister from) { arithmetic(4, to, from); }
    void and_(HostRegister to, HostImmediate value) { arithmetic(4, to, value); }
    void and_(const HostMemory &to, HostImmediate value) { arithmetic(4, to, value); }
    void sub(HostRegister to, HostRegister from) { arithmetic(5, to, from); }
    void sub(HostRegister to, const HostMemory &from) { arithmetic(5, to, from); }
    void sub(const HostMemory &to, HostRegister from) { arithmetic(5, to, from); }
    void sub(HostRegister to, HostImmediate value) { arithmetic(5, to, value); }
    void sub(const HostMemory &to, HostImmediate value) { arithmetic(5, to, value); }
    void xor_(HostRegister to, HostRegister from) { arithmetic(6, to, from); }
    void xor_(HostRegister to, const HostMemory &from) { arithmetic(6, to, from); }
    void xor_(const HostMemory &to, HostRegister from) { arithmetic(6, to, from); }
    void xor_(HostRegister to, HostImmediate value) { arithmetic(6, to, value); }
    void xor_(const HostMemory &to, HostImmediate value) { arithmetic(6, to, value); }
    void cmp(HostRegister a, HostRegister b) { arithmetic(7, a, b); }
    void cmp(HostRegister a, const HostMemory &b) { arithmetic(7, a, b); }
    void cmp(const HostMemory &a, HostRegister b) { arithmetic(7, a, b); }
    void cmp(HostRegister a, HostImmediate value) { arithmetic(7, a, value); }
    void cmp(const HostMemory &a, HostImmediate value) { arithmetic(7, a, value); }
    void test(HostRegister a, HostRegister b);
    void test(HostRegister a, HostImmediate value);
    void test(const HostMemory &a, HostRegister b);
    void test(const HostMemory &a, HostImmediate value);
    void not_(HostRegister r) { group3(2, r); }
    void neg(HostRegister r) { group3(3, r); }
    void mul(HostRegister by) { group3(4, by); }  // rdx:rax = rax * by, unsigned
    void imul(HostRegister by) { group3(5, by); } // the same, signed
    void div(HostRegister by) { group3(6, by); }  // rax = rdx:rax / by, rdx = remainder
    void idiv(HostRegister by) { group3(7, by); }
    void imul(HostRegister to, HostRegister from);
    void signExtendRax(unsigned size); // into rdx (8) or edx (4), before idiv

    // --- Shifts, by a constant or by cl
    void rol(HostRegister r, unsigned count) { shift(0, r, count); }
    void ror(HostRegister r, unsigned count) { shift(1, r, count); }
    void ror(HostRegister to, HostRegister from, unsigned count);
    // Takes less than 32 bits out of a register, from the first one on. The lowest 16 bits of the control have to say the same: first | count << 8.
    void bextr(HostRegister to, HostRegister from, unsigned first, unsigned count, HostRegister control);
    void shl(HostRegister r, unsigned count) { shift(4, r, count); }
    void shr(HostRegister r, unsigned count) { shift(5, r, count); }
    void sar(HostRegister r, unsigned count) { shift(7, r, count); }
    void rorCl(HostRegister r) { shiftCl(1, r); }
    void shlCl(HostRegister r) { shiftCl(4, r); }
    void shrCl(HostRegister r) { shiftCl(5, r); }
    void sarCl(HostRegister r) { shiftCl(7, r); }
    void shrd(HostRegister to, HostRegister from, unsigned count); // shifts bits of "from" in from above

    // --- Bits. The carry flag gets the bit.
    void bt(HostRegister r, unsigned bit);
    void bt(const HostMemory &m, unsigned bit);
    void bt(HostRegister r, HostRegister bit);
    void bsr(HostRegister to, HostRegister from); // position of the highest one; zero flag when there is none
    void crc32(HostRegister to, HostRegister from); // on processors with SSE4.2: adds 1, 4 or 8 bytes to a checksum, CRC-32C

    // --- Flags. ah has the sign flag in bit 7, zero in bit 6 and carry in bit 0.
    void cmc();
    void lahf();
    void sahf(); // leaves the overflow flag alone

    // --- Jumps and calls
    void jump(CGLabel &target);
    void jump(HostCondition, CGLabel &target);
    void jump(const void *target);
    void jump(HostRegister target);
    void jump(const HostMemory &target); // to the address that is there
    void call(CGLabel &target); // within generated code: pushes nothing that stackDepth counts
    void call(HostRegister target);
    void call(const void *function); // changes rax when the function is far away
    void ret();

    // Calls a host routine; see emitHostCall for what it needs and what it leaves.
    template <class Result, class... Parameters, class... Arguments>
    void callHost(Result(QUORIN_HOST_CALL *function)(Parameters...), const Arguments &...arguments)
    {
        static_assert(sizeof...(Parameters) == sizeof...(Arguments), "the routine takes another number of arguments");
        emitHostCall(*this, reinterpret_cast<const void *>(function), {HostArgument(arguments)...});
    }

    // --- Vector registers
    void movdqu(HostVector to, const HostMemory &from);
    void movdqu(const HostMemory &to, HostVector from);
    void movq(HostVector to, HostRegister from);
    void movq(HostRegister to, HostVector from);
    void movq(const HostMemory &to, HostVector from);   // the lower half
    void movq(HostVector to, HostVector from);          // the same, with zeros above
    void movdqa(HostVector to, HostVector from);
    void clearUpperHalf(HostVector);
    void xorps(HostVector to, HostVector from);
    // A memory operand is 16 bytes at a multiple of 16, or for instructions that widen elements these alone, anywhere.
    void vector(VectorInstruction, HostVector to, HostVector from);
    void vector(VectorInstruction, HostVector to, const HostMemory &from);
    // On processors with AVX: "a op b" goes to another register, and b may be anywhere in memory.
    void vector(VectorInstruction, HostVector to, HostVector a, const HostMemory &b);
    void shift(VectorShift, HostVector, unsigned count);
    void pmovmskb(HostRegister to, HostVector from); // the highest bit of each byte
    // On processors with AVX: two of the four words of a, then two of b, each by two bits of the selection.
    void shuffleWords(HostVector to, HostVector a, HostVector b, unsigned selection);

    // The control and status word of floating point
    void ldmxcsr(const HostMemory &from) { instruction(0, 0x0fae, 2, from); }
    void stmxcsr(const HostMemory &to) { instruction(0, 0x0fae, 3, to); }

    // --- Floating point, on a whole register. "bytes" are those of an element.
    void packed(PackedInstruction, HostVector to, HostVector from, unsigned bytes);
    void fusedPacked(PackedInstruction, HostVector to, HostVector a, const HostMemory &b, unsigned bytes);
    enum Comparison { ComparesEqual, ComparesLess, ComparesLessOrEqual, IsUnordered, IsOrdered = 7, IsEqualOrUnordered = 8 };
    void cmpp(Comparison, HostVector to, HostVector from, unsigned bytes);
    // On processors with AVX: the result of a and b goes elsewhere, and b may be anywhere in memory.
    void packed(PackedInstruction, HostVector to, HostVector a, const HostMemory &b, unsigned bytes);
    void cmpp(Comparison, HostVector to, HostVector a, const HostMemory &b, unsigned bytes); // the last one only here
    void scalar(PackedInstruction, HostVector to, HostVector a, const HostMemory &b, unsigned bytes); // above the element is a
    void roundp(HostVector to, HostVector from, unsigned direction, unsigned bytes); // see rounds
    // Four numbers of half precision are in the lower half of a register. Only processors with F16C have these.
    void vcvtph2ps(HostVector to, HostVector from);
    void vcvtps2ph(HostVector to, HostVector from); // rounds as MXCSR says, and clears the upper half
    void cvtdq2ps(HostVector to, HostVector from);  // of 32 bits
    void cvttps2dq(HostVector to, HostVector from); // the most negative number stands for whatever doesn't fit

    // --- Floating point, on one element. The size of the memory operand, or "bytes", makes it single or double precision;
    // what is above the element stays, but a load clears it.
    void movs(HostVector to, const HostMemory &from) { scalar(0x10, to, from); }
    void movs(const HostMemory &to, HostVector from) { scalar(0x11, from, to); }
    void mins(HostVector to, const HostMemory &from) { scalar(0x5d, to, from); }
    void maxs(HostVector to, const HostMemory &from) { scalar(0x5f, to, from); }
    void cvts(HostVector to, const HostMemory &from) { scalar(0x5a, to, from); } // to the other precision
    void cvtsi2s(HostVector to, HostRegister from, unsigned bytes);
    void cvtts2si(HostRegister to, const HostMemory &from);
    void cvtts2si(HostRegister to, HostVector from, unsigned bytes);
    void ucomis(HostVector a, const HostMemory &b); // parity: unordered; carry: less
    void ucomis(HostVector a, HostVector b, unsigned bytes);
    // On processors with SSE4.1: the next integral value, 0 nearest, 1 below, 2 above, 3 towards zero; plus 8: never inexact
    void rounds(HostVector to, const HostMemory &from, unsigned direction);
    // On processors with FMA: to = +-(a * b) +- to
    void vfmadd231s(HostVector to, HostVector a, const HostMemory &b) { fused(0xb9, to, a, b); }
    void vfmsub231s(HostVector to, HostVector a, const HostMemory &b) { fused(0xbb, to, a, b); }
    void vfnmadd231s(HostVector to, HostVector a, const HostMemory &b) { fused(0xbd, to, a, b); }
    void vfnmsub231s(HostVector to, HostVector a, const HostMemory &b) { fused(0xbf, to, a, b); }

private:
    // Room for one instruction in the present block, or in the next one behind a jump.
    void reserve();
    bool isFull() const;
    void goToNextBlock();
    // The usual way needs no stack: whoever finds no room ends with a call of this, to begin again in the next block.
    template <class Write> [[gnu::noinline]] void inNextBlock(const Write &write)
    {
        goToNextBlock();
        write();
    }
    // Unlike characters, it can't be a part of this object: the compiler needn't read the position again for each.
    enum class CodeByte : std::uint8_t {};
    void byte(unsigned value) { *reinterpret_cast<CodeByte *>(position++) = static_cast<CodeByte>(value); }
    void immediate(std::int64_t value, unsigned size);
    // Opcodes of more than one byte are named with the first byte highest: 0x0faf. They are written as a whole, from a number that has the first
    // byte lowest, and above the bytes how many there are: mostly a constant.
    struct Opcode {
        constexpr Opcode(unsigned name)
            : bytes(name > 0xffff ? 3u << 24 | (name & 0xff) << 16 | (name & 0xff00) | name >> 16
                    : name > 0xff ? 2u << 24 | (name & 0xff) << 8 | name >> 8
                                  : 1u << 24 | name)
        {
        }
        std::uint32_t bytes;
    };
    void opcode(Opcode);
    void instruction(unsigned prefix, Opcode, unsigned reg, HostRegister rm, unsigned rex = 0);
    void instruction(unsigned prefix, Opcode, unsigned reg, const HostMemory &rm, unsigned rex = 0);
    void farInstruction(unsigned prefix, Opcode, unsigned reg, const HostMemory &rm, unsigned rex);
    // The REX prefix that an operand needs by its size. spl to dil, the low bytes of registers 4 to 7, need one that says nothing.
    static constexpr unsigned rexWide = 0x48, rexOfByte = 0x40;
    static constexpr unsigned rexFor(HostRegister r) { return r.size == 8 ? rexWide : r.size == 1 && r.number >= 4 ? rexOfByte : 0; }
    static constexpr unsigned rexFor(const HostMemory &m) { return m.size == 8 ? rexWide : 0; }
    // The bytes that name a register and a memory operand.
    void memoryOperand(unsigned reg, unsigned base, unsigned index, unsigned scale, std::int64_t displacement);
    void scalar(unsigned op, HostVector to, const HostMemory &from);
    void fused(unsigned op, HostVector to, HostVector a, const HostMemory &b);
    // What the newer encodings tell beside the opcode: which bytes older ones have before it.
    enum class Prefix : std::uint8_t { None, Byte66, ByteF3, ByteF2 };
    enum class OpcodeMap : std::uint8_t { Byte0F = 1, Bytes0F38, Bytes0F3A };
    void vex(Prefix, OpcodeMap, bool wide, unsigned op, HostVector to, HostVector a, const HostMemory &b);
    // An instruction whose byte form has the opcode op and whose other sizes have op + 1. Callers mostly know the register: all of this is constant then.
    void sized(unsigned op, HostRegister reg, HostRegister rm)
    {
        assert(reg.size == rm.size);
        instruction(prefixFor(reg.size), op + (reg.size != 1), reg.number, rm, rexFor(reg) | rexFor(rm));
    }
    void sized(unsigned op, HostRegister reg, const HostMemory &rm)
    {
        instruction(prefixFor(reg.size), op + (reg.size != 1), reg.number, rm, rexFor(reg));
    }
    void sizedGroup(unsigned op, unsigned extension, HostRegister rm)
    {
        instruction(prefixFor(rm.size), op + (rm.size != 1), extension, rm, rexFor(rm));
    }
    void sizedGroup(unsigned op, unsigned extension, const HostMemory &rm)
    {
        assert(rm.size);
        instruction(prefixFor(rm.size), op + (rm.size != 1), extension, rm, rexFor(rm));
    }
    static constexpr unsigned prefixFor(unsigned size) { return size == 2 ? 0x66 : 0; }

    void arithmetic(unsigned kind, HostRegister to, HostRegister from) { sized(kind << 3 | 2, to, from); }
    void arithmetic(unsigned kind, HostRegister to, const HostMemory &from) { sized(kind << 3 | 2, to, from); }
    void arithmetic(unsigned kind, const HostMemory &to, HostRegister from) { sized(kind << 3, from, to); }
    void arithmetic(unsigned kind, HostRegister to, HostImmediate value);
    void arithmetic(unsigned kind, const HostMemory &to, HostImmediate value);
    void group3(unsigned kind, HostRegister r) { sizedGroup(0xf6, kind, r); }
    void shift(unsigned kind, HostRegister r, unsigned count);
    void shiftCl(unsigned kind, HostRegister r) { sizedGroup(0xd2, kind, r); }
    void relativeJump(unsigned shortOp, Opcode longOp, const std::uint8_t *target);
    void relativeReference(CGLabel &target);
    HostMemory throughR10(HostMemory far);
    void payDebt();

    StreamAllocator *owner = nullptr;
    StreamAllocator::Stream stream = StreamAllocator::Main;
    std::uint8_t *position = nullptr;
    std::uint8_t *end = nullptr;
    std::uint8_t *endOfBlock = nullptr; // while r10 is to be restored: the next instruction seems to find no room
    const std::uint8_t *base;
    bool baseRelative;
    std::int32_t owedTicks = 0;
};
