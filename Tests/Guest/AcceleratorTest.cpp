/*
 * Runs small guest programs with 64-byte loads and stores, which are put in as raw instruction
 * words, and compares exit codes, syndromes and trace events with what the instructions must do.
 * Where they should succeed, an Accelerator sits between the core's data port and memory.
 * Elsewhere, plain memory or the control registers refuse them, and a handler at the expected
 * vector makes a field of the syndrome the exit code. Such a handler reports one field, so a test
 * that needs two fields runs the program twice.
 */
#include "Guest/LeveledProgram.h"
#include "Guest/RegisterUpdateLog.h"

#include "Bus/AcceleratorAtomicPayload.h"
#include "Bus/Bus.h"
#include "Core/Component/Core.h"
#include "Core/State/CoreState.h"
#include "Memory/CoreMemory.h"

#include <gtest/gtest.h>

// Tests the A64 instructions that load and store 64 bytes at once, from and to an accelerator on the bus (LD64B, ST64B, ST64BV, ST64BV0).

namespace {

// The numbers are op0, op1, CRn, CRm and op2, as MRS and MSR encode them.
constexpr SysRegEncoding hcrxEL2{3, 4, 1, 2, 2}, esrEL3{3, 6, 5, 2, 0}, accdataEL1{3, 0, 13, 0, 5};
// A multiple of 64, as these instructions demand. Tests add 8 to it to get a misaligned address.
constexpr std::uint64_t anywhere = 0x20000;
const host::Settings settings = {{"has_qor_v8-7", "1"}, {"qor_v8_7_accelerator_support_level", "3"}};

// For example, ld64b(16, 4) gives 0xF8208000 | 31 << 16 | 5 << 12 | 4 << 5 | 16 = 0xF83FD090. The
// eight registers start at rt, which must be even and at most 22, or the instruction is undefined.
constexpr std::uint32_t instruction(std::uint32_t form, unsigned result, unsigned rn, unsigned rt)
{
    return 0xF8208000 | result << 16 | form << 12 | rn << 5 | rt;
}
constexpr std::uint32_t ld64b(unsigned rt, unsigned rn) { return instruction(5, 31, rn, rt); }
constexpr std::uint32_t st64b(unsigned rt, unsigned rn) { return instruction(1, 31, rn, rt); }
constexpr std::uint32_t st64bv(unsigned rs, unsigned rt, unsigned rn) { return instruction(3, rs, rn, rt); }
constexpr std::uint32_t st64bv0(unsigned rs, unsigned rt, unsigned rn) { return instruction(2, rs, rn, rt); }

// An accelerator of 64 bytes at the core's bus port for data. It answers accesses of 64 bytes, whatever their address. All others go on to
// memory, by the core's port for instructions.
struct Accelerator {
    // The behaviours keep the pointer to this object, so it must stay where it is for as long as
    // the machine runs.
    explicit Accelerator(CoreMemory &memory)
        : rest(*memory.getBusPort(false))
    {
        bus.doReadAccess.addBehaviour<[](Accelerator *self, qx::DownstreamRequest<qx::AccessRead> *request) {
            // Stores of 64 bytes come here too, as reads with a payload. That is why the behaviour
            // for writes can pass on all it gets.
            qx::AcceleratorAtomicPayload *const payload = request->record->accelerator;
            if (!payload)
                return self->rest.doReadAccess(request);
            payload->serve(self->storage);
            // Counts before it answers, so the first access gets 1.
            payload->result = ++self->accesses;
            return qx::Tx_Result::NoTransfer;
        }>(this);
        bus.doWriteAccess.addBehaviour<[](Accelerator *self, qx::DownstreamRequest<qx::AccessWrite> *request) {
            return self->rest.doWriteAccess(request);
        }>(this);
        // Only the data port changes its partner. The port for instructions keeps its own, so rest
        // still leads to memory.
        memory.getBusPort(true)->disconnectAll();
        memory.getBusPort(true)->connectTo(bus);
    }

    qx::Bus &rest;
    qx::Bus bus;
    std::uint8_t storage[64] = {};
    std::uint64_t accesses = 0;
};

}

