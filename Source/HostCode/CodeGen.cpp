#include "HostCode/CodeGen.h"

#include <algorithm>
#include <cassert>
#include <cstring>
#include <iterator>
#include <utility>

namespace {

constexpr std::size_t longestInstruction = 15;
// Room that stays free at the end of every block: one instruction, and after it the jump to the next block, or the bytes that
// immediate() writes too much.
constexpr std::ptrdiff_t tail = longestInstruction + sizeof(std::int64_t);

constexpr unsigned rexB = 1; // the bit of the REX prefix that makes the register one of r8 to r15

// The bits of the REX prefix for all registers of an instruction
constexpr unsigned upperHalves(unsigned reg, unsigned index, unsigned base)
{
    return ((reg >> 3) * 2 + (index >> 3)) * 2 + (base >> 3);
}

template <class Integer>
bool fits(std::int64_t value)
{
    return value == static_cast<Integer>(value);
}

// Sign-extends a constant that fits the operand size as a signed or an unsigned number: instructions hold constants in that form.
std::int64_t signedOperand(std::int64_t value, unsigned size)
{
    if (size == 8)
        return value;
    assert(size != 4 || fits<std::int32_t>(value) || fits<std::uint32_t>(value));
    const unsigned unused = 64 - 8 * size;
    return static_cast<std::int64_t>(static_cast<std::uint64_t>(value) << unused) >> unused;
}

// The following functions write at a place and return the one after it. So the place stays in a host register for a whole instruction.

inline std::uint8_t *writeByte(std::uint8_t *at, unsigned value)
{
    *at = static_cast<std::uint8_t>(value);
    return at + 1;
}

// Writes the REX prefix without a branch, which the host would often predict wrongly. If there is none, the next byte overwrites it.
inline std::uint8_t *writeRex(std::uint8_t *at, unsigned rex)
{
    writeByte(at, 0x40 | rex);
    return at + (rex != 0);
}

inline std::uint8_t *writeOpcode(std::uint8_t *at, std::uint32_t bytes)
{
    std::memcpy(at, &bytes, sizeof bytes);
    return at + (bytes >> 24);
}

// Inlined, since most of it is constant for variables near the base.
[[gnu::always_inline]] inline std::uint8_t *writeMemoryOperand(std::uint8_t *at, unsigned reg, unsigned base, unsigned index, unsigned scale, std::int64_t displacement)
{
    // Without a displacement, rbp and r13 as base would mean something else.
    const bool isDisplaced = (displacement != 0) | ((base & 7) == 5), isFar = !fits<std::int8_t>(displacement);
    const unsigned mode = isDisplaced + isFar, modeAndReg = mode << 6 | (reg & 7) << 3;
    if (index != HostMemory::noIndex || (base & 7) == 4) {
        at = writeByte(at, modeAndReg | 4);
        at = writeByte(at, __builtin_ctz(scale) << 6 | (index & 7) << 3 | (base & 7));
    } else {
        at = writeByte(at, modeAndReg | (base & 7));
    }
    std::memcpy(at, &displacement, sizeof displacement);
    return at + mode * mode; // the displacement has no byte, one or four
}

} // namespace

inline bool CodeGen::isFull() const
{
    return end - position < tail;
}

inline void CodeGen::reserve()
{
    if (isFull())
        goToNextBlock();
}

inline void CodeGen::immediate(std::int64_t value, unsigned size)
{
    std::uint8_t *const at = position;
    std::memcpy(at, &value, sizeof value);
    position = at + size;
}

inline void CodeGen::opcode(Opcode op)
{
    position = writeOpcode(position, op.bytes);
}

void CodeGen::open(StreamAllocator &newOwner, StreamAllocator::Stream newStream)
{
    owner = &newOwner;
    stream = newStream;
    const StreamAllocator::Room room = owner->currentChunk(stream);
    position = room.position;
    end = room.end;
    endOfBlock = nullptr;
    stackDepth = 0;
}

void CodeGen::close()
{
    if (position)
        owner->commit(stream, position);
    owner = nullptr;
    position = end = nullptr;
}

void CodeGen::changePlaces(CodeGen &other)
{
    std::swap(stream, other.stream);
    std::swap(position, other.position);
    std::swap(end, other.end);
    std::swap(endOfBlock, other.endOfBlock);
    std::swap(owedTicks, other.owedTicks);
}

std::uint8_t *CodeGen::cursor()
{
    reserve();
    return position;
}

