// Tests what version 8 of the M profile adds or does otherwise: regions of the protection unit, limits of the stack, and instructions of
// the baseline.

#include "Core/Component/Core.h"
#include "Core/State/CoreState.h"
#include "Guest/BusWatcher.h"
#include "Guest/MProfileProgram.h"

#include <gtest/gtest.h>

#include <set>

namespace {

constexpr std::uint32_t space = MProfileProgram::systemControl;
// The base and the limit go to the region whose number was written last, so the number has to come
// before them whenever another region is meant.
constexpr std::uint32_t mpuControl = space + 0xD94, mpuRegionNumber = space + 0xD98, mpuRegionBase = space + 0xD9C, mpuRegionLimit = space + 0xDA0,
                        mpuAttributes = space + 0xDC0;
constexpr std::uint32_t handlerCode = 0x600;
// The first two are numbers of special registers for MSR; the other three are exception numbers,
// passed to handler().
constexpr unsigned mspLimit = 10, control = 20, usageFault = 6, hardFault = 3, svCall = 11;
const host::Settings withoutSecurity{{"SECEXT", "0"}};
const char *const mainline = "QOR_Pravo-Pelko", *const baseline = "QOR_Pravo-Padwin";

}

// Regions have a base and a limit, and may not overlap: what lies in two of them can't be accessed.
TEST(MProfileVersion8, ProtectsMemory)
{
    // Bits 1 and 2 of a region's base hold the permission: 1 lets everybody read and write, 3 lets
    // everybody read only. So a load from the buffer succeeds where a store faults.
    constexpr std::uint32_t buffer = 0x9800, readableForAll = 3 << 1, forAll = 1 << 1;
    struct {
        std::uint32_t address;
        bool isStore;
        // 130 is 0x82, which in the status of memory faults means a data access violation with a
        // recorded address.
        const char *expected;
    } const cases[] = {
        {buffer, false, "77"}, {buffer + 92, false, "77"}, {buffer, true, "130"}, {buffer + 96, false, "130"}, {0x8100, false, "130"},
    };
    for (const auto &[address, isStore, expected] : cases) {
        MProfileProgram program;
        // Makes attribute 0 normal cacheable memory. The regions use it because they leave the
        // attribute index in their limits at zero.
        program.write(mpuAttributes, 0xFF);
        // A limit names the last block of 32 bytes in its region, so buffer + 64 reaches up to
        // buffer + 95: the word at buffer + 92 is readable, the one at buffer + 96 lies outside.
        // The second and third region share the block at 0x8100, which therefore faults although
        // both permit the access.
        const std::uint32_t regions[][2] = {
            {0 | forAll, 0x1FE0}, {0x8000 | forAll, 0x8100}, {0x8100 | forAll, 0x8100}, {buffer | readableForAll, buffer + 64}, {0x1F000 | forAll, 0x1FFE0},
        };
        for (std::uint32_t i = 0; i < std::size(regions); ++i) {
            program.write(mpuRegionNumber, i);
            program.write(mpuRegionBase, regions[i][0]);
            program.write(mpuRegionLimit, regions[i][1] | 1);
        }
        // Written after the regions, so that they apply from the start. 5 is the enable bit plus
        // the bit that leaves privileged code the default map outside the regions.
        program.write(mpuControl, 5);
        program.exitAfterAccess(address, isStore);
        EXPECT_EQ(program.run(mainline, withoutSecurity), expected) << address;
    }
}