TEST(Accelerators, EightRegistersTravelAtOnce)
{
    GuestProgram program;
    program.mov(4, anywhere);
    // Register x8 + i has bit i set in both halves, so a register that is lost, doubled or cut to
    // 32 bits changes the sum.
    for (unsigned i = 0; i < 8; ++i)
        program.mov(8 + i, 0x100000001 << i);
    program.word(st64b(8, 4));
    program.word(ld64b(16, 4));
    program.mov(5, 0);
    for (unsigned i = 0; i < 8; ++i)
        program.add(5, 5, 16 + i); // x5 gets 255 in each half
    // Takes the upper 255 from the lower one. The low byte of x5 is now 0 if both halves have
    // arrived, and is free for the two results that follow.
    program.extract(6, 5, 32, 8);
    program.subtract(5, 5, 6);
    // The upper half, 0xABCD, must not reach the accelerator.
    program.set(accdataEL1, 0xABCD00000011);
    program.word(st64bv0(3, 8, 4));
    program.word(ld64b(16, 4));
    program.add(5, 5, 16); // ST64BV0 has stored 0x11 in the lower half, and left the upper half as it was
    program.add(5, 5, 3);  // the accelerator's answer: the number of accesses
    program.exit(5);

    host::Machine machine("QOR_Sarnv8-A_MP", settings);
    Accelerator accelerator(*machine.getCore().getState().memory);
    program.loadInto(machine);
    const auto result = machine.run(1'000'000);
    // The store with a result is the third access, after one store and one load, so x3 is 3 and
    // the sum is 20.
    EXPECT_EQ(result.exitCode & 0xFF, 0x11 + 3) << result.message;
    std::uint64_t first;
    std::memcpy(&first, accelerator.storage, sizeof first);
    EXPECT_EQ(first, 0x100000011);
}

// ST64BV0 stores the lower half of ACCDATA_EL1 in place of that of its first register. On cores that delay writes of system registers, a
// new value takes effect at the next barrier.
TEST(Accelerators, TakeDataThatCountsSinceABarrier)
{
    for (const bool isLate : {false, true}) {
        GuestProgram program;
        program.mov(4, anywhere);
        program.mov(5, 0);
        program.set(accdataEL1, 1);
        program.isb();
        // No barrier follows, so a core that delays such writes still stores the 1 from before the
        // ISB.
        program.set(accdataEL1, 2);
        program.word(st64bv0(3, 8, 4));
        program.word(ld64b(16, 4));
        // The argument is a register: x16 has the first 8 bytes that came back, with the data of
        // ACCDATA_EL1 in the lower half.
        program.exit(16);
        host::Settings late = settings;
        late.push_back({"has_delayed_sysreg", isLate ? "1" : "0"});
        host::Machine machine("QOR_Sarnv8-A_MP", late);
        Accelerator accelerator(*machine.getCore().getState().memory);
        program.loadInto(machine);
        EXPECT_EQ(machine.run(1'000'000).exitCode, isLate ? 1 : 2);
    }
}

TEST(Accelerators, MemoryRefusesThem)
{
    // Runs one instruction at EL3 and returns the chosen field of the syndrome, or the low byte of
    // x3 if there is no exception.
    const auto outcome = [](std::uint32_t instruction, SysRegEncoding reported, unsigned lsb, unsigned width) {
        LeveledProgram program;
        program.exitWith(vectorsEL3 + fromSameLevel, reported, lsb, width);
        program.at(0);
        program.set({3, 6, 12, 0, 0}, vectorsEL3);
        program.mov(4, anywhere);
        program.mov(6, anywhere + 8);
        // Starts at 0, so that 255 can only come from the instruction.
        program.mov(3, 0);
        program.word(instruction);
        program.exit(3);
        return outcomeOf(program, settings);
    };
    // Fault status codes, and the bit above them that marks a write. Seven bits from bit 0 cover
    // both: a refused store gives 0x35 | 0x40 = 117.
    constexpr unsigned unsupported = 0x35, misaligned = 0x21, write = 0x40;
    EXPECT_EQ(outcome(ld64b(8, 4), esrEL3, 0, 7), std::to_string(unsupported));
    EXPECT_EQ(outcome(st64b(8, 4), esrEL3, 0, 7), std::to_string(unsupported | write));
    EXPECT_EQ(outcome(st64b(8, 4), esrEL3, 16, 5), "8") << "the first register";
    EXPECT_EQ(outcome(st64bv(3, 8, 4), esrEL3, 0, 7), "255") << "a store with a result has one that says so";
    EXPECT_EQ(outcome(st64bv(3, 8, 6), esrEL3, 0, 7), std::to_string(misaligned | write));
    EXPECT_EQ(outcome(st64bv(3, 8, 6), esrEL3, 32, 5), "3") << "the register for the result";
}

