/*
 * Runs small hand-assembled programs on a simulated core and works its debug registers from
 * outside, to check when the core halts, how it goes on and which registers stay hidden. The tests
 * build a program and hand it to a DebuggedMachine, which loads it and lets it run up to a limit
 * before the debugger touches anything. After that they alternate register writes or input signals
 * with further runs, because a request takes effect on the program only while the machine runs.
 * Programs report progress by counting in one word of memory, which is read around the debugger,
 * so its permissions don't matter there. Signals for dbgen, spiden and the resets are connected
 * after that first run and therefore can't influence it.
 */
#include "Core/Component/Core.h"
#include "Core/StateM/CoreStateM.h"
#include "Core/StateM/DebugUnitM.h"
#include "Core/StateM/SystemControlSpace.h"
#include "Framework/Component.h"
#include "Guest/MProfileProgram.h"
#include "Host/TraceListener.h"

#include <gtest/gtest.h>

// Tests how external debuggers halt an M-profile core and use its registers, and what resets change about that.

namespace {

// Programs address the system registers from this base, while the debugger's offsets begin 0xE000
// lower: DAUTHCTRL is space + 0xE04 in a program and 0xEE04 for DebuggedMachine::write().
constexpr std::uint32_t space = MProfileProgram::systemControl;
// In the architecture's terms these are DHCSR, DCRSR, DCRDR and DEMCR.
constexpr std::uint32_t haltingControl = 0xEDF0, registerSelector = 0xEDF4, registerData = 0xEDF8, monitorControl = 0xEDFC;
// A write to haltingControl counts only with the key in its upper half. Reads return status bits
// in the same place, such as isHalted, so a value that was read can't simply be written back.
// isWrite belongs to registerSelector, not to haltingControl.
constexpr std::uint32_t key = 0xA05F0000, enable = 1, halt = 2, step = 4, isHalted = 1 << 17, isSleeping = 1 << 18, isLockedUp = 1 << 19, isWrite = 1 << 16;
constexpr std::uint32_t variable = 0x9000;
constexpr const char *models[] = {"QOR_Pravo-Orvik", "QOR_Pravo-Pelko"};

// A machine with a program, and a debugger at the core's registers.
struct DebuggedMachine {
    // The first run brings the program to its wfi, loop or lockup, so tests begin with a core that
    // has settled. A test that needs a signal or a debug setting from the first instruction on has
    // to reset the core afterwards.
    DebuggedMachine(const MProfileProgram &program, const char *model, const host::Settings &settings = {})
        : machine(model, settings)
    {
        program.loadInto(machine);
        machine.run(1000);
    }
    // Gives 0 if the access leaves the value alone. The access itself is marked Secure, so the
    // tests of hidden registers depend on the debug permissions and not on a Non-secure request.
    std::uint32_t read(std::uint32_t offset)
    {
        std::uint32_t value = 0;
        registers().read(offset, 4, value, SystemControlSpace::Source::Debugger, msecurity::Secure);
        return value;
    }
    void write(std::uint32_t offset, std::uint32_t value) { registers().write(offset, 4, value, SystemControlSpace::Source::Debugger, msecurity::Secure); }
    // The bits replace those of the call before: control(0) after control(halt) takes the halt
    // back and lets the core go on. Tests that must act between the request and the run, or leave
    // enable clear, write haltingControl themselves.
    void control(std::uint32_t bits)
    {
        write(haltingControl, key | enable | bits);
        machine.run(1000);
    }
    // Writing the selector without isWrite copies the core's register into registerData. If the
    // core refuses the transfer, registerData keeps what it held, which is why tests put a marker
    // there first and expect to find it again.
    std::uint32_t readRegister(std::uint32_t number)
    {
        write(registerSelector, number);
        return read(registerData);
    }
    // The data has to be there first, since writing the selector starts the transfer. The value
    // also stays in registerData afterwards, and a later refused read will return it.
    void writeRegister(std::uint32_t number, std::uint32_t value)
    {
        write(registerData, value);
        write(registerSelector, isWrite | number);
    }
    std::uint32_t counted()
    {
        std::uint32_t value = 0;
        machine.read(variable, &value, sizeof value);
        return value;
    }
    // The cast to a reference throws std::bad_cast if the machine's core isn't an M-profile one,
    // so a wrong model name fails here instead of giving a null pointer.
    CoreStateM &core() { return dynamic_cast<CoreStateM &>(machine.getCore().getState()); }
    SystemControlSpace &registers() { return *core().controlSpace; }
    // Returns the signal it was given, so that a test can connect and drive it in one expression
    // and still drive it later.
    kq::Signal &connect(kq::Signal &signal, const char *port)
    {
        kq::connectPorts(signal, machine.getModel().findPort(port));
        return signal;
    }

    host::Machine machine;
};

// Opens a region to the Non-secure state and has the program branch there into an endless loop.
// The control value goes to the Secure CONTROL, so 1 leaves the Secure thread unprivileged while
// the Non-secure one stays privileged. The code must start in privileged Secure state, or the
// writes to the attribution unit and to CONTROL fail.
void loopInNonSecureState(MProfileProgram &program, std::uint32_t control = 0)
{
    constexpr std::uint32_t region = 0x10000;
    program.write(space + 0xDDC, region);
    // The limit register holds the last 32-byte block in its upper bits and the enable in bit 0:
    // 0x10000 + 0xFFE1 is 0x1FFE1, so the region reaches from 0x10000 to 0x1FFFF.
    program.write(space + 0xDE0, region + 0xFFE1);
    program.write(space + 0xDD0, 1);
    // This comes after the region is set up, because unprivileged code could no longer write those
    // registers.
    program.mov(0, control);
    program.msr(20, 0); // CONTROL
    // Bit 0 of the target is clear, which for blxns means a change to the Non-secure state. With
    // bit 0 set it would be an ordinary call that stays Secure.
    program.mov(0, region);
    program.code({0x4784}); // blxns r0
    program.at(region);
    program.code({0xE7FE}); // b to itself
}

}

