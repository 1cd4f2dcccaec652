// Tests who may debug a core: who finds its debug registers open, what halts it in which state, and what the platform must allow for that.

#include "Core/Component/Core.h"
#include "Core/Performance/PerformanceMonitors.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Core/SystemRegisters/SysCoproc.h"
#include "Debug/External/ClassicRegisterBlock.h"
#include "Debug/External/DebugRegisterBlock.h"
#include "Debug/External/MonitorRegisterBlock.h"
#include "Features/CoreFeatures.h"
#include "Guest/LeveledProgram.h"
#include "Guest/WarningLog.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <memory>
#include <string_view>
#include <vector>

namespace {

using Input = V8DebugBackend::Input;

constexpr SysRegEncoding mdcrEL2{3, 4, 1, 1, 1}, mdcrEL3{3, 6, 1, 3, 1}, sder{3, 6, 1, 1, 1};

// --- Cores, and the states that they can be brought into

enum Kind { Version80, Version84, NoEL3, OnlyEL1, Realms, Only32, RealTime, Version71, Version70, FetchedVectors };
struct State {
    std::uint64_t world; // SCR_EL3, apart from what all states have
    std::uint32_t status;
};
constexpr std::uint64_t secure = 0, secureHypervisor = 1 << 18, realm = 1ull << 62 | 1, kernelIs32 = 1ull << 63; // the last one isn't a bit of the register
constexpr std::uint32_t el2 = 0x3C9, el3 = 0x3CD, user = 0x1D0, irq = 0x1D2, supervisor = 0x1D3, monitor = 0x1D6, hyp = 0x1DA, systemMode = 0x1DF;
const struct {
    const char *model;
    host::Settings settings;
    std::vector<State> states;
} kinds[] = {
    {"QOR_Sarnv8-A_MP", {{"has_exception_trapping_form_of_vector_catch", "0"}},
     {{nonSecure, el0}, {nonSecure, user}, {nonSecure, el1}, {nonSecure, el2}, {secure, el0}, {secure, el1}, {secure, el3},
      {nonSecure | kernelIs32, supervisor}, {secure | kernelIs32, user}, {secure | kernelIs32, supervisor}}},
    {"QOR_Sarnv8-A_MP", {{"has_qor_v8-4", "1"}},
     {{nonSecure, el2}, {secureHypervisor, el0}, {secureHypervisor, el1}, {secureHypervisor, el2}, {secureHypervisor, el3}, {secure, el3},
      {secureHypervisor | kernelIs32, user}, {secureHypervisor | kernelIs32, supervisor}}},
    {"QOR_Sarnv8-A_MP", {{"has_el3", "0"}}, {{nonSecure, el0}, {nonSecure, el1}, {nonSecure, el2}}},
    {"QOR_Sarnv8-A_MP", {{"has_el3", "0"}, {"has_el2", "0"}}, {{secure, el0}, {secure, el1}}},
    {"QOR_Sarn-A_MP", {{"has_rme", "1"}},
     {{nonSecure, el1}, {nonSecure, el2}, {secureHypervisor, el1}, {secureHypervisor, el2}, {realm, el1}, {realm, el2}, {realm, el3}}},
    {"QOR_Sarnv8-A_MP", {{"cpu0.CONFIG64", "0"}},
     {{nonSecure, user}, {nonSecure, supervisor}, {nonSecure, systemMode}, {nonSecure, irq}, {nonSecure, hyp}, {secure, user}, {secure, supervisor}, {secure, monitor}}},
    {"QOR_Sarnv8-R_MP", {}, {{nonSecure, user}, {nonSecure, supervisor}, {nonSecure, hyp}}},
    {"QOR_Pravo-Dimorx1", {}, {}},
    {"QOR_Pravo-Lidvo", {}, {}},
    {"QOR_Sarnv8-A_MP", {{"cpu0.CONFIG64", "0"}, {"has_exception_trapping_form_of_vector_catch", "0"}},
     {{nonSecure, user}, {nonSecure, supervisor}, {nonSecure, hyp}, {secure, user}, {secure, supervisor}, {secure, monitor}}},
};

// A core of one kind, which a test brings into its states without a program that goes there
class Subject {
public:
    static constexpr std::uint64_t code = 0x1000, data = 0x2000;

    explicit Subject(Kind kind)
        : kind(kind)
        , machine(kinds[kind].model, kinds[kind].settings)
        , core(machine.getCore().getRuvelState())
        , debug(*core.debugBackend)
    {
        for (const Input input : {Input::Enable, Input::SecureEnable, Input::RealmEnable, Input::RootEnable, Input::HypEnable})
            debug.setInput(input, true);
        const std::uint32_t loop = kind < Only32 ? 0x14000000 : 0xEAFFFFFE; // b .
        machine.write(0, &loop, sizeof loop);
        machine.run(1);
        debug.lock(false);
    }

    void set(SysRegEncoding reg, std::uint64_t value) { machine.getCore().getSystemRegisters().debugWriteRegister(reg.key(), value); }
    // The core is about to store register 0 to its address, in this state.
    void enter(const State &state, const std::vector<LeveledProgram::Setting> &settings = {})
    {
        using enum CoreStateRuvel::PstateLayout;
        const CoreFeatures &has = core.features;
        const bool is32 = state.status & 0x10, isOnly32 = kind >= Only32;
        const std::uint32_t program[] = {is32 ? 0xE5800000 : 0xF9000000, is32 ? 0xEAFFFFFE : 0x14000000}; // str r0, [r0]; b .
        machine.write(code, program, sizeof program);
        if (isOnly32)
            core.replacePstate(has.hasEL3 ? monitor : hyp, AArch32);
        else
            core.replacePstate(has.hasEL3 ? el3 : has.hasEL2 ? el2 : el1, AArch64);
        const bool hasKernel32 = isOnly32 || state.world & kernelIs32, hasHypervisor = state.world & (nonSecure | secureHypervisor);
        set(scrEL3, (state.world & ~kernelIs32) | (isOnly32 || (hasKernel32 && !hasHypervisor) ? 0 : lowerIsAArch64));
        set(hcrEL2, hasKernel32 ? 0 : 1ull << 31);
        for (const SysRegEncoding reg : {mdcrEL2, mdcrEL3, sder})
            set(reg, 0);
        for (const auto &[reg, value] : settings)
            set(reg, value);
        core.instructionSynchronizationBarrier();
        if (isOnly32)
            core.exceptionReturn32To(code, state.status);
        else
            core.exceptionReturnTo(code, state.status);
        core.writeRegisterByIndex(0, data);
    }