// From version 8.1 on, a region can forbid execution by privileged code alone.
TEST(MProfileVersion8, KeepsPrivilegedCodeOutOfARegion)
{
    constexpr std::uint32_t forAll = 1 << 1, privilegedExecuteNever = 1 << 4, code = 0x2000;
    // The first model obeys the bit and reports 1, an instruction access violation. On the second
    // it has no effect, so the code in the region runs and exits with 9.
    for (const auto &[model, result] : {std::pair("QOR_Pravo-Plovo", "1"), {"QOR_Pravo-Pelko", "9"}}) {
        for (const bool isPrivileged : {true, false}) {
            MProfileProgram program;
            program.handler(4, handlerCode, [&] { program.exitWithCause(0); });
            // Enables the handlers of memory, bus and usage faults. Without this they would
            // escalate to a hard fault, for which there is no handler here.
            program.write(MProfileProgram::handlerControl, 7 << 16);
            program.write(mpuAttributes, 0xFF);
            // No region number has been written yet. This relies on the one selected at the start
            // being neither 1 nor 2, because the writes below would replace it.
            program.write(mpuRegionBase, code | forAll);
            program.write(mpuRegionLimit, 0x2FE0 | privilegedExecuteNever | 1);
            program.write(mpuRegionNumber, 1);
            program.write(mpuRegionBase, forAll);
            program.write(mpuRegionLimit, 0x1FE1);
            program.write(mpuRegionNumber, 2);
            program.write(mpuRegionBase, 0x8000 | forAll);
            program.write(mpuRegionLimit, 0x1FFE1);
            // Without the default map for privileged code, the program's vectors, code and data
            // need regions of their own, hence the two others.
            program.write(mpuControl, 1);
            // Bit 0 of CONTROL takes the privilege away. This has to follow the setup of the
            // protection unit, which only privileged code may write.
            program.mov(0, !isPrivileged);
            program.msr(control, 0);
            program.branchTo(code | 1);
            program.at(code);
            program.mov(0, 9);
            program.exit(0);
            EXPECT_EQ(program.run(model, withoutSecurity), isPrivileged ? result : "9") << model;
        }
    }
}

// An instruction that would put the stack pointer below its limit faults, and writes nothing there.
TEST(MProfileVersion8, LimitsTheStack)
{
    constexpr std::uint32_t limit = MProfileProgram::stackTop - 64, below = limit - 4;
    struct {
        const char *instruction;
        std::initializer_list<std::uint16_t> code;
    } const cases[] = {
        {"push {r0}", {0xB401}},
        {"str r0, [sp, #-4]!", {0xF84D, 0x0D04}},
        {"sub sp, #8", {0xB082}},
        {"mov sp, r1", {0x468D}},
        {"vpush {s0}", {0xED2D, 0x0A01}},
        {"vldmdb sp!, {s0}", {0xED3D, 0x0A01}},
        {"ldrex sp, [r1]", {0xE851, 0xDF00}},
        {"lda sp, [r1]", {0xE8D1, 0xDFAF}},
        {"svc", {0xDF00}},
    };
    for (const auto &[instruction, code] : cases) {
        MProfileProgram program;
        // Gives access to the floating-point unit. Otherwise vpush and vldmdb would fault for want
        // of it, not because of the limit.
        program.write(space + 0xD88, 15 << 20);
        // The overflow of the stack is bit 20 of the fault status, so the shift leaves 1 for it.
        // Adding the word below the limit shows whether something was written: had push stored its
        // 0x55, the sum would be 86 instead of 1.
        program.handler(usageFault, handlerCode, [&] {
            program.read(0, MProfileProgram::faultStatus);
            program.read(1, below);
            program.code({0x0D00, 0x1840}); // lsrs r0, #20; adds r0, r0, r1
            program.exit(0);
        });
        // Reached only if the exception's frame could be stored below the limit. It then exits
        // with r1, an address, rather than with 1.
        program.handler(svCall, handlerCode + 0x80, [&] { program.exit(1); });
        program.write(MProfileProgram::handlerControl, 7 << 16);
        // The stack pointer may equal the limit, so this start is still valid, and a decrement by
        // one word is already too much.
        program.mov(0, limit);
        program.code({0x4685}); // mov sp, r0
        program.msr(mspLimit, 0);
        program.mov(0, 0x55);
        // For mov this is the forbidden stack pointer itself. For ldrex and lda it is the address
        // they load from, and the zero found there is below the limit, too.
        program.mov(1, below);
        program.code(code);
        program.exit(0);
        EXPECT_EQ(program.run(mainline, withoutSecurity), "1") << instruction;
    }
}