// The program counts once and then sleeps with nothing to wake it, so the count is the number of
// times it has started. Memory survives the resets: 1 after the constructor, 2 after the first
// pulse, still 2 while one input is held, 3 once both are released.
TEST(MProfileHalting, ResetsWakeTheCore)
{
    for (const char *const port : {"sysreset", "poreset"}) {
        MProfileProgram program;
        program.count(variable);
        program.wfi();
        DebuggedMachine debugged(program, models[0]);
        EXPECT_EQ(debugged.counted(), 1u);
        kq::Signal reset, other;
        debugged.connect(reset, port).drive(true);
        reset.drive(false);
        debugged.machine.run(1000);
        EXPECT_EQ(debugged.counted(), 2u) << port;
        // The first letter tells the ports apart, so this is the input that the first pulse didn't
        // use. It stays high while the first one is pulsed again, and that pulse alone must not
        // start the core.
        debugged.connect(other, *port == 's' ? "poreset" : "sysreset").drive(true);
        reset.drive(true);
        debugged.machine.run(1000);
        reset.drive(false);
        debugged.machine.run(1000);
        EXPECT_EQ(debugged.counted(), 2u) << port << ": the other input holds it";
        other.drive(false);
        debugged.machine.run(1000);
        EXPECT_EQ(debugged.counted(), 3u) << port;
    }
}

// With SLEEPONEXIT the core goes to sleep when the handler returns, before it gets to the count
// behind the svc. That is why the count is 0 until the debugger has halted the core and let it go
// on.
TEST(MProfileHalting, GoesOnWithTheProgramOfACoreThatSlept)
{
    constexpr unsigned supervisorCall = 11;
    for (const char *const model : models) {
        MProfileProgram program;
        program.handler(supervisorCall, 0x600, [&] { program.returnToCaller(); });
        program.write(space + 0xD10, 2); // SLEEPONEXIT
        program.svc();
        program.count(variable);
        program.wfi();
        DebuggedMachine debugged(program, model);
        EXPECT_EQ(debugged.counted(), 0u) << model;
        EXPECT_TRUE(debugged.read(haltingControl) & isSleeping) << model;
        debugged.control(halt);
        // Comparing both bits with isHalted alone also checks that the core no longer says it is
        // asleep.
        EXPECT_EQ(debugged.read(haltingControl) & (isHalted | isSleeping), isHalted) << model;
        // The stack pointer is back at the top, so the exception frame has been taken off and the
        // core stands in the program behind the svc, not in the handler.
        EXPECT_EQ(debugged.readRegister(13), MProfileProgram::stackTop) << model;
        debugged.control(0);
        EXPECT_EQ(debugged.counted(), 1u) << model;
    }
}

// The constructor has already let the program run, so the bit would be set without the reset. The
// halt is requested before any time passes after it, and the core stops ahead of its first
// instruction.
TEST(MProfileHalting, TellsThatNothingWasExecutedSinceAReset)
{
    constexpr std::uint32_t hasExecuted = 1 << 24;
    MProfileProgram program;
    program.code({0xE7FE}); // b to itself
    DebuggedMachine debugged(program, models[0]);
    debugged.machine.reset();
    debugged.control(halt);
    EXPECT_EQ(debugged.read(haltingControl) & (isHalted | hasExecuted), isHalted);
}

// An undefined instruction inside the HardFault handler has no handler left that could take it, so
// the core locks up. A halt ends that state, and the debugger can then send the core elsewhere by
// writing register 15.
TEST(MProfileHalting, LeadsACoreOutOfLockup)
{
    for (const char *const model : models) {
        MProfileProgram program;
        program.vector(3, 0x600);
        program.at(0x600);
        program.code({0xDE00, 0xDE00}); // udf, in a HardFault
        program.at(0x700);
        program.count(variable);
        program.wfi();
        DebuggedMachine debugged(program, model);
        EXPECT_TRUE(debugged.read(haltingControl) & isLockedUp) << model;
        unsigned exits = 0;
        // The listener counts into a local variable, which is declared before it and therefore
        // outlives it.
        const host::TraceListener listener(*debugged.machine.getCore().getTraceRegistry().FindTraceSource("LOCKUP_EXIT"), [&](const host::TraceEvent &) { ++exits; });
        debugged.control(halt);
        EXPECT_EQ(debugged.read(haltingControl) & (isHalted | isLockedUp), isHalted) << model;
        debugged.writeRegister(15, 0x700);
        debugged.control(0);
        EXPECT_EQ(debugged.counted(), 1u) << model;
        debugged.control(halt);
        // The lockup was already left through the halt. Resetting a core that is halted but not
        // locked up must not report a second exit, so the count stays 1.
        debugged.machine.reset();
        debugged.machine.run(1);
        EXPECT_EQ(exits, 1u) << model;
    }
}

// Software can replace the inputs that permit debuggers to see the Secure state. Trace tools hear what counts.
TEST(MProfileHalting, TraceToolsKnowWhatDebuggersMaySee)
{
    constexpr std::uint32_t replacesObservation = 4;
    DebuggedMachine debugged(MProfileProgram(), "QOR_Pravo-Plovo");
    // Both inputs are high before the listener exists, so these first changes aren't among the
    // expected events.
    kq::Signal halting, observation;
    debugged.connect(halting, "spiden").drive(true);
    debugged.connect(observation, "spniden").drive(true);
    std::vector<std::pair<std::uint64_t, std::uint64_t>> events;
    const host::TraceListener listener(*debugged.machine.getCore().getTraceRegistry().FindTraceSource("DEBUG_EVENT"),
                                       [&](const host::TraceEvent &event) { events.emplace_back(event.number("EVENT"), event.number("VALUE")); });
    observation.drive(false);
    observation.drive(true);
    debugged.write(0xEE04, replacesObservation); // DAUTHCTRL
    observation.drive(false);
    observation.drive(true);
    // The input's fall and rise give {9, 0} and {9, 1}. The register write gives {8, 1} and {9,
    // 0}, since it puts its own clear bit in place of the input. After that the input still causes
    // events when it changes, but their value stays 0.
    EXPECT_EQ(events, (std::vector<std::pair<std::uint64_t, std::uint64_t>>{{9, 0}, {9, 1}, {8, 1}, {9, 0}, {9, 0}, {9, 0}}));
    constexpr std::uint32_t permitsObservation = 8;
    // With spiden low as well, the register alone decides: writing 4 leaves mayLook() false, and
    // writing 4 | 8 = 12 makes it true.
    halting.drive(false);
    for (const std::uint32_t permits : {0u, permitsObservation}) {
        debugged.write(0xEE04, replacesObservation | permits);
        EXPECT_EQ(debugged.core().debug->mayLook(), permits != 0);
    }
}