    const Kind kind;
    host::Machine machine;
    CoreStateRuvel &core;
    V8DebugBackend &debug;
};

// --- Who finds registers open

// What stands against an access
enum Obstacle : unsigned {
    OsLock = 1, DoubleLock = 2, IsOff = 4, WasOff = 8,
    NoDebug = 16, NoSecureDebug = 32, OnlyWatched = 64, // as the platform says
    ClosedPoints = 128, ClosedMonitors = 256, RealmPoints = 512, RealmMonitors = 1024, // as EL3 says
};

// In the order of the table's last column
constexpr auto debugger = DebugWindow::ExternalDebugger, software = DebugWindow::System;
constexpr qx::RegisterAccess askers[] = {
    {.isDebugger = true}, {.requester = software, .security = 0}, {.requester = software, .security = 0},
    {.requester = debugger, .security = 0}, {.requester = debugger, .security = 1}, {.requester = debugger, .security = 2}, {.requester = debugger, .security = 3},
};
constexpr const qx::RegisterAccess &simulationsDebugger = askers[0], &lockedOut = askers[2];

struct Register {
    std::uint32_t offset, value; // that is written, unless something is set already
    bool isOfMonitors = false;
    std::uint64_t (*observe)(const V8DebugBackend &debug) = nullptr; // what a write changes, if that isn't the register itself
};
constexpr auto osLock = [](const V8DebugBackend &debug) -> std::uint64_t { return debug.isLocked(); };
constexpr auto claimTags = [](const V8DebugBackend &debug) -> std::uint64_t { return debug.getClaimClear(); };
constexpr auto keepsPower = [](const V8DebugBackend &debug) -> std::uint64_t { return debug.getDBGPRCR(); };
const std::map<std::string_view, Register> registers = {
    {"EDECR", {0x24, 1}}, {"EDSCR", {0x88, 1 << 14}}, {"OSLAR_EL1", {0x300, 1, false, osLock}}, {"DBGBVR0_EL1", {0x400, 0x1000}},
    {"DBGCLAIMSET_EL1", {0xFA0, 1, false, claimTags}}, {"PMCCNTR_EL0", {0xF8, 0x1000, true}},
    {"EDPRCR", {0x310, 1, false, keepsPower}}, {"DBGPRCR", {0x310, 1, false, keepsPower}},
    {"EDPCSRlo", {0xA0, 0}}, {"PMCFGR", {0xE00, 0, true}}, {"DBGPCSR", {0xA0, 0}}, {"DBGAUTHSTATUS", {0xFB8, 0}},
    {"DBGECR", {0x24, 1}}, {"DBGDSCR", {0x88, 1 << 14}}, {"DBGDRCR", {0x90, 0}}, {"DBGBVR0", {0x100, 0x1000}},
    {"DBGOSLAR", {0x300, 0xC5ACCE55, false, osLock}}, {"DBGOSSRR", {0x308, 0}}, {"DBGMIDR0", {0xD00, 0}}, {"DBGCLAIMSET", {0xFA0, 1, false, claimTags}},
};

struct Row {
    Kind kind;
    unsigned obstacles;
    std::string_view reg;
    std::string permissions;
};
const Row rows[] = {
#include "Guest/DebugPermissions.inc"
};

class Registers {
public:
    explicit Registers(Kind kind)
        : subject(kind)
        , core(subject.core)
        , debug(subject.debug)
        , isClassic(core.features.debug.isClassic)
    {
        SysCoproc &systemRegisters = subject.machine.getCore().getSystemRegisters();
        if (isClassic) {
            ofDebug = std::make_unique<ClassicRegisterBlock>(core, systemRegisters, 0);
        } else {
            ofDebug = std::make_unique<DebugRegisterBlock>(core, systemRegisters, 0, true);
            ofMonitors = std::make_unique<MonitorRegisterBlock>(core, *core.find<PerformanceMonitors>(), 0, true);
        }
    }

    // For each who asks: whether reads (r) and writes (w) succeed, are ignored (.) or refused (-)
    std::string permissionsOf(const Row &row)
    {
        const Register &reg = registers.at(row.reg);
        DebugWindow &window = reg.isOfMonitors ? *ofMonitors : *ofDebug;
        const auto look = [&] {
            std::uint64_t value = 0;
            window.read(reg.offset, 4, value, simulationsDebugger);
            return reg.observe ? reg.observe(debug) : value;
        };
        std::string all;
        for (const qx::RegisterAccess &access : askers) {
            if ((isClassic && (&access == &lockedOut || access.security)) || (access.security > 1 && !core.features.hasRealmManagement))
                continue;
            prepare(row.obstacles, reg, window, &access != &lockedOut);
            std::uint64_t value = 0;
            all += all.empty() ? "" : " ";
            const bool isRead = window.read(reg.offset, 4, value, access);
            all += isRead ? 'r' : '-';
            EXPECT_TRUE(isRead || value == 0xDEADBEEF) << row.reg;
            const std::uint64_t before = look();
            const bool isAccepted = window.write(reg.offset, 4, before & reg.value ? 0 : reg.value, access);
            all += look() != before ? 'w' : isAccepted ? '.' : '-';
            constexpr std::uint32_t refused = 1 << 8 | 1 << 10; // EDPRSR.SDAD and EPMAD
            EXPECT_TRUE(&access != &lockedOut || !(debug.getEDPRSR() & refused)) << row.reg << ": only those who have opened the lock set status bits";
        }
        return all;
    }

    // Reads all registers, from the first one on or, backwards, from the last. Some show what was there when another one was read.
    std::vector<std::uint64_t> readAll(const qx::RegisterAccess &access, bool isBackwards)
    {
        constexpr std::uint32_t size = 0x1000;
        std::vector<std::uint64_t> values;
        for (DebugWindow *const window : {ofDebug.get(), ofMonitors.get()})
            for (std::uint32_t offset = 0; window && offset < size; offset += 4)
                window->read(isBackwards ? size - 4 - offset : offset, 4, values.emplace_back(), access);
        return values;
    }
    void runProcess(std::uint32_t number, std::uint32_t sent)
    {
        constexpr Cp15Encoding contextId{13, 0, 0, 1};
        subject.machine.getCore().getSystemRegisters().findRegister32(contextId)->setValue(number, false);
        debug.writeDTRTX(sent);
    }

private:
    void prepare(unsigned obstacles, const Register &reg, DebugWindow &window, bool isUnlocked)
    {
        constexpr std::uint32_t softwareLock = 0xFB0, key = 0xC5ACCE55;
        const auto has = [obstacles](unsigned which) { return (obstacles & which) != 0; };
        core.setRunState(CoreRunState::Running);
        debug.setOSDLR(0);
        window.write(reg.offset, 4, 0, simulationsDebugger);
        debug.clearClaimTags(~0u);
        window.write(softwareLock, 4, isUnlocked ? key : 0, lockedOut);
        debug.setInput(Input::Enable, !has(NoDebug));
        debug.setInput(Input::SecureEnable, !has(NoSecureDebug));
        debug.setInput(Input::NonInvasiveEnable, has(OnlyWatched));
        if (!isClassic)
            subject.set(mdcrEL3, has(ClosedPoints) << 20 | has(ClosedMonitors) << 21 | has(RealmPoints) << 4 | has(RealmMonitors) << 2);
        debug.readEDPRSR(); // forgets former losses of power
        if (has(WasOff))
            debug.powerChanged(false);
        debug.lock(has(OsLock));
        debug.setOSDLR(has(DoubleLock));
        if (has(IsOff))
            core.setRunState(CoreRunState::Shutdown);
    }