std::uint8_t *CodeGen::startRoutine()
{
    if (endOfBlock)
        end = std::exchange(endOfBlock, nullptr);
    const auto aligned = position + (-reinterpret_cast<std::uintptr_t>(position) & 15);
    if (!position || aligned + tail > end) {
        const StreamAllocator::Room room = owner->newChunk(stream);
        position = room.position;
        end = room.end;
    } else {
        position = aligned;
    }
    return position;
}

void CodeGen::bind(CGLabel &label)
{
    pay();
    label.bind(cursor());
}

// Writes the usual "lea rbp, [rbp - ticks]" as one constant: nearly every guest instruction that accesses memory or branches needs it.
void CodeGen::payDebt()
{
    const std::int32_t change = -std::exchange(owedTicks, 0);
    if (!fits<std::int8_t>(change))
        return lea(x64::tickBudget, memory(x64::tickBudget, change));
    reserve();
    immediate(0x6d8d48 | std::int64_t{change} << 24, 4);
}

void CodeGen::payAndCompare()
{
    if (const std::int32_t ticks = std::exchange(owedTicks, 0))
        sub(x64::tickBudget, ticks);
    else
        test(x64::tickBudget, x64::tickBudget);
}

void CodeGen::erase(std::uint8_t *begin, std::uint8_t *end)
{
    // NOPs of one to nine bytes
    constexpr std::uint8_t nops[][9] = {
        {0x90}, {0x66, 0x90}, {0x0f, 0x1f, 0x00}, {0x0f, 0x1f, 0x40}, {0x0f, 0x1f, 0x44}, {0x66, 0x0f, 0x1f, 0x44},
        {0x0f, 0x1f, 0x80}, {0x0f, 0x1f, 0x84}, {0x66, 0x0f, 0x1f, 0x84},
    };
    const auto blockOf = [](const std::uint8_t *place) { return reinterpret_cast<std::uintptr_t>(place) / BlockAllocator::blockSize; };
    if (blockOf(begin) != blockOf(end))
        return;
    while (begin != end) {
        const std::size_t length = std::min<std::size_t>(end - begin, std::size(nops));
        std::copy_n(nops[length - 1], length, begin);
        begin += length;
    }
}

void CodeGen::align(unsigned bytes)
{
    std::uint8_t *const begin = cursor(), *const aligned = begin + (-reinterpret_cast<std::uintptr_t>(begin) & (bytes - 1));
    if (aligned + tail > end)
        return;
    erase(begin, aligned);
    position = aligned;
}

void CodeGen::goToNextBlock()
{
    if (endOfBlock) {
        end = std::exchange(endOfBlock, nullptr);
        if (inR10)
            mov(x64::r10, variable(static_cast<const std::uint64_t *>(inR10)));
        if (!isFull())
            return;
    }
    const StreamAllocator::Room room = owner->newChunk(stream);
    if (position) {
        byte(0xe9);
        immediate(room.position - (position + 4), 4);
    }
    position = room.position;
    end = room.end;
}

bool CodeGen::isNearBase(std::int64_t address) const
{
    // The address may be any constant: computed as unsigned numbers, the distance can't overflow.
    const std::uint64_t distance = static_cast<std::uint64_t>(address) - reinterpret_cast<std::uint64_t>(base);
    return baseRelative && fits<std::int32_t>(static_cast<std::int64_t>(distance));
}

// Loads the address of a variable that rbx can't reach into r10, for the next instruction.
HostMemory CodeGen::throughR10(HostMemory far)
{
    if (endOfBlock) // r10 is overwritten here, so restoring it before would be in vain
        end = std::exchange(endOfBlock, nullptr);
    mov(x64::r10, far.displacement);
    far.base = x64::r10.number;
    far.displacement = 0;
    return far;
}

inline void CodeGen::memoryOperand(unsigned reg, unsigned base, unsigned index, unsigned scale, std::int64_t displacement)
{
    position = writeMemoryOperand(position, reg, base, index, scale, displacement);
}

void CodeGen::instruction(unsigned prefix, Opcode op, unsigned reg, HostRegister rm, unsigned rex)
{
    if (isFull())
        return inNextBlock([=, this] { instruction(prefix, op, reg, rm, rex); });
    std::uint8_t *at = prefix ? writeByte(position, prefix) : position;
    at = writeOpcode(writeRex(at, rex | upperHalves(reg, 0, rm.number)), op.bytes);
    position = writeByte(at, 0xc0 | (reg & 7) << 3 | (rm.number & 7));
}