// Secure firmware closes its code to debuggers, whatever the input signals say.
TEST(MProfileHalting, StaysOutOfSecureCodeThatClosesItself)
{
    constexpr std::uint32_t replacesSecureEnable = 1;
    for (const char *const model : {"QOR_Pravo-Pelko", "QOR_Pravo-Padwin"}) {
        // The two rounds differ in the value that the firmware writes. With 1 the register
        // replaces the spiden input and, as its own permission bit is clear, refuses; with 0 the
        // unconnected input decides, and the core can be halted.
        for (const bool isClosed : {false, true}) {
            MProfileProgram program;
            program.write(space + 0xE04, isClosed ? replacesSecureEnable : 0); // DAUTHCTRL
            program.code({0xF3BF, 0x8F6F, 0xE7FE});                            // isb; b to itself
            DebuggedMachine debugged(program, model);
            // Writes the opposite of what the firmware chose. If this had an effect, the open case
            // would close and the closed one open, and both expectations below would fail.
            debugged.registers().write(0xEE04, 4, isClosed ? 0 : replacesSecureEnable, SystemControlSpace::Source::OutsideDebugger, msecurity::Secure); // is ignored
            debugged.control(halt);
            EXPECT_EQ((debugged.read(haltingControl) & isHalted) == 0, isClosed) << model;
        }
    }
}

// The core halts in the Non-secure state with values in its Secure registers that can be told
// apart. Each round then reads and writes them with spiden high or low, and finally tries to move
// the core into the Secure state.
TEST(MProfileHalting, HidesSecureRegisters)
{
    // The numbers are those the selector takes. The Secure stack pointer is 8 below the top
    // because blxns pushes two words before it leaves the Secure state. The marker "nothing"
    // differs from all values that the registers may hold here.
    constexpr std::uint32_t msp = 17, mspOfOthers = 0x18, mspOfSecure = 0x1A, pspLimitOfSecure = 0x1D, masksOfSecure = 0x22, s0 = 0x40, masksAndControl = 20, usesFloatingPoint = 1 << 26,
                            nothing = 0x12345678, stack = MProfileProgram::stackTop - 8;
    constexpr std::uint32_t securityControl = 0xEE08, choosesSecureBank = 3, entersSecureState = 1 << 16;
    for (const bool isOpen : {false, true}) {
        MProfileProgram program;
        // Closes the floating-point unit to the Non-secure state. The transfer of s0 must
        // therefore depend on the debugger's access to the Secure state.
        program.write(space + 0xD8C, 0); // NSACR
        program.mov(0, 0x18000);
        program.msr(0x88, 0); // MSP_NS
        program.mov(0, 1);
        program.msr(16, 0); // PRIMASK
        loopInNonSecureState(program);
        DebuggedMachine debugged(program, "QOR_Pravo-Pelko");
        kq::Signal secureEnable;
        debugged.connect(secureEnable, "spiden").drive(isOpen);
        debugged.control(halt);
        ASSERT_TRUE(debugged.read(haltingControl) & isHalted);
        EXPECT_EQ(debugged.readRegister(mspOfOthers), 0x18000u);
        for (const auto &[number, value] : {std::pair(mspOfSecure, stack), std::pair(pspLimitOfSecure, 0u), std::pair(masksOfSecure, 1u), std::pair(s0, 0u)}) {
            // Without renewing the marker each time, a refused read would return the value of the
            // register before it and could look like a success.
            debugged.write(registerData, nothing);
            EXPECT_EQ(debugged.readRegister(number), isOpen ? value : nothing) << number;
        }
        debugged.writeRegister(masksAndControl, usesFloatingPoint);
        EXPECT_EQ(debugged.readRegister(masksAndControl), usesFloatingPoint) << "software can't change that here";
        // Reaches the core only if spiden is high. Whether it did is checked further down, where
        // the stack pointer is 0x100 or still the old one.
        debugged.writeRegister(mspOfSecure, 0x100);
        const msecurity::State expected = isOpen ? msecurity::Secure : msecurity::NonSecure;
        EXPECT_FALSE(debugged.read(securityControl) & entersSecureState);
        debugged.write(securityControl, choosesSecureBank);
        // Asks for a Secure, privileged access. A closed core doesn't refuse it but lowers it to
        // Non-secure.
        EXPECT_EQ(debugged.core().debug->admit(space, {msecurity::Secure, true})->state, expected);
        // Asks the core to change to the Secure state. The request is obeyed only in the open
        // case, and from then on plain msp means the Secure stack pointer there.
        debugged.registers().write(securityControl, 4, entersSecureState, SystemControlSpace::Source::OutsideDebugger, msecurity::Secure);
        EXPECT_EQ(debugged.core().getSecurityState(), expected);
        kq::Signal enable;
        debugged.connect(enable, "dbgen").drive(false);
        // Taking dbgen away doesn't end the access of a debugger that has already halted the core.
        // Number 17 follows the current state: 0x100 from the Secure bank if the change was
        // allowed, 0x18000 from the other bank if not.
        EXPECT_EQ(debugged.readRegister(msp), isOpen ? 0x100u : 0x18000u) << "the core is still halted";
        secureEnable.drive(true);
        // This index names the Secure bank also while the core is Non-secure. In the closed case
        // it still holds stackTop - 8, so the write of 0x100 had no effect.
        EXPECT_EQ(debugged.core().readRegisterByIndex(CoreStateM::IndexMsp), isOpen ? 0x100u : stack);
    }
}

TEST(MProfileHalting, HoldsBackSecureInterruptsOnlyWithPermission)
{
    constexpr std::uint32_t maskInterrupts = 1 << 3, interruptControl = 0xED04, setPendSv = 1 << 28;
    for (const bool isOpen : {false, true}) {
        MProfileProgram program;
        program.handler(14, 0x600, [&] {
            program.count(variable);
            program.returnToCaller();
        });
        program.code({0xE7FE}); // b to itself
        DebuggedMachine debugged(program, "QOR_Pravo-Pelko");
        kq::Signal enable, secureEnable;
        debugged.connect(secureEnable, "spiden").drive(isOpen);
        // The core keeps running here, since halt isn't among the bits. Masking works on a running
        // core only if the debugger may control the state that the interrupt belongs to.
        debugged.control(maskInterrupts);
        debugged.write(interruptControl, setPendSv);
        debugged.machine.run(1000);
        EXPECT_EQ(debugged.counted(), isOpen ? 0u : 1u);
        debugged.control(maskInterrupts | halt);
        debugged.connect(enable, "dbgen").drive(false);
        // The field begins at bit 12 and tells the pending exception that could be taken. In the
        // open case PendSV still waits but is masked, and losing dbgen must not unmask it; in the
        // closed case it has been handled already. Both give 0.
        EXPECT_EQ(debugged.read(interruptControl) >> 12 & 0x1FF, 0u) << "a halted core keeps it so";
    }
}

