/*
 * Runs random AArch32 load and store words through the translator and compares registers, PC,
 * instruction set, memory and aborts with a small model in C++. The decode function of a Form
 * turns a word into an Access, or into nothing if the word isn't to be compared, and perform
 * applies that Access to the expected Outcome. The same word is then translated and run from the
 * same registers and memory. The tests at the end use fixed words instead, for User mode registers
 * that are reached from privileged modes.
 */
#include "CodeGen/WordTranslator.h"

#include <gtest/gtest.h>

#include <array>
#include <bit>
#include <optional>
#include <random>

// Loads and stores of AArch32, compared with what the architecture's manual says of them, on random words and registers.

namespace {

// Both are register numbers, used as indices into r and as bit positions in an access's list.
constexpr std::uint32_t pc = 15, sp = 13;

struct Registers {
    std::array<std::uint32_t, 16> r{}; // the PC as instructions read it
    bool t32 = false;
};

// An access of some registers, each in an element of its own.
struct Access {
    // The defaults describe a store of words. The decoders rely on them, since their designated
    // initializers name only what differs.
    bool isLoad = false;
    unsigned bytes = 4;
    bool isSigned = false;
    // Bit n stands for register n. Registers are transferred in ascending order from the lowest
    // address, so the list can't express a pair whose first register has the higher number.
    std::uint32_t list = 0;
    std::uint32_t address = 0;
    unsigned base = 0;
    // Empty without writeback. It takes effect only if the access doesn't abort.
    std::optional<std::uint32_t> newBase{};
};

constexpr std::uint32_t field(std::uint32_t word, unsigned high, unsigned low)
{
    // Both ends are included: bits 15 to 12 give 2 << 3, less 1, which is the mask 15. Starting
    // from 2 instead of 1 avoids a shift by 32 for the whole word, where the mask wraps to all
    // ones.
    return word >> low & ((2u << (high - low)) - 1);
}

constexpr bool bit(std::uint32_t word, unsigned n)
{
    return word >> n & 1;
}

// Adds the address and the new base to an access. Returns nothing for UNPREDICTABLE instructions, which aren't compared.
std::optional<Access> indexed(Access access, const Registers &registers, std::uint32_t offset, bool before, bool up, bool writeback)
{
    // As a base, the PC is rounded down to a multiple of 4. The sum wraps at 32 bits, so that a
    // register holding -32 works as a negative offset.
    const std::uint32_t base = registers.r[access.base] & (access.base == pc ? ~3u : ~0u), sum = up ? base + offset : base - offset;
    access.address = before ? sum : base;
    // The PC takes part only in accesses of whole words, and it can't be loaded from an address
    // that isn't a multiple of 4.
    const bool isUnpredictable = bit(access.list, pc) && (access.bytes < 4 || (access.isLoad && access.address % 4 != 0));
    // With writeback, a base that is also transferred is left out for stores as well as for loads,
    // so perform never has to choose between two values for one register.
    if (isUnpredictable || (writeback && (access.base == pc || bit(access.list, access.base))))
        return {};
    if (writeback)
        access.newBase = sum;
    return access;
}

std::optional<Access> indexedA32(std::uint32_t word, Access access, const Registers &registers, std::uint32_t offset)
{
    access.base = field(word, 19, 16);
    // Bit 24 applies the offset before the access and bit 23 adds it. An offset applied afterwards
    // is written back even when bit 21 is clear, because the sum would have no other use.
    return indexed(access, registers, offset, bit(word, 24), bit(word, 23), !bit(word, 24) || bit(word, 21));
}

std::optional<Access> several(const Registers &registers, bool isLoad, unsigned base, std::uint32_t list, bool before, bool up, bool writeback)
{
    // Every register takes 4 bytes. An empty list has no defined size and is turned away below.
    const std::uint32_t size = 4u * static_cast<unsigned>(std::popcount(list)), old = registers.r[base];
    if (list == 0 || base == pc || (writeback && bit(list, base)))
        return {};
    Access access{.isLoad = isLoad, .list = list, .base = base};
    // This is the lowest address of the block, whichever way it grows. With a base of 0x1040 and
    // three registers, the four modes give 0x1040 (up, after), 0x1044 (up, before), 0x1038 (down,
    // after) and 0x1034 (down, before).
    access.address = up ? old + 4 * before : old - size + 4 * !before;
    if (writeback)
        access.newBase = up ? old + size : old - size;
    return access;
}

std::uint32_t shifted(std::uint32_t value, unsigned type, unsigned amount)
{
    // An amount of 0 has a meaning of its own for the right shifts: logical and arithmetic ones
    // shift by 32, and a rotation becomes one by a single bit through the carry flag. C++ doesn't
    // define shifts by 32, so these cases are written out.
    switch (type) {
    case 0: return value << amount;
    case 1: return amount ? value >> amount : 0;
    // Shifting by 31 leaves 32 copies of the sign bit, just as shifting by 32 would.
    case 2: return static_cast<std::uint32_t>(static_cast<std::int32_t>(value) >> (amount ? amount : 31));
    default: return amount ? std::rotr(value, static_cast<int>(amount)) : value >> 1; // the carry flag is clear
    }
}

struct Form {
    const char *name;
    bool t32;
    // The test fills the bits outside the mask at random. The 16-bit forms of T32 have the upper
    // half in their mask with a value of 0, and the test recognizes their length by that.
    std::uint32_t mask, value; // bits that all its words have
    // Returns nothing for words that belong to other instructions or aren't predictable. The
    // lambdas capture nothing, so they convert to this pointer.
    std::optional<Access> (*decode)(std::uint32_t word, const Registers &);
};

const Form forms[] = {
    {"A32 word or byte, constant", false, 0xFE000000, 0xE4000000, [](std::uint32_t word, const Registers &r) {
        return indexedA32(word, {.isLoad = bit(word, 20), .bytes = bit(word, 22) ? 1u : 4u, .list = 1u << field(word, 15, 12)}, r, field(word, 11, 0));
    }},
    {"A32 word or byte, register", false, 0xFE000010, 0xE6000000, [](std::uint32_t word, const Registers &r) -> std::optional<Access> {
        if (field(word, 3, 0) == pc)
            return {};
        return indexedA32(word, {.isLoad = bit(word, 20), .bytes = bit(word, 22) ? 1u : 4u, .list = 1u << field(word, 15, 12)}, r,
            shifted(r.r[field(word, 3, 0)], field(word, 6, 5), field(word, 11, 7)));
    }},
    {"A32 halfword, signed or pair", false, 0xFE000090, 0xE0000090, [](std::uint32_t word, const Registers &r) -> std::optional<Access> {
        const bool isConstant = bit(word, 22);
        // For loads, kind 1 is an unsigned halfword, 2 a signed byte and 3 a signed halfword. Kind
        // 0 belongs to other instructions.
        const std::uint32_t kind = field(word, 6, 5), rt = field(word, 15, 12), rm = field(word, 3, 0);
        if (kind == 0 || (!isConstant && rm == pc))
            return {};
        Access access{.isLoad = bit(word, 20), .bytes = kind == 2 ? 1u : 2u, .isSigned = kind > 1, .list = 1u << rt};
        // With the load bit clear, kinds 2 and 3 are the pairs: 2 loads one and 3 stores one.
        if (!access.isLoad && kind != 1) {
            // A pair begins at an even register, and not at 14, whose partner would be the PC. Bit
            // 21 may not be set when the offset is applied afterwards.
            if (rt % 2 != 0 || rt == 14 || (!bit(word, 24) && bit(word, 21)))
                return {};
            access = {.isLoad = kind == 2, .list = 3u << rt};
            if (access.isLoad && !isConstant && bit(access.list, rm))
                return {};
        }
        // A constant is split into two fields of 4 bits: 1 in the upper and 4 in the lower one
        // give 0x14.
        return indexedA32(word, access, r, isConstant ? field(word, 11, 8) << 4 | rm : r.r[rm]);
    }},
    {"A32 several", false, 0xFE400000, 0xE8000000, [](std::uint32_t word, const Registers &r) {
        return several(r, bit(word, 20), field(word, 19, 16), field(word, 15, 0), bit(word, 24), bit(word, 23), bit(word, 21));
    }},

    {"T32 register", true, 0xFFFFF000, 0x5000, [](std::uint32_t word, const Registers &r) {
        // Ordered by the opcode in bits 11 to 9. The three values are isLoad, bytes and isSigned,
        // so entry 3 is a load of a signed byte.
        constexpr Access accesses[] = {{false, 4}, {false, 2}, {false, 1}, {true, 1, true}, {true, 4}, {true, 2}, {true, 1}, {true, 2, true}};
        Access access = accesses[field(word, 11, 9)];
        access.list = 1u << field(word, 2, 0);
        access.base = field(word, 5, 3);
        return indexed(access, r, r.r[field(word, 8, 6)], true, true, false);
    }},
    {"T32 word or byte, constant", true, 0xFFFFE000, 0x6000, [](std::uint32_t word, const Registers &r) {
        const unsigned bytes = bit(word, 12) ? 1 : 4;
        // The constant counts elements: its largest value, 31, reaches 124 bytes for words but 31
        // for bytes.
        return indexed({bit(word, 11), bytes, false, 1u << field(word, 2, 0), 0, field(word, 5, 3)}, r, field(word, 10, 6) * bytes, true, true, false);
    }},
    {"T32 halfword, constant", true, 0xFFFFF000, 0x8000, [](std::uint32_t word, const Registers &r) {
        return indexed({bit(word, 11), 2, false, 1u << field(word, 2, 0), 0, field(word, 5, 3)}, r, field(word, 10, 6) * 2, true, true, false);
    }},
    {"T32 on the stack", true, 0xFFFFF000, 0x9000, [](std::uint32_t word, const Registers &r) {
        return indexed({bit(word, 11), 4, false, 1u << field(word, 10, 8), 0, sp}, r, field(word, 7, 0) * 4, true, true, false);
    }},
    {"T32 push", true, 0xFFFFFE00, 0xB400, [](std::uint32_t word, const Registers &r) {
        // Bit 8 adds the link register, number 14. For a pop, the same bit adds the PC.
        return several(r, false, sp, field(word, 7, 0) | bit(word, 8) << 14, true, false, true);
    }},
    {"T32 pop", true, 0xFFFFFE00, 0xBC00, [](std::uint32_t word, const Registers &r) {
        return several(r, true, sp, field(word, 7, 0) | bit(word, 8) << 15, false, true, true);
    }},
    {"T32 several low", true, 0xFFFFF000, 0xC000, [](std::uint32_t word, const Registers &r) {
        const std::uint32_t list = field(word, 7, 0), rn = field(word, 10, 8);
        // A load that includes its base keeps the loaded value and does without writeback. A store
        // that includes it still asks for writeback, which makes the function above reject it.
        return several(r, bit(word, 11), rn, list, false, true, !(bit(word, 11) && bit(list, rn)));
    }},
    {"T32 several", true, 0xFE402000, 0xE8000000, [](std::uint32_t word, const Registers &r) -> std::optional<Access> {
        // Of the four modes, T32 has "up, after" and "down, before", in which bits 24 and 23
        // differ. Stores of the PC are left out.
        if (bit(word, 24) == bit(word, 23) || (!bit(word, 20) && bit(word, 15)))
            return {};
        return several(r, bit(word, 20), field(word, 19, 16), field(word, 15, 0), bit(word, 24), bit(word, 23), bit(word, 21));
    }},
    {"T32 pair", true, 0xFE400000, 0xE8400000, [](std::uint32_t word, const Registers &r) -> std::optional<Access> {
        const std::uint32_t rt = field(word, 15, 12), rt2 = field(word, 11, 8);
        if ((!bit(word, 24) && !bit(word, 21)) || rt2 <= rt || rt2 == pc) // the expected access is a list, which has its registers in order
            return {};
        return indexedA32(word, {.isLoad = bit(word, 20), .list = 1u << rt | 1u << rt2}, r, field(word, 7, 0) * 4);
    }},
    {"T32 wide", true, 0xFE000000, 0xF8000000, [](std::uint32_t word, const Registers &r) -> std::optional<Access> {
        const std::uint32_t size = field(word, 22, 21), rt = field(word, 15, 12), rn = field(word, 19, 16);
        const bool isLoad = bit(word, 20), isSigned = bit(word, 24);
        // Leaves out sizes that don't exist, signed stores, signed words, and stores that use the
        // PC as base or source.
        if (size == 3 || (isSigned && (!isLoad || size == 2)) || (!isLoad && (rn == pc || rt == pc)))
            return {};
        const Access access{isLoad, 1u << size, isSigned, 1u << rt, 0, rn};
        // The form with 12 bits of offset. Relative to the PC, bit 23 gives the direction; for
        // other bases it is set here, so the offset is added.
        if (bit(word, 23) || rn == pc)
            return indexed(access, r, field(word, 11, 0), true, bit(word, 23), false);
        if (!bit(word, 11)) {
            if (field(word, 10, 6) != 0 || field(word, 3, 0) == pc)
                return {};
            return indexed(access, r, r.r[field(word, 3, 0)] << field(word, 5, 4), true, true, false);
        }
        if (!bit(word, 10) && !bit(word, 8))
            return {};
        // Bits 10, 9 and 8 are "before", "up" and "writeback". Unprivileged accesses also come
        // here, as positive offsets without writeback; GuestMemory treats them like ordinary ones.
        return indexed(access, r, field(word, 7, 0), bit(word, 10), bit(word, 9), bit(word, 8));
    }},
};

struct Outcome {
    std::array<std::uint32_t, 15> r{};
    std::uint32_t pc = 0;
    bool t32 = false;
    bool aborted = false;
    // The whole guest memory is compared, so a store that also writes beside its target is
    // noticed.
    std::array<std::uint8_t, sizeof GuestMemory::bytes> memory{};
    bool operator==(const Outcome &) const = default;
};

// How the core looks after the access.
void perform(const Access &access, const Registers &registers, Outcome &core)
{
    const std::uint32_t first = access.address - static_cast<std::uint32_t>(GuestMemory::base);
    const unsigned size = access.bytes * static_cast<unsigned>(std::popcount(access.list));
    // An access must lie in the memory entirely, or nothing of it happens. At most 64 bytes are
    // transferred, so the subtraction can't wrap. Eight bytes at 0x10FC begin at offset 252, which
    // is above 248, and abort.
    if (access.address < GuestMemory::base || first > core.memory.size() - size) {
        core.aborted = true;
        return;
    }
    if (access.newBase)
        core.r[access.base] = *access.newBase;
    std::uint8_t *element = &core.memory[first];
    for (unsigned n = 0; n < 16; ++n) {
        if (!bit(access.list, n))
            continue;
        // Taken from the registers before the instruction, which writeback hasn't touched.
        std::uint32_t value = registers.r[n];
        if (!access.isLoad) {
            std::memcpy(element, &value, access.bytes);
        } else {
            value = 0;
            std::memcpy(&value, element, access.bytes);
            const unsigned unused = 32 - 8 * access.bytes;
            // Moves the sign to bit 31 and back with an arithmetic shift: for the byte 0x80,
            // unused is 24 and the result is 0xFFFFFF80.
            if (access.isSigned)
                value = static_cast<std::uint32_t>(static_cast<std::int32_t>(value << unused) >> unused);
            if (n < pc) {
                core.r[n] = value;
            } else {
                // Bit 0 of a loaded PC selects the instruction set: 0x2001 continues in T32 at
                // 0x2000, while an even value continues in A32 at a multiple of 4.
                core.t32 = value & 1;
                core.pc = value & (core.t32 ? ~1u : ~3u);
            }
        }
        element += access.bytes;
    }
}

// Put into abortSyndrome before each run. Any other value afterwards shows that raiseDataAbort was
// called.
constexpr std::uint32_t notAborted = ~0u;

class LoadStore32 : public testing::TestWithParam<Form> {};

TEST_P(LoadStore32, DoesWhatTheManualSays)
{
    const Form &form = GetParam();
    WordTranslator translator(WordTranslator::withAArch32, form.t32 ? InstructionSet::T32 : InstructionSet::A32);
    GuestMachine &machine = translator.machine;
    auto &state = machine.core.state;
    // Loads of the PC can change the instruction set, so each round starts again from this status.
    const std::uint32_t status = state.cpsrWord;
    std::mt19937 random(1);
    unsigned compared = 0, aborted = 0;
    for (unsigned round = 0; round < 3000; ++round) {
        std::uint32_t word = (random() & ~form.mask) | form.value;
        // In wide T32 words without bit 23, these bits also choose the kind of offset. Clearing
        // them gives a register offset, so the words that keep them are needed to reach the 8-bit
        // constants.
        if (form.t32 ? field(word, 31, 25) == 0x7C : field(word, 27, 26) == 1)
            word &= random() % 4 ? ~0xF00u : ~0u; // small offsets mostly, since large ones lead out of the memory
        Registers registers;
        for (std::uint32_t &value : registers.r) // an address or a distance
            value = random() % 4 ? static_cast<std::uint32_t>(GuestMemory::base) + random() % 256 : random() % 64 - 32;
        const auto start = static_cast<std::uint32_t>(WordTranslator::start);
        const unsigned size = form.t32 && word >> 16 == 0 ? 2 : 4;
        registers.r[sp] &= ~3u;
        // Instructions read the PC as their own address plus 4 in T32 and plus 8 in A32.
        registers.r[pc] = start + (form.t32 ? 4 : 8);
        const std::optional<Access> access = form.decode(word, registers);
        // Loads into the stack pointer aren't compared either.
        if (!access || (access->isLoad && bit(access->list, sp)))
            continue;

        Outcome expected;
        std::copy_n(registers.r.begin(), expected.r.size(), expected.r.begin());
        for (std::uint8_t &byte : expected.memory)
            byte = static_cast<std::uint8_t>(random());
        expected.t32 = form.t32;
        expected.pc = start + size;
        std::copy_n(registers.r.begin(), 15, state.r);
        std::copy(expected.memory.begin(), expected.memory.end(), machine.memory.bytes);
        perform(*access, registers, expected);
        // After an abort, the PC still points to the instruction itself.
        if (expected.aborted)
            expected.pc = start;
        ++(expected.aborted ? aborted : compared);

        state.cpsrWord = status;
        state.abortSyndrome = notAborted;
        translator.translate({word});
        machine.run();
        Outcome actual;
        std::copy_n(state.r, actual.r.size(), actual.r.begin());
        std::copy_n(machine.memory.bytes, actual.memory.size(), actual.memory.begin());
        actual.pc = static_cast<std::uint32_t>(state.pc);
        actual.t32 = bit(state.cpsrWord, 5);
        actual.aborted = state.abortSyndrome != notAborted;
        // The first three checks show which part differs. The last one adds the memory and the
        // instruction set.
        ASSERT_EQ(actual.aborted, expected.aborted) << std::hex << word;
        ASSERT_EQ(actual.r, expected.r) << std::hex << word;
        ASSERT_EQ(actual.pc, expected.pc) << std::hex << word;
        ASSERT_TRUE(actual == expected) << std::hex << word;
    }
    // Without these limits, a decoder that rejected nearly everything would pass.
    EXPECT_GT(compared, 100u);
    EXPECT_GT(aborted, 10u);
}

INSTANTIATE_TEST_SUITE_P(Forms, LoadStore32, testing::ValuesIn(forms), [](const auto &info) {
    std::string name = info.param.name;
    // GoogleTest accepts neither spaces nor commas in the names of parameters.
    std::erase_if(name, [](char c) { return !std::isalnum(static_cast<unsigned char>(c)); });
    return name;
});

// --- In privileged modes

struct PrivilegedMode : WordTranslator {
    // Each of the first 16 bytes of memory holds its own offset, so a loaded word tells where it
    // came from: the one at offset 4 is 0x07060504.
    explicit PrivilegedMode(std::uint32_t mode)
        : WordTranslator(withAArch32, InstructionSet::A32)
    {
        state.writePstate(mode, 0x1F, CoreStateRuvel::PstateLayout::AArch32);
        state.r[1] = GuestMemory::base;
        for (std::uint8_t i = 0; i < 16; ++i)
            machine.memory.bytes[i] = i;
    }
    // The place where the User mode copy of a register is kept while another mode is current.
    std::uint32_t &userRegister(std::uint32_t number) { return *state.banked.record(UserMode, number).storage; }