// Plain memory refuses the first store, and the second one is misaligned.
TEST(Accelerators, TraceToolsLearnWhatBecameOfAStore)
{
    GuestProgram program;
    program.set({3, 6, 12, 0, 0}, vectorsEL3);
    program.mov(4, anywhere);
    program.word(st64bv(3, 8, 4));
    program.mov(4, anywhere + 8);
    program.word(st64bv(3, 8, 4));
    host::Machine machine("QOR_Sarnv8-A_MP", settings);
    program.loadInto(machine);
    std::vector<std::uint64_t> responses;
    const host::TraceListener stores(*machine.getCore().getTraceRegistry().FindTraceSource("CORE_STORES"),
                                     [&](const host::TraceEvent &event) { responses.push_back(event.number("RESPONSE")); });
    const RegisterUpdateLog updates(machine);
    // One step for each instruction written, so the run ends with the second store and doesn't go
    // on at the vector, where there is no handler.
    machine.run(program.here() / 4);
    constexpr std::uint64_t aborted = 0, refused = 3;
    EXPECT_EQ(responses, (std::vector{refused, aborted}));
    EXPECT_EQ(updates.values.at("ESR_EL3") >> 32, 3u) << "the register for the result";
}

TEST(Accelerators, EachLevelEnablesThemForThoseBelow)
{
    // Bits of SCR_EL3. Without the first, HCRX_EL2 has no effect, and without the second, ST64BV0
    // traps to EL3.
    constexpr std::uint64_t extendedControls = 1ull << 38, enabledByEL3 = 1ull << 36;
    constexpr std::uint64_t withAccData = 1 << 0, plain = 1 << 1, withStatus = 1 << 2, everything = 7;
    const struct {
        const char *rule;
        std::uint32_t instruction;
        std::uint64_t scr, hcrx;
        bool atEL0;
        std::uint64_t vector;
        SysRegEncoding syndrome;
        unsigned description;
    } cases[] = {
        {"EL2 traps ST64B", st64b(8, 4), enabledByEL3, everything & ~plain, false, vectorsEL2 + fromLowerLevel, esrEL2, 2},
        {"EL2 traps ST64BV", st64bv(3, 8, 4), enabledByEL3, everything & ~withStatus, false, vectorsEL2 + fromLowerLevel, esrEL2, 0},
        {"EL2 traps ST64BV0", st64bv0(3, 8, 4), enabledByEL3, everything & ~withAccData, false, vectorsEL2 + fromLowerLevel, esrEL2, 1},
        {"EL3 traps ST64BV0", st64bv0(3, 8, 4), 0, everything, false, vectorsEL3 + fromLowerLevel, esrEL3, 1},
        {"EL1 traps EL0", ld64b(8, 4), enabledByEL3, everything, true, vectorsEL1 + fromLowerLevel, esrEL1, 2},
    };
    // Each case withholds a single permission. For ST64B, HCRX_EL2 is 7 & ~2 = 5, which still
    // allows the other two kinds.
    for (auto &test : cases) {
        const auto reported = [&](unsigned lsb, unsigned width) {
            LeveledProgram program({{scrEL3, nonSecure | lowerIsAArch64 | extendedControls | test.scr}, {hcrxEL2, test.hcrx}});
            program.exitWith(test.vector, test.syndrome, lsb, width);
            if (test.atEL0)
                program.goToEL0();
            program.mov(4, anywhere);
            program.word(test.instruction);
            return outcomeOf(program, settings);
        };
        constexpr unsigned trappedAccess = 0x0A;
        // The top six bits are the exception class, and the lowest two tell which kind of
        // instruction was trapped.
        EXPECT_EQ(reported(26, 6), std::to_string(trappedAccess)) << test.rule;
        EXPECT_EQ(reported(0, 2), std::to_string(test.description)) << test.rule;
    }
}