// Writes most instructions, so rare cases are functions of their own, and this one needs no stack. The operand's members are read one by
// one: a copy of the whole, just after it was put together, would make the host wait.
void CodeGen::instruction(unsigned prefix, Opcode op, unsigned reg, const HostMemory &operand, unsigned rex)
{
    const bool isVariable = operand.base >= HostMemory::none;
    if (isVariable && operand.isVector())
        return instruction(prefix, op, reg, HostRegister{static_cast<std::uint8_t>(operand.base - HostMemory::vector), 4}, rex);
    if (isVariable && !isNearBase(operand.displacement))
        return farInstruction(prefix, op, reg, operand, rex);
    if (isFull())
        return inNextBlock([=, this, &operand] { instruction(prefix, op, reg, operand, rex); });
    const auto write = [&](unsigned base, unsigned index, unsigned scale, std::int64_t displacement) __attribute__((always_inline)) {
        std::uint8_t *at = prefix ? writeByte(position, prefix) : position;
        at = writeOpcode(writeRex(at, rex | upperHalves(reg, index, base)), op.bytes);
        position = writeMemoryOperand(at, reg, base, index, scale, displacement);
    };
    if (isVariable)
        write(x64::rbx.number, HostMemory::noIndex, 1, operand.displacement - reinterpret_cast<std::int64_t>(base));
    else
        write(operand.base, operand.index, operand.scale, operand.displacement);
}

[[gnu::noinline]] void CodeGen::farInstruction(unsigned prefix, Opcode op, unsigned reg, const HostMemory &operand, unsigned rex)
{
    instruction(prefix, op, reg, throughR10(operand), rex);
    restoreR10();
}

// --- Moves

void CodeGen::mov(const HostMemory &to, HostImmediate value)
{
    const std::int64_t operand = signedOperand(value.value, to.size);
    assert(fits<std::int32_t>(operand));
    sizedGroup(0xc6, 0, to);
    immediate(operand, to.size == 8 ? 4 : to.size);
}

void CodeGen::mov(HostRegister to, HostImmediate value)
{
    const std::int64_t operand = value.value;
    if (to.size == 4 || (to.size == 8 && fits<std::uint32_t>(operand))) {
        signedOperand(operand, 4);
        reserve();
        if (to.number & 8)
            byte(0x40 | rexB);
        byte(0xb8 | (to.number & 7));
        immediate(operand, 4);
    } else if (to.size < 4) {
        sizedGroup(0xc6, 0, to);
        immediate(operand, to.size);
    } else if (fits<std::int32_t>(operand)) {
        sizedGroup(0xc6, 0, to);
        immediate(operand, 4);
    } else if (isNearBase(operand)) {
        lea(to, memory(x64::rbx, static_cast<std::int32_t>(operand - reinterpret_cast<std::int64_t>(base))));
    } else {
        reserve();
        byte(rexWide | (to.number & 8 ? rexB : 0));
        byte(0xb8 | (to.number & 7));
        immediate(operand, 8);
    }
}

void CodeGen::movzx(HostRegister to, HostRegister from)
{
    if (from.size >= 4)
        mov(to.as(from.size), from);
    else
        instruction(0, from.size == 1 ? 0x0fb6 : 0x0fb7, to.number, from, rexFor(from));
}

void CodeGen::movsx(HostRegister to, HostRegister from)
{
    if (from.size >= 4)
        instruction(0, 0x63, to.number, from, rexFor(to));
    else
        instruction(0, from.size == 1 ? 0x0fbe : 0x0fbf, to.number, from, rexFor(to) | rexFor(from));
}

void CodeGen::movsx(HostRegister to, const HostMemory &from)
{
    assert(from.size && from.size < 8);
    const unsigned op = from.size == 1 ? 0x0fbe : from.size == 2 ? 0x0fbf : 0x63;
    instruction(0, op, to.number, from, rexFor(to));
}

void CodeGen::push(HostRegister r)
{
    reserve();
    if (r.number & 8)
        byte(0x40 | rexB);
    byte(0x50 | (r.number & 7));
    ++stackDepth;
}

void CodeGen::pop(HostRegister r)
{
    reserve();
    if (r.number & 8)
        byte(0x40 | rexB);
    byte(0x58 | (r.number & 7));
    --stackDepth;
}