    GuestMachine::State &state = machine.core.state;
};

TEST(UserRegisters, AreLoadedAndStoredFromOtherModes)
{
    PrivilegedMode core(IrqMode);
    // The stack pointer of IRQ mode must survive, because the load below is meant for User mode's.
    core.state.r[sp] = 0x55;
    core.translate({0xE8D16001}); // ldm r1, {r0, sp, lr}^
    core.machine.run();
    EXPECT_EQ(core.state.r[0], 0x03020100u);
    EXPECT_EQ(core.state.r[sp], 0x55u);
    EXPECT_EQ(core.userRegister(13), 0x07060504u);
    EXPECT_EQ(core.userRegister(14), 0x0B0A0908u);

    core.userRegister(14) = 0x12345678;
    // The first word goes to base + 4, since the address is increased before each transfer. The PC
    // is stored as the instruction's address plus 8.
    core.translate({0xE9C1C000}); // stmib r1, {lr, pc}^
    core.machine.run();
    EXPECT_EQ(core.machine.memory.read<std::uint32_t>(GuestMemory::base + 4), 0x12345678u);
    EXPECT_EQ(core.machine.memory.read<std::uint32_t>(GuestMemory::base + 8), WordTranslator::start + 8);
}

TEST(UserRegisters, ComeBackWithAnExceptionReturn)
{
    PrivilegedMode core(SupervisorMode);
    core.state.r[sp] = GuestMemory::base + 4;
    core.state.banked.spsr = 0x80000030; // N, T32, User mode
    core.userRegister(13) = 0x77;
    // With the PC in the list, this form also copies the SPSR to the status. Starting from base +
    // 4, r0 gets 0x07060504 and the PC 0x0B0A0908.
    core.translate({0xE8FD8001}); // ldm sp!, {r0, pc}^
    core.machine.run();
    EXPECT_EQ(core.state.getCurrentMode(), UserMode);
    EXPECT_EQ(core.state.getInstructionSetState(), 1u);
    EXPECT_EQ(core.state.pc, 0x0B0A0908u);
    EXPECT_EQ(core.machine.nzcv(), 8u);
    EXPECT_EQ(core.state.r[0], 0x07060504u);
    // User mode is current now, so r13 is its own register again. The base that was written back,
    // 8 bytes above the old one, stays with Supervisor mode.
    EXPECT_EQ(core.state.r[sp], 0x77u);
    EXPECT_EQ(core.state.banked.read(SupervisorMode, 13), GuestMemory::base + 12);
}

} // namespace