    Subject subject;
    CoreStateRuvel &core;
    V8DebugBackend &debug;
    const bool isClassic;
    std::unique_ptr<DebugWindow> ofDebug, ofMonitors;
};

// --- What a debugger may do in each state

// Runs until the core has stored something, or halts or takes an exception instead.
void tryToStore(Subject &subject)
{
    while (!subject.core.isHalted && (subject.core.getCurrentPC() == Subject::code || subject.debug.isAboutToHalt()))
        subject.machine.run(1);
}

void restart(Subject &subject)
{
    subject.debug.setInput(Input::RestartRequest, true);
    while (subject.core.isHalted)
        subject.machine.run(1);
    subject.debug.setInput(Input::RestartRequest, false);
}

constexpr std::uint32_t everywhere = 1 << 13 | 3 << 1; // selects all states

struct Point {
    bool isWatchpoint = false;
    std::uint32_t selection = 0; // of states, and of what a breakpoint compares
    std::uint64_t value = Subject::code;
    bool isLocked = false; // by the operating system
    bool isEnabled = true;
};
// Whether the point halts a core that stores something.
bool halts(Subject &subject, const State &state, const Point &point, const std::vector<LeveledProgram::Setting> &settings = {})
{
    constexpr std::uint32_t last = 15, wholeWord = 15 << 5, stores = 0xFF << 5 | 2 << 3, haltingDebug = 1 << 14; // the last breakpoint compares contexts, too
    V8DebugBackend &debug = subject.debug;
    subject.enter(state, settings);
    debug.setEDSCR(haltingDebug);
    debug.setDBGBVR(point.value, last);
    debug.setDBGWVR(point.value, last);
    debug.setDBGBCR(point.isWatchpoint ? 0 : point.selection | wholeWord | point.isEnabled, last);
    debug.setDBGWCR(point.isWatchpoint ? point.selection | stores | point.isEnabled : 0, last);
    debug.lock(point.isLocked);
    tryToStore(subject);
    debug.lock(false);
    debug.setDBGBCR(0, last);
    debug.setDBGWCR(0, last);
    const bool isHalted = subject.core.isHalted;
    if (isHalted)
        restart(subject);
    return isHalted;
}

void haltBetweenInstructions(Subject &subject)
{
    subject.debug.setInput(Input::HaltRequest, true);
    while (!subject.core.isHalted)
        subject.machine.run(1);
    subject.debug.setInput(Input::HaltRequest, false);
}

// The level that a halted core is at after an instruction; "u" if that is UNDEFINED.
char levelAfter(Subject &subject, const State &state, std::uint32_t instruction, const std::vector<LeveledProgram::Setting> &settings = {})
{
    constexpr std::uint32_t hasFailed = 1 << 6, clearErrors = 4;
    subject.enter(state, settings);
    haltBetweenInstructions(subject);
    subject.core.debugState.execute(instruction);
    const char level = subject.debug.getEDSCR() & hasFailed ? 'u' : static_cast<char>('0' + subject.core.exceptionLevel);
    subject.debug.writeEDRCR(clearErrors);
    restart(subject);
    return level;
}

// The levels after DCPS1, DCPS2 and DCPS3
std::string levelsFrom(Subject &subject, const State &state, const std::vector<LeveledProgram::Setting> &settings = {})
{
    std::string levels;
    for (const unsigned dcps : {1, 2, 3})
        levels += levelAfter(subject, state, state.status & 0x10 ? 0x8000F78F | dcps << 16 : 0xD4A00000 | dcps, settings);
    return levels;
}

// The bits of EDECCR that halt the core when it comes to its present level by an exception, or by a return from one
std::uint32_t catchesOf(Subject &subject, const State &state, bool isReturn)
{
    std::uint32_t catches = 0;
    for (unsigned bit = 0; bit < 24; ++bit) {
        subject.debug.setEDECCR(0);
        subject.enter(state);
        subject.debug.setEDECCR(1 << bit);
        subject.debug.levelEntered(isReturn);
        catches |= subject.debug.isAboutToHalt() << bit;
        subject.debug.setEDECCR(0);
        while (subject.debug.isAboutToHalt())
            subject.machine.run(1);
        if (subject.core.isHalted)
            restart(subject);
    }
    return catches;
}

// The level that takes the exception of a breakpoint or watchpoint or, if the control register has that bit, of a step. "-" if none does.
char levelThatTakes(Subject &subject, State state, std::uint32_t control, const std::vector<LeveledProgram::Setting> &settings, unsigned obstacles, bool isWatchpoint)
{
    constexpr std::uint32_t enabled = 1, wholeWord = 15 << 5, stores = 0xFF << 5 | 2 << 3, step = 1, debugMask = 1 << 9, illegalState = 1 << 20;
    V8DebugBackend &debug = subject.debug;
    if (!(state.status & 0x10) && !(control & debugMask))
        state.status &= ~debugMask;
    debug.setInput(Input::SecureEnable, !(obstacles & NoSecureDebug));
    debug.setOSDLR(0);
    debug.lock(false);
    debug.setMDSCR(control & ~debugMask);
    debug.setDBGBVR(Subject::code, 0);
    debug.setDBGBCR(control & step || isWatchpoint ? 0 : everywhere | enabled | wholeWord, 0);
    debug.setDBGWVR(Subject::data, 0);
    debug.setDBGWCR(control & step || !isWatchpoint ? 0 : everywhere | enabled | stores, 0);
    debug.lock(obstacles & OsLock);
    debug.setOSDLR((obstacles & DoubleLock) != 0);
    subject.enter(state, settings);
    if (subject.core.getPstateAsSpsr() & illegalState)
        return 'x';
    tryToStore(subject);
    return subject.core.getCurrentPC() > Subject::code ? '-' : static_cast<char>('0' + subject.core.exceptionLevel);
}

// What a debugger asks the core
bool canHalt(V8DebugBackend &debug)
{
    debug.setEDSCR(1 << 21); // halts also for accesses of software to breakpoints
    return debug.trapsSoftwareAccess();
}
template <bool isOsLock>
bool canHaltWhileLocked(V8DebugBackend &debug)
{
    debug.lock(isOsLock);
    debug.setOSDLR(!isOsLock);
    const bool can = canHalt(debug);
    debug.lock(false);
    debug.setOSDLR(0);
    return can;
}
bool canEnterAll(V8DebugBackend &debug) { return !(debug.getEDSCR() >> 16 & 1); }
bool canEnterHyp(V8DebugBackend &debug) { return !(debug.getEDSCR() >> 15 & 1); }
bool canReset(V8DebugBackend &debug)
{
    constexpr std::uint32_t request = 2, wasReset = 8;
    debug.readEDPRSR();
    debug.setEDPRCR(request, true);
    return debug.getEDPRSR() & wasReset;
}
bool isSampled(V8DebugBackend &debug) { return debug.maySampleProgramCounter(); }
template <unsigned level, std::uint32_t choice = 3>
bool masks(V8DebugBackend &debug)
{
    debug.setEDSCR(choice << 22);
    return debug.masksInterrupts(level);
}
bool masksBefore8(V8DebugBackend &debug)
{
    constexpr std::uint32_t disablesInterrupts = 1 << 11, haltingDebug = 1 << 14;
    debug.debuggersStatus = disablesInterrupts;
    debug.writeSharedControl(haltingDebug, haltingDebug);
    return debug.masksInterrupts(1);
}
bool overridesTraceFilters(V8DebugBackend &debug)
{
    debug.setEDSCR(1u << 31);
    return !debug.isSelfHostedTraceEnabled();
}
template <unsigned bit>
bool shows(V8DebugBackend &debug)
{
    return debug.getAuthenticationStatus() >> bit & 1;
}
template <unsigned bit>
bool triggersShow(V8DebugBackend &debug)
{
    std::uint64_t status = 0;
    debug.windows.crossTriggers->read(0xFB8, 4, status, {});
    return status >> bit & 1;
}

}

// The fields HMC, SSC and PMC (of watchpoints PAC) of its control register select the states in which a point hits; for realms, also SSCE.
TEST(DebugPermissions, PointsChooseStates)
{
    // For each of the states above: only breakpoints hit (b), only watchpoints (w), both (+) or none (-). The last word is that of a core with realms, with SSCE set.
    constexpr const char *hits[2][4][4] = {
        {
            {"-------bbb ------bb --- -- ------- bbb--bb- bb- -------",
             "--+--+-+-+ --+----+ -+- -+ +-+-+-- -+++--++ -+- -------",
             "++--+---+- -+----+- +-- +- ------- +----+-- +-- -------",
             "+++-++-+++ -++---++ ++- ++ +-+-+-- ++++-+++ ++- -------"},
            {"-------b-- -------- --- -- ------- bbb----- --- -------",
             "--+----+-- -------- --- -+ +------ -+++---- --- ----+--",
             "++-------- -------- --- +- ------- +------- --- -------",
             "+++----+-- -------- --- ++ +------ ++++---- --- ----+--"},
            {"--------bb ------bb --- -- ------- -----bb- bb- -------",
             "-----+---+ --+----+ -+- -+ --+---- ------++ -+- -------",
             "----+---+- -+----+- +-- +- ------- -----+-- +-- -------",
             "----++--++ -++---++ ++- ++ --+---- -----+++ ++- -------"},
            {"---------- ---+---- --- -- ---+--- -------- --- -------",
             "---------- --++---+ --- -+ --++--- -------- --- -------",
             "---------- -------- --- +- ------- -------- --- -------",
             "---------- -+++--++ --- ++ --++--- -------- --- -------"},
        },
        {
            {"---------- -------- --- -- ------- -------- --- -------",
             "--++-+++-+ +-++++-+ -++ -+ +++++++ -++++-++ -++ -------",
             "---------- -------- --- +- ------- -------- --- -------",
             "++++++++++ ++++++++ +++ ++ +++++++ ++++++++ +++ -------"},
            {"---------- +------- --+ -- -+----- -------- --+ -----+-",
             "--++---+-- +------- --- -+ ++----- -++++--- --- ----++-",
             "---------- -------- --- +- ------- -------- --- -------",
             "++++---+-- +------- --- ++ ++----- +++++--- --- ----++-"},
            {"------+--- ----++-- --- -- ------+ -------- --- -------",
             "-----++--+ --++++-+ -++ -+ --++--+ ------++ -++ -------",
             "---------- -------- --- +- ------- -------- --- -------",
             "----+++-++ -+++++++ +++ ++ --++--+ -----+++ +++ -------"},
            {"---+------ +--+---- --+ -- -+-+-+- ----+--- --+ -------",
             "---------- +-++---+ --- -+ ++++++- -------- --- -------",
             "---------- -------- --- +- ------- -------- --- -------",
             "---------- ++++--++ --- ++ ++++++- -------- --- -------"},
        },
    };
    Subject subjects[] = {Subject(Version80), Subject(Version84), Subject(NoEL3), Subject(OnlyEL1), Subject(Realms), Subject(Only32), Subject(RealTime)};
    const auto hitsOf = [](Subject &subject, std::uint32_t selection) {
        std::string found;
        for (const State &state : kinds[subject.kind].states)
            found += "-bw+"[halts(subject, state, {false, selection}) + 2 * halts(subject, state, {true, selection, Subject::data})];
        return found;
    };
    for (unsigned higher = 0; higher < 2; ++higher)
        for (unsigned states = 0; states < 4; ++states)
            for (unsigned levels = 0; levels < 4; ++levels) {
                const std::uint32_t selection = states << 14 | higher << 13 | levels << 1, ofRealms = 1 << 29;
                std::string found;
                for (Subject &subject : subjects)
                    found += hitsOf(subject, selection) + " ";
                found += hitsOf(subjects[Realms], selection | ofRealms);
                EXPECT_EQ(found, hits[higher][states][levels]) << "HMC " << higher << ", SSC " << states << ", PMC " << levels;
            }
    EXPECT_FALSE(halts(subjects[Version80], {nonSecure, el1}, {.selection = everywhere, .isLocked = true}));
    EXPECT_FALSE(halts(subjects[Version80], {nonSecure, el1}, {.selection = everywhere, .isEnabled = false}));
}