void CodeGen::bswap(HostRegister r)
{
    reserve();
    const unsigned rex = rexFor(r) | (r.number & 8 ? rexB : 0);
    if (rex)
        byte(0x40 | rex);
    opcode(0x0fc8 | (r.number & 7));
}

void CodeGen::cmov(HostCondition condition, HostRegister to, HostRegister from)
{
    instruction(0, 0x0f40 | static_cast<unsigned>(condition), to.number, from, rexFor(to));
}

void CodeGen::set(HostCondition condition, HostRegister to)
{
    instruction(0, 0x0f90 | static_cast<unsigned>(condition), 0, to, rexFor(to.as(1)));
}

void CodeGen::set(HostCondition condition, const HostMemory &to)
{
    instruction(0, 0x0f90 | static_cast<unsigned>(condition), 0, to);
}

// --- Arithmetic and logic: eight operations of one encoding

void CodeGen::arithmetic(unsigned kind, HostRegister to, HostImmediate value)
{
    const std::int64_t operand = signedOperand(value.value, to.size);
    assert(fits<std::int32_t>(operand));
    if (to.size == 1) {
        sizedGroup(0x80, kind, to);
        immediate(operand, 1);
    } else if (fits<std::int8_t>(operand)) {
        sizedGroup(0x82, kind, to);
        immediate(operand, 1);
    } else if (to.number == x64::rax.number && to.size != 2) {
        reserve();
        if (to.size == 8)
            byte(rexWide);
        byte(kind << 3 | 5); // the short form, which only this register has
        immediate(operand, 4);
    } else {
        sizedGroup(0x80, kind, to);
        immediate(operand, to.size == 2 ? 2 : 4);
    }
}

void CodeGen::arithmetic(unsigned kind, const HostMemory &to, HostImmediate value)
{
    const std::int64_t operand = signedOperand(value.value, to.size);
    assert(fits<std::int32_t>(operand));
    if (to.size == 1) {
        sizedGroup(0x80, kind, to);
        immediate(operand, 1);
    } else if (fits<std::int8_t>(operand)) {
        sizedGroup(0x82, kind, to);
        immediate(operand, 1);
    } else {
        sizedGroup(0x80, kind, to);
        immediate(operand, to.size == 2 ? 2 : 4);
    }
}

void CodeGen::test(HostRegister a, HostRegister b)
{
    sized(0x84, b, a);
}

void CodeGen::test(HostRegister a, HostImmediate value)
{
    const std::int64_t operand = signedOperand(value.value, a.size);
    assert(fits<std::int32_t>(operand));
    sizedGroup(0xf6, 0, a);
    immediate(operand, a.size == 8 ? 4 : a.size);
}

void CodeGen::test(const HostMemory &a, HostRegister b)
{
    sized(0x84, b, a);
}

void CodeGen::test(const HostMemory &a, HostImmediate value)
{
    const std::int64_t operand = signedOperand(value.value, a.size);
    assert(fits<std::int32_t>(operand));
    sizedGroup(0xf6, 0, a);
    immediate(operand, a.size == 8 ? 4 : a.size);
}

void CodeGen::imul(HostRegister to, HostRegister from)
{
    instruction(0, 0x0faf, to.number, from, rexFor(to));
}

void CodeGen::signExtendRax(unsigned size)
{
    reserve();
    if (size == 8)
        byte(rexWide);
    byte(0x99);
}

// --- Shifts

void CodeGen::shift(unsigned kind, HostRegister r, unsigned count)
{
    if (count == 0)
        return;
    if (count == 1) {
        sizedGroup(0xd0, kind, r);
    } else {
        sizedGroup(0xc0, kind, r);
        byte(count);
    }
}

void CodeGen::ror(HostRegister to, HostRegister from, unsigned count)
{
    static const bool hasBmi2 = __builtin_cpu_supports("bmi2");
    if (!hasBmi2) {
        mov(to, from);
        return ror(to, count);
    }
    vex(Prefix::ByteF2, OpcodeMap::Bytes0F3A, to.size == 8, 0xf0, {to.number}, x64::xmm0, inRegister({from.number}, 8));
    byte(count);
}

