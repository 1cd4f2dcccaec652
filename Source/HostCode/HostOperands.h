#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <type_traits>

// The operands of x86-64 instructions: registers, memory, constants and conditions.

// A general register seen with an operand size: eax is {0, 4}, rax {0, 8}.
struct HostRegister {
    std::uint8_t number;
    std::uint8_t size; // bytes: 1, 2, 4 or 8

    constexpr HostRegister as(unsigned bytes) const { return {number, static_cast<std::uint8_t>(bytes)}; }
    constexpr bool operator==(const HostRegister &) const = default;
};

struct HostVector {
    std::uint8_t number;
    constexpr bool operator==(const HostVector &) const = default;
};

// [base + index * scale + displacement]. Without a base, the displacement is any host address. The size only matters for instructions
// without a register operand.
struct HostMemory {
    static constexpr std::uint8_t none = 16;   // value of "base": there is none
    static constexpr std::uint8_t vector = 32; // flag in "base": the operand isn't in memory, but in the vector register with this number
    static constexpr std::uint8_t noIndex = 4; // value of "index": there is none, since rsp can't be an index

    std::uint8_t base = none;
    std::uint8_t index = noIndex;
    std::uint8_t scale = 1; // 1, 2, 4 or 8
    std::uint8_t size = 0;
    std::int64_t displacement = 0;

    constexpr bool isVector() const { return base & vector; }
    constexpr HostMemory as(unsigned bytes) const
    {
        HostMemory copy = *this;
        copy.size = static_cast<std::uint8_t>(bytes);
        return copy;
    }
};

constexpr HostMemory memory(HostRegister base, std::int32_t displacement = 0)
{
    return {.base = base.number, .displacement = displacement};
}

constexpr HostMemory memory(HostRegister base, HostRegister index, unsigned scale, std::int32_t displacement = 0)
{
    return {.base = base.number, .index = index.number, .scale = static_cast<std::uint8_t>(scale), .displacement = displacement};
}

// A vector register in place of a memory operand, for floating-point and vector instructions.
constexpr HostMemory inRegister(HostVector r, unsigned size)
{
    return {.base = static_cast<std::uint8_t>(HostMemory::vector | r.number), .size = static_cast<std::uint8_t>(size)};
}

// A variable of the host, with its size. If it is near the writer's base, rbx reaches it. For others, the writer first loads the address
// into r10, which must be free.
template <class Variable>
HostMemory variable(const Variable *address)
{
    return {.size = sizeof(Variable) <= 8 ? sizeof(Variable) : 0, .displacement = reinterpret_cast<std::int64_t>(address)};
}

// A number or a host address. For an operand of 32 bits it may be given as signed or as unsigned.
struct HostImmediate {
    std::int64_t value;

    template <class Number>
        requires std::integral<Number> || std::is_enum_v<Number>
    constexpr HostImmediate(Number number)
        : value(static_cast<std::int64_t>(number))
    {
    }
    HostImmediate(const volatile void *address)
        : value(reinterpret_cast<std::int64_t>(address))
    {
    }
    HostImmediate(std::nullptr_t)
        : value(0)
    {
    }
};

// In the order of the processor's encoding. Opposite conditions differ in the lowest bit only.
enum class HostCondition : std::uint8_t {
    Overflow, NoOverflow, Below, AboveOrEqual, Equal, NotEqual, BelowOrEqual, Above,
    Negative, NotNegative, ParityEven, ParityOdd, Less, GreaterOrEqual, LessOrEqual, Greater,
    Carry = Below, NoCarry = AboveOrEqual, Zero = Equal, NotZero = NotEqual,
};

constexpr HostCondition opposite(HostCondition condition)
{
    return static_cast<HostCondition>(static_cast<unsigned>(condition) ^ 1);
}