// Some models don't check the limit when these loads change the stack pointer.
TEST(MProfileVersion8, LetsSomeLoadsPassTheLimit)
{
    struct {
        // The value of stack_limit_check that leaves out this instruction: 6 clears bit 0, 5
        // clears bit 1 and 3 clears bit 2, while 7 has all three checks.
        const char *instruction, *withoutIt;
        std::initializer_list<std::uint16_t> code;
    } const cases[] = {
        {"ldrex sp, [r1]", "6", {0xE851, 0xDF00}}, {"lda sp, [r1]", "5", {0xE8D1, 0xDFAF}}, {"vldmdb sp!, {s0}", "3", {0xED3D, 0x0A01}},
    };
    for (const auto &[instruction, withoutIt, code] : cases) {
        constexpr std::uint32_t limit = MProfileProgram::stackTop - 64;
        MProfileProgram program;
        // Exits with r1, which is 0x9000. Only the low byte becomes the exit status, so a refused
        // load gives 0.
        program.handler(usageFault, handlerCode, [&] { program.exit(1); });
        program.write(MProfileProgram::handlerControl, 7 << 16);
        program.write(space + 0xD88, 15 << 20);
        program.mov(0, limit);
        program.code({0x4685}); // mov sp, r0
        program.msr(mspLimit, 0);
        // The word that ldrex and lda put into the stack pointer. vldmdb gets to the same address
        // by its decrement. If the load passes, the limit minus the new stack pointer is 4.
        program.data(0x9000, limit - 4);
        program.mov(1, 0x9000);
        program.code(code);
        program.code({0x466A}); // mov r2, sp
        program.code({0x1A80}); // subs r0, r0, r2
        program.exit(0);
        for (const char *const checks : {"7", withoutIt})
            EXPECT_EQ(program.run("QOR_Sarnv8M", {{"baseline", "0"}, {"SECEXT", "0"}, {"stack_limit_check", checks}}), *checks == '7' ? "0" : "4") << instruction;
        EXPECT_EQ(program.run("QOR_Lobrin", withoutSecurity), *withoutIt == '3' ? "4" : "0") << instruction;
    }
}

TEST(MProfileVersion8, LetsPopLeaveTheForbiddenPartOfTheStack)
{
    constexpr std::uint32_t limit = MProfileProgram::stackTop - 64;
    MProfileProgram program;
    program.handler(usageFault, handlerCode, [&] { program.exit(1); });
    program.write(MProfileProgram::handlerControl, 7 << 16);
    program.mov(0, limit - 4);
    program.mov(1, limit);
    // The stack pointer goes below the future limit while there is none yet. In the other order
    // this move would fault. The pop then raises it by 4, exactly to the limit, and 0x55 is the 85
    // expected.
    program.code({0x4685}); // mov sp, r0
    program.msr(mspLimit, 1);
    program.code({0xBC01}); // pop {r0}
    program.mov(0, 0x55);
    program.exit(0);
    EXPECT_EQ(program.run(mainline, withoutSecurity), "85");
}

// Neither is an exception taken on such a stack, nor does a handler return to it.
TEST(MProfileVersion8, RefusesAStackInThePrivateRegion)
{
    constexpr unsigned busFault = 5, psp = 9;
    constexpr std::uint32_t usual = 0x18000, inPrivateRegion = 0xE000ED00;
    for (const bool isReturn : {false, true}) {
        MProfileProgram program;
        // Exits with the part of the fault status about bus faults: 16 is a failure to store the
        // frame on entry, 8 a failure to load it on return.
        program.handler(busFault, handlerCode, [&] { program.exitWithCause(1); });
        program.handler(svCall, handlerCode + 0x80, [&] {
            if (!isReturn)
                program.exit(1);
            program.mov(0, inPrivateRegion);
            program.msr(psp, 0);
            program.returnToCaller();
        });
        program.write(MProfileProgram::handlerControl, 7 << 16);
        // For the return, the call needs a usable stack, and its handler moves the process stack
        // away afterwards. For the entry, the stack is wrong from the beginning.
        program.mov(0, isReturn ? usual : inPrivateRegion);
        program.msr(psp, 0);
        program.mov(0, 2);
        program.msr(control, 0);
        program.svc();
        EXPECT_EQ(program.run(mainline), isReturn ? "8" : "16");
        if (!isReturn) {
            // With this setting the frame is stored, so the call's handler runs and exits with r1,
            // which the program never set.
            EXPECT_EQ(program.run("QOR_Sarnv8M", {{"baseline", "0"}, {"allow_stack_accesses_to_ppb_space", "1"}}), "0");
        }
    }
}

TEST(MProfileVersion8, HasItsOwnReturnCodes)
{
    for (const bool usesProcessStack : {false, true}) {
        MProfileProgram program;
        program.handler(svCall, handlerCode, [&] {
            // r4 isn't part of the exception frame, so the return code is still there when the
            // program goes on behind the call.
            program.code({0x4674}); // mov r4, lr
            program.returnToCaller();
        });
        program.mov(0, 0x18000);
        program.msr(9, 0);
        program.mov(0, usesProcessStack ? 2 : 0);
        program.msr(control, 0);
        program.svc();
        program.exit(4);
        // The low byte of the return code: 0xB8 is 184, and bit 2, set if the frame is on the
        // process stack, makes it 0xBC, or 188.
        EXPECT_EQ(program.run(mainline, withoutSecurity), usesProcessStack ? "188" : "184");
    }
}