// The core halts in the Non-secure state, while of Secure code only the unprivileged part is open to the debugger.
TEST(MProfileHalting, HidesSecureStacksFromDebuggersOfUnprivilegedCode)
{
    constexpr std::uint32_t mspOfOthers = 0x18, mspOfSecure = 0x1A, masksOfSecure = 0x22, nothing = 0x12345678;
    MProfileProgram program;
    // This and the writes to PRIMASK and MSP_NS need privilege, so they stand before the helper,
    // which gives it up.
    program.write(space + 0xE04, 1 << 10); // DAUTHCTRL.UIDEN
    program.mov(0, 0x18000);
    program.msr(0x88, 0); // MSP_NS
    program.mov(0, 1);
    program.msr(16, 0); // PRIMASK
    constexpr std::uint32_t unprivileged = 1;
    loopInNonSecureState(program, unprivileged);
    DebuggedMachine debugged(program, "QOR_Pravo-Plovo");
    kq::Signal secureEnable;
    debugged.connect(secureEnable, "spiden").drive(false);
    debugged.control(halt);
    ASSERT_TRUE(debugged.read(haltingControl) & isHalted);
    EXPECT_EQ(debugged.readRegister(mspOfOthers), 0x18000u);
    debugged.write(registerData, nothing);
    // A refused transfer: the marker is still there.
    EXPECT_EQ(debugged.readRegister(mspOfSecure), nothing);
    // This transfer isn't refused, as the marker is gone, but it tells nothing. The Secure PRIMASK
    // and CONTROL.nPRIV are both 1, which would read as 0x01000001.
    EXPECT_EQ(debugged.readRegister(masksOfSecure), 0u);
}

// The core halts in unprivileged Secure code. What is open to the debugger there gives it no rights in the Non-secure state.
TEST(MProfileHalting, HidesNonSecureRegistersFromDebuggersOfUnprivilegedSecureCode)
{
    constexpr std::uint32_t mspOfOthers = 0x18, masksOfNonSecure = 0x23, nothing = 0x12345678;
    // The halt succeeds in both rounds, as UIDEN opens unprivileged Secure code even with dbgen
    // and spiden low. Only dbgen decides whether the Non-secure registers can be read.
    for (const bool isOpen : {false, true}) {
        MProfileProgram program;
        program.write(space + 0xE04, 1 << 10); // DAUTHCTRL.UIDEN
        program.mov(0, 0x18000);
        program.msr(0x88, 0); // MSP_NS
        program.mov(0, 1);
        program.msr(0x90, 0);                   // PRIMASK_NS
        // Uses the 1 that is still in r0, and comes last because the core is unprivileged from
        // here on and its writes to the other special registers would be ignored.
        program.msr(20, 0);                     // CONTROL.nPRIV
        program.code({0xF3BF, 0x8F6F, 0xE7FE}); // isb; b to itself
        DebuggedMachine debugged(program, "QOR_Pravo-Plovo");
        kq::Signal debugEnable, secureEnable;
        debugged.connect(debugEnable, "dbgen").drive(isOpen);
        debugged.connect(secureEnable, "spiden").drive(false);
        debugged.control(halt);
        ASSERT_TRUE(debugged.read(haltingControl) & isHalted);
        for (const auto &[number, value] : {std::pair(mspOfOthers, 0x18000u), {masksOfNonSecure, 1u}}) {
            debugged.write(registerData, nothing);
            EXPECT_EQ(debugged.readRegister(number), isOpen ? value : nothing) << number;
        }
    }
}

// The debugger gets in through UIDEN alone, with dbgen low, so it should see and change what the
// halted unprivileged code could itself. Later dbgen rises while the core is halted, which changes
// nothing until the next halt.
TEST(MProfileHalting, ShowsNoMoreThanUnprivilegedCode)
{
    constexpr std::uint32_t status = 16, msp = 17, masksAndControl = 20, inHandler = 1 << 24 | 3, usesFloatingPoint = 3 << 26;
    MProfileProgram program;
    program.write(space + 0xE04, 1 << 10);  // DAUTHCTRL.UIDEN
    program.write(space + 0xD88, 0xF << 20); // CPACR
    program.mov(0, 1);
    program.msr(16, 0);                                     // PRIMASK
    program.msr(20, 0);                                     // CONTROL.nPRIV
    program.code({0xF3BF, 0x8F6F, 0xEEB7, 0x0A00, 0xE7FE}); // isb; vmov.f32 s0, #1.0; b to itself
    DebuggedMachine debugged(program, "QOR_Sarnv8M", {{"baseline", "0"}, {"enable_ovalin_extension", "1"}});
    kq::Signal debugEnable;
    debugged.connect(debugEnable, "dbgen").drive(false);
    debugged.control(halt);
    ASSERT_TRUE(debugged.read(haltingControl) & isHalted);
    debugged.writeRegister(status, inHandler);
    // writeRegister() left inHandler in registerData, and the refused read returns it. Had the
    // exception number been accepted, the core would be in a handler and so privileged, and the
    // real stack pointer would appear.
    EXPECT_EQ(debugged.readRegister(msp), inHandler) << "the core isn't privileged, and the register not read";
    // Only the two floating-point bits of CONTROL show, though nPRIV and PRIMASK are 1 as well.
    EXPECT_EQ(debugged.readRegister(masksAndControl), usesFloatingPoint);
    constexpr std::uint32_t s0 = 0x40, one = 0x3F800000;
    for (const std::uint32_t forPrivileged : {0, 5}) {
        // Each of the two coprocessor fields has two bits: 0xF gives full access, 5 gives it to
        // privileged code only. s0 thus reads as 1.0 in the first round and is refused in the
        // second, where the 0 written before stays.
        debugged.write(0xED88, (forPrivileged ? forPrivileged : 0xF) << 20);
        debugged.write(registerData, 0);
        EXPECT_EQ(debugged.readRegister(s0), forPrivileged ? 0 : one);
    }
    // The debugger can't make the core privileged or unmask interrupts this way: both bits stay 1
    // although 0 is written.
    debugged.writeRegister(masksAndControl, 0);
    EXPECT_EQ(debugged.core().readRegisterByIndex(CoreStateM::IndexControl), 1u);
    EXPECT_EQ(debugged.core().readRegisterByIndex(CoreStateM::IndexPrimask), 1u);
    debugEnable.drive(true);
    debugged.write(registerData, inHandler);
    EXPECT_EQ(debugged.readRegister(msp), inHandler) << "until it goes on";
    // The permissions are settled when the core halts, so it has to go on and halt again before
    // dbgen counts. Then the real stack pointer can be read.
    debugged.control(0);
    debugged.control(halt);
    EXPECT_EQ(debugged.readRegister(msp), MProfileProgram::stackTop);
}

