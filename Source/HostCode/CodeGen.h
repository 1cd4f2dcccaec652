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
// The operand size is that of the register, or of the memory operand if there is no register. When a block of the stream is full,
// the writer jumps to a new one and goes on there; callers needn't care.
class CodeGen {
public:
    // base: the address that rbx holds while the code runs, so that the code reaches variables near it by rbx. inR10: a variable near the
    // base whose value r10 holds, see restoreR10.
    explicit CodeGen(const void *base = nullptr, const void *inR10 = nullptr)
        : inR10(inR10)
        , base(static_cast<const std::uint8_t *>(base))
        , baseRelative(base != nullptr)
    {
    }
    CodeGen(const CodeGen &) = delete;
    CodeGen &operator=(const CodeGen &) = delete;

    // Between open and close, code is appended to the stream.
    void open(StreamAllocator &owner, StreamAllocator::Stream stream);
    void close();

    // Exchanges the places where the two writers write, and the ticks that they owe, until this is called again.
    void changePlaces(CodeGen &other);

    // The address of the next instruction.
    std::uint8_t *cursor();
    // Starts code that is only jumped to or called: at a multiple of 16, and never with the jump to another block.
    std::uint8_t *startRoutine();
    void align(unsigned bytes); // fills up with NOPs

    // Overwrites code with NOPs, unless it lies in two blocks.
    static void erase(std::uint8_t *begin, std::uint8_t *end);

    void bind(CGLabel &label);

    // Reserves this many bytes in one block, for jumps to a NearLabel and all code up to it: short jumps reach less than 128 bytes.
    void keepTogether(unsigned bytes);
    void jump(HostCondition, NearLabel &target);
    void bind(NearLabel &label);

    // Guest instructions cost ticks. In straight code, their costs are summed up here, and taken from the tick budget by one instruction
    // before anything else can happen: at each jump, call and label, or where the caller wants it.
    void owe(std::int32_t ticks) { owedTicks += ticks; }
    void pay() // keeps the flags
    {
        if (owedTicks)
            payDebt();
    }
    void payAndCompare(); // sets the flags as a comparison of the remaining budget with zero
    // Jumps to rarely taken code and back that don't pay. That code begins with the same debt, and pays it when it leaves for elsewhere.
    // Before it jumps back, it takes the debt on again, as a negative sum.
    std::int32_t debt() const { return owedTicks; }
    void jumpOwing(HostCondition, CGLabel &target);
    void bindOwing(CGLabel &label) { label.bind(cursor()); }

    const void *baseAddress() const { return base; }
    // Tells whether rbx holds the base in the code that follows.
    void setBaseRelative(bool loaded) { baseRelative = loaded && base; }
    // Whether rbx reaches the address. If not, each operand there overwrites r10.
    bool isNearBase(std::int64_t address) const;

    // To be called after code that changes r10: its value is loaded again before the next instruction or label. Calls of the host and
    // operands that rbx can't reach do this by themselves.
    void restoreR10()
    {
        if (inR10 && !endOfBlock)
            endOfBlock = std::exchange(end, position);
    }
    const void *inR10; // the variable whose value r10 holds; null while r10 is a scratch register

    // Words that are on the stack since this code was called. push and pop count them; where two paths join, the caller has to correct it.
    unsigned stackDepth = 0;

    // Number of calls of host routines written so far. Each call changes all vector registers.
    unsigned hostCalls = 0;