void CodeGen::bextr(HostRegister to, HostRegister from, unsigned first, unsigned count, HostRegister control)
{
    static const bool hasBmi = __builtin_cpu_supports("bmi");
    if (!hasBmi) {
        mov(to, from);
        shr(to, first);
        return and_(to, (1 << count) - 1);
    }
    vex(Prefix::None, OpcodeMap::Bytes0F38, to.size == 8, 0xf7, {to.number}, {control.number}, inRegister({from.number}, 8));
}

void CodeGen::shrd(HostRegister to, HostRegister from, unsigned count)
{
    instruction(0, 0x0fac, from.number, to, rexFor(to));
    byte(count);
}

// --- Bits

void CodeGen::bt(HostRegister r, unsigned bit)
{
    instruction(0, 0x0fba, 4, r, rexFor(r));
    byte(bit);
}

void CodeGen::bt(const HostMemory &m, unsigned bit)
{
    instruction(0, 0x0fba, 4, m, rexFor(m));
    byte(bit);
}

void CodeGen::bt(HostRegister r, HostRegister bit)
{
    instruction(0, 0x0fa3, bit.number, r, rexFor(r));
}

void CodeGen::crc32(HostRegister to, HostRegister from)
{
    instruction(0xf2, from.size == 1 ? 0x0f38f0 : 0x0f38f1, to.number, from, rexFor(from));
}

void CodeGen::bsr(HostRegister to, HostRegister from)
{
    instruction(0, 0x0fbd, to.number, from, rexFor(to));
}

// --- Flags

void CodeGen::cmc()
{
    reserve();
    byte(0xf5);
}

void CodeGen::lahf()
{
    reserve();
    byte(0x9f);
}

void CodeGen::sahf()
{
    reserve();
    byte(0x9e);
}

// --- Jumps and calls

void CodeGen::relativeJump(unsigned shortOp, Opcode longOp, const std::uint8_t *target)
{
    if (isFull())
        return inNextBlock([=, this] { relativeJump(shortOp, longOp, target); });
    const std::int64_t distance = target - (position + 2);
    if (shortOp && fits<std::int8_t>(distance))
        return immediate(distance << 8 | shortOp, 2);
    opcode(longOp);
    const std::int64_t remaining = target - (position + 4);
    assert(fits<std::int32_t>(remaining));
    immediate(remaining, 4);
}

void CodeGen::relativeReference(CGLabel &target)
{
    std::uint8_t *where = position;
    immediate(0, 4);
    target.addReference(where);
}

void CodeGen::jump(CGLabel &target)
{
    pay();
    if (target.isBound())
        return relativeJump(0xeb, 0xe9, target.address());
    reserve();
    byte(0xe9);
    relativeReference(target);
}

void CodeGen::jump(HostCondition condition, CGLabel &target)
{
    pay();
    jumpOwing(condition, target);
}

void CodeGen::jumpOwing(HostCondition condition, CGLabel &target)
{
    const unsigned code = static_cast<unsigned>(condition);
    if (target.isBound())
        return relativeJump(0x70 | code, 0x0f80 | code, target.address());
    reserve();
    opcode(0x0f80 | code);
    relativeReference(target);
}

void CodeGen::keepTogether(unsigned bytes)
{
    while (end - position < tail + static_cast<std::ptrdiff_t>(bytes)) // room for restoring r10, too
        goToNextBlock();
}

void CodeGen::jump(HostCondition condition, NearLabel &target)
{
    pay();
    byte(0x70 | static_cast<unsigned>(condition));
    target.addReference(position);
    byte(0);
}

void CodeGen::bind(NearLabel &label)
{
    pay();
    label.bind(position);
}

void CodeGen::jump(const void *target)
{
    pay();
    relativeJump(0xeb, 0xe9, static_cast<const std::uint8_t *>(target));
}

void CodeGen::jump(HostRegister target)
{
    pay();
    instruction(0, 0xff, 4, target);
}

void CodeGen::jump(const HostMemory &target)
{
    pay();
    instruction(0, 0xff, 4, target);
}

void CodeGen::call(CGLabel &target)
{
    pay();
    if (target.isBound())
        return relativeJump(0, 0xe8, target.address());
    reserve();
    byte(0xe8);
    relativeReference(target);
}

void CodeGen::call(HostRegister target)
{
    pay();
    instruction(0, 0xff, 2, target);
}

void CodeGen::call(const void *function)
{
    pay();
    const auto target = static_cast<const std::uint8_t *>(function);
    if (fits<std::int32_t>(target - cursor() - 5))
        return relativeJump(0, 0xe8, target);
    mov(x64::rax, function);
    call(x64::rax);
}