// Instructions on integer elements of a vector register, "to = to op from", by their opcodes. Those of three bytes need SSE4.2.
enum class VectorInstruction : std::uint32_t {
    none = 0,
    paddb = 0x0ffc, paddw = 0x0ffd, paddd = 0x0ffe, paddq = 0x0fd4,
    psubb = 0x0ff8, psubw = 0x0ff9, psubd = 0x0ffa, psubq = 0x0ffb,
    paddsb = 0x0fec, paddsw = 0x0fed, paddusb = 0x0fdc, paddusw = 0x0fdd,
    psubsb = 0x0fe8, psubsw = 0x0fe9, psubusb = 0x0fd8, psubusw = 0x0fd9,
    pavgb = 0x0fe0, pavgw = 0x0fe3,
    psadbw = 0x0ff6, // sums of the absolute differences of eight bytes each
    pmaddwd = 0x0ff5, // sums of two products each of signed elements
    phaddd = 0x0f3802, // sums of neighbouring elements, those of "to" first
    pmulhw = 0x0fe5, pmulhrsw = 0x0f380b, // upper halves of products; pmulhrsw: of doubled products, rounded
    pmullw = 0x0fd5, pmulld = 0x0f3840, pmuludq = 0x0ff4, pmuldq = 0x0f3828,
    pmaxsb = 0x0f383c, pmaxsw = 0x0fee, pmaxsd = 0x0f383d, pmaxub = 0x0fde, pmaxuw = 0x0f383e, pmaxud = 0x0f383f,
    pminsb = 0x0f3838, pminsw = 0x0fea, pminsd = 0x0f3839, pminub = 0x0fda, pminuw = 0x0f383a, pminud = 0x0f383b,
    pcmpeqb = 0x0f74, pcmpeqw = 0x0f75, pcmpeqd = 0x0f76, pcmpeqq = 0x0f3829,
    pcmpgtb = 0x0f64, pcmpgtw = 0x0f65, pcmpgtd = 0x0f66, pcmpgtq = 0x0f3837,
    pand = 0x0fdb, pandn = 0x0fdf, por = 0x0feb, pxor = 0x0fef, // pandn inverts "to"
    pshufb = 0x0f3800, punpcklqdq = 0x0f6c,
    // Narrow signed elements to half their width, with saturation: "us" to unsigned ones. The elements of "to" come first.
    packsswb = 0x0f63, packssdw = 0x0f6b, packuswb = 0x0f67, packusdw = 0x0f382b,
    // Widen the elements in the lower half of "from"
    pmovsxbw = 0x0f3820, pmovsxwd = 0x0f3823, pmovsxdq = 0x0f3825,
    pmovzxbw = 0x0f3830, pmovzxwd = 0x0f3833, pmovzxdq = 0x0f3835,
    pmovsxbd = 0x0f3821, pmovzxbd = 0x0f3831, // widen the lowest four bytes
};

// Instructions on floating-point elements of 32 or 64 bits. The fused ones need FMA: to = +-(a * b) + to.
enum class PackedInstruction : std::uint32_t {
    sqrtp = 0x51, andp = 0x54, addp = 0x58, mulp = 0x59, subp = 0x5c, minp = 0x5d, divp = 0x5e, maxp = 0x5f,
    cvtp = 0x5a, // converts the lower elements to the other precision; "bytes" is their size before
    vfmadd231p = 0xb8, vfnmadd231p = 0xbc,
};

// Shifts of all elements of a vector register by the same constant: the opcode, and in the last digit its extension.
enum class VectorShift : std::uint32_t {
    none = 0,
    psllw = 0x0f7106, pslld = 0x0f7206, psllq = 0x0f7306,
    psrlw = 0x0f7102, psrld = 0x0f7202, psrlq = 0x0f7302,
    psraw = 0x0f7104, psrad = 0x0f7204,
    psrldq = 0x0f7303, // shifts the whole register, by bytes
};

// The registers' names, for code that writes code.
namespace x64 {

inline constexpr HostRegister rax{0, 8}, rcx{1, 8}, rdx{2, 8}, rbx{3, 8}, rsp{4, 8}, rbp{5, 8}, rsi{6, 8}, rdi{7, 8},
    r8{8, 8}, r9{9, 8}, r10{10, 8}, r11{11, 8}, r12{12, 8}, r13{13, 8}, r14{14, 8}, r15{15, 8};
inline constexpr HostRegister eax{0, 4}, ecx{1, 4}, edx{2, 4}, ebx{3, 4}, esp{4, 4}, ebp{5, 4}, esi{6, 4}, edi{7, 4},
    r8d{8, 4}, r9d{9, 4}, r10d{10, 4}, r11d{11, 4}, r12d{12, 4}, r13d{13, 4}, r14d{14, 4}, r15d{15, 4};
inline constexpr HostRegister ax{0, 2}, cx{1, 2}, dx{2, 2}, r8w{8, 2}, r9w{9, 2}, r10w{10, 2}, r11w{11, 2};
inline constexpr HostRegister al{0, 1}, cl{1, 1}, dl{2, 1}, sil{6, 1}, dil{7, 1},
    r8b{8, 1}, r9b{9, 1}, r10b{10, 1}, r11b{11, 1};
inline constexpr HostVector xmm0{0}, xmm1{1}, xmm2{2}, xmm3{3}, xmm4{4}, xmm5{5};

// Host registers with a fixed meaning in all translated code. Some guest registers are kept in host registers, too: see PinnedRegisters.h.
// r10 has the value of CoreRegisters::directPages. When it was used for something else, it is loaded again: see CodeGen::restoreR10.
// That leaves rax, rcx, rdx, r8, r9, r11 and r12 as scratch.
inline constexpr HostRegister coreBase = rbx;   // middle of the guest's general-register file
inline constexpr HostRegister tickBudget = rbp; // ticks left in the turn, signed
inline constexpr HostRegister guestPc = r12;    // the guest address handed to a stub

} // namespace x64