    // --- Moves
    void mov(HostRegister to, HostRegister from)
    {
        if (to != from || to.size == 4) // a move of 4 bytes clears the upper half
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
    void prefetch(const HostMemory &from) { instruction(0, 0x0f18, 1, from); } // loads the cache line
    void push(HostRegister);
    void pop(HostRegister);
    void bswap(HostRegister);
    void cmov(HostCondition, HostRegister to, HostRegister from);
    void set(HostCondition, HostRegister to); // sets only the low byte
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
    // Extracts up to 31 bits, from bit "first" on. The lowest 16 bits of the control register must hold first | count << 8.
    void bextr(HostRegister to, HostRegister from, unsigned first, unsigned count, HostRegister control);
    void shl(HostRegister r, unsigned count) { shift(4, r, count); }
    void shr(HostRegister r, unsigned count) { shift(5, r, count); }
    void sar(HostRegister r, unsigned count) { shift(7, r, count); }
    void rorCl(HostRegister r) { shiftCl(1, r); }
    void shlCl(HostRegister r) { shiftCl(4, r); }
    void shrCl(HostRegister r) { shiftCl(5, r); }
    void sarCl(HostRegister r) { shiftCl(7, r); }
    void shrd(HostRegister to, HostRegister from, unsigned count); // shifts right, and fills up with bits of "from"

    // --- Bits. bt and its like copy the bit to the carry flag.
    void bt(HostRegister r, unsigned bit);
    void bt(const HostMemory &m, unsigned bit);
    void bt(HostRegister r, HostRegister bit);
    void bsr(HostRegister to, HostRegister from); // position of the highest 1; the zero flag is set if there is none
    void crc32(HostRegister to, HostRegister from); // with SSE4.2: adds 1, 4 or 8 bytes to a CRC-32C checksum

    // --- Flags. ah has the sign flag in bit 7, zero in bit 6 and carry in bit 0.
    void cmc();
    void lahf();
    void sahf(); // keeps the overflow flag

    // --- Jumps and calls
    void jump(CGLabel &target);
    void jump(HostCondition, CGLabel &target);
    void jump(const void *target);
    void jump(HostRegister target);
    void jump(const HostMemory &target); // to the address that the operand holds
    void call(CGLabel &target); // within generated code; stackDepth doesn't count the return address
    void call(HostRegister target);
    void call(const void *function); // changes rax if the function is more than 2 GiB away
    void ret();

    // Calls a host routine. See emitHostCall in HostCallBuilder.h for the rules.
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
    void movq(const HostMemory &to, HostVector from);   // moves the lower half
    void movq(HostVector to, HostVector from);          // moves the lower half, and clears the upper one
    void movdqa(HostVector to, HostVector from);
    void clearUpperHalf(HostVector);
    void xorps(HostVector to, HostVector from);
    // A memory operand has 16 bytes and is aligned to 16. Instructions that widen elements read only those that they widen, from any
    // address.
    void vector(VectorInstruction, HostVector to, HostVector from);
    void vector(VectorInstruction, HostVector to, const HostMemory &from);
    // With AVX: to = a op b. b may have any address.
    void vector(VectorInstruction, HostVector to, HostVector a, const HostMemory &b);
    void shift(VectorShift, HostVector, unsigned count);
    void pmovmskb(HostRegister to, HostVector from); // collects the highest bit of each byte
    // With AVX: selects two of the four words of a, then two of b. The selection has two bits for each.
    void shuffleWords(HostVector to, HostVector a, HostVector b, unsigned selection);

    // The control and status register of floating point (MXCSR)
    void ldmxcsr(const HostMemory &from) { instruction(0, 0x0fae, 2, from); }
    void stmxcsr(const HostMemory &to) { instruction(0, 0x0fae, 3, to); }

    // --- Floating point, on all elements of a register. "bytes" is the size of an element.
    void packed(PackedInstruction, HostVector to, HostVector from, unsigned bytes);
    void fusedPacked(PackedInstruction, HostVector to, HostVector a, const HostMemory &b, unsigned bytes);
    enum Comparison { ComparesEqual, ComparesLess, ComparesLessOrEqual, IsUnordered, IsOrdered = 7, IsEqualOrUnordered = 8 };
    void cmpp(Comparison, HostVector to, HostVector from, unsigned bytes);
    // With AVX: to = a op b. b may have any address.
    void packed(PackedInstruction, HostVector to, HostVector a, const HostMemory &b, unsigned bytes);
    void cmpp(Comparison, HostVector to, HostVector a, const HostMemory &b, unsigned bytes); // only this form has IsEqualOrUnordered
    void scalar(PackedInstruction, HostVector to, HostVector a, const HostMemory &b, unsigned bytes); // one element; the ones above come from a
    void roundp(HostVector to, HostVector from, unsigned direction, unsigned bytes); // for "direction" see rounds
    // With F16C: four numbers of half precision are in the lower half of a register.
    void vcvtph2ps(HostVector to, HostVector from);
    void vcvtps2ph(HostVector to, HostVector from); // rounds as MXCSR says, clears the upper half
    void cvtdq2ps(HostVector to, HostVector from);  // from integers of 32 bits
    void cvttps2dq(HostVector to, HostVector from); // numbers that don't fit become the most negative one

    // --- Floating point, on one element. The size of the memory operand, or "bytes", decides between single and double precision.
    // Elements above it keep their value, but loads clear them.
    void movs(HostVector to, const HostMemory &from) { scalar(0x10, to, from); }
    void movs(const HostMemory &to, HostVector from) { scalar(0x11, from, to); }
    void mins(HostVector to, const HostMemory &from) { scalar(0x5d, to, from); }
    void maxs(HostVector to, const HostMemory &from) { scalar(0x5f, to, from); }
    void cvts(HostVector to, const HostMemory &from) { scalar(0x5a, to, from); } // converts to the other precision
    void cvtsi2s(HostVector to, HostRegister from, unsigned bytes);
    void cvtts2si(HostRegister to, const HostMemory &from);
    void cvtts2si(HostRegister to, HostVector from, unsigned bytes);
    void ucomis(HostVector a, const HostMemory &b); // parity flag: unordered; carry flag: less
    void ucomis(HostVector a, HostVector b, unsigned bytes);
    // With SSE4.1: rounds to an integral value. direction: 0 nearest, 1 down, 2 up, 3 towards zero; plus 8: never inexact.
    void rounds(HostVector to, const HostMemory &from, unsigned direction);
    // With FMA: to = +-(a * b) +- to
    void vfmadd231s(HostVector to, HostVector a, const HostMemory &b) { fused(0xb9, to, a, b); }
    void vfmsub231s(HostVector to, HostVector a, const HostMemory &b) { fused(0xbb, to, a, b); }
    void vfnmadd231s(HostVector to, HostVector a, const HostMemory &b) { fused(0xbd, to, a, b); }
    void vfnmsub231s(HostVector to, HostVector a, const HostMemory &b) { fused(0xbf, to, a, b); }

private:
    // Makes sure that one instruction fits into the block; if not, goes on in the next one.
    void reserve();
    bool isFull() const;
    void goToNextBlock();
    // Writes an instruction again that found no room. Callers return with this call, so that they need no stack in the usual case.
    template <class Write> [[gnu::noinline]] void inNextBlock(const Write &write)
    {
        goToNextBlock();
        write();
    }
    // A type of its own for written bytes: unlike characters, they can't alias members, which the compiler then needn't read again.
    enum class CodeByte : std::uint8_t {};
    void byte(unsigned value) { *reinterpret_cast<CodeByte *>(position++) = static_cast<CodeByte>(value); }
    void immediate(std::int64_t value, unsigned size);
    // Opcodes of several bytes are given with the first byte highest, like 0x0faf. "bytes" is mostly computed by the compiler: it has the
    // first byte lowest, and the number of bytes in the highest one, so that all are written at once.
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
    // The REX prefix that the operand size requires. spl, bpl, sil and dil need one without any bit set.
    static constexpr unsigned rexWide = 0x48, rexOfByte = 0x40;
    static constexpr unsigned rexFor(HostRegister r) { return r.size == 8 ? rexWide : r.size == 1 && r.number >= 4 ? rexOfByte : 0; }
    static constexpr unsigned rexFor(const HostMemory &m) { return m.size == 8 ? rexWide : 0; }
    // Writes the bytes that encode a register and a memory operand.
    void memoryOperand(unsigned reg, unsigned base, unsigned index, unsigned scale, std::int64_t displacement);
    void scalar(unsigned op, HostVector to, const HostMemory &from);
    void fused(unsigned op, HostVector to, HostVector a, const HostMemory &b);
    // In VEX encodings, a field stands for the prefix byte that older encodings have before the opcode.
    enum class Prefix : std::uint8_t { None, Byte66, ByteF3, ByteF2 };
    enum class OpcodeMap : std::uint8_t { Byte0F = 1, Bytes0F38, Bytes0F3A };
    void vex(Prefix, OpcodeMap, bool wide, unsigned op, HostVector to, HostVector a, const HostMemory &b);
    // An instruction whose opcode is op for bytes, and op + 1 for other sizes. Inlined, since it is constant where the caller knows the
    // register.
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
    std::uint8_t *endOfBlock = nullptr; // the real end while r10 has to be restored: "end" then makes the next instruction do that first
    const std::uint8_t *base;
    bool baseRelative;
    std::int32_t owedTicks = 0;
};