// Software lets a debugger without other permissions reach the core's own units, but no memory.
TEST(MProfileHalting, OpensUnitsWithoutMemory)
{
    constexpr std::uint32_t opensUnits = 1 << 9;
    DebuggedMachine debugged(MProfileProgram{}, "QOR_Pravo-Plovo");
    kq::Signal debugEnable;
    // Takes away the ordinary permission, so that the register bit set next is the only thing left
    // that can let an access through.
    debugged.connect(debugEnable, "dbgen").drive(false);
    debugged.write(0xEE04, opensUnits); // DAUTHCTRL
    EXPECT_TRUE(debugged.core().debug->admit(space, {msecurity::Secure, true}));
    EXPECT_FALSE(debugged.core().debug->admit(variable, {msecurity::Secure, true}));
}

// A tool can change other bits of DEMCR without asking for the DebugMonitor, or forgetting that it has been asked for.
TEST(MProfileHalting, KeepsWhatTheMonitorIsAskedFor)
{
    constexpr std::uint32_t requests = 1 << 17 | 1 << 19, keepsRequests = 1 << 23;
    DebuggedMachine debugged(MProfileProgram{}, "QOR_Pravo-Plovo");
    for (const std::uint32_t asked : {requests, 0u}) {
        debugged.write(monitorControl, asked);
        // Writes the opposite of both bits together with keepsRequests, which must protect them.
        // Once they are set and a write tries to clear them, once they are clear and a write tries
        // to set them.
        debugged.write(monitorControl, keepsRequests | (asked ^ requests));
        EXPECT_EQ(debugged.read(monitorControl) & requests, asked);
    }
}

// Vector catches need halting debug, and that of SecureFault a debugger that may see the Secure state.
TEST(MProfileHalting, OffersTheCatchesThatCanHalt)
{
    // Bits 0 and 4 to 11 hold the catches. Without the one for SecureFault, 0xFF1 becomes 0x7F1. A
    // catch that isn't offered can't be set and reads as 0.
    constexpr std::uint32_t all = 0xFF1, ofSecureFault = 1 << 11;
    const struct {
        const char *level;
        bool isOpen;
        std::uint32_t offered;
    } cases[] = {{"0", true, 0}, {"2", true, all}, {"2", false, all & ~ofSecureFault}};
    for (const auto &[level, isOpen, offered] : cases) {
        DebuggedMachine debugged(MProfileProgram{}, "QOR_Pravo-Pelko", {{"DBGLVL", level}});
        kq::Signal secureEnable;
        debugged.connect(secureEnable, "spiden").drive(isOpen);
        debugged.write(monitorControl, all);
        EXPECT_EQ(debugged.read(monitorControl) & all, offered) << level << isOpen;
    }
}

TEST(MProfileHalting, HoldsTheTimerAndTheCycleCount)
{
    constexpr std::uint32_t controlAndStatus = 0xE010, reload = 0xE014, current = 0xE018, enableWithCoreClock = 7;
    constexpr std::uint32_t traceEnable = 1 << 24, countControl = 0x1000, cycles = 0x1004;
    for (const char *const model : models) {
        MProfileProgram program;
        program.handler(15, 0x600, [&] {
            program.count(variable);
            program.returnToCaller();
        });
        program.code({0xE7FE});
        DebuggedMachine debugged(program, model);
        debugged.write(monitorControl, traceEnable);
        debugged.write(countControl, 1);
        // Not control(), which would run the machine: the cycle count has to be read after the
        // request and before time passes, so that the later comparison finds even a single cycle
        // too many.
        debugged.write(haltingControl, key | enable | halt);
        const std::uint32_t counted = debugged.read(cycles);
        debugged.machine.run(1000);
        debugged.write(reload, 500);
        debugged.write(current, 0);
        debugged.write(controlAndStatus, enableWithCoreClock);
        // Twenty times the reload value passes while the core is halted. The timer is enabled but
        // must not load its counter, so current stays 0, and the cycle count stands still as well.
        debugged.machine.run(10000);
        EXPECT_EQ(debugged.read(current), 0u) << model;
        EXPECT_EQ(debugged.read(cycles), counted) << model;
        debugged.write(haltingControl, key | enable);
        // The first 400 stay short of the reload value of 500, so the timer is counting but its
        // handler hasn't run. Another 400 make 800, which passes 500 once and would need 1000 for
        // a second interrupt.
        debugged.machine.run(400);
        EXPECT_NE(debugged.read(cycles), counted) << model;
        EXPECT_EQ(debugged.counted(), 0u) << model;
        EXPECT_NE(debugged.read(current), 0u) << model;
        debugged.machine.run(400);
        EXPECT_EQ(debugged.counted(), 1u) << model;
    }
}

// An NMI's handler returns without a frame to that of a HardFault. The debugger halts the core before or after it has locked up, and has it go on
// elsewhere.
TEST(MProfileHalting, LeadsACoreOutOfALockupThatComesDuringTheRequest)
{
    constexpr unsigned nmi = 2, hardFault = 3, mainStack = 8;
    constexpr std::uint32_t noMemory = 0x60000000, pendsNmi = 1u << 31, elsewhere = 0x700;
    for (const char *const model : models)
        for (const bool isAhead : {false, true}) {
            MProfileProgram program;
            program.handler(hardFault, 0x500, [&] { program.code({0xE7FE}); }); // b to itself
            program.handler(nmi, 0x600, [&] {
                // The stack pointer now leads to a place without memory, so the return can't load
                // its frame. As it returns into a HardFault, the fault has no handler left and
                // locks the core up.
                program.mov(0, noMemory);
                program.msr(mainStack, 0);
                program.returnToCaller();
            });
            program.code({0xDE00}); // udf
            program.at(elsewhere);
            program.count(variable);
            program.code({0xE7FE});
            DebuggedMachine debugged(program, model);
            const host::TraceListener returns(*debugged.machine.getCore().getTraceRegistry().FindTraceSource("EXCEPTION_RETURN_PREBRANCH"), [&](const host::TraceEvent &) {
                if (isAhead)
                    debugged.write(haltingControl, key | enable | halt);
            });
            debugged.write(0xED04, pendsNmi);
            debugged.machine.run(1000);
            if (!isAhead) {
                EXPECT_EQ(debugged.read(haltingControl) & (isHalted | isLockedUp), isLockedUp) << model;
                debugged.control(halt);
            }
            EXPECT_EQ(debugged.read(haltingControl) & (isHalted | isLockedUp), isHalted) << model << isAhead;
            // The core hasn't got back into code: its program counter is still in the range of
            // special addresses. That is why the debugger must write a new one before the core
            // goes on.
            EXPECT_GE(debugged.readRegister(15), 0xE0000000) << model << isAhead;
            debugged.writeRegister(15, elsewhere);
            debugged.control(0);
            EXPECT_EQ(debugged.counted(), 1u) << model << isAhead;
            // Reaching the limit shows that the core is still running its loop and hasn't locked
            // up again.
            EXPECT_EQ(debugged.machine.run(1000).end, host::Machine::Result::LimitReached) << model << isAhead;
        }
}