// Breakpoints can compare the numbers of processes (context identifiers) and of guests.
TEST(DebugPermissions, PointsChooseContexts)
{
    constexpr SysRegEncoding ofEL1{3, 0, 13, 0, 1}, ofEL2{3, 4, 13, 0, 1}, vttbr{3, 4, 2, 1, 0};
    constexpr std::uint64_t process = 5, hypervisorsProcess = 6, guest = 7, upperHalf = 1ull << 32;
    // For each of the states above: whether the breakpoint hits because of the lower half of its value (l), the upper one (u) or both (+)
    const struct {
        const char *compared;
        std::uint32_t type;
        std::uint64_t value;
        std::string hits;
    } cases[] = {
        {"process", 1, process, "lll-ll-lll -ll---ll llll----"},
        {"process of EL1", 3, process, "---------- -ll---ll --------"},
        {"guest", 4, guest * upperHalf, "uuu----u-- -uu---uu uuuu----"},
        {"guest and process", 5, guest * upperHalf | process, "+++----+-- -++---++ ++++----"},
        {"process of EL2", 6, hypervisorsProcess * upperHalf, "---------- uuuu--uu --------"},
        {"process 0 of EL2", 6, 0, "---------- -------- --------"}, // not even where EL2 has no processes
        {"both processes", 7, hypervisorsProcess * upperHalf | process, "---------- -++---++ --------"},
    };
    Subject subjects[] = {Subject(Version80), Subject(Version84), Subject(Only32)};
    for (const auto &[compared, type, value, hits] : cases) {
        std::string found;
        for (Subject &subject : subjects) {
            found += found.empty() ? "" : " ";
            for (const State &state : kinds[subject.kind].states) {
                const auto isHit = [&](std::uint64_t wanted) {
                    return halts(subject, state, {false, everywhere | type << 21, wanted}, {{ofEL1, process}, {ofEL2, hypervisorsProcess}, {vttbr, guest << 48}});
                };
                found += isHit(value) ? "?lu+"[!isHit(value ^ 8) + 2 * !isHit(value ^ 8 * upperHalf)] : '-';
            }
        }
        EXPECT_EQ(found, hits) << compared;
    }
}

// Breakpoints can be linked to another one, which compares the process.
TEST(DebugPermissions, LinkedPointsNeedTheirPartner)
{
    constexpr SysRegEncoding contextId{3, 0, 13, 0, 1};
    constexpr std::uint32_t partner = 14, isLinked = 1 << 20, comparesProcess = 1 << 21 | 15 << 5, enabled = 1, process = 5;
    const struct {
        const char *rule;
        std::uint32_t control, value;
        bool isHit;
    } cases[] = {
        {"its process", comparesProcess | isLinked | enabled, process, true},
        {"another process", comparesProcess | isLinked | enabled, process + 1, false},
        {"disabled", comparesProcess | isLinked, process, false},
        {"not linked itself", comparesProcess | enabled, process + 1, false},
    };
    Subject subject(Version80);
    for (const auto &[rule, control, value, isHit] : cases) {
        subject.debug.setDBGBVR(value, partner);
        subject.debug.setDBGBCR(control, partner);
        EXPECT_EQ(halts(subject, {nonSecure, el1}, {.selection = everywhere | isLinked | partner << 16}, {{contextId, process}}), isHit) << rule;
    }
}

TEST(DebugPermissions, OnlyEnabledPointsDeserveWarnings)
{
    constexpr std::uint32_t nowhere = 1 << 13, tooSmallMask = 1 << 24;
    Subject subject(Version80);
    const WarningLog log(subject.machine.getCore().getTraceRegistry());
    for (const bool isEnabled : {false, true}) {
        subject.debug.setDBGBCR(nowhere | isEnabled, 0);
        subject.debug.setDBGWCR(everywhere | tooSmallMask | isEnabled, 0);
        EXPECT_EQ(log.entries.size(), isEnabled ? 3u : 0u);
    }
}

TEST(DebugPermissions, HaltedCoresTellAndChangeTheirLevel)
{
    // For each of the states above: bits 15 to 8 of EDSCR, and the levels after DCPS1 to DCPS3
    const std::vector<std::string> halted[] = {
        {"3C 123", "38 123", "3D 123", "3E 223", "3C 1u3", "3D 1u3", "3F 333", "31 123", "20 1u3", "21 1u3"},
        {"3E 223", "3C 123", "3D 123", "3E 223", "3F 333", "3F 333", "30 123", "31 123"},
        {"3C 12u", "3D 12u", "3E 22u"},
        {"3C 1uu", "3D 1uu"},
        {"3D 123", "3E 223", "3D 123", "3E 223", "BD 123", "BE 223", "BF 333"},
        {"00 123", "01 123", "01 123", "01 123", "02 223", "00 3u3", "03 3u3", "03 3u3"},
        {"00 12u", "01 12u", "02 22u"},
    };
    for (const Kind kind : {Version80, Version84, NoEL3, OnlyEL1, Realms, Only32, RealTime}) {
        Subject subject(kind);
        std::vector<std::string> found;
        for (const State &state : kinds[kind].states) {
            char text[8];
            constexpr std::uint32_t interruptMasks = 0x3C0;
            subject.enter({state.world, state.status & ~interruptMasks});
            const std::uint64_t status = subject.core.getPstateAsSpsr();
            haltBetweenInstructions(subject);
            std::snprintf(text, sizeof text, "%02X ", subject.debug.getEDSCR() >> 8 & 0xFF);
            const bool isNonSecure = state.world & nonSecure && state.status != el3 && state.status != monitor;
            EXPECT_EQ(subject.debug.getEDSCR() >> 18 & 1, isNonSecure) << kind << ' ' << state.status;
            restart(subject);
            EXPECT_EQ(subject.core.getPstateAsSpsr(), status) << kind << ": the program finds what it has left";
            found.push_back(text + levelsFrom(subject, state));
        }
        EXPECT_EQ(found, halted[kind]) << kind;
    }
    Subject subject(Version80);
    constexpr std::uint64_t ofHypervisorsApplications = 1ull << 31 | 1 << 27; // HCR_EL2.TGE
    EXPECT_EQ(levelsFrom(subject, {nonSecure, el0}, {{hcrEL2, ofHypervisorsApplications}}), "u23");
    EXPECT_EQ(levelsFrom(subject, {secure, el0}, {{hcrEL2, ofHypervisorsApplications}}), "1u3");
    constexpr std::uint32_t drps = 0xD6BF03E0;
    EXPECT_EQ(levelAfter(subject, {nonSecure, el0}, drps), 'u');
    EXPECT_EQ(levelAfter(subject, {nonSecure, el1}, drps, {{spsrEL1, el0}}), '0');
    subject.enter({nonSecure | kernelIs32, el2});
    haltBetweenInstructions(subject);
    EXPECT_EQ(subject.debug.getEDSCR() >> 8 & 0xFF, 0x32u) << "applications are in AArch32 as well";
    Subject withRealms(Realms);
    withRealms.enter({secure, el3});
    haltBetweenInstructions(withRealms);
    EXPECT_EQ(withRealms.debug.getEDSCR() >> 8 & 0xFF, 0xBFu) << "EL3 is in Root state, whomever it works for";
    Subject monitored(Only32);
    EXPECT_EQ(levelsFrom(monitored, {nonSecure, hyp}, {{hcrEL2, ofHypervisorsApplications}}), "223");
    EXPECT_EQ(levelsFrom(monitored, {nonSecure, monitor}), "3u3") << "the monitor is Secure, whomever it works for";
    Subject only32(Only32);
    only32.enter({nonSecure, hyp});
    only32.set(scrEL3, nonSecure);
    EXPECT_EQ(only32.core.exceptionLevel, 2) << "a debugger has written SCR, and the core has left Hyp mode";
}