// Instructions that the baseline of version 8 has besides those of version 6, and some that it lacks.
TEST(MProfileVersion8, DecodesTheBaseline)
{
    struct {
        const char *instruction;
        std::initializer_list<std::uint16_t> code;
        // The code starts with r0 = 9, r1 = 100, r2 = 7, r3 = 0 and r4 = 0x9000, so a division
        // gives 14, and a branch over the moves to r0 leaves 9. The exclusive stores add their
        // status to what memory holds: 100 means that they succeeded, as a failure would add 1.
        const char *expected;
    } const cases[] = {
        {"sdiv r0, r1, r2", {0xFB91, 0xF0F2}, "14"},
        {"udiv r0, r1, r2", {0xFBB1, 0xF0F2}, "14"},
        {"cbz r3", {0xB103, 0x2001}, "9"},
        {"b.w", {0xF000, 0xB802, 0x2001, 0x2002}, "9"},
        {"ldrex r0, [r4]; strex r3, r1, [r4]; ldr r0, [r4]", {0xE854, 0x0F00, 0xE844, 0x1300, 0x6820, 0x18C0}, "100"},
        {"ldaexb r0, [r4]; stlexb r3, r1, [r4]", {0xE8D4, 0x0FCF, 0xE8C4, 0x1FC3, 0x6820, 0x18C0}, "100"},
        {"stl r1, [r4]; lda r0, [r4]", {0xE8C4, 0x1FAF, 0xE8D4, 0x0FAF}, "100"},
        {"ldrex r0, [r4]; clrex; strex r0, r1, [r4]", {0xE854, 0x0F00, 0xF3BF, 0x8F2F, 0xE844, 0x1000}, "1"},
        {"add.w r0, r1, r2", {0xEB01, 0x0002}, "fault"},
        {"bxns r1", {0x470C}, "fault"},
        {"it eq", {0xBF08}, "fault"},
        {"tbb [r1, r2]", {0xE8D1, 0xF002}, "fault"},
    };
    for (const auto &[instruction, code, expected] : cases) {
        MProfileProgram program;
        // The baseline has no separate usage fault, so an undefined instruction arrives here. None
        // of the other cases ends with 200.
        program.handler(hardFault, handlerCode, [&] {
            program.mov(0, 200);
            program.exit(0);
        });
        program.mov(0, 9);
        program.mov(1, 100);
        program.mov(2, 7);
        program.mov(3, 0);
        program.mov(4, 0x9000);
        program.code(code);
        program.exit(0);
        const std::string result = program.run(baseline, withoutSecurity);
        EXPECT_EQ(result == "200" ? "fault" : result, expected) << instruction;
    }
}

// A core of version 8 without the Security Extension marks its accesses as Non-secure, so that the platform can keep Secure memory from it.
TEST(MProfileVersion8, AccessesMemoryAsNonSecureWithoutTheSecurityExtension)
{
    constexpr std::uint32_t place = 0x9000, vectors = 0;
    const struct {
        const char *model;
        host::Settings settings;
        bool isNonSecure;
    } cases[] = {{"QOR_Pravo-Orvik", {}, false}, {"QOR_Pravo-Padwin", {{"SECEXT", "1"}}, false}, {"QOR_Pravo-Padwin", {{"SECEXT", "0"}}, true}, {"QOR_Pravo-Pindro", {{"SECEXT", "0"}}, true},
                 {"QOR_Sarnv8M", {{"SECEXT", "1"}, {"vector_fetch_on_iside", "0"}}, false}, {"QOR_Sarnv8M", {{"SECEXT", "0"}, {"vector_fetch_on_iside", "0"}}, true}};
    for (const auto &test : cases) {
        MProfileProgram program;
        program.read(5, place);
        program.exit(5);
        host::Machine machine(test.model, test.settings);
        program.loadInto(machine);
        // A set, so that the comparison fails if the vector fetch and the load disagree, and also
        // if neither was seen.
        std::set<bool> marks;
        const BusWatcher watcher(*machine.getCore().getState().memory, [&](const BusWatcher::Read &read) {
            if (read.address == place || read.address == vectors)
                marks.insert((read.channel->attributes.attributes & qx::MemoryAttributes::NonSecure) != 0);
        });
        EXPECT_EQ(machine.run(1000).exitCode, 0);
        EXPECT_EQ(marks, std::set{test.isNonSecure}) << test.model << " with " << test.settings.size();
    }
}