TEST(MProfileHalting, HeedsARequestAsLongAsItIsThere)
{
    constexpr std::uint32_t causes = 0xED30, external = 16;
    for (const char *const model : models) {
        MProfileProgram program;
        program.handler(12, 0x600, [&] { // DebugMonitor
            program.count(variable);
            // Disables the DebugMonitor. The request is still there when the handler returns, so
            // it would otherwise be entered again and again and the count would exceed 1.
            program.write(space + 0xDFC, 0);
            program.returnToCaller();
        });
        program.write(space + 0xDFC, 1 << 16);
        // While interrupts are masked the DebugMonitor can't be entered. A request that is there
        // all the time must still be heeded after that stretch.
        program.code({0xB672, 0x3501, 0x2D64, 0xD1FC, 0xB662, 0xE7FE}); // cpsid i; adds r5, #1; cmp r5, #100; bne; cpsie i; b to itself
        // Starts with an empty program, so that the request is already there when the real one is
        // loaded and begins with the reset.
        DebuggedMachine debugged(MProfileProgram{}, model);
        kq::Signal request;
        debugged.connect(request, "edbgrq").drive(true);
        program.loadInto(debugged.machine);
        kq::Signal reset;
        debugged.connect(reset, "sysreset").drive(true);
        reset.drive(false);
        debugged.machine.run(1000);
        EXPECT_EQ(debugged.counted(), 1u) << model;
        // Asks for no halt but enables halting debug, and now the same input halts the core
        // instead of calling the DebugMonitor. The cause is reported as external.
        debugged.control(0);
        EXPECT_TRUE(debugged.read(haltingControl) & isHalted) << model;
        EXPECT_TRUE(debugged.read(causes) & external) << model;
        debugged.control(0);
        EXPECT_TRUE(debugged.read(haltingControl) & isHalted) << model << ": it is still there";
        request.drive(false);
        debugged.control(0);
        EXPECT_FALSE(debugged.read(haltingControl) & isHalted) << model;
    }
}

TEST(MProfileHalting, StepsIntoAHandler)
{
    for (const char *const model : models) {
        MProfileProgram program;
        program.handler(14, 0x600, [&] { program.returnToCaller(); });
        program.code({0xE7FE});
        DebuggedMachine debugged(program, model);
        debugged.control(halt);
        debugged.write(0xED04, 1 << 28); // PendSV
        // Entering the handler is the whole step: the core halts at 0x600 with the handler's first
        // instruction still to be executed.
        debugged.control(step);
        EXPECT_TRUE(debugged.read(haltingControl) & isHalted) << model;
        EXPECT_EQ(debugged.readRegister(15), 0x600u) << model;
    }
}

// Before a step, debuggers set a breakpoint where the core is and let it go on, so that waiting interrupts are handled. Here there are none.
TEST(MProfileHalting, StopsAtABreakpointWhereItIsRestarted)
{
    constexpr std::uint32_t breakControl = 0x2000, breakpoint = 0x2008, place = MProfileProgram::codeStart;
    for (const char *const model : {"QOR_Pravo-Odmar", "QOR_Pravo-Orvik", "QOR_Pravo-Pelko"}) {
        MProfileProgram program;
        program.code({0x3501, 0xE7FD}); // adds r5, #1; b to it
        DebuggedMachine debugged(program, model);
        debugged.write(breakControl, 3);
        // Version 8 takes the address with bit 0 as the enable. Before that, bit 30 must also
        // choose the lower halfword of the word, which fits as long as the place is divisible by
        // 4.
        debugged.write(breakpoint, place | 1 | (debugged.core().features.isV8MProfile() ? 0 : 1 << 30));
        debugged.control(0);
        // The run before ended at the breakpoint, somewhere in the loop's count. This value is the
        // reference: restarting at the breakpoint must not execute the addition, while the step
        // without it must add exactly 1.
        const std::uint32_t turns = debugged.readRegister(5);
        debugged.control(0);
        EXPECT_TRUE(debugged.read(haltingControl) & isHalted) << model;
        EXPECT_EQ(debugged.readRegister(15), place) << model;
        EXPECT_EQ(debugged.readRegister(5), turns) << model;
        debugged.write(breakpoint, 0);
        debugged.control(step);
        EXPECT_EQ(debugged.readRegister(5), turns + 1) << model;
    }
}

// Debuggers ask whether the core has executed anything since they last asked.
TEST(MProfileHalting, TellsWhetherTheCoreHasGoneOn)
{
    constexpr std::uint32_t catchReset = 1;
    for (const char *const model : models) {
        MProfileProgram program;
        program.code({0xE7FE});
        DebuggedMachine debugged(program, model);
        // Reading from this source also clears the bit, so a second call right after the first
        // must give false. Any extra read from it in between would spoil the expectations.
        const auto hasGoneOn = [&] {
            std::uint32_t value = 0;
            debugged.registers().read(haltingControl, 4, value, SystemControlSpace::Source::OutsideDebugger, msecurity::Secure);
            return value >> 24 & 1;
        };
        for (const std::uint32_t bits : {0u, step, 0u}) {
            debugged.control(bits);
            debugged.control(halt);
            EXPECT_TRUE(hasGoneOn()) << model << " " << bits;
            EXPECT_FALSE(hasGoneOn()) << model << " " << bits;
        }
        kq::Signal reset;
        // Lets the core execute something, so the bit would be set again. If it is clear
        // afterwards, the reset has cleared it and the core has been caught before its first
        // instruction.
        debugged.control(0);
        debugged.write(monitorControl, catchReset);
        debugged.connect(reset, "sysreset").drive(true);
        reset.drive(false);
        debugged.machine.run(1000);
        EXPECT_FALSE(hasGoneOn()) << model << ": halted at the first instruction after a reset";
    }
}