TEST(DebugPermissions, CatchesChooseLevels)
{
    // For each of the states above: the bits of EDECCR that catch exceptions, and returns
    const std::vector<std::pair<std::uint32_t, std::uint32_t>> catches[] = {
        {{0x0, 0x0}, {0x0, 0x0}, {0x20, 0x20}, {0x40, 0x40}, {0x0, 0x0}, {0x2, 0x2}, {0x8, 0x8}, {0x20, 0x20}, {0x0, 0x0}, {0x2, 0x2}},
        {{0x40, 0x4040}, {0x0, 0x100}, {0x2, 0x202}, {0x4, 0x404}, {0x8, 0x808}, {0x8, 0x808}, {0x0, 0x100}, {0x2, 0x202}},
        {{0x0, 0x0}, {0x20, 0x20}, {0x40, 0x40}},
        {{0x0, 0x0}, {0x2, 0x2}},
        {{0x20, 0x2020}, {0x40, 0x4040}, {0x2, 0x202}, {0x4, 0x404}, {0x20000, 0x220000}, {0x40000, 0x440000}, {0x8, 0x808}},
    };
    for (const Kind kind : {Version80, Version84, NoEL3, OnlyEL1, Realms}) {
        Subject subject(kind);
        std::vector<std::pair<std::uint32_t, std::uint32_t>> found;
        for (const State &state : kinds[kind].states)
            found.emplace_back(catchesOf(subject, state, false), catchesOf(subject, state, true));
        EXPECT_EQ(found, catches[kind]) << kind;
        subject.debug.setInput(Input::Enable, false);
        EXPECT_EQ(catchesOf(subject, kinds[kind].states.front(), false), 0u) << kind;
    }
}

// AArch32 has a table of vectors for each mode that takes exceptions, and a byte of DBGVCR for each table. Cores catch the exception, or else
// the instruction at the vector.
TEST(DebugPermissions, CaughtVectorsBelongToATable)
{
    constexpr std::uint32_t call = 8, prefetchAbort = 12, monitorDebug = 1 << 15;
    const auto caught = [](Subject &subject, const State &state, bool isLocked) {
        std::uint32_t found = 0;
        subject.enter(state);
        subject.debug.setMDSCR(monitorDebug);
        subject.debug.lock(isLocked);
        for (unsigned bit = 0; bit < 32; ++bit) {
            subject.debug.setDBGVCR(1u << bit);
            if (subject.kind == Only32) {
                found |= std::uint32_t{subject.debug.catchesVector(call)} << bit;
                continue;
            }
            subject.enter(state);
            subject.debug.setMethodOfEntry(DebugEvent::Breakpoint);
            subject.core.pc = call;
            subject.machine.run(1);
            found |= std::uint32_t{(subject.debug.getDBGDSCRext() >> 2 & 15) == static_cast<std::uint32_t>(DebugEvent::VectorCatch)} << bit;
        }
        return found;
    };
    const std::pair<Kind, std::vector<std::uint32_t>> cases[] = {
        {Version80, {0, 0, 0, 0, 0, 0, 0, 1 << 26, 1 << 2, 1 << 2}}, // EL3 is in AArch64, which has no table for Monitor mode
        {Only32, {1 << 26, 1 << 26, 1 << 26, 1 << 26, 0, 1 << 2, 1 << 2, 1 << 10}},
        {FetchedVectors, {1 << 26, 1 << 26, 0, 1 << 10 | 1 << 2, 1 << 10 | 1 << 2, 1 << 10 | 1 << 2}}, // both Secure tables lie at 0
    };
    for (const auto &[kind, vectors] : cases) {
        Subject subject(kind);
        std::vector<std::uint32_t> found;
        for (const State &state : kinds[kind].states)
            found.push_back(caught(subject, state, false));
        EXPECT_EQ(found, vectors) << kind;
        EXPECT_EQ(caught(subject, {nonSecure, supervisor}, true), 0u) << kind << ": the debug registers are locked";
    }
    // A catch is a prefetch abort itself, and would be caught again unless the hypervisor takes it.
    constexpr std::uint64_t debuggedByHypervisor = 1 << 8;
    Subject subject(Only32);
    subject.debug.setMDSCR(monitorDebug);
    subject.debug.setDBGVCR(1 << 27);
    for (const bool isDebugged : {false, true}) {
        subject.enter({nonSecure, supervisor}, {{mdcrEL2, isDebugged ? debuggedByHypervisor : 0}});
        EXPECT_EQ(subject.debug.catchesVector(prefetchAbort), isDebugged);
    }
    // Before version 8, resets have a vector, too.
    Subject old(Version71);
    for (const bool isDebugged : {false, true}) {
        old.debug.setDBGVCR(1);
        old.debug.writeSharedControl(isDebugged ? monitorDebug : 0, monitorDebug);
        old.core.restart(false);
        old.machine.run(1);
        EXPECT_EQ((old.debug.getDBGDSCRext() >> 2 & 15) == static_cast<std::uint32_t>(DebugEvent::VectorCatch), isDebugged);
    }
    // On some cores, a breakpoint at the vector comes first.
    old.enter({nonSecure, supervisor});
    old.debug.setDBGVCR(1 << 26);
    old.debug.setDBGBVR(Subject::code, 0);
    for (const bool hasBreakpoint : {false, true}) {
        old.debug.setDBGBCR(everywhere | 15 << 5 | hasBreakpoint, 0);
        EXPECT_EQ(old.debug.catchesVector(call), !hasBreakpoint);
    }
}

// Debuggers step cores from before version 8 by a breakpoint that hits everywhere but at its address, hypervisors included.
TEST(DebugPermissions, MismatchesHitInEachMode)
{
    constexpr std::uint32_t mismatch = 4 << 20;
    Subject subject(Version71);
    for (const std::uint32_t mode : {user, supervisor, hyp})
        for (const bool isElsewhere : {false, true})
            EXPECT_EQ(halts(subject, {nonSecure, mode}, {.selection = everywhere | mismatch, .value = Subject::code + isElsewhere * 8}), isElsewhere) << mode;
}

