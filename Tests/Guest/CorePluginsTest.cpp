// Tests what plug-ins can change about a core: instructions, registers, coprocessors, time, and faults.

#include "Bus/TestMaster.h"
#include "CodeGen/Compiler.h"
#include "Core/Component/Core.h"
#include "Core/Component/TickPort.h"
#include "Core/Component/TraceUnitSlot.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Core/SystemRegisters/SysCoproc.h"
#include "Core/SystemRegisters/SystemRegister.h"
#include "Debug/ComponentTraces.h"
#include "Debug/External/TraceWindow.h"
#include "Debug/Oski.h"
#include "EnvironmentSetting.h"
#include "Framework/ComponentTrace.h"
#include "Framework/CorePlugins.h"
#include "Framework/TraceListener.h"
#include "Guest/AArch32Kernel.h"
#include "Guest/AArch32Program.h"
#include "Guest/LeveledProgram.h"
#include "Guest/MProfileProgram.h"
#include "Guest/Pravo32Kernel.h"
#include "Host/SavedFiles.h"
#include "Memory/CoreMemory.h"
#include "Registry/InternalCpuFactory.h"
#include "Translator/CodeGeneratorMaker.h"

#include <gtest/gtest.h>

#include <bit>
#include <cstdlib>
#include <memory>
#include <string>