// A system reset leaves the debugger what it has set, also the first one after a power-on reset, and trace with it.
TEST(MProfileHalting, KeepsTheDebuggersRegisters)
{
    constexpr std::uint32_t traceEnable = 1 << 24, catches = 1 << 10, causes = 0xED30, wasHalted = 1;
    const struct {
        std::uint32_t offset, value;
    } rows[] = {{monitorControl, traceEnable | catches}, {0xE00, 5}, {0xE40, 1}, {0x1000, 1}, {0x1028, 0}, {0x2008, 0x501}};
    for (const char *const model : models) {
        MProfileProgram program;
        program.code({0xE7FE});
        DebuggedMachine debugged(program, model);
        kq::Signal power, system;
        debugged.connect(power, "poreset");
        debugged.connect(system, "sysreset");
        // Makes the system reset in the loop below the first one after a power-on reset, the case
        // in which settings could be lost by mistake.
        power.drive(true);
        debugged.machine.run(100);
        power.drive(false);
        debugged.machine.run(100);
        debugged.control(halt);
        for (const auto &[offset, value] : rows)
            debugged.write(offset, value);
        // The order matters: the system reset must keep the values, and the power-on reset after
        // it clears them. The other way round there would be nothing left to keep.
        for (kq::Signal *const reset : {&system, &power}) {
            reset->drive(true);
            reset->drive(false);
            debugged.machine.run(100);
            const bool isKept = reset == &system;
            // Only the bits that were written are compared, and of these only the lower 24. For
            // the first row 0x1000400 becomes 0x400, so trace enable itself isn't checked there.
            for (const auto &[offset, value] : rows)
                EXPECT_EQ(debugged.read(offset) & 0xFFFFFF & value, isKept ? value & 0xFFFFFF : 0) << model << std::hex << " " << offset;
            EXPECT_EQ(debugged.read(haltingControl) & enable, isKept ? enable : 0) << model;
            EXPECT_EQ(debugged.read(causes) & wasHalted, isKept ? wasHalted : 0) << model;
        }
    }
}

TEST(MProfileHalting, HaltsAtAWatchedStoreIfTheDebuggerHasEnabledThat)
{
    // For version 8 the parts mean a size of 4 bytes, a debug event as the action, and a match on
    // the address of a store.
    constexpr std::uint32_t comparator = 0x1020, function = 0x1028, traceEnable = 1 << 24, haltsAtStoreOfWord = 2 << 10 | 1 << 4 | 5;
    for (const std::uint32_t control : {0u, +enable}) {
        MProfileProgram program;
        // The store is repeated without end, so one is sure to follow after the comparator is set
        // up, whenever that is. Bit 0 in the branch below keeps the core in Thumb state.
        const std::uint32_t start = program.here();
        program.write(variable, 5);
        program.branchTo(start | 1);
        DebuggedMachine debugged(program, "QOR_Pravo-Pelko");
        debugged.write(haltingControl, key | control);
        debugged.write(monitorControl, traceEnable);
        debugged.write(comparator, variable);
        debugged.write(function, haltsAtStoreOfWord);
        debugged.machine.run(1000);
        EXPECT_EQ((debugged.read(haltingControl) & isHalted) != 0, control != 0);
    }
}

// Hardware halts behind what it watches: also where a debugger restarts the core, and after a single step.
TEST(MProfileHalting, HaltsBehindWatchedInstructionsAndAccesses)
{
    // The mov takes 8 bytes, so the watched store is at codeStart + 8 and the instruction behind
    // it 2 bytes further.
    constexpr std::uint32_t comparator = 0x1020, function = 0x1028, causes = 0xED30, traceEnable = 1 << 24, wasWatched = 4, place = MProfileProgram::codeStart + 8;
    for (const char *const model : models)
        for (const bool isAccess : {false, true})
            for (const std::uint32_t bits : {0u, +step}) {
                MProfileProgram program;
                program.mov(0, variable);
                program.code({0x6005, 0x3501, 0xE7FC}); // str r5, [r0]; adds r5, #1; b to the store
                DebuggedMachine debugged(program, model);
                const bool isVersion8 = debugged.core().features.isV8MProfile();
                debugged.control(halt);
                debugged.writeRegister(15, place);
                debugged.write(monitorControl, traceEnable | 1 << 16); // the DebugMonitor is enabled, but has nothing to do
                debugged.write(comparator, isAccess ? variable : place);
                // Version 8 needs size, action and kind of match: 4 bytes and a store, or 2 bytes
                // and an instruction. Before that, 6 stands for a store and 4 for an instruction.
                debugged.write(function, isAccess ? isVersion8 ? 2 << 10 | 1 << 4 | 5 : 6 : isVersion8 ? 1 << 10 | 1 << 4 | 2 : 4);
                for (int turn = 0; turn < 3; ++turn) {
                    const std::uint32_t stored = debugged.readRegister(5);
                    debugged.write(causes, 0);
                    debugged.control(bits);
                    EXPECT_TRUE(debugged.read(haltingControl) & isHalted) << model << isAccess << bits;
                    EXPECT_EQ(debugged.readRegister(15), place + 2) << model << isAccess << bits;
                    EXPECT_EQ(debugged.read(causes), wasWatched) << model << isAccess << bits;
                    // The first turn begins at the store and writes r5 as it was read. Later turns
                    // begin behind it, so the addition comes first: with 7 in r5 they store 8.
                    EXPECT_EQ(debugged.counted(), turn ? stored + 1 : stored) << model << isAccess << bits;
                    // A second step would begin at the addition and end behind it, without getting
                    // to what is watched.
                    if (bits)
                        break;
                }
            }
}