// An operating system locks the debug registers to save and restore them. Only then does it reach what debuggers have set.
TEST(DebugPermissions, SoftwareRestoresWhatDebuggersSetWhileItHasTheLock)
{
    constexpr std::uint32_t haltingDebug = 1 << 14, extendedSamples = 1 << 19, transfersWait = 1 << 20, isReceiving = 1 << 30, catchesEL1 = 1 << 5, isLockedByOs = 1 << 5;
    constexpr std::uint32_t ofDebuggers = haltingDebug | extendedSamples | isReceiving, ofOldDebuggers = haltingDebug | transfersWait | isReceiving;
    Subject old(Version71);
    host::Machine machine("QOR_Sarnv8-A_MP", {{"has_qor_v8-1", "1"}});
    machine.run(1);
    V8DebugBackend &debug = *machine.getCore().getRuvelState().debugBackend;
    SysCoproc &registers = machine.getCore().getSystemRegisters();
    constexpr SysRegEncoding oseccr{2, 0, 0, 6, 2};
    const auto readCatches = [&] {
        std::uint64_t value = 0;
        registers.debugReadRegister(oseccr.key(), value);
        return value;
    };
    for (const bool isLocked : {false, true}) {
        old.debug.lock(isLocked);
        old.debug.setMDSCR(ofOldDebuggers);
        EXPECT_EQ(old.debug.getDBGDSCRext() & ofOldDebuggers, isLocked ? ofOldDebuggers : 0);
        debug.lock(isLocked);
        debug.setMDSCR(ofDebuggers);
        registers.debugWriteRegister(oseccr.key(), catchesEL1);
        EXPECT_EQ(debug.getMDSCR() & ofDebuggers, isLocked ? ofDebuggers : 0);
        EXPECT_EQ(debug.getEDECCR(), isLocked ? catchesEL1 : 0);
        EXPECT_EQ(readCatches(), isLocked ? catchesEL1 : 0);
        EXPECT_EQ(debug.getEDPRSR() & isLockedByOs, isLocked ? isLockedByOs : 0);
    }
    debug.lock(false);
    EXPECT_EQ(debug.getMDSCR() & ofDebuggers, ofDebuggers & ~extendedSamples);
    EXPECT_EQ(debug.getEDECCR(), catchesEL1);
    EXPECT_EQ(readCatches(), 0u);

    Subject oldest(Version70); // has a register that reads and writes the others one after the other
    oldest.debug.lock(true);
    oldest.debug.saver.read();
    oldest.debug.lock(false);
    EXPECT_EQ(oldest.debug.saver.read(), 0u);
    oldest.debug.saver.write(transfersWait);
    EXPECT_FALSE(oldest.debug.getDBGDSCRext() & transfersWait);

    constexpr std::uint32_t osUnlock = 1;
    debug.setEDECR(osUnlock);
    for (const auto &[isLocked, isCaught] : {std::pair(false, false), {true, false}, {true, false}, {false, true}}) {
        debug.lock(isLocked);
        EXPECT_EQ(debug.getEDESR() & osUnlock, isCaught);
    }
}

// The platform only drives those authentication inputs that the cluster is built with. The others are asserted.
TEST(DebugPermissions, ClustersCanLackInputs)
{
    const char *const ports[] = {"dbgen", "spiden", "rlpiden", "rtpiden"};
    constexpr std::uint32_t ofNonSecure = 1, ofSecure = 1 << 4, ofRealm = 1 << 12, ofRoot = 1 << 24, all = ofNonSecure | ofSecure | ofRealm | ofRoot;
    const struct {
        std::uint32_t inputs, openWithoutThem;
    } cases[] = {{0, all}, {1, 0}, {2, ofNonSecure | ofRealm}, {4, ofNonSecure | ofSecure}, {8, ofNonSecure | ofSecure | ofRealm}};
    for (const auto &[inputs, openWithoutThem] : cases) {
        host::Machine machine("QOR_Sarn-A_MP", {{"has_rme", "1"}, {"enable_debug_auth_signals_config", std::to_string(inputs)}});
        kq::Signal signals[std::size(ports)];
        for (const bool isDriven : {true, false}) {
            for (unsigned i = 0; i < std::size(ports); ++i) {
                if (isDriven)
                    kq::connectPorts(signals[i], machine.getModel().findPort(ports[i], 0));
                signals[i].drive(isDriven);
            }
            EXPECT_EQ(machine.getCore().getRuvelState().debugBackend->getAuthenticationStatus() & all, isDriven ? all : openWithoutThem) << inputs;
        }
        kq::Signal request; // no authentication input: every cluster has it
        kq::connectPorts(request, machine.getModel().findPort("edbgrq", 0));
        request.drive(true);
        machine.run(100);
        EXPECT_EQ(machine.getCore().getRuvelState().isHalted, openWithoutThem == all) << inputs << ", firmware";
    }
}

TEST(DebugPermissions, RequestsToHaltWaitForPermission)
{
    for (const Kind kind : {Version80, Version71, Version70}) {
        Subject subject(kind);
        subject.debug.setInput(Input::Enable, false);
        subject.debug.setInput(Input::HaltRequest, true);
        subject.machine.run(1000);
        EXPECT_FALSE(subject.core.isHalted) << kind;
        subject.debug.setInput(Input::Enable, true);
        subject.machine.run(1000);
        EXPECT_TRUE(subject.core.isHalted) << kind;
        if (kind == Version80) {
            constexpr std::uint32_t step = 4;
            subject.debug.setEDECR(step);
            subject.debug.setInput(Input::HaltRequest, false);
            subject.debug.setInput(Input::Enable, false);
            restart(subject);
            subject.machine.run(1000);
            EXPECT_EQ(subject.debug.getEDESR(), 0u) << "no step is due";
        }
        if (kind != Version71)
            continue;
        constexpr std::uint32_t monitorDebug = 1 << 15; // which software isn't shown while nobody may debug it
        subject.debug.writeSharedControl(monitorDebug, monitorDebug);
        subject.debug.setInput(Input::Enable, false);
        EXPECT_TRUE(subject.debug.getDBGDSCRext() & monitorDebug);
        restart(subject);
        EXPECT_FALSE(subject.debug.getDBGDSCRext() & monitorDebug);
        constexpr std::uint32_t holdInReset = 4;
        subject.debug.setEDPRCR(holdInReset, true);
        EXPECT_FALSE(subject.core.inputs[CoreSignal::ResetHold]);
        subject.debug.setEDPRCR(0, true);
        subject.debug.lock(true);
        EXPECT_TRUE(subject.debug.getDBGDSCRext() & monitorDebug);
        subject.debug.setInput(Input::HaltRequest, true);
        subject.debug.setInput(Input::HaltRequest, false);
        subject.debug.setInput(Input::Enable, true);
        subject.machine.run(1000);
        EXPECT_FALSE(subject.core.isHalted) << "nobody wants it any more";
    }
}

// What debuggers are told of the program that runs: whether it is Non-secure, its level and its guest's number
TEST(DebugPermissions, SamplesTellWhoseProgramRuns)
{
    constexpr SysRegEncoding vttbr{3, 4, 2, 1, 0};
    const std::vector<std::uint32_t> samples[] = {
        {0x90000005, 0x80000005, 0x90000005, 0xD0000000, 0x10000000, 0x10000000, 0x30000000, 0x80000005, 0x00000000, 0x00000000},
        {0xC0000000, 0x00000005, 0x20000005, 0x40000000, 0x60000000, 0x60000000, 0x00000005, 0x20000005},
        {0x90000005, 0x90000005, 0xD0000000},
        {0x10000000, 0x10000000},
        {0xA0000005, 0xC0000000, 0x20000005, 0x40000000, 0xA8000005, 0xC8000000, 0x68000000},
    };
    for (const Kind kind : {Version80, Version84, NoEL3, OnlyEL1, Realms}) {
        Subject subject(kind);
        const bool isInMonitors = subject.core.features.debug.samplesInMonitors();
        DebugRegisterBlock ofDebug(subject.core, subject.machine.getCore().getSystemRegisters(), 0, true);
        MonitorRegisterBlock ofMonitors(subject.core, *subject.core.find<PerformanceMonitors>(), 0, true);
        std::uint64_t counter = 0, guest = 0;
        const auto sample = [&](const qx::RegisterAccess &access) {
            DebugWindow &window = isInMonitors ? static_cast<DebugWindow &>(ofMonitors) : ofDebug;
            window.read(isInMonitors ? 0x200 : 0xA0, isInMonitors ? 8 : 4, counter, access);
            window.read(isInMonitors ? 0x20C : 0xA8, 4, guest, access);
            return static_cast<std::uint32_t>(guest | (isInMonitors ? counter >> 56 << 24 : 0));
        };
        std::vector<std::uint32_t> found;
        for (const State &state : kinds[kind].states) {
            subject.enter(state, {{vttbr, 5ull << 48}});
            found.push_back(sample({}));
        }
        EXPECT_EQ(found, samples[kind]) << kind;
        subject.enter(kinds[kind].states.front());
        for (const qx::RegisterAccess &onlyLooks : {simulationsDebugger, lockedOut})
            EXPECT_EQ(sample(onlyLooks), samples[kind].back()) << kind;
        if (kind == NoEL3)
            continue;
        subject.enter({secureHypervisor & (kind == Version80 || kind == OnlyEL1 ? 0 : ~0ull), el1});
        subject.debug.setInput(Input::Enable, false);
        EXPECT_EQ(sample({}), 0u) << kind;
        EXPECT_EQ(counter, 0xFFFFFFFF) << kind << ": nobody may watch it";
    }
}