void CodeGen::ret()
{
    pay();
    reserve();
    byte(0xc3);
}

// --- Vector registers

void CodeGen::movdqu(HostVector to, const HostMemory &from)
{
    instruction(0xf3, 0x0f6f, to.number, from);
}

void CodeGen::movdqu(const HostMemory &to, HostVector from)
{
    instruction(0xf3, 0x0f7f, from.number, to);
}

void CodeGen::movq(HostVector to, HostRegister from)
{
    instruction(0x66, 0x0f6e, to.number, from, rexWide);
}

void CodeGen::movq(HostRegister to, HostVector from)
{
    instruction(0x66, 0x0f7e, from.number, to, rexWide);
}

void CodeGen::movq(const HostMemory &to, HostVector from)
{
    instruction(0x66, 0x0fd6, from.number, to);
}

void CodeGen::movq(HostVector to, HostVector from)
{
    instruction(0xf3, 0x0f7e, to.number, HostRegister{from.number, 4});
}

void CodeGen::movdqa(HostVector to, HostVector from)
{
    instruction(0x66, 0x0f6f, to.number, HostRegister{from.number, 4});
}

void CodeGen::clearUpperHalf(HostVector r)
{
    movq(r, r);
}

void CodeGen::vector(VectorInstruction op, HostVector to, HostVector from)
{
    instruction(0x66, static_cast<unsigned>(op), to.number, HostRegister{from.number, 4});
}

void CodeGen::vector(VectorInstruction op, HostVector to, const HostMemory &from)
{
    instruction(0x66, static_cast<unsigned>(op), to.number, from);
}

void CodeGen::vector(VectorInstruction op, HostVector to, HostVector a, const HostMemory &b)
{
    const auto opcode = static_cast<unsigned>(op);
    vex(Prefix::Byte66, opcode > 0xffff ? OpcodeMap::Bytes0F38 : OpcodeMap::Byte0F, false, opcode & 0xff, to, a, b);
}

void CodeGen::shift(VectorShift op, HostVector r, unsigned count)
{
    const auto code = static_cast<unsigned>(op);
    instruction(0x66, code >> 8, code & 7, HostRegister{r.number, 4});
    byte(count);
}

void CodeGen::pmovmskb(HostRegister to, HostVector from)
{
    instruction(0x66, 0x0fd7, to.number, HostRegister{from.number, 4});
}

void CodeGen::shuffleWords(HostVector to, HostVector a, HostVector b, unsigned selection)
{
    vex(Prefix::None, OpcodeMap::Byte0F, false, 0xc6, to, a, inRegister(b, 16));
    byte(selection);
}

void CodeGen::packed(PackedInstruction op, HostVector to, HostVector from, unsigned bytes)
{
    instruction(bytes == 8 ? 0x66 : 0, 0x0f00 | static_cast<unsigned>(op), to.number, HostRegister{from.number, 4});
}

void CodeGen::fusedPacked(PackedInstruction op, HostVector to, HostVector a, const HostMemory &b, unsigned bytes)
{
    vex(Prefix::Byte66, OpcodeMap::Bytes0F38, bytes == 8, static_cast<unsigned>(op), to, a, b);
}

void CodeGen::packed(PackedInstruction op, HostVector to, HostVector a, const HostMemory &b, unsigned bytes)
{
    vex(bytes == 8 ? Prefix::Byte66 : Prefix::None, OpcodeMap::Byte0F, false, static_cast<unsigned>(op), to, a, b);
}

void CodeGen::scalar(PackedInstruction op, HostVector to, HostVector a, const HostMemory &b, unsigned bytes)
{
    vex(bytes == 8 ? Prefix::ByteF2 : Prefix::ByteF3, OpcodeMap::Byte0F, false, static_cast<unsigned>(op), to, a, b);
}

void CodeGen::cmpp(Comparison comparison, HostVector to, HostVector a, const HostMemory &b, unsigned bytes)
{
    vex(bytes == 8 ? Prefix::Byte66 : Prefix::None, OpcodeMap::Byte0F, false, 0xc2, to, a, b);
    byte(comparison);
}

void CodeGen::cmpp(Comparison comparison, HostVector to, HostVector from, unsigned bytes)
{
    instruction(bytes == 8 ? 0x66 : 0, 0x0fc2, to.number, HostRegister{from.number, 4});
    byte(comparison);
}