// An access that two comparators match halts the core once, and calls no DebugMonitor.
TEST(MProfileHalting, TellsTraceToolsOfAllComparatorsThatMatch)
{
    constexpr std::uint32_t traceEnable = 1 << 24, monitorEnable = 1 << 16, monitorPending = 1 << 17;
    for (const char *const model : models) {
        MProfileProgram program;
        program.mov(0, variable);
        program.code({0x6005, 0xE7FD}); // str r5, [r0]; b to it
        DebuggedMachine debugged(program, model);
        const bool isVersion8 = debugged.core().features.isV8MProfile();
        std::vector<std::pair<std::uint64_t, std::uint64_t>> events;
        const host::TraceListener listener(*debugged.machine.getCore().getTraceRegistry().FindTraceSource("DEBUG_EVENT"),
                                           [&](const host::TraceEvent &event) { events.emplace_back(event.number("EVENT"), event.number("VALUE")); });
        debugged.write(haltingControl, key | enable);
        debugged.write(monitorControl, traceEnable | monitorEnable);
        // Comparators are 16 bytes apart from 0x1020 on, so these are numbers 1 and 3.
        for (const std::uint32_t comparator : {0x1030, 0x1050}) {
            debugged.write(comparator, variable);
            debugged.write(comparator + 8, isVersion8 ? 2 << 10 | 1 << 4 | 5 : 6);
        }
        debugged.machine.run(1000);
        // Both comparators are reported, as {1, 1} and {1, 3}, though the first one is enough to
        // halt the core. {0, 1} comes once, and nothing follows, so the store wasn't repeated.
        EXPECT_EQ(events, (std::vector<std::pair<std::uint64_t, std::uint64_t>>{{1, 1}, {0, 1}, {1, 3}})) << model;
        EXPECT_FALSE(debugged.read(monitorControl) & monitorPending) << model;
    }
}

TEST(MProfileHalting, EndsWhenTheDebuggerGivesUpTheCore)
{
    MProfileProgram program;
    program.code({0xE7FE}); // b to itself
    DebuggedMachine debugged(program, models[0]);
    debugged.control(halt);
    EXPECT_TRUE(debugged.read(haltingControl) & isHalted);
    // Leaves out enable, without which the halt bit holds nothing. The core has to say at once
    // that it isn't halted, as no run comes between the write and the read.
    debugged.write(haltingControl, key | halt);
    EXPECT_FALSE(debugged.read(haltingControl) & isHalted);
}

// A debugger that may not halt it goes away.
TEST(MProfileHalting, EndsWithALockedUpCore)
{
    MProfileProgram program;
    program.vector(3, 0x600);
    program.at(0x600);
    program.code({0xDE00}); // udf
    DebuggedMachine debugged(program, "QOR_Pravo-Pelko");
    kq::Signal secureEnable;
    debugged.connect(secureEnable, "spiden").drive(false);
    // The run has to come to an end although the request can't be granted in Secure code, and the
    // core must stay locked up instead of counting as halted.
    debugged.control(halt);
    EXPECT_EQ(debugged.read(haltingControl) & (isHalted | isLockedUp), isLockedUp);
}

// A debugger that isn't admitted to Secure code asks for a halt after a reset. The core halts where Non-secure code begins.
TEST(MProfileHalting, CatchesAResetWhereTheDebuggerMayLook)
{
    constexpr std::uint32_t other = 0x10000;
    MProfileProgram program;
    program.write(space + 0xDDC, other); // a region for the Non-secure state
    program.write(space + 0xDE0, 0x1FFE1);
    program.write(space + 0xDD0, 1);
    program.mov(0, other);
    program.code({0x4784}); // blxns r0
    program.at(other);
    program.code({0xE7FE}); // b to itself
    DebuggedMachine debugged(program, "QOR_Pravo-Pelko");
    kq::Signal secureEnable, reset;
    debugged.connect(secureEnable, "spiden").drive(false);
    // Neither write asks for a halt by itself: the first enables halting, and bit 0 of the second
    // catches the reset. The core starts in Secure code, where the debugger isn't admitted, so the
    // catch has to wait for the blxns.
    debugged.write(haltingControl, key | enable);
    debugged.write(monitorControl, 1);
    debugged.connect(reset, "sysreset").drive(true);
    reset.drive(false);
    debugged.machine.run(1000);
    EXPECT_TRUE(debugged.read(haltingControl) & isHalted);
    // The core has halted before the first Non-secure instruction, not somewhere later in the
    // loop.
    EXPECT_EQ(debugged.core().getCurrentPC(), other);
}

// From version 8.1 on, the core still halts when the debugger is admitted only after the reset, if it had enabled halting before.
TEST(MProfileHalting, RemembersThatAResetWasToBeCaught)
{
    constexpr std::uint32_t faultStatus = 0xED30, vectorCatch = 8;
    // The second case shows that halting must have been enabled before the reset, and the third
    // that an older core forgets the catch even then.
    for (const auto &[model, control, isRemembered] : {std::tuple("QOR_Lobrin", +enable, true), {"QOR_Lobrin", 0u, false}, {"QOR_Pravo-Pelko", +enable, false}}) {
        MProfileProgram program;
        program.code({0xE7FE}); // b to itself
        DebuggedMachine debugged(program, model);
        kq::Signal admission, reset;
        debugged.write(haltingControl, key | control);
        debugged.write(monitorControl, 1);
        // Comes after the debugger's settings and before the reset, so that the core starts
        // without a debugger that could halt it. The catch can only take effect later, when the
        // signal rises.
        debugged.connect(admission, "dbgen").drive(false);
        debugged.connect(reset, "sysreset").drive(true);
        reset.drive(false);
        debugged.machine.run(100);
        EXPECT_FALSE(debugged.read(haltingControl) & isHalted) << model;
        admission.drive(true);
        debugged.machine.run(100);
        EXPECT_EQ((debugged.read(haltingControl) & isHalted) != 0, isRemembered) << model;
        EXPECT_EQ((debugged.read(faultStatus) & vectorCatch) != 0, isRemembered) << model;
    }
}

TEST(MProfileHalting, TransfersPredicates)
{
    constexpr std::uint32_t predicates = 0x24, chosen = 0xA5C3;
    MProfileProgram program;
    // Gives full access to the coprocessor fields first, as vmsr would fault without it and the
    // loop would never be reached.
    program.write(space + 0xD88, 0xF << 20);
    program.mov(5, chosen);
    program.code({0xEEEC, 0x5A10, 0xE7FE}); // vmsr vpr, r5; b to itself
    DebuggedMachine debugged(program, "QOR_Pravo-Plovo");
    debugged.control(halt);
    EXPECT_EQ(debugged.readRegister(predicates), chosen);
    debugged.writeRegister(predicates, 0x1234);
    EXPECT_EQ(debugged.readRegister(predicates), 0x1234u);
}