// Which level takes the exception of a breakpoint or watchpoint, in the order of the states above; "-" if none does, "x" if the state can't be entered.
TEST(DebugPermissions, SoftwareDebugsItself)
{
    constexpr std::uint32_t monitorDebug = 1 << 15, kernelDebug = 1 << 13, usual = monitorDebug | kernelDebug, step = 1, debugMask = 1 << 9;
    const struct {
        const char *rule;
        std::uint32_t control;
        std::vector<LeveledProgram::Setting> settings;
        unsigned obstacles;
        std::string taken;
    } cases[] = {
        {"as usual", usual, {}, 0, "111-11-111 -11---11 1-1-1-- 1111-333 11-"},
        {"masked", usual | debugMask, {}, 0, "11--1--111 -1----11 ------- 1111-333 11-"},
        {"not enabled", kernelDebug, {}, 0, "---------- -------- ------- -------- ---"},
        {"not within kernels", monitorDebug, {}, 0, "11--1--111 -1----11 ------- 1111-333 11-"},
        {"locked", usual, {}, OsLock, "---------- -------- ------- -------- ---"},
        {"locked twice", usual, {}, DoubleLock, "---------- -------- ------- -------- ---"},
        {"the hypervisor debugs its guests", usual, {{mdcrEL2, 1 << 8}}, 0, "222211-211 2222--22 222222- 2222-333 22-"},
        {"the hypervisor debugs its guests, not itself", monitorDebug, {{mdcrEL2, 1 << 8}}, 0, "222-1--211 -22---22 2-2-2-- 2222-333 22-"},
        {"the hypervisor has applications", usual, {{hcrEL2, 1ull << 31 | 1 << 27}}, 0, "22x211-x11 22x2--2x x2x2x2- 2xxx-333 2x-"},
        {"EL3 forbids it", usual, {{mdcrEL3, 1 << 16}}, 0, "111----111 -------- 1---1-- 1111-333 11-"},
        {"EL3 forbids it, but not for applications", usual, {{mdcrEL3, 1 << 16}, {sder, 1}}, 0, "111----111 ------1- 1---1-- 1111-333 11-"},
        {"the platform forbids it", usual, {}, NoSecureDebug, "111-11-1-- -11---11 1-1-1-- 1111---- 11-"},
        {"the platform forbids it, but not for applications", usual, {{sder, 1}}, NoSecureDebug, "111-11-11- -11---11 1-1-1-- 1111-3-- 11-"},
        {"the platform forbids it, but not EL3", usual, {{mdcrEL3, 3 << 14}}, NoSecureDebug, "111-11-111 -11---11 1-1-1-- 1111-333 11-"},
        {"EL3 forbids it to AArch32", usual, {{mdcrEL3, 2 << 14}}, 0, "111-11-1-- -11---11 1-1-1-- 1111---- 11-"},
        {"single steps", kernelDebug | step, {}, 0, "111-11---- -11----- 1-1-1-- -------- ---"},
    };
    Subject subjects[] = {Subject(Version80), Subject(Version84), Subject(Realms), Subject(Only32), Subject(RealTime)};
    for (const auto &[rule, control, settings, obstacles, taken] : cases) {
        for (const bool isWatchpoint : {false, true}) {
            std::string found;
            for (Subject &subject : subjects) {
                found += found.empty() ? "" : " ";
                for (const State &state : kinds[subject.kind].states)
                    found += levelThatTakes(subject, state, control, settings, obstacles, isWatchpoint);
            }
            EXPECT_EQ(found, taken) << rule << isWatchpoint;
        }
    }
    constexpr std::uint32_t softwareStep = 1 << 21;
    Subject &subject = subjects[Version80];
    subject.debug.setMDSCR(0);
    subject.enter({nonSecure, el0 | softwareStep});
    EXPECT_FALSE(subject.core.getPstateAsSpsr() & softwareStep) << "a step begins that nobody has enabled";
    constexpr std::uint64_t ofApplication = 0x32, ofKernel = 0x33; // reasons
    for (const auto &[level, reason] : {std::pair{el0, ofApplication}, {el1, ofKernel}}) {
        EXPECT_EQ(levelThatTakes(subject, {nonSecure, static_cast<std::uint32_t>(level)}, kernelDebug | step, {}, 0, false), '1');
        EXPECT_EQ(subject.core.readEsr(1) >> 26, reason);
    }
}