void CodeGen::roundp(HostVector to, HostVector from, unsigned direction, unsigned bytes)
{
    instruction(0x66, bytes == 8 ? 0x0f3a09 : 0x0f3a08, to.number, HostRegister{from.number, 4});
    byte(direction);
}

void CodeGen::vcvtph2ps(HostVector to, HostVector from)
{
    vex(Prefix::Byte66, OpcodeMap::Bytes0F38, false, 0x13, to, x64::xmm0, inRegister(from, 8));
}

void CodeGen::vcvtps2ph(HostVector to, HostVector from)
{
    constexpr unsigned asControlled = 4;
    vex(Prefix::Byte66, OpcodeMap::Bytes0F3A, false, 0x1d, from, x64::xmm0, inRegister(to, 8));
    byte(asControlled);
}

void CodeGen::cvtdq2ps(HostVector to, HostVector from)
{
    instruction(0, 0x0f5b, to.number, HostRegister{from.number, 4});
}

void CodeGen::cvttps2dq(HostVector to, HostVector from)
{
    instruction(0xf3, 0x0f5b, to.number, HostRegister{from.number, 4});
}

void CodeGen::xorps(HostVector to, HostVector from)
{
    instruction(0, 0x0f57, to.number, HostRegister{from.number, 4});
}

// --- Floating point

static unsigned precisionPrefix(unsigned bytes)
{
    return bytes == 8 ? 0xf2 : 0xf3;
}

void CodeGen::scalar(unsigned op, HostVector to, const HostMemory &from)
{
    instruction(precisionPrefix(from.size), 0x0f00 | op, to.number, from);
}

void CodeGen::cvtsi2s(HostVector to, HostRegister from, unsigned bytes)
{
    instruction(precisionPrefix(bytes), 0x0f2a, to.number, from, rexFor(from));
}

void CodeGen::cvtts2si(HostRegister to, const HostMemory &from)
{
    instruction(precisionPrefix(from.size), 0x0f2c, to.number, from, rexFor(to));
}

void CodeGen::cvtts2si(HostRegister to, HostVector from, unsigned bytes)
{
    instruction(precisionPrefix(bytes), 0x0f2c, to.number, HostRegister{from.number, 4}, rexFor(to));
}

void CodeGen::rounds(HostVector to, const HostMemory &from, unsigned direction)
{
    instruction(0x66, from.size == 8 ? 0x0f3a0b : 0x0f3a0a, to.number, from);
    byte(direction);
}

void CodeGen::ucomis(HostVector a, const HostMemory &b)
{
    instruction(b.size == 8 ? 0x66 : 0, 0x0f2e, a.number, b);
}

void CodeGen::ucomis(HostVector a, HostVector b, unsigned bytes)
{
    instruction(bytes == 8 ? 0x66 : 0, 0x0f2e, a.number, HostRegister{b.number, 4});
}

void CodeGen::fused(unsigned op, HostVector to, HostVector a, const HostMemory &b)
{
    vex(Prefix::Byte66, OpcodeMap::Bytes0F38, b.size == 8, op, to, a, b);
}

void CodeGen::vex(Prefix prefix, OpcodeMap map, bool wide, unsigned op, HostVector to, HostVector a, const HostMemory &b)
{
    unsigned base = b.isVector() ? b.base - HostMemory::vector : b.base;
    const unsigned index = b.index;
    std::int64_t displacement = b.displacement;
    if (base == HostMemory::none) {
        if (!isNearBase(displacement)) {
            vex(prefix, map, wide, op, to, a, throughR10(b));
            return restoreR10();
        }
        base = x64::rbx.number;
        displacement -= reinterpret_cast<std::int64_t>(this->base);
    }
    const unsigned others = (~a.number & 15) << 3 | static_cast<unsigned>(prefix), notR = to.number & 8 ? 0 : 0x80;
    reserve();
    if (map == OpcodeMap::Byte0F && !wide && !((index | base) & 8)) {
        byte(0xc5);
        byte(notR | others);
    } else {
        byte(0xc4);
        byte(notR | (index & 8 ? 0 : 0x40) | (base & 8 ? 0 : 0x20) | static_cast<unsigned>(map));
        byte((wide ? 0x80 : 0) | others);
    }
    byte(op);
    if (b.isVector())
        byte(0xc0 | (to.number & 7) << 3 | (base & 7));
    else
        memoryOperand(to.number, base, index, b.scale, displacement);
}