namespace {

// The programs read this counter before and after a stretch of code. Its difference gives the
// cycles that a plug-in charged, because the expected times below match it one for one.
constexpr SysRegEncoding cntpct{3, 3, 14, 0, 1};
// Plug-ins compare opcodes with this whole word, so a multiplication with other registers wouldn't
// count as one. Programs that need the special cost have to use exactly this word.
constexpr std::uint32_t mulX4 = 0x9B057C84;

// Ends with the time that ten multiplications took.
LeveledProgram multiplying()
{
    // The second reading follows the barrier, so the difference holds ten multiplications, the DSB
    // and one MRS. At 10 cycles for a multiplication and 1 for anything else that makes 10 * 10 +
    // 1 + 1 = 102.
    LeveledProgram program;
    program.mrs(8, cntpct);
    for (int i = 0; i < 10; ++i)
        program.word(mulX4);
    program.dsb();
    program.mrs(9, cntpct);
    program.subtract(5, 9, 8);
    program.exit(5);
    return program;
}

// Hands out one Model for each core that the simulation asks about. Model::Kind names the
// interface that the plug-in serves, and Kind::Core is the view of the core that the model's
// constructor gets. The tests declare the plug-in before the machine, so that it is still there
// when the machine goes and its models are destroyed.
template <class Model>
struct Plugin : kq::CorePlugin<typename Model::Kind> {
    // The comma counts the model before it is made, and the new pointer is the result. The caller
    // gives it back through destroy(), so ownership passes to the simulation in between.
    typename Model::Kind *create(typename Model::Kind::Core &core) override { return ++models, new Model{core}; }
    void destroy(typename Model::Kind *model) override { --models, delete model; }
    // Models that are alive now, not those ever made. It falls back to 0 once all machines with
    // this plug-in are gone, which tests use to find leaks and to see which plug-in is in use.
    int models = 0;
};

// The exit code of a program on a model that has the plug-in
template <class Model, class Program>
int outcomeWith(Plugin<Model> &plugin, const Program &program, const char *model = "QOR_Sarnv8-A_MP", const host::Settings &settings = {})
{
    host::Machine machine(model, settings);
    program.loadInto(machine);
    // This can't be ASSERT_TRUE, which returns without a value and so only fits functions that
    // return void. If registration fails, the program still runs and the test reports both
    // failures.
    EXPECT_TRUE(kq::registerPlugin(*machine.getModel().getSimulationContext(), plugin));
    return machine.run(10'000).exitCode;
}

bool isMultiplication(std::uint64_t opcode) { return opcode == mulX4; }

// The instruction set is checked along with the opcode, since the same 32 bits mean something else
// in another set. The conditional operator binds last, so the cost is 10 only if both conditions
// hold.
struct SlowMultiplications final : kq::CycleModel {
    using Kind = kq::CycleModel;
    explicit SlowMultiplications(kq::TimedCore &) {}
    double getCycles(std::uint32_t set, std::uint64_t opcode) override { return set == kq::A64Set && isMultiplication(opcode) ? 10 : 1; }
};

// Gives every instruction the same cost, so that a program timed with it would differ clearly from
// one timed with SlowMultiplications: 12 cycles for multiplying() instead of 102.
struct EqualInstructions final : kq::CycleModel {
    using Kind = kq::CycleModel;
    explicit EqualInstructions(kq::TimedCore &) {}
    double getCycles(std::uint32_t, std::uint64_t) override { return 1; }
};

// Half a cycle for each instruction makes cycles and instructions differ by a factor of two.
// Anything that counts the wrong one of them is then off by that factor.
struct FastInstructions final : kq::CycleModel {
    using Kind = kq::CycleModel;
    explicit FastInstructions(kq::TimedCore &) {}
    double getCycles(std::uint32_t, std::uint64_t) override { return 0.5; }
};

// Reaches its times in another way than a CycleModel: each instruction has a minimum cost, and
// execute() adds to it through the core. A multiplication takes 1 + 4 = 5 cycles, so multiplying()
// takes 10 * 5 + 2 = 52.
struct LateMultiplications final : kq::PipelineModel {
    using Kind = kq::PipelineModel;
    explicit LateMultiplications(kq::TimedCore &core) : core(core) {}
    double getMinimumCycles() override { return 1; }
    void execute(const kq::Instruction &instruction) override
    {
        if (isMultiplication(instruction.opcode))
            core.spend(4);
    }
    kq::TimedCore &core;
};

const host::Settings withCoprocessors{{"CPIF", "1"}, {"CPSPRESENT", "2"}};
// Shifts bind tighter than the bitwise or, so this sets bits 20 to 23 for floating point and bits
// 2 and 3 for coprocessor 1. Tests switch off one of them by writing only the other part.
constexpr std::uint32_t coprocessorAccess = 0xE000ED88, allowsBoth = 15 << 20 | 3 << 2;

// Prefetches the next line at each access.
struct NextLine final : kq::DataPrefetcher {
    using Kind = kq::DataPrefetcher;
    explicit NextLine(kq::TimedCore &core) : core(core) {}
    // The offset within the line is kept, as adding 64 leads into the next line from any place in
    // this one. The last access of a loop therefore also fetches a line that the program never
    // reads.
    void accessed(const kq::DataAccess &access) override { core.prefetch(access.address + 64); }
    kq::TimedCore &core;
};

// Writes one line of text for each branch that the core reports. The text is static because the
// simulation owns the model, and the test has to read it without having a pointer to that model.
// It grows from run to run, so tests clear it first.
struct Walk final : kq::InstructionPrefetcher {
    using Kind = kq::InstructionPrefetcher;
    explicit Walk(kq::TimedCore &) {}
    void branched(const kq::Branch &branch) override
    {
        // Only conditional branches can be taken or skipped; others are written as "always". A
        // branch at 4 to 8 that is taken gives "4 taken 8". The target is also written for
        // branches that are skipped.
        text += std::to_string(branch.pc) + (branch.isConditional ? branch.isTaken ? " taken " : " skipped " : " always ") + std::to_string(branch.target) + '\n';
    }
    static inline std::string text;
};

// Adds an instruction that counts the ones of X0 in X1, which also replaces CLZ, and a register with the sum of all such counts. Another
// instruction adds the word after it to X1.
struct OnesCounter final : kq::CoreExtension, private kq::ExtensionRegister {
    using Kind = kq::CoreExtension;
    // The first two words reach execute() without being claimed by replaces(). CLZ is an
    // instruction that the core has itself, so the plug-in gets it only because replaces() says
    // so.
    static constexpr std::uint32_t opcode = 0x00001234, addNext = 0x00005678, clz = 0xDAC01001; // clz x1, x0
    static constexpr SysRegEncoding sum{3, 3, 15, 14, 7}, taken{3, 0, 0, 0, 0};

    explicit OnesCounter(kq::ExtensibleCore &core)
        : core(core)
    {
        EXPECT_TRUE(core.addRegister({"ONES", sum.op0, sum.op1, sum.crn, sum.crm, sum.op2, 1}, *this));
        // This encoding belongs to a register of the core, and a plug-in can't add a second one in
        // its place. The refusal must leave the register added before intact.
        EXPECT_FALSE(core.addRegister({"MIDR_EL1", taken.op0, taken.op1, taken.crn, taken.crm, taken.op2, 1}, *this));
    }
    // Returning false leaves the instruction to the core, so true may only be returned once the
    // instruction has had its whole effect.
    bool execute(const kq::Instruction &instruction) override
    {
        // The word behind the instruction is data and is read from program memory at address + 4.
        // With X1 = 8 and a word of 70, X1 becomes 78. The total stays as it is.
        if (instruction.opcode == addNext)
            return core.writeRegister(1, core.readRegister(1) + core.readProgram(instruction.address + 4)), true;
        if (instruction.opcode != opcode && instruction.opcode != clz)
            return false;
        const int ones = std::popcount(core.readRegister(0));
        core.writeRegister(1, ones);
        total += ones;
        return true;
    }
    // The instruction that takes the next word along is 8 bytes long. If it said 4, the core would
    // go on with the data word and try to execute it.
    std::uint32_t getSize(const kq::Instruction &instruction) override { return instruction.opcode == addNext ? 8 : 4; }
    bool replaces(const kq::Instruction &instruction) override { return instruction.opcode == clz; }
    bool disassemble(const kq::Instruction &instruction, char *text, std::size_t size) override
    {
        // The number of characters that snprintf returns isn't 0 here, so it counts as true. For
        // other instructions snprintf isn't called, and the buffer stays untouched.
        return instruction.opcode == opcode && std::snprintf(text, size, "ones x1, x0");
    }
    std::uint64_t read() override { return total; }
    // Values from 1000 on are refused and leave the total alone, since the assignment is only
    // reached when the comparison holds. The comma makes the result true even if the value written
    // is 0.
    bool write(std::uint64_t value) override { return value < 1000 && (total = value, true); }

    kq::ExtensibleCore &core;
    std::uint64_t total = 0;
};

// Replaces ADD X6, X6, #1 by an instruction that puts the condition flags into X6.
struct FlagsReader final : kq::CoreExtension {
    using Kind = kq::CoreExtension;
    static constexpr std::uint32_t add = 0x910004C6;
    explicit FlagsReader(kq::ExtensibleCore &core) : core(core) {}
    bool replaces(const kq::Instruction &instruction) override { return instruction.opcode == add; }
    bool execute(const kq::Instruction &instruction) override { return instruction.opcode == add && (core.writeRegister(6, core.readFlags() >> 28), true); }

    kq::ExtensibleCore &core;
};

// A register that software may only read while X1 is 42.
struct LockedRegister final : kq::CoreExtension, private kq::ExtensionRegister {
    using Kind = kq::CoreExtension;
    explicit LockedRegister(kq::ExtensibleCore &core) : core(core) { core.addRegister({"LOCKED", 3, 3, 15, 14, 7, 1}, *this); }
    // Decides anew at each access and reads X1 from the core at that moment, so X1 has to be up to
    // date there even in the middle of translated code.
    kq::RegisterAccess check(bool, bool, unsigned) override { return core.readRegister(1) == 42 ? kq::RegisterAccess::Allowed : kq::RegisterAccess::Ignored; }
    std::uint64_t read() override { return 7; }
    bool write(std::uint64_t) override { return false; }

    kq::ExtensibleCore &core;
};

// Doubles what software writes to thread registers, and returns one more than they hold. Adds further registers that keep what is written,
// unless that is odd, and that Non-secure software can't read. One of them exists for Secure software alone.
struct ChangedRegisters final : kq::CoreExtension, private kq::ExtensionRegister, private kq::RegisterInterceptor {
    using Kind = kq::CoreExtension;
    static constexpr SysRegEncoding wide{3, 3, 13, 0, 2};
    static constexpr Cp15Encoding narrow{13, 0, 0, 4}, added{15, 0, 7, 0}, ofSecure{15, 0, 7, 1};

    explicit ChangedRegisters(kq::ExtensibleCore &core)
    {
        // The result isn't checked, unlike that of the calls below. The same plug-in is put into
        // two models, and only the program for one of them uses this register.
        core.interceptRegister({"TPIDR_EL0", wide.op0, wide.op1, wide.crn, wide.crm, wide.op2, 0}, *this);
        EXPECT_TRUE(core.interceptCoprocessorRegister({"TPIDRPRW", narrow.crn, narrow.opc1, narrow.crm, narrow.opc2, 1}, *this));
        EXPECT_TRUE(core.addCoprocessorRegister({"KEPT", added.crn, added.opc1, added.crm, added.opc2, 1}, *this));
        using enum kq::CoprocessorRegisterName::Copy;
        EXPECT_TRUE(core.addCoprocessorRegister({.name = "KEPT_S", .crn = 15, .opc1 = 0, .crm = 7, .opc2 = 1, .lowestLevel = 1, .copy = Secure}, *this));
        // The same encoding for the same copy is taken by now, so adding it again fails.
        EXPECT_FALSE(core.addCoprocessorRegister({.name = "KEPT_S", .crn = 15, .opc1 = 0, .crm = 7, .opc2 = 1, .lowestLevel = 1, .copy = Secure}, *this));
        EXPECT_TRUE(core.addCoprocessorRegister({.name = "KEPT_64", .crn = 0, .opc1 = 5, .crm = 7, .opc2 = 0, .lowestLevel = 1, .bits = 64}, *this));
        // Instructions that move 64 bits have no field for opc2, so a register of this width with
        // an opc2 other than 0 could never be reached.
        EXPECT_FALSE(core.addCoprocessorRegister({.name = "none", .crn = 0, .opc1 = 5, .crm = 7, .opc2 = 1, .lowestLevel = 1, .bits = 64}, *this));
        // There is nothing to intercept at this encoding, as the core has no such register and the
        // plug-in hasn't added one. The next call checks the same for coprocessor registers.
        EXPECT_FALSE(core.interceptRegister({"none", 3, 3, 15, 14, 7, 1}, *this));
        EXPECT_FALSE(core.interceptCoprocessorRegister({"none", 14, 7, 15, 7, 1}, *this));
        // The last number selects coprocessor 14 instead of the usual 15. Its registers aren't
        // open to interception, even where they exist.
        EXPECT_FALSE(core.interceptCoprocessorRegister({"DBGDIDR", 0, 0, 0, 0, 1, 14}, *this));
        // The register exists and was intercepted above, so it is only the width of 16 bits that
        // makes this fail.
        EXPECT_FALSE(core.interceptCoprocessorRegister({.name = "TPIDRPRW", .crn = narrow.crn, .opc1 = narrow.opc1, .crm = narrow.crm, .opc2 = narrow.opc2, .lowestLevel = 1, .bits = 16}, *this));
    }
    std::uint64_t read(std::uint64_t value) override { return value + 1; }
    // Together with read(value) this shows both directions: 5 is stored as 10 and read back as 11.
    // If one of the two weren't called, the result would be 6 or 10.
    std::uint64_t written(std::uint64_t value) override { return 2 * value; }
    std::uint64_t read() override { return kept; }
    // An odd value is refused and the old one kept. The comma makes the result true for 0 as well,
    // which is even.
    bool write(std::uint64_t value) override { return value % 2 == 0 && (kept = value, true); }
    // Differs from read() in every bit, so a program whose reads took the debugger's way would end
    // with a wrong sum.
    std::uint64_t debugRead() override { return ~kept; }
    // Writes are allowed in both states, and reads only to Secure software. The exception level
    // isn't looked at.
    kq::RegisterAccess check(bool isWrite, bool nonSecure, unsigned) override
    {
        return isWrite || !nonSecure ? kq::RegisterAccess::Allowed : kq::RegisterAccess::Undefined;
    }

    std::uint64_t kept = 0;
};

// Makes the library's own code generators, and counts them.
struct CountedTranslators final : CodeGeneratorMaker {
    using Kind = CodeGeneratorMaker;
    explicit CountedTranslators(CoreState &core) : core(core) {}
    std::unique_ptr<OpTranslator> make(InstructionSet set) override
    {
        ++made;
        // The callback captures this model, so the model has to live as long as the compiler may
        // call it. It passes on the core's own check of whether its turn is over.
        return std::make_unique<Compiler>(set, core, core.memory->getAccessCode(), [this] { return core.checkTurn(); });
    }
    CoreState &core;
    // Static because the simulation owns the model. Nothing sets it back, so a second test that
    // uses this plug-in would have to do so itself.
    static inline int made = 0;
};

// Counts how often the core asks to be slowed down.
struct Brake final : kq::CoreExtension {
    using Kind = kq::CoreExtension;
    // Registering the plug-in makes the model and thereby starts the count at 0. A reset of the
    // machine doesn't, so tests clear the count themselves when they go on with the same machine.
    explicit Brake(kq::ExtensibleCore &) { uses = 0; }
    void throttle() override { ++uses; }
    static inline int uses;
};

// Adds an instruction that acts on the world outside the core, and registers that do so when they are read. Notes how far the core was ahead of
// the other ones then.
struct Beeper final : kq::CoreExtension, private kq::ExtensionRegister, private kq::RegisterInterceptor {
    using Kind = kq::CoreExtension;
    static constexpr std::uint32_t beep = 0x00001234;
    static constexpr SysRegEncoding wide{3, 3, 15, 14, 7};
    static constexpr Cp15Encoding narrow{15, 0, 7, 0};
    explicit Beeper(kq::ExtensibleCore &core)
    {
        // Each model clears the counts, which are shared by the cores. That is harmless as long as
        // all models are made before the machine runs.
        beeps = mostAhead = 0;
        const kq::ExtensionRegisterName name{"BEEPS", wide.op0, wide.op1, wide.crn, wide.crm, wide.op2, 0};
        const kq::CoprocessorRegisterName ofSecure{"BEEPS_S", narrow.crn, narrow.opc1, narrow.crm, narrow.opc2, 0, 15, 32, kq::CoprocessorRegisterName::Copy::Secure};
        EXPECT_TRUE(core.addRegister(name, *this) && core.interceptRegister(name, *this));
        EXPECT_TRUE(core.addCoprocessorRegister(ofSecure, *this) && core.interceptCoprocessorRegister(ofSecure, *this));
    }
    // For other instructions read() isn't called and the result is false. For its own, the count
    // has just been raised to at least 1, so the result is true.
    bool execute(const kq::Instruction &instruction) override { return instruction.opcode == beep && read(0); }
    std::uint64_t read() override { return 0; }
    bool write(std::uint64_t) override { return false; }
    std::uint64_t read(std::uint64_t) override
    {
        // Keeps the largest lead seen in any of the beeps, so one beep that comes too early is
        // enough to fail the test.
        mostAhead = std::max(mostAhead, CoreScheduler::timeAheadOfRunningCore(*platform));
        return ++beeps;
    }
    static inline std::uint64_t beeps, mostAhead;
    // Has to be set before the machine runs, as each beep asks it for the time.
    static inline kq::SchedulerInterfaceForComponents *platform;
};

// Asks whether it could add the scalable vector extension.
struct VectorAsker final : kq::CoreExtension {
    using Kind = kq::CoreExtension;
    explicit VectorAsker(kq::ExtensibleCore &core) { isAllowed = core.allowsScalableVectors(); }
    static inline bool isAllowed;
};

// Coprocessor 1, which doubles R0, or D1 with flags of the result.
struct Doubler final : kq::CoreExtension {
    using Kind = kq::CoreExtension;
    static constexpr std::uint32_t ofRegister = 0xEE000110, ofVector = 0xED201100, anyCondition = 0xF0000000; // cdp p1, 0, c0, c0, c0, 0; vcx1 p1, d1, #0
    explicit Doubler(kq::ExtensibleCore &core) : core(core) {}
    // Setting all four condition bits on both sides leaves the condition out of the comparison.
    // Thus 0x0E000110, 0x1E000110 and 0xEE000110 all become 0xFE000110 and are known. The vector
    // instruction has to match exactly.
    bool knows(const kq::Instruction &instruction) override { return instruction.opcode == ofVector || (instruction.opcode | anyCondition) == (ofRegister | anyCondition); }
    bool execute(const kq::Instruction &instruction) override
    {
        if (instruction.opcode == ofVector) {
            core.writeVector(1, 2 * core.readVector(1));
            // Bit 30 is the Z flag, set if the doubled value is 0. The other flags are cleared in
            // both cases.
            core.writeFlags(core.readVector(1) ? 0 : 1u << 30);
            return true;
        }
        if (!knows(instruction))
            return false;
        core.writeRegister(0, 2 * core.readRegister(0));
        return true;
    }
    kq::ExtensibleCore &core;
};

struct OtherChoice final : kq::CoreChoices {
    using Kind = kq::CoreChoices;
    explicit OtherChoice(kq::ChoosingCore &) {}
    // Turns one choice round, whatever the model's usual one is: 0 becomes 1, and anything else
    // becomes 0. A test can therefore compare runs with and without the plug-in and needn't know
    // the usual choice.
    std::int64_t choose(const char *parameter, std::int64_t usual) override { return std::string(parameter) == "tlbi_invalid_xt_behave_as_undef" ? !usual : usual; }
};

// Holds the core at barriers while it is busy, adds up what software writes to a register, and signs pointers in its own way.
struct Supervisor final : kq::CoreExtension, private kq::ExtensionRegister {
    using Kind = kq::CoreExtension;
    static constexpr Cp15Encoding free{15, 6, 13, 7}, taken{0, 0, 0, 0};

    explicit Supervisor(kq::ExtensibleCore &core)
        : core(core)
    {
        EXPECT_TRUE(core.addCoprocessorRegister({"SUM", free.crn, free.opc1, free.crm, free.opc2, 1}, *this));
        EXPECT_FALSE(core.addCoprocessorRegister({"MIDR", taken.crn, taken.opc1, taken.crm, taken.opc2, 1}, *this));
        // With several cores, or several machines, this is the model made last. Tests have to use
        // it before they register the plug-in with another machine.
        latest = this;
    }
    // While this returns false, the core waits at the barrier. Clearing isBusy alone doesn't make
    // it go on; the test also calls wake().
    bool completesBarrier() override { return !isBusy; }
    std::uint64_t read() override { return total; }
    // Adds instead of storing, so that a lost or repeated write shows in the total.
    bool write(std::uint64_t value) override { return total += value, true; }
    // The code is always filled in, but only counts when true is returned, which is for key 0
    // alone. For a pointer such as 0x1000 the inverse has all upper bits set, so the top byte of
    // the signed pointer is 0xFF.
    bool sign(const kq::Signature &signature, std::uint64_t &code) override { return code = ~signature.value, signature.key == 0; }

    static inline Supervisor *latest = nullptr;
    static inline bool isBusy = false;
    kq::ExtensibleCore &core;
    std::uint64_t total = 0;
};

// Stands at the end of a signal and remembers its last level, so that a test can look at it later.
struct Wire {
    void changed(kq::Signal::State level) { isOn = level == kq::Signal::Set; }
    bool isOn = false;
};

// Changes memory as a debugger would.
struct BitFlipper final : kq::FaultInjector {
    using Kind = kq::FaultInjector;
    // The cast is to a reference, so an interface of another type throws std::bad_cast here
    // instead of leaving a null pointer for later.
    explicit BitFlipper(kq::FaultyCore &core) : target(dynamic_cast<zorvane::Oski &>(*core.getDebugInterface().ObtainInterface("zorvane.Oski2", 0, nullptr))) { last = this; }
    void flip(std::uint64_t address)
    {
        std::uint8_t byte = 0;
        std::uint32_t done = 0;
        const zorvane::OskiAddress_t place{0, 0, address};
        target.OskiMemRead(place, 1, 1, &byte, &done);
        // Inverts bit 2 and leaves the others: 0 becomes 4, and a second call brings 0 back.
        byte ^= 4;
        target.OskiMemWrite(place, 1, 1, &byte, &done);
    }
    zorvane::Oski &target;
    static inline BitFlipper *last = nullptr;
};

// A set of plain words whose answers tell who asked. Software and debuggers get different
// multiples of 1000 added to the word, so tests see both the stored value and the way by which the
// request came.
struct Recorder final : kq::TraceUnit {
    using Kind = kq::TraceUnit;
    explicit Recorder(kq::TracedCore &core) : core(core) {}
    // The value is filled in even when the access to the refused word fails. As long as words stay
    // below 1000, dividing by 1000 gives the requester and the remainder gives the word.
    bool read(unsigned word, unsigned, std::uint64_t &value, Requester who) override { return value = words[word] + 1000 * who, word != refused; }
    bool write(unsigned word, unsigned, std::uint64_t value, Requester) override { return words[word] = value, word != refused; }
    // Passes each input on to the output with the next number, so a test that drives input 0 has
    // to listen to output 1.
    void inputChanged(unsigned number, bool isOn) override { core.setOutput(number + 1, isOn); }
    // Clears a different word for each kind of reset, so that a test can tell which kind arrived.
    void reset(bool isExternal) override { words[isExternal ? 0 : control] = 0; }

    static constexpr unsigned control = 1, refused = 2; // TRCPRGCTLR, TRCPROCSELR
    kq::TracedCore &core;
    std::uint64_t words[1024] = {};
};

}

TEST(CorePlugins, KnowHowLongInstructionsTake)
{
    const EnvironmentSetting annotation("KORVEX_DISABLE_TA", "0");
    Plugin<SlowMultiplications> cycles;
    Plugin<LateMultiplications> pipeline;
    for (const bool isPipelined : {false, true}) {
        host::Machine machine("QOR_Sarnv8-A_MP", {});
        multiplying().loadInto(machine);
        kq::SimulationContext &context = *machine.getModel().getSimulationContext();
        EXPECT_TRUE(isPipelined ? kq::registerPlugin(context, pipeline) : kq::registerPlugin(context, cycles));
        // A second plug-in that says how long instructions take is accepted, but not used.
        EXPECT_TRUE(isPipelined ? kq::registerPlugin(context, cycles) : kq::registerPlugin(context, pipeline));
        // Each machine here has a single model of the plug-in registered first and none of the
        // other. Between these two kinds the first one wins, whereas among plug-ins of the same
        // kind the latest does, as the next test shows.
        EXPECT_EQ(cycles.models, !isPipelined);
        EXPECT_EQ(pipeline.models, isPipelined);
        TickPort ticks;
        kq::connectPorts(ticks, machine.getModel().findPort("ticks", 0));
        EXPECT_EQ(machine.run(100'000).exitCode, isPipelined ? 52 : 102);
        // Ten multiplications take 90 cycles more than usual with one plug-in (10 * 9) and 40 more
        // with the other (10 * 4). The bounds of 85 and 35 leave 5 cycles of room.
        EXPECT_GE(ticks.getCycleValue(), ticks.getValue() + (isPipelined ? 35 : 85)) << "platforms hear of the cycles, too";
    }
    // Both machines are gone here, so every model that was made has to have been destroyed.
    EXPECT_EQ(cycles.models + pipeline.models, 0);
}

TEST(CorePlugins, TheLatestSaysHowLongInstructionsTake)
{
    const EnvironmentSetting annotation("KORVEX_DISABLE_TA", "0");
    Plugin<EqualInstructions> first;
    Plugin<SlowMultiplications> second;
    host::Machine machine("QOR_Sarnv8-A_MP", {});
    multiplying().loadInto(machine);
    kq::SimulationContext &context = *machine.getModel().getSimulationContext();
    EXPECT_TRUE(kq::registerPlugin(context, first) && kq::registerPlugin(context, second));
    // The plug-in registered later has taken over, and no model of the first is left alive.
    EXPECT_EQ(first.models, 0);
    EXPECT_EQ(machine.run(100'000).exitCode, 102);
}

// Runs are limited, and events counted, by the number of instructions, however little time these take.
TEST(CorePlugins, LeaveCountsAloneWhenInstructionsAreFast)
{
    constexpr SysRegEncoding control{3, 3, 9, 12, 0}, enables{3, 3, 9, 12, 1}, interrupts{3, 0, 9, 14, 1}, selection{3, 3, 9, 12, 5}, type{3, 3, 9, 13, 1},
        counter{3, 3, 9, 13, 2};
    constexpr std::uint64_t executed = 8, left = 20'000;
    const EnvironmentSetting annotation("KORVEX_DISABLE_TA", "0");
    Plugin<FastInstructions> plugin;
    LeveledProgram program;
    program.set(selection, 0);
    program.set(type, executed);
    // The counter overflows at 2^32, so starting it 20,000 below makes it overflow after that many
    // events.
    program.set(counter, (1ull << 32) - left);
    program.set(interrupts, 1);
    program.set(enables, 1);
    // This switches on all counting and so comes last, when the event, the start value and the
    // enabled counter are in place.
    program.set(control, 1);
    program.addConstant(0, 0, 1);
    // Goes back to the addition just before it, which makes an endless loop of two instructions.
    // The run can therefore only end at its limit.
    program.branch(program.here() - 4);
    host::Machine machine("QOR_Sarnv8-A_MP", {});
    program.loadInto(machine);
    ASSERT_TRUE(kq::registerPlugin(*machine.getModel().getSimulationContext(), plugin));
    std::uint64_t overflow = 0;
    const kq::TraceListener listener(*machine.getCore().getTraceRegistry().FindTraceSource("PMU_COUNTER_OVERFLOW"),
                                     [&](const kq::TraceEvent &) { overflow = machine.instructionCount(); });
    for (const std::uint64_t limit : {10'000, 50'000}) {
        // Asks only for what is missing: 10,000 instructions first, then 40,000 more. If the limit
        // were taken in cycles, half a cycle each would let twice as many instructions through.
        machine.run(limit - machine.instructionCount());
        EXPECT_EQ(machine.instructionCount(), limit);
    }
    // The overflow should come after about 20,000 instructions. Counting cycles instead would put
    // it near 40,000, far outside the tolerance.
    EXPECT_NEAR(static_cast<double>(overflow), left, 2000);
}

TEST(CorePlugins, CantHoldUpThePlatformWithFreeInstructions)
{
    struct FreeInstructions final : kq::CycleModel {
        using Kind = kq::CycleModel;
        explicit FreeInstructions(kq::TimedCore &) {}
        // No time ever passes for the core, so a platform that waited for time alone would never
        // get control back from the endless loop below.
        double getCycles(std::uint32_t, std::uint64_t) override { return 0; }
    };
    const EnvironmentSetting annotation("KORVEX_DISABLE_TA", "0");
    Plugin<FreeInstructions> plugin;
    GuestProgram program;
    program.branch(program.here());
    host::Machine machine("QOR_Sarnv8-A_MP", {});
    program.loadInto(machine);
    ASSERT_TRUE(kq::registerPlugin(*machine.getModel().getSimulationContext(), plugin));
    EXPECT_EQ(machine.run(10'000).end, host::Machine::Result::LimitReached);
}

// When a plug-in's instruction or register acts, the other cores have come as far as this one. The machine can be saved while the core waits.
TEST(CorePlugins, ActInTime)
{
    const EnvironmentSetting annotation("KORVEX_DISABLE_TA", "0");
    GuestProgram program;
    AArch32Kernel kernel;
    for (const bool isInstruction : {true, false}) {
        for (int i = 0; i < 500; ++i) {
            program.addConstant(0, 0, 1);
            kernel.add(0, 1);
        }
        // Comes after 500 additions, once as the instruction and once as the register read. With
        // the branch at the end, one round of the program is 2 * 501 + 1 = 1003 instructions.
        isInstruction ? program.word(Beeper::beep) : program.mrs(5, Beeper::wide);
        kernel.mrc(5, Beeper::narrow);
    }
    program.branch(0);
    kernel.branch(0);
    for (const bool isAArch64 : {true, false}) {
        Plugin<Beeper> plugin;
        const char *const width = isAArch64 ? "1" : "0";
        host::Machine machine("QOR_Sarnv8-A_MP", {{"NUM_CORES", "2"}, {"cpu0.CONFIG64", width}, {"cpu1.CONFIG64", width}});
        isAArch64 ? program.loadInto(machine) : kernel.loadInto(machine);
        // Set before the machine runs for the first time, because the first beep already uses it.
        Beeper::platform = kq::getSchedulerInterface(machine.getModel().getSimulationContext(), "beeper", "beeper");
        ASSERT_TRUE(kq::registerPlugin(*machine.getModel().getSimulationContext(), plugin));
        // A slice is much longer than the allowed lead, so a core that didn't wait for the others
        // before it beeps could be thousands of instructions ahead.
        machine.setSliceLength(10'000);
        const Directory directory;
        for (int i = 0; i < 5; ++i) {
            machine.run(1234);
            // The runs stop at places that have nothing to do with the beeps, so a save may find a
            // core in the middle of its wait.
            EXPECT_NO_THROW(machine.save(directory.name()));
        }
        // Five runs of 1234 instructions are 6170, which is about six rounds of 1003 with two
        // beeps in each. Without this check the next one would also hold if nothing had beeped.
        EXPECT_GE(Beeper::beeps, 10u);
        EXPECT_LT(Beeper::mostAhead, static_cast<std::uint64_t>(machine.getCore().getScheduler().getClock().ticksForInstructions(200)));
    }
}

TEST(CorePlugins, SeeWhereProgramsBranch)
{
    GuestProgram program;
    program.mov(3, 0);
    // The target is the next instruction anyway. The plug-in therefore has to be told whether the
    // branch was taken, as the following address doesn't show it.
    program.branchIfZero(3, 8); // taken the first time only
    program.mov(3, 1);
    program.branchIfZero(3, 0);
    program.word(0xF100047F); // cmp x3, #1
    program.word(0x54000041); // b.ne . + 8
    program.call(0x40);
    program.at(0x40);
    program.exit(3);
    Plugin<Walk> plugin;
    host::Machine machine("QOR_Sarnv8-A_MP", {});
    program.loadInto(machine);
    ASSERT_TRUE(kq::registerPlugin(*machine.getModel().getSimulationContext(), plugin));
    Walk::text.clear();
    machine.run(1000);
    // The comparison at 16 finds X3 equal to 1, so the branch at 20 is skipped. The call at 24
    // goes to 0x40, which is 64. Addresses are decimal in this text.
    EXPECT_EQ(Walk::text, "4 taken 8\n12 skipped 0\n20 skipped 28\n24 always 64\n");
}

TEST(CorePlugins, BringDataIntoCachesInTime)
{
    constexpr std::uint64_t buffer = 0x200000, lineLength = 64, lines = 20;
    TranslatedProgram program;
    program.mov(9, buffer);
    for (std::uint64_t line = 0; line < lines; ++line) {
        // Each load goes to a line that hasn't been touched yet, so without the plug-in all 20 of
        // them miss.
        program.load(3, 9);
        program.addConstant(9, 9, lineLength);
    }
    program.exit(3);
    Plugin<NextLine> plugin;
    for (const bool isLoaded : {false, true}) {
        host::Machine machine("QOR_Sarnv8-A_MP", {{"dcache-state_modelled", "1"}, {"dcache-prefetch_enabled", "1"}});
        program.loadInto(machine);
        if (isLoaded) {
            ASSERT_TRUE(kq::registerPlugin(*machine.getModel().getSimulationContext(), plugin));
        }
        auto &traces = tracesOf(*machine.debugInterfaces().at("cluster.cpu0.l1dcache"));
        std::uint64_t preloads = 0, misses = 0;
        // Both kinds of miss come from the same trace source. The conditional operator picks the
        // counter that is then raised.
        const kq::TraceListener listener(*traces.FindTraceSource("CACHE_READ_MISS"), [&](const kq::TraceEvent &event) { ++(event.number("IS_PRELOAD") ? preloads : misses); });
        machine.run(100'000);
        // Each of the 20 loads asks for one more line, so the plug-in causes at least 20 preloads.
        // In return, loads find lines already there and fewer than 20 of them miss.
        EXPECT_EQ(preloads >= lines, isLoaded);
        EXPECT_EQ(misses < lines, isLoaded);
    }
}

TEST(CorePlugins, AreLoadedFromFiles)
{
    constexpr SysRegEncoding mdcrEL3{3, 6, 1, 3, 1}, pmcr{3, 3, 9, 12, 0}, pmcntenset{3, 3, 9, 12, 1}, pmevtyper0{3, 3, 14, 12, 0}, pmevcntr0{3, 3, 14, 8, 0};
    constexpr std::uint64_t mispredicted = 0x10, countsInSecureState = 1 << 17;
    GuestProgram program;
    program.set(mdcrEL3, countsInSecureState);
    program.set(pmevtyper0, mispredicted);
    program.set(pmcntenset, 1);
    program.set(pmcr, 1);
    program.mov(3, 100);
    const std::uint64_t loop = program.here();
    program.word(0xD1000463); // sub x3, x3, #1
    // The distance is -4 bytes in unsigned arithmetic. Divided by 4 its upper bits are wrong, but
    // the mask keeps only the low 19, which are all ones and mean -1 instruction.
    program.word(0xB5000003 | ((loop - program.here()) / 4 & 0x7FFFF) << 5); // cbnz x3, loop
    program.mrs(5, pmevcntr0);
    program.exit(5);
    host::Machine machine("QOR_Sarnv8-A_MP", {});
    program.loadInto(machine);
    // A plug-in that can't be loaded throws and leaves the machine fit for use, as the real one is
    // loaded into it next.
    EXPECT_THROW(machine.loadPlugin("no such file"), std::runtime_error);
    machine.loadPlugin(QUORIN_BUILD "/TwoBitPredictor.so");
    EXPECT_EQ(machine.run(10'000).exitCode, 3) << "twice at the beginning, and once at the end";
}

TEST(CorePlugins, AddInstructionsAndRegisters)
{
    Plugin<OnesCounter> plugin;
    for (const bool isLoaded : {false, true}) {
        LeveledProgram program;
        // Exits with six bits of the syndrome from bit 26 on, which is the exception class. An
        // UNDEFINED instruction has class 0, so without the plug-in the write to the unknown
        // register ends the program with 0.
        program.exitWith(vectorsEL1 + fromSameLevel, esrEL1, 26, 6);
        program.mov(5, 100);
        program.msr(OnesCounter::sum, 5);
        program.mov(0, 0xFF);
        program.word(OnesCounter::opcode);
        program.word(OnesCounter::clz);
        program.word(OnesCounter::addNext);
        // Data for the instruction before it, which has to stay directly behind it.
        program.word(70);
        program.mrs(5, OnesCounter::sum);
        program.add(5, 5, 1);
        program.exit(5);
        host::Machine machine("QOR_Sarnv8-A_MP", {});
        program.loadInto(machine);
        if (isLoaded) {
            ASSERT_TRUE(kq::registerPlugin(*machine.getModel().getSimulationContext(), plugin));
        }
        bool isNamed = false;
        const kq::TraceListener listener(*machine.getCore().getTraceRegistry().FindTraceSource("INST"),
                                         [&](const kq::TraceEvent &event) { isNamed |= std::string_view(event.text("DISASS")) == "ones x1, x0"; });
        // The register goes from 100 to 108 and 116 through two counts of 8. X1 holds 8 after the
        // second count and 78 after 70 is added. The sum of both is 194.
        EXPECT_EQ(machine.run(10'000).exitCode, isLoaded ? 100 + 8 + 8 + 8 + 70 : 0);
        EXPECT_EQ(isNamed, isLoaded);
    }
}

TEST(CorePlugins, ReadFlagsThatTheInstructionWouldNotHaveNeeded)
{
    Plugin<FlagsReader> plugin;
    GuestProgram program;
    // The instruction in the middle normally doesn't read flags, and the comparison after it
    // overwrites them. A translator could thus leave out the flags of the first comparison, though
    // the plug-in wants them.
    for (const std::uint32_t instruction : {0xF1000C7Fu, FlagsReader::add, 0xEB03007Fu}) // CMP X3, #3; ...; CMP X3, X3
        program.word(instruction);
    program.exit(6);
    // Comparing 0 with 3 gives a negative result and a borrow, so only N is set and the flags read
    // 8. Those of the second comparison would be 6, for Z and C.
    EXPECT_EQ(outcomeWith(plugin, program), 8);
}

TEST(CorePlugins, SeeRegistersWhenTheyDecideAboutAccesses)
{
    Plugin<LockedRegister> plugin;
    GuestProgram program;
    // A start value other than the register's 7, so a read that had no effect can't pass for one
    // that worked.
    program.mov(5, 0);
    program.mov(1, 42);
    program.mrs(5, {3, 3, 15, 14, 7});
    program.exit(5);
    EXPECT_EQ(outcomeWith(plugin, program), 7);
}

TEST(CorePlugins, NameTheirRegistersToTraceTools)
{
    Plugin<OnesCounter> plugin;
    LeveledProgram program;
    program.exitWith(vectorsEL1 + fromSameLevel, esrEL1, 26, 6);
    for (const unsigned value : {5, 1000}) { // the register refuses the latter
        program.mov(5, value);
        program.msr(OnesCounter::sum, 5);
    }
    host::Machine machine("QOR_Sarnv8-A_MP", {});
    program.loadInto(machine);
    // Looked up before the plug-in is registered and used afterwards as well, so the source has to
    // learn the new name while tools already hold it.
    Vrex::v1::TraceSource &writes = *machine.getCore().getTraceRegistry().FindTraceSource("SYSREG_WRITE64");
    const auto nameOf = [&](const SysRegEncoding &reg) { return writes.FindField("REGNUM")->FindEnumName(reg.key()); };
    EXPECT_STREQ(nameOf(OnesCounter::sum), "IMP DEF");
    ASSERT_TRUE(kq::registerPlugin(*machine.getModel().getSimulationContext(), plugin));
    EXPECT_STREQ(nameOf(OnesCounter::sum), "ONES");
    std::vector<std::uint64_t> written;
    const kq::TraceListener listener(writes, [&](const kq::TraceEvent &event) {
        if (event.number("REGNUM") == OnesCounter::sum.key())
            written.push_back(event.number("VALUE"));
    });
    // The second write is refused and so UNDEFINED, which ends the program through the vector with
    // exception class 0.
    EXPECT_EQ(machine.run(10'000).exitCode, 0);
    EXPECT_EQ(written, std::vector<std::uint64_t>{5});
}

TEST(CorePlugins, ChangeWhatRegistersSay)
{
    Plugin<ChangedRegisters> plugin;
    GuestProgram program;
    program.set(ChangedRegisters::wide, 5);
    program.mrs(4, ChangedRegisters::wide);
    program.exit(4);
    Pravo32Kernel kernel, refused;
    kernel.set(ChangedRegisters::narrow, 5);
    kernel.mov(2, 100);
    kernel.mov(3, 0);
    // Writes 100 through the 64-bit register, with R2 as the lower and R3 as the upper half. The
    // value is even and is kept.
    kernel.word(0xEC432F57); // mcrr p15, #5, r2, r3, c7
    kernel.mrc(4, ChangedRegisters::narrow);
    // Another name for the same value, so this reads the 100 written through the 64-bit register.
    kernel.mrc(5, ChangedRegisters::ofSecure);
    kernel.word(0xE0844005); // add r4, r4, r5
    kernel.exit(4);
    refused.leaveSecureState();
    refused.mrc(4, ChangedRegisters::ofSecure);
    refused.exit(4);
    EXPECT_EQ(outcomeWith(plugin, program), 11);
    // The intercepted register gives 2 * 5 + 1 = 11, and the kept value adds 100.
    EXPECT_EQ(outcomeWith(plugin, kernel, "QOR_Pravo-Dimor"), 111);
    EXPECT_EQ(outcomeWith(plugin, refused, "QOR_Pravo-Dimor"), static_cast<int>(Pravo32Kernel::undefined));
}

// For a guest hypervisor at EL1, the register is a word in memory, which plug-ins don't change.
TEST(CorePlugins, LeaveAloneWhatLiesInMemoryInPlaceOfARegister)
{
    static constexpr SysRegEncoding tpidrEL2{3, 4, 13, 0, 2};
    struct Changer final : kq::CoreExtension, kq::RegisterInterceptor {
        using Kind = kq::CoreExtension;
        explicit Changer(kq::ExtensibleCore &core) { EXPECT_TRUE(core.interceptRegister({"TPIDR_EL2", tpidrEL2.op0, tpidrEL2.op1, tpidrEL2.crn, tpidrEL2.crm, tpidrEL2.op2, 2}, *this)); }
        std::uint64_t written(std::uint64_t value) override { return 2 * value; }
        std::uint64_t read(std::uint64_t value) override { return value + 1; }
    };
    constexpr std::uint64_t page = 0x20000, nested = 1ull << 42 | 1ull << 45; // HCR_EL2.NV and NV2
    Plugin<Changer> plugin;
    LeveledProgram program({{{3, 4, 2, 2, 0}, page}, {hcrEL2, 1ull << 31 | nested}});
    program.set(tpidrEL2, 5);
    program.mrs(5, tpidrEL2);
    program.exit(5);
    // The value comes back as it was written. Had the plug-in been asked, it would be 2 * 5 + 1 =
    // 11.
    EXPECT_EQ(outcomeWith(plugin, program, "QOR_Sarnv8-A_MP", {{"has_qor_v8-6", "1"}}), 5);
}

TEST(CorePlugins, ChangeRegistersThatAProgramUsesAlready)
{
    struct Increment : kq::RegisterInterceptor {
        std::uint64_t read(std::uint64_t value) override { return value + 1; }
    } increment;
    // Serves only to get hold of the core, so that an interceptor can be added while the machine
    // is already in use.
    Plugin<Supervisor> plugin;
    GuestProgram program;
    program.set(tpidrEL1, 5);
    const std::uint64_t loop = program.here();
    program.mrs(6, tpidrEL1);
    program.branch(loop);
    host::Machine machine("QOR_Sarnv8-A_MP", {});
    program.loadInto(machine);
    ASSERT_TRUE(kq::registerPlugin(*machine.getModel().getSimulationContext(), plugin));
    // Lets the loop run and be translated before the register is intercepted. Code made without
    // the interceptor must not be used any longer after that.
    machine.run(1000);
    EXPECT_TRUE(Supervisor::latest->core.interceptRegister({"TPIDR_EL1", tpidrEL1.op0, tpidrEL1.op1, tpidrEL1.crn, tpidrEL1.crm, tpidrEL1.op2, 1}, increment));
    machine.run(1000);
    EXPECT_EQ(machine.getCore().getState().readRegisterByIndex(6), 6u);
}

// Whether Non-secure software reads (r) and writes (w) a register at EL0 and at EL1, while a plug-in that stands in front of it refuses reads, and
// while it refuses writes
TEST(CorePlugins, CloseRegistersButOpenNone)
{
    struct Gate final : kq::RegisterInterceptor {
        // Refuses just one direction at a time: reads while refusesWrites is false, and writes
        // while it is true.
        kq::RegisterAccess check(bool isWrite, bool, unsigned) override { return isWrite == refusesWrites ? kq::RegisterAccess::Undefined : kq::RegisterAccess::Allowed; }
        bool refusesWrites = false;
    } gate;
    // The bank is an optional argument, as registers with a Secure and a Non-secure copy want it
    // and others don't. The four pairs of characters are EL0 with reads refused and with writes
    // refused, then the same for EL1.
    const auto accessesOf = [&](auto &reg, auto... bank) {
        std::string accesses;
        for (const unsigned level : {0, 1})
            for (const bool refusesWrites : {false, true}) {
                gate.refusesWrites = refusesWrites;
                accesses += reg.checkRead(bank..., true, level) == AccessOutcome::Allowed ? 'r' : '-';
                accesses += reg.checkWrite(bank..., true, level) == AccessOutcome::Allowed ? 'w' : '-';
            }
        return accesses;
    };
    // Returns the core of the model just made. It has to be used at once, since registering for
    // the other machine replaces the latest model.
    const auto load = [](host::Machine &machine, Plugin<Supervisor> &plugin) -> kq::ExtensibleCore & {
        EXPECT_TRUE(kq::registerPlugin(*machine.getModel().getSimulationContext(), plugin));
        return Supervisor::latest->core;
    };
    // EL0 has no access to these registers, and the gate's consent doesn't change that. At EL1 the
    // gate leaves "-w" while it refuses reads and "r-" while it refuses writes, hence "-----wr-".
    const std::string open = "----rwrw", gated = "-----wr-";
    Plugin<Supervisor> plugin, otherPlugin;
    host::Machine machine("QOR_Sarnv8-A_MP", {}), other("QOR_Pravo-Dimorx1", {});
    EXPECT_TRUE(load(machine, plugin).interceptRegister({"TPIDR_EL1", tpidrEL1.op0, tpidrEL1.op1, tpidrEL1.crn, tpidrEL1.crm, tpidrEL1.op2, 1}, gate));
    EXPECT_EQ(accessesOf(*machine.getCore().getSystemRegisters().findRuvelRegister(tpidrEL1.key())), gated);

    constexpr Cp15Encoding tpidrprw = ChangedRegisters::narrow;
    EXPECT_TRUE(load(other, otherPlugin).interceptCoprocessorRegister({.name = "TPIDRPRW", .crn = tpidrprw.crn, .opc1 = tpidrprw.opc1, .crm = tpidrprw.crm, .opc2 = tpidrprw.opc2,
                                                                        .lowestLevel = 1, .copy = kq::CoprocessorRegisterName::Copy::NonSecure}, gate));
    SystemRegister<std::uint32_t> &reg = *other.getCore().getSystemRegisters().findRegister32(tpidrprw);
    // Only the Non-secure copy was intercepted, so this one has to stay open.
    EXPECT_EQ(accessesOf(reg, 0u), open) << "the Secure copy";
    EXPECT_EQ(accessesOf(reg, 1u), gated) << "the Non-secure copy";
}

TEST(CorePlugins, AskTheCoresOwnRules)
{
    constexpr SysRegEncoding hfgrtr{3, 4, 1, 1, 4}, hfgwtr{3, 4, 1, 1, 5};
    constexpr std::uint64_t hasFineGrainedTraps = 1 << 27;
    struct : kq::ExtensionRegister {
        std::uint64_t read() override { return 0; }
        bool write(std::uint64_t) override { return true; }
    } trapped;
    using enum kq::RegisterAccess;
    const struct {
        const char *rule;
        kq::RegisterAccess read, write;
    } cases[] = {
        {"HFGR_ICC_IGRPENn_EL1", TrappedToEL2, Allowed}, {"HFGR_nTPIDR2_EL0", TrappedToEL2, TrappedToEL2},
        {"cp15sdisable", Allowed, Undefined}, {"cp15sdisable2", Allowed, Allowed}, {"unknown", Allowed, Allowed},
    };
    constexpr std::uint32_t el3 = 0x3CD;
    for (const auto &[hasTraps, level] : {std::pair(false, el1), {true, el1}, {true, el3}}) {
        LeveledProgram program;
        // The first rule traps where its bit is 1, and that is set in the register for reads only.
        // The rule with n before the register's name works the other way round: its bit is 0 in
        // both registers, so reads and writes trap.
        if (hasTraps)
            program = LeveledProgram({{scrEL3, nonSecure | lowerIsAArch64 | hasFineGrainedTraps}, {hfgrtr, 1ull << 39}, {hfgwtr, 0}}, level);
        program.branch(program.here());
        Plugin<Supervisor> plugin;
        host::Machine machine("QOR_Sarnv8-A_MP", {{"GICDISABLE", "0"}, {"has_qor_v8-6", hasTraps ? "1" : "0"}, {"cpu0.CP15SDISABLE", "1"}});
        program.loadInto(machine);
        ASSERT_TRUE(kq::registerPlugin(*machine.getModel().getSimulationContext(), plugin));
        // The object behind the register is declared outside the loop and so outlives each
        // machine.
        EXPECT_TRUE(Supervisor::latest->core.addRegister({"TPIDR2_EL0", 3, 3, 13, 0, 5, 0}, trapped));
        machine.run(1000);
        for (const auto &[rule, read, write] : cases) {
            // True for a trap that this core doesn't have. Asking for it is no error; the answer
            // is just that the access is allowed.
            const bool isTrap = std::string_view(rule).starts_with("HFGR") && !hasTraps;
            EXPECT_EQ(Supervisor::latest->core.ask(rule, false, true, 1), isTrap ? Allowed : read) << rule;
            EXPECT_EQ(Supervisor::latest->core.ask(rule, true, true, 1), isTrap ? Allowed : write) << rule;
            // The traps are meant for software below a Non-secure hypervisor. EL2 itself and
            // Secure EL1 aren't, so they get no trap.
            for (const auto &[isNonSecure, asker] : {std::pair(true, 2u), {false, 1u}})
                EXPECT_EQ(Supervisor::latest->core.ask(rule, false, isNonSecure, asker), Allowed) << rule << ": no hypervisor has this level below it";
        }
    }
}

TEST(CorePlugins, AddCoprocessorsToSmallCores)
{
    constexpr unsigned usageFault = 6, noCoprocessor = 8;
    Plugin<Doubler> plugin;
    for (const bool isLoaded : {false, true}) {
        MProfileProgram program;
        program.handler(usageFault, 0x600, [&] { program.exitWithCause(2); });
        program.write(program.handlerControl, 7 << 16);
        // The coprocessor is switched on in both runs, so without the plug-in the fault can only
        // come from its absence.
        program.write(coprocessorAccess, allowsBoth);
        program.mov(0, 5);
        // R2 is 0, so the coprocessor instruction runs and doubles 5 to 10, while the addition is
        // skipped. Were the IT block to lose its place after the plug-in's instruction, the
        // addition would make it 11.
        program.code({0x2A00, 0xBF0C, 0xEE00, 0x0110, 0x3001}); // cmp r2, #0; ite eq; mcreq p1, 0, r0, c0, c0, 0; addne r0, #1
        program.exit(0);
        host::Machine machine("QOR_Pravo-Pelko", withCoprocessors);
        program.loadInto(machine);
        if (isLoaded) {
            ASSERT_TRUE(kq::registerPlugin(*machine.getModel().getSimulationContext(), plugin));
        }
        EXPECT_EQ(machine.run(10'000).exitCode, isLoaded ? 10 : noCoprocessor);
    }
}

// The core is slowed down once in 128 instructions, if so many reach the threshold that software has selected.
TEST(CorePlugins, SlowCoresThatNeedTooMuchPower)
{
    constexpr SysRegEncoding control{3, 6, 15, 2, 1}, tuning{3, 6, 15, 2, 6};
    constexpr std::uint64_t enabled = 1, secondGear = 1 << 1;
    const struct {
        std::uint64_t control, thresholds;
        // The 256 additions fill two windows of 128, so a threshold that is reached gives 2. In
        // the third case the second gear is chosen but only the first one has a threshold, and 0
        // never slows the core down.
        int uses;
    } cases[] = {{enabled | secondGear, 10 << 16, 2}, {enabled | secondGear, 33 << 16, 0}, {enabled | secondGear, 10, 0}, {enabled, 10, 2}, {secondGear, 10 << 16, 0}};
    for (const auto &test : cases) {
        GuestProgram program;
        program.set(tuning, test.thresholds);
        program.set(control, test.control);
        // Makes sure that the control register has its effect before the additions begin.
        program.isb();
        for (int i = 0; i < 256; ++i)
            program.addConstant(5, 5, 0);
        program.exit(5);
        Plugin<Brake> plugin;
        host::Machine machine("QOR_Vindar", {});
        program.loadInto(machine);
        ASSERT_TRUE(kq::registerPlugin(*machine.getModel().getSimulationContext(), plugin));
        EXPECT_EQ(machine.run(10'000).exitCode, 0);
        EXPECT_EQ(Brake::uses, test.uses) << test.control << ", " << test.thresholds;
        // A reset clears the control register, so that the core isn't slowed down any more.
        GuestProgram other;
        other.branch(other.here());
        other.loadInto(machine);
        machine.reset();
        // The model lives on through the reset, so the uses from the first run are still counted
        // here.
        Brake::uses = 0;
        machine.run(1000);
        EXPECT_EQ(Brake::uses, 0);
    }
}

TEST(CorePlugins, LeaveCoresWithoutVectorsAlone)
{
    const struct {
        const char *model;
        bool isAllowed;
        host::Settings settings = {};
    } cases[] = {
        {"QOR_Sarnv8-A_MP", true}, {"QOR_Sarnv8-A_MP", false, {{"disable_sve_plugin", "1"}}}, {"QOR_Sarnv8-R_MP", false},
        {"QOR_Pravo-Folby", false}, {"QOR_Pravo-Furno", false}, {"QOR_Kavlo-Kelbin", false}, {"QOR_Kavlo-Kiplo", false}, {"QOR_Pravo-Hodra", false},
        {"QOR_Kavlo-Kuvra", true}, {"QOR_Pravo-Jubra", true}, {"QOR_Pravo-Kaldo", true}, {"QOR_Torvik", true},
        {"QOR_Pravo-Jarlox1", true}, {"QOR_Pravo-Jarlox1", false, {{"cpu0.dovo-present", "0"}}},
    };
    for (const auto &[model, isAllowed, settings] : cases) {
        Plugin<VectorAsker> plugin;
        host::Machine machine(model, settings);
        ASSERT_TRUE(kq::registerPlugin(*machine.getModel().getSimulationContext(), plugin));
        // The answer is given when the model is made, so the machine needn't run. It has to be
        // compared before the next machine overwrites it.
        EXPECT_EQ(VectorAsker::isAllowed, isAllowed) << model;
    }
}

TEST(CorePlugins, ComputeWithVectorRegistersThatSoftwareMayUse)
{
    constexpr unsigned usageFault = 6, noCoprocessor = 8;
    Plugin<Doubler> plugin;
    const struct {
        const char *rule;
        std::uint32_t access;
        int result;
    } cases[] = {{"both units are on", allowsBoth, 14}, {"floating point is off", 3 << 2, noCoprocessor}, {"the coprocessor is off", 15 << 20, noCoprocessor}};
    for (const auto &test : cases) {
        MProfileProgram program;
        program.handler(usageFault, 0x600, [&] { program.exitWithCause(2); });
        program.write(program.handlerControl, 7 << 16);
        // Both units have to be on while D1 is filled. The setting under test is written only
        // after that, just before the instruction that it is to affect.
        program.write(coprocessorAccess, allowsBoth);
        program.mov(0, 7);
        program.mov(1, 0);
        program.code({0xEC41, 0x0B11}); // vmov d1, r0, r1
        program.write(coprocessorAccess, test.access);
        // With the coprocessor off but floating point on, the moves to and from D1 would work, so
        // the fault has to come from this instruction.
        program.code({0xED20, 0x1100}); // vcx1 p1, d1, #0
        program.code({0xEC51, 0x0B11}); // vmov r0, r1, d1
        program.exit(0);
        EXPECT_EQ(outcomeWith(plugin, program, "QOR_Pravo-Pelko", withCoprocessors), test.result) << test.rule;
    }
}

// A plug-in can't see for itself whether an IT block skips its instruction.
TEST(CorePlugins, AreNotAskedAboutSkippedInstructions)
{
    Plugin<Doubler> plugin;
    for (const auto set : {AArch32Program::A32, AArch32Program::T32}) {
        AArch32Program program(set);
        if (set == AArch32Program::A32)
            for (const std::uint32_t word : {0xE3A00005u, 0xE1500000u, 0x1E000110u, 0x0E000110u}) // mov r0, #5; cmp r0, r0; cdpne p1; cdpeq p1
                program.word(word);
        else
            program.halfwords({0x2005, 0x4280, 0xBF14, 0xEE00, 0x0110, 0xEE00, 0x0110}); // movs; cmp; ite ne; cdpne; cdpeq
        program.call();
        // The comparison finds equality, so only the second of the two coprocessor instructions
        // counts and 5 becomes 10. If the plug-in also ran the first, the result would be 20.
        EXPECT_EQ(outcomeWith(plugin, program), 10);
    }
}

// Instructions that no plug-in knows can be UNDEFINED even where their condition skips them, as on a core without plug-ins.
TEST(CorePlugins, LeaveOtherSkippedInstructionsToTheCore)
{
    Plugin<Doubler> plugin;
    constexpr std::uint32_t known = 0x0E000110, unknown = 0x07F000F0; // cdpeq p1; udfeq
    // R0 is 5 and is compared with 1, so both instructions are skipped. The one the plug-in knows
    // leaves 5 in R0, not 10; the other one is still UNDEFINED.
    for (const auto &[instruction, outcome] : {std::pair(known, 5u), {unknown, Pravo32Kernel::undefined}}) {
        Pravo32Kernel kernel;
        kernel.mov(0, 5);
        kernel.word(0xE3500001); // cmp r0, #1
        kernel.word(instruction);
        kernel.exit(0);
        EXPECT_EQ(outcomeWith(plugin, kernel, "QOR_Sarnv8-A_MP", AArch32Kernel::resetToAArch32), static_cast<int>(outcome)) << std::hex << instruction;
    }
}

TEST(CorePlugins, AddRegistersForAArch32)
{
    Plugin<Supervisor> plugin;
    AArch32Kernel program;
    program.set(Supervisor::free, 20);
    program.set(Supervisor::free, 3);
    program.mrc(4, Supervisor::free);
    program.exit(4);
    // Both writes reach the plug-in and are added up: 20 + 3.
    EXPECT_EQ(outcomeWith(plugin, program, "QOR_Sarnv8-A_MP", AArch32Kernel::resetToAArch32), 23);
}

// A plug-in chooses for all cores that the simulation has, and for those that are made later.
TEST(CorePlugins, ChooseForCoresThatAreMadeLater)
{
    Plugin<OtherChoice> plugin;
    host::Machine machine("QOR_Sarnv8-A_MP", {});
    kq::SimulationContext &context = *machine.getModel().getSimulationContext();
    ASSERT_TRUE(kq::registerPlugin(context, plugin));
    const int ofFirst = plugin.models;
    EXPECT_GT(ofFirst, 0);
    InternalCpuFactory *made = nullptr;
    std::string error;
    ASSERT_EQ(makeCpuFactory("QOR_Sarnv8-A_MP", &made, &error), InternalCpuFactory::Success);
    const std::unique_ptr<InternalCpuFactory> factory(made);
    kq::Component *later = nullptr;
    ASSERT_EQ(factory->instantiate(&later, &context, "later", {}, &error), InternalCpuFactory::Success) << error;
    // Declared after the factory and the machine, and so destroyed before either of them. It was
    // made in the machine's context, which it may need until then.
    const std::unique_ptr<kq::Component> owned(later);
    // The second component has as many cores as the first, so the number of models doubles.
    EXPECT_EQ(plugin.models, 2 * ofFirst);
}

TEST(CorePlugins, ChooseForMemoryThatIsInUse)
{
    struct Refuser final : kq::CoreChoices { // refuses exclusive accesses to Device memory
        using Kind = kq::CoreChoices;
        explicit Refuser(kq::ChoosingCore &) {}
        std::int64_t choose(const char *parameter, std::int64_t usual) override { return std::string(parameter) == "unpredictable_exclusive_abort_memtype" ? 1 : usual; }
    };
    Plugin<Refuser> plugin;
    LeveledProgram program;
    // Takes the lowest six bits of the syndrome this time, which say what kind of abort it was.
    program.exitWith(vectorsEL1 + fromSameLevel, esrEL1, 0, 6);
    program.mov(1, 0x9000); // Device memory, as nothing is translated
    program.word(0xC85F7C22); // ldxr x2, [x1]
    // Repeats the exclusive load for ever, so the first run reaches its limit. The second run then
    // meets the new choice at an address whose attributes the core has used before.
    program.branch(program.here() - 4);
    host::Machine machine("QOR_Sarnv8-A_MP", {});
    program.loadInto(machine);
    EXPECT_EQ(machine.run(1000).end, host::Machine::Result::LimitReached);
    ASSERT_TRUE(kq::registerPlugin(*machine.getModel().getSimulationContext(), plugin));
    EXPECT_EQ(machine.run(1000).exitCode, 0x35) << "an unsupported exclusive access";
}

TEST(CorePlugins, HoldCoresAtBarriersAndMakeTheirChoices)
{
    // This operation takes no register, so its register field should be 31. Clearing the field
    // names X0 instead, which is the case that the choice is about.
    constexpr std::uint32_t invalidTlbi = 0xD508871F & ~31u; // tlbi vmalle1, x0
    Plugin<Supervisor> plugin;
    Plugin<OtherChoice> choices;
    LeveledProgram program;
    // An UNDEFINED instruction ends the program with 0, and otherwise it ends with the 2 in X6.
    // One of each gives the sum of 2 that is checked at the end, whichever way round they are.
    program.exitWith(vectorsEL1 + fromSameLevel, esrEL1, 26, 6);
    program.mov(6, 1);
    program.dsb();
    program.mov(6, 2);
    program.word(invalidTlbi);
    program.exit(6);
    int results[2];
    for (const bool isLoaded : {false, true}) {
        host::Machine machine("QOR_Sarnv8-A_MP", {});
        program.loadInto(machine);
        if (isLoaded) {
            ASSERT_TRUE(kq::registerPlugin(*machine.getModel().getSimulationContext(), plugin));
            ASSERT_TRUE(kq::registerPlugin(*machine.getModel().getSimulationContext(), choices));
            Supervisor::isBusy = true;
            machine.run(10'000);
            // The core has passed the first move but not the second, so it waits at the barrier
            // between them.
            EXPECT_EQ(machine.getCore().getState().readRegisterByIndex(6), 1u);
            Supervisor::isBusy = false;
            // Needed as well as clearing isBusy, as the waiting core doesn't ask again by itself.
            Supervisor::latest->core.wake();
        }
        results[isLoaded] = machine.run(10'000).exitCode;
    }
    EXPECT_EQ(results[0] + results[1], 2) << "one way it is UNDEFINED, the other it isn't";
    EXPECT_NE(results[0], results[1]);
}

TEST(CorePlugins, SignPointersAndTraceToolsSeeTheChecks)
{
    constexpr SysRegEncoding sctlrEL3{3, 6, 1, 0, 0};
    constexpr std::uint64_t usesKeyA = 0x30C50830 | 1ull << 31;
    Plugin<Supervisor> plugin;
    GuestProgram program;
    program.set(sctlrEL3, usesKeyA);
    program.isb();
    program.mov(0, 0x1000);
    program.word(0xDAC10020); // pacia x0, x1
    // Keeps the signed pointer, because the check that follows puts the plain one back into X0.
    program.word(0xAA0003E3); // mov x3, x0
    program.word(0xDAC11020); // autia x0, x1
    // A pointer without a signature, so that the second check fails.
    program.word(0xD2800020); // mov x0, #1
    program.word(0xDAC11020);
    program.branch(program.here());
    host::Machine machine("QOR_Sarnv8-A_MP", {{"has_qor_v8-3", "1"}, {"has_qor_v8-2", "1"}, {"has_qor_v8-1", "1"}});
    program.loadInto(machine);
    ASSERT_TRUE(kq::registerPlugin(*machine.getModel().getSimulationContext(), plugin));
    std::vector<std::string> checks;
    const host::TraceListener listener(*machine.getCore().getTraceRegistry().FindTraceSource("POINTER_AUTH"), [&](const host::TraceEvent &event) {
        checks.push_back(std::to_string(event.number("KEY_USED")) + (event.number("AUTH_STATE") ? " right" : " wrong"));
    });
    machine.run(1000);
    const std::uint64_t code = machine.getCore().getState().readRegisterByIndex(3) >> 56;
    EXPECT_EQ(code, 0xFFu) << "of the plug-in";
    EXPECT_EQ(checks, (std::vector<std::string>{"0 right", "0 wrong"}));
}

// The plug-in also signs for code that has been translated, and has used the core's own algorithm, before the plug-in came.
TEST(CorePlugins, SignAllPointersFromThenOn)
{
    constexpr SysRegEncoding sctlrEL3{3, 6, 1, 0, 0};
    Plugin<Supervisor> plugin;
    GuestProgram program;
    program.set(sctlrEL3, 0x30C50830 | 1ull << 31);
    program.isb();
    const std::uint64_t loop = program.here();
    program.mov(0, 0x1000);
    program.word(0xDAC10020); // pacia x0, x1
    // Adds 0 to copy the signed pointer into X3. The loop sets X0 anew in each round, so the run
    // may stop anywhere and X3 still holds a signed one.
    program.addConstant(3, 0, 0);
    program.branch(loop);
    host::Machine machine("QOR_Sarnv8-A_MP", {{"has_qor_v8-3", "1"}});
    program.loadInto(machine);
    machine.run(1000);
    ASSERT_TRUE(kq::registerPlugin(*machine.getModel().getSimulationContext(), plugin));
    machine.run(1000);
    EXPECT_EQ(machine.getCore().getState().readRegisterByIndex(3) >> 56, 0xFFu);
}

TEST(CorePlugins, HaveCoresMeetFaults)
{
    Plugin<BitFlipper> plugin;
    GuestProgram program;
    program.mov(1, 0x9000);
    program.load(5, 1);
    program.exit(5);
    host::Machine machine("QOR_Sarnv8-A_MP", {});
    program.loadInto(machine);
    ASSERT_TRUE(kq::registerPlugin(*machine.getModel().getSimulationContext(), plugin));
    // Comes after the program has been loaded and before it runs. The word at this address is 0
    // until then, so the program reads 4.
    BitFlipper::last->flip(0x9000);
    EXPECT_EQ(machine.run(1000).exitCode, 4);
}

TEST(CorePlugins, BringTraceUnits)
{
    constexpr SysRegEncoding programming{2, 1, 0, 1, 0}, selection{2, 1, 0, 2, 0}, status{2, 1, 0, 3, 0}, cpacr{3, 0, 1, 0, 2}, cptrEL2{3, 4, 1, 1, 2};
    constexpr std::uint64_t trapsTrace = 1 << 28, hypervisorTrapsTrace = 1 << 20, el2 = 0x3C9, el3 = 0x3CD;
    constexpr int undefined = 0, trapped = 0x18;
    const struct {
        const char *rule;
        bool isLoaded;
        std::uint64_t access;
        // Exit codes are compared in their lowest 8 bits. Software gets 42 + 1000 = 1042, which
        // leaves 18; 42 + 1000 % 256 is 274, and that leaves 18 as well.
        SysRegEncoding reg;
        int result;
        bool isForSoftware = true;
        std::uint64_t accessOfHypervisor = 0, level = el1;
    } cases[] = {
        {"there is none", false, 0, programming, undefined},
        {"it has registers", true, 0, programming, 42 + 1000 % 256},
        {"those without a name are its, too", true, 0, {2, 1, 0, 0, 0}, 42 + 1000 % 256},
        {"some may be refused", true, 0, selection, undefined},
        {"and some only read", true, 0, status, undefined},
        {"the kernel traps itself", true, trapsTrace, programming, trapped},
        {"the hypervisor traps its guest", true, 0, programming, trapped, true, hypervisorTrapsTrace},
        {"and itself", true, 0, programming, trapped, true, hypervisorTrapsTrace, el2},
        {"but not firmware", true, 0, programming, 42 + 1000 % 256, true, hypervisorTrapsTrace, el3},
        {"only debuggers have a way to it", true, 0, programming, undefined, false},
    };
    for (const auto &test : cases) {
        Plugin<Recorder> plugin;
        LeveledProgram program({{cptrEL2, test.accessOfHypervisor}}, test.level);
        program.exitWith(vectorsEL1 + fromSameLevel, esrEL1, 26, 6);
        // The exception comes from a lower level when EL1 is trapped and from the same one when
        // the hypervisor traps itself, so both vectors need an exit.
        for (const std::uint64_t vector : {fromSameLevel, fromLowerLevel})
            program.exitWith(vectorsEL2 + vector, esrEL2, 26, 6);
        program.set(cpacr, test.access);
        program.isb();
        program.mov(5, 42);
        program.mrs(6, test.reg);
        // The status register can be read, so the first MRS passes and it is this write that is
        // UNDEFINED. For the refused register and for traps, the program already ends at the MRS
        // before.
        program.msr(test.reg, 5);
        program.mrs(6, test.reg);
        program.exit(6);
        host::Machine machine("QOR_Sarnv8-A_MP", {{"trace_has_sysreg_access", test.isForSoftware ? "1" : "0"}});
        program.loadInto(machine);
        unsigned heard = 0;
        // Counts only accesses to the selection register, which the plug-in refuses. Other
        // accesses may be heard of and don't matter here.
        machine.getCore().getSystemRegisters().accessObserver->set([&](const auto &access) { heard += access.place == selection.key(); });
        if (test.isLoaded) {
            ASSERT_TRUE(kq::registerPlugin(*machine.getModel().getSimulationContext(), plugin));
        }
        EXPECT_EQ(machine.run(10'000).exitCode & 0xFF, test.result & 0xFF) << test.rule;
        EXPECT_EQ(heard, 0u) << "debuggers hear of an access that is refused";

        constexpr SysRegEncoding identification{3, 0, 0, 5, 0};
        std::uint64_t features = 0;
        machine.getCore().getSystemRegisters().findRuvelRegister(identification.key())->debugRead(machine.getCore().getState(), features, identification.key());
        // The field says 1 only if there is a trace unit and software can reach it through system
        // registers. A unit that is open to debuggers alone isn't announced here.
        EXPECT_EQ(features >> 4 & 15, test.isLoaded && test.isForSoftware);

        TraceUnitSlot &slot = *machine.getCore().getState().find<TraceUnitSlot>();
        TraceWindow window(slot, 3);
        std::uint64_t value = 0;
        // Windows are addressed in bytes, so word 1 is at 4. A debugger gets an answer even where
        // software has no access, as long as there is a unit.
        EXPECT_EQ(window.read(4 * Recorder::control, 4, value, {.requester = DebugWindow::ExternalDebugger, .security = 1}), test.isLoaded);
        // The word itself is 0 or 42, so the division leaves just the number of the requester.
        // Without a unit the value stays 0.
        EXPECT_EQ(value / 1000, test.isLoaded ? kq::TraceUnit::NonSecureDebugger : 0u);

        constexpr std::uint32_t present = 3, distance = ~0xFFFu, fourthEntry = 12;
        qx::TestMaster debugger(machine.getModel().findPort("dev_debug_s"));
        // The first entry of the outer table holds the distance to the table of the core, in all
        // but its low 12 bits. In the fourth entry there, both low bits are set if the unit is
        // present, and only the upper of them if it isn't.
        EXPECT_EQ(debugger.read32((debugger.read32(0) & distance) + fourthEntry) & present, test.isLoaded ? present : 2) << test.rule << ": in the table of its core";
        Wire wire;
        // Listens to output 1, as the plug-in passes input 0 on to it. The connection has to be
        // made before the input changes, since only changes are passed on.
        slot.outputs[1].setValue.addBehaviour<&Wire::changed>(&wire);
        slot.inputs[0].drive(true);
        EXPECT_EQ(wire.isOn, test.isLoaded);

        kq::Signal reset;
        kq::connectPorts(reset, machine.getModel().findPort("trace_unit_reset", 0));
        reset.drive(true);
        window.read(4 * Recorder::control, 4, value, {.requester = DebugWindow::ExternalDebugger, .security = 1});
        // The remainder leaves out the requester. Where the program has written 42, it has to be
        // gone after the reset.
        EXPECT_EQ(value % 1000, 0u);
    }
}

TEST(CorePlugins, BringTraceUnitsToAArch32)
{
    constexpr int undefined = 7;
    const struct {
        const char *rule;
        unsigned word;
        int result;
        bool isWritten = true;
    } cases[] = {
        {"it has registers", Recorder::control, (42 + 1000) & 0xFF},
        {"those without a name are its, too", 0, (42 + 1000) & 0xFF},
        {"some may be refused", Recorder::refused, undefined},
        {"to those who read, too", Recorder::refused, undefined, false},
    };
    for (const auto &[rule, word, result, isWritten] : cases) {
        constexpr std::uint32_t begin = 0x400, handler = 0x200;
        // The word's number goes into CRm, and 14 is the coprocessor through which AArch32
        // software reaches trace registers.
        const Cp15Encoding reg{0, 1, word, 0, 14};
        Plugin<Recorder> plugin;
        AArch32Kernel kernel;
        // Execution begins at address 0, where the vectors are. The first entry leads past them to
        // the program, and the second takes undefined instructions to the handler.
        kernel.branch(begin);
        kernel.branch(handler); // the vector of undefined instructions
        kernel.at(handler);
        kernel.mov(5, undefined);
        kernel.exit(5);
        kernel.at(begin);
        // Without the write, the read is the first access, so that its refusal is tested too and
        // not hidden behind that of the write.
        if (isWritten)
            kernel.set(reg, 42);
        kernel.mrc(5, reg);
        kernel.exit(5);
        host::Machine machine("QOR_Sarnv8-A_MP", AArch32Kernel::resetToAArch32);
        kernel.loadInto(machine);
        ASSERT_TRUE(kq::registerPlugin(*machine.getModel().getSimulationContext(), plugin));
        unsigned heard = 0;
        machine.getCore().getSystemRegisters().accessObserver->set([&](const auto &) { ++heard; });
        EXPECT_EQ(machine.run(10'000).exitCode & 0xFF, result) << rule;
        // One write and one read are heard of when they are allowed. A refused access ends the
        // program before any is reported.
        EXPECT_EQ(heard, result == undefined ? 0u : 2u) << "debuggers hear of accesses that aren't refused";
    }
}

TEST(CorePlugins, BringTrapsOfTraceRegisters)
{
    constexpr SysRegEncoding reads{3, 4, 3, 1, 4}, writes{3, 4, 3, 1, 5};
    Plugin<Recorder> plugin;
    for (const bool isLoaded : {false, true}) {
        host::Machine machine("QOR_Sarnv8-A_MP", {{"has_qor_v8-6", "1"}});
        if (isLoaded) {
            ASSERT_TRUE(kq::registerPlugin(*machine.getModel().getSimulationContext(), plugin));
        }
        for (const auto &[reg, count] : {std::pair{reads, 13}, {writes, 11}}) {
            const auto &fields = machine.getCore().getSystemRegisters().findRuvelRegister(reg.key())->getFields();
            // Counts the fields that begin in bits 33 to 48 of each trap register. They exist only
            // with a trace unit, and there are fewer for writes than for reads, 11 against 13.
            EXPECT_EQ(std::ranges::count_if(fields, [](const auto &field) { return field.lsb >= 33 && field.lsb <= 48; }), isLoaded ? count : 0);
        }
    }
}

TEST(CorePlugins, BringCodeGenerators)
{
    Plugin<CountedTranslators> plugin;
    GuestProgram program;
    program.mov(4, 7);
    program.exit(4);
    host::Machine machine("QOR_Sarnv8-A_MP", {});
    program.loadInto(machine);
    ASSERT_TRUE(kq::registerPlugin(*machine.getModel().getSimulationContext(), plugin));
    EXPECT_EQ(machine.run(1000).exitCode, 7);
    // The program uses a single instruction set, so one generator is enough. The exit code above
    // shows that the code it made works.
    EXPECT_EQ(CountedTranslators::made, 1);
}