// Which inputs of the platform open a state to debuggers.
TEST(DebugPermissions, ThePlatformDecides)
{
    constexpr Input inputs[] = {Input::Enable, Input::SecureEnable, Input::RealmEnable, Input::RootEnable, Input::HypEnable,
                                Input::NonInvasiveEnable, Input::SecureNonInvasiveEnable, Input::HypNonInvasiveEnable};
    enum : unsigned { dbgen = 1, spiden = 2, rlpiden = 4, rtpiden = 8, hiden = 16, niden = 32, spniden = 64, hniden = 128 };
    using Sets = std::vector<unsigned>;
    const Sets watchesSecure = {dbgen | spiden, dbgen | spniden, niden | spiden, niden | spniden}, watches = {dbgen, niden},
               watchesHyp = {dbgen | hiden, dbgen | hniden, niden | hiden, niden | hniden}, root = {dbgen | spiden | rlpiden | rtpiden}, always = {0}, never = {};
    const struct {
        const char *question; // which inputs let a debugger ...
        bool (*ask)(V8DebugBackend &debug);
        Kind kind;
        State state;
        Sets suffice; // any of these sets of inputs
        std::vector<LeveledProgram::Setting> settings = {};
    } cases[] = {
        {"halt a kernel", canHalt, Version80, {nonSecure, el1}, {dbgen}},
        {"halt a hypervisor", canHalt, Version80, {nonSecure, el2}, {dbgen}},
        {"halt a Secure kernel", canHalt, Version80, {secure, el1}, {dbgen | spiden}},
        {"halt a Secure kernel in version 8.4", canHalt, Version84, {secure, el1}, {dbgen | spiden}},
        {"halt a kernel beside realms", canHalt, Realms, {nonSecure, el1}, {dbgen}},
        {"halt a Secure kernel beside realms", canHalt, Realms, {secure, el1}, {dbgen | spiden}},
        {"halt a realm", canHalt, Realms, {realm, el1}, {dbgen | rlpiden}},
        {"halt Root", canHalt, Realms, {nonSecure, el3}, root},
        {"halt a real-time kernel", canHalt, RealTime, {nonSecure, supervisor}, {dbgen}},
        {"halt a real-time hypervisor", canHalt, RealTime, {nonSecure, hyp}, {dbgen | hiden}},
        {"halt a core before version 8", canHalt, Version71, {}, {dbgen | spiden}},
        {"halt a core without a Secure state", canHalt, Version70, {}, {dbgen}},

        {"halt a kernel that has locked the registers", canHaltWhileLocked<true>, Version80, {nonSecure, el1}, never},
        {"halt a kernel that has locked them twice", canHaltWhileLocked<false>, Version80, {nonSecure, el1}, never},
        {"enter all levels", canEnterAll, Version80, {nonSecure, el1}, {dbgen | spiden}},
        {"enter all levels beside realms", canEnterAll, Realms, {nonSecure, el1}, root},
        {"enter a real-time hypervisor", canEnterHyp, RealTime, {nonSecure, supervisor}, {dbgen | hiden}},
        {"enter a hypervisor", canEnterHyp, Version80, {nonSecure, el1}, always},
        {"reset the core", canReset, NoEL3, {nonSecure, el1}, {dbgen | spiden}},

        {"sample a kernel", isSampled, Version80, {nonSecure, el1}, watches},
        {"sample a Secure kernel", isSampled, Version80, {secure, el1}, watchesSecure},
        {"sample a Secure application", isSampled, Version80, {secure | kernelIs32, user}, watchesSecure},
        {"sample a Secure application that EL3 opens", isSampled, Version80, {secure | kernelIs32, user}, watches, {{sder, 2}}},
        {"sample a Secure application in AArch64", isSampled, Version80, {secure, el0}, watchesSecure, {{sder, 2}}},
        {"sample its kernel", isSampled, Version80, {secure | kernelIs32, supervisor}, watchesSecure, {{sder, 2}}},
        {"sample a kernel in version 8.4", isSampled, Version84, {nonSecure, el1}, always},
        {"sample a Secure kernel in version 8.4", isSampled, Version84, {secure, el1}, {dbgen | spiden}},
        {"sample a kernel beside realms", isSampled, Realms, {nonSecure, el1}, always},
        {"sample a realm", isSampled, Realms, {realm, el1}, {dbgen | rlpiden}},
        {"sample Root", isSampled, Realms, {nonSecure, el3}, root},
        {"sample a real-time kernel", isSampled, RealTime, {nonSecure, supervisor}, watches},
        {"sample a real-time hypervisor", isSampled, RealTime, {nonSecure, hyp}, watchesHyp},
        {"sample a core before version 8", isSampled, Version71, {}, watchesSecure},
        {"sample a core without a Secure state", isSampled, Version70, {}, watches},

        {"mask interrupts of EL1", masks<1, 1>, Version80, {nonSecure, el1}, {dbgen}},
        {"mask interrupts of EL2, asking for those of EL1", masks<2, 1>, Version80, {nonSecure, el1}, never},
        {"mask interrupts of EL2", masks<2, 2>, Version80, {nonSecure, el1}, {dbgen}},
        {"mask interrupts of EL3, asking for those of EL2", masks<3, 2>, Version80, {nonSecure, el1}, never},
        {"mask interrupts of EL3", masks<3, 3>, Version80, {nonSecure, el1}, {dbgen | spiden}},
        {"mask interrupts of Secure EL1, asking for those of Non-secure EL1", masks<1, 1>, Version80, {secure, el1}, never},
        {"mask interrupts of Secure EL1", masks<1, 2>, Version80, {secure, el1}, {dbgen | spiden}},
        {"mask interrupts of EL2 there, which has none", masks<2, 2>, Version80, {secure, el1}, never},
        {"mask interrupts of Secure EL3, asking for those of EL1", masks<3, 2>, Version80, {secure, el1}, never},
        {"mask interrupts of Secure EL1 in AArch32, which is EL3", masks<1, 2>, Only32, {secure, supervisor}, never},
        {"mask interrupts of Non-secure EL1 in AArch32", masks<1, 2>, Only32, {nonSecure, supervisor}, {dbgen}},
        {"mask interrupts in version 8.4", masks<1>, Version84, {nonSecure, el1}, {dbgen}},
        {"mask interrupts of EL3 in version 8.4", masks<3>, Version84, {nonSecure, el1}, {dbgen | spiden}},
        {"mask Secure interrupts in version 8.4", masks<1>, Version84, {secure, el1}, {dbgen | spiden}},
        {"mask interrupts beside realms", masks<1>, Realms, {nonSecure, el1}, {dbgen}},
        {"mask Secure interrupts beside realms", masks<1>, Realms, {secure, el1}, {dbgen | spiden}},
        {"mask interrupts of a realm", masks<1>, Realms, {realm, el1}, {dbgen | rlpiden}},
        {"mask interrupts of Root", masks<3>, Realms, {nonSecure, el1}, root},
        {"mask interrupts within Root", masks<1>, Realms, {nonSecure, el3}, root},
        {"mask interrupts of a real-time kernel", masks<1, 1>, RealTime, {nonSecure, supervisor}, {dbgen}},
        {"mask interrupts of a real-time hypervisor, asking for those of its guests", masks<2, 1>, RealTime, {nonSecure, supervisor}, never},
        {"mask interrupts of a real-time hypervisor", masks<2>, RealTime, {nonSecure, supervisor}, {dbgen | hiden}},
        {"mask interrupts before version 8", masksBefore8, Version71, {}, {dbgen}},

        {"override what software excludes from traces", overridesTraceFilters, Version84, {nonSecure, el1}, always},
        {"override it where EL3 lets software decide", overridesTraceFilters, Version84, {nonSecure, el1}, {dbgen | spiden}, {{mdcrEL3, 1 << 18}}},

        {"find Non-secure debug", shows<0>, Version80, {nonSecure, el1}, {dbgen}},
        {"find Non-secure watching", shows<2>, Version80, {nonSecure, el1}, watches},
        {"find Secure debug", shows<4>, Version80, {nonSecure, el1}, {dbgen | spiden}},
        {"find Secure watching", shows<6>, Version80, {nonSecure, el1}, watchesSecure},
        {"find Secure watching in version 8.4", shows<6>, Version84, {nonSecure, el1}, {dbgen | spiden}},
        {"find a Non-secure state where there is none", shows<1>, OnlyEL1, {secure, el1}, never},
        {"find the Secure state there", shows<5>, OnlyEL1, {secure, el1}, always},
        {"find the Non-secure state where there is no other", shows<1>, NoEL3, {nonSecure, el1}, always},
        {"find Non-secure debug by the triggers", triggersShow<0>, Version80, {nonSecure, el1}, {dbgen}},
        {"find by its triggers that only the Secure state is there", triggersShow<0>, OnlyEL1, {secure, el1}, {dbgen | spiden}},
        {"find a Secure state where there is none", shows<5>, NoEL3, {nonSecure, el1}, never},
        {"find debug of realms", shows<12>, Realms, {nonSecure, el1}, {dbgen | rlpiden}},
        {"find debug of Root", shows<24>, Realms, {nonSecure, el1}, root},
        {"find debug of a real-time hypervisor", shows<8>, RealTime, {nonSecure, supervisor}, {dbgen | hiden}},
        {"find debug of a hypervisor that has no inputs of its own", shows<9>, Version80, {nonSecure, el1}, never},
        {"find watching of a real-time hypervisor", shows<10>, RealTime, {nonSecure, supervisor}, watchesHyp},
        {"find debug of a core without a Secure state", shows<4>, Version70, {}, {dbgen}},
        {"find watching of a core without a Secure state", shows<6>, Version70, {}, watches},
    };
    std::map<Kind, Subject> subjects;
    for (const auto &[question, ask, kind, state, suffice, settings] : cases) {
        Subject &subject = subjects.try_emplace(kind, kind).first->second;
        if (state.status)
            subject.enter(state, settings);
        unsigned wrong = 0;
        for (unsigned given = 0; given < 1 << std::size(inputs); ++given) {
            for (unsigned i = 0; i < std::size(inputs); ++i)
                subject.debug.setInput(inputs[i], given >> i & 1);
            wrong += ask(subject.debug) != std::ranges::any_of(suffice, [given](unsigned set) { return (given & set) == set; });
        }
        EXPECT_EQ(wrong, 0u) << question;
    }
}

TEST(DebugPermissions, OpenRegisters)
{
    std::map<Kind, Registers> subjects;
    for (const Row &row : rows)
        EXPECT_EQ(subjects.try_emplace(row.kind, row.kind).first->second.permissionsOf(row), row.permissions) << row.kind << ", " << row.obstacles << ", " << row.reg;
}

// An external debugger finds the same samples and the same word of the program, whatever the simulation's debugger has looked at.
TEST(DebugPermissions, SimulationsDebuggersOnlyLook)
{
    for (const Kind kind : {Version80, Version84, Version71, Version70}) {
        Registers alone(kind), lookedAt(kind);
        for (Registers *const registers : {&alone, &lookedAt})
            registers->runProcess(7, 5);
        for (const bool isBackwards : {true, false}) {
            lookedAt.readAll(simulationsDebugger, isBackwards);
            EXPECT_EQ(alone.readAll({.requester = debugger}, isBackwards), lookedAt.readAll({.requester = debugger}, isBackwards)) << kind << isBackwards;
        }
    }
}
