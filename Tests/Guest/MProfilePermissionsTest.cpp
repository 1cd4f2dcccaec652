// Tests who may see and change what on cores of the M profile: software of each security state, applications, and debuggers.

#include "Bus/BusSlave.h"
#include "Bus/TestMaster.h"
#include "Core/Component/Core.h"
#include "Core/Debug/DebuggerImpl.h"
#include "Core/StateM/CoreStateM.h"
#include "Core/StateM/DebugUnitM.h"
#include "Core/StateM/SystemControlSpace.h"
#include "Framework/Component.h"
#include "Guest/MProfileProgram.h"
#include "Host/TraceListener.h"
#include "Memory/PMSA/PMSA.h"
#include "With.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cstdio>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

namespace {

using msecurity::NonSecure;
using msecurity::Secure;
using Source = SystemControlSpace::Source;
using State = CoreStateM;
using Lock = MProfileSettings::Lock;

// Registers of the system control space by their offsets
constexpr std::uint32_t TPR = 0x0E40, DWT_CTRL = 0x1000, DWT_CYCCNT = 0x1004, DWT_PCSR = 0x101C, DWT_COMP0 = 0x1020, DWT_FUNCTION0 = 0x1028,
                        PMU_EVCNTR0 = 0x3000, PMU_CCNTR = 0x307C, PMU_EVTYPER0 = 0x3400, PMU_CNTENSET = 0x3C00, PMU_INTENSET = 0x3C40,
                        PMU_CTRL = 0x3E04, CPPWR = 0xE00C, ISER = 0xE100, ISPR = 0xE200, ITNS = 0xE380, ICSR = 0xED04, VTOR = 0xED08, AIRCR = 0xED0C,
                        SCR = 0xED10, CCR = 0xED14, SHCSR = 0xED24, CFSR = 0xED28, HFSR = 0xED2C, DFSR = 0xED30, CPACR = 0xED88, NSACR = 0xED8C,
                        MPU_CTRL = 0xED94, MPU_RNR = 0xED98, MPU_RBAR = 0xED9C, MPU_RLAR = 0xEDA0, SAU_CTRL = 0xEDD0, SAU_RNR = 0xEDD8,
                        SAU_RBAR = 0xEDDC, SAU_RLAR = 0xEDE0, SFSR = 0xEDE4, DHCSR = 0xEDF0, DCRSR = 0xEDF4, DCRDR = 0xEDF8, DEMCR = 0xEDFC,
                        DAUTHCTRL = 0xEE04, DSCSR = 0xEE08, FPCCR = 0xEF34, DAUTHSTATUS = 0xEFB8;
// Added to an offset, this leads to the Non-secure state's copy of a register, as VTOR +
// ofNonSecure does in Trial::begin(). Without it, accesses by the Secure state reach the Secure
// copy.
constexpr std::uint32_t ofNonSecure = SystemControlSpace::toNonSecureView;

// Registers and their values. Those that aren't in memory have the indices of CoreStateM.
using Settings = std::vector<std::pair<std::uint32_t, std::uint32_t>>;
// Trial::apply() strips this bit before it uses the number, so it must stay clear of all offsets
// and register indices.
constexpr std::uint32_t each = 1u << 31; // added to a register: that of each security state

// Who accesses a register: software of each security state, privileged and as an application, and external debuggers that are admitted to
// the Secure state or not
constexpr struct User {
    // The letter stands for the user in the expected strings. The order of the table matters: the
    // first four are software, even positions among them are privileged, and tests pick users[0],
    // users[2] and users[4] by number.
    char letter;
    Source source;
    // For debuggers this is the state that they ask for, not one that the core runs in.
    msecurity::State state;
} users[] = {
    {'S', Source::Privileged, Secure}, {'s', Source::Unprivileged, Secure}, {'N', Source::Privileged, NonSecure}, {'n', Source::Unprivileged, NonSecure},
    {'D', Source::OutsideDebugger, Secure}, {'d', Source::OutsideDebugger, NonSecure},
};

// Different kinds of cores: with all that version 8.1 has, with signed return addresses, the baseline of version 8 with a timer and without,
// one for smart cards, one whose platform decides more than software, one whose Non-secure state handles BusFaults and has one register for all
// addresses of faults, and two with a single security state, of versions 8 and 7
enum Model { Plovo, Lobrin, Padwin, Timerless, Pindro, Sarn, SharingSarn, Single8, Single7 };
// Model indexes this table, so both have to keep the same order. Cores of the same name differ by
// their settings alone.
const std::pair<const char *, host::Settings> models[] = {
    {"QOR_Pravo-Plovo", {{"CFGMEMALIAS", "1"}, {"DTGU", "1"}, {"DTGUBLKSZ", "7"}, {"CFGPAHBSZ", "1"}}},
    {"QOR_Lobrin", {{"ID_ISAR5.PACBTI", "1"}}},
    {"QOR_Pravo-Padwin", {{"SYST", "1"}}},
    {"QOR_Pravo-Padwin", {{"SYST", "0"}}},
    {"QOR_Pravo-Pindro", {}},
    {"QOR_Sarnv8M", {{"baseline", "0"}, {"AIRCR.PRIS_writable", "0"}, {"AIRCR.BFHFNMINS_writable", "0"}}},
    {"QOR_Sarnv8M", {{"baseline", "0"}, {"share_fault_address_reg", "1"}, {"AIRCR.BFHFNMINS_reset", "1"}}},
    {"QOR_Pravo-Plovo", {{"SECEXT", "0"}}},
    {"QOR_Pravo-Oskel", {}},
};

// A core that begins each time anew, in any state. Its program uses the floating-point unit and calls a handler, which does the same.
class Trial {
public:
    // Builds the machine and loads the same program twice, at 0 for the Secure state and at
    // 0x10000 for the Non-secure one. At the end all debug inputs that the core has are connected
    // and high.
    explicit Trial(Model model)
        : machine(models[model].first, models[model].second)
    {
        MProfileProgram program;
        for (const std::uint32_t place : {0u, nonSecure}) {
            // The first two words of a vector table are the initial stack pointer and the reset
            // vector, so exceptions begin at 2. All of them share one handler. The lowest bit
            // selects Thumb code: the SVCall vector (11) of the Non-secure copy lies at 0x1002C
            // and holds 0x10601.
            for (std::uint32_t exception = 2; exception < 16; ++exception)
                program.data(place + exception * 4, (place + handler) | 1);
            program.at(place + code);
            // Tests start at fixed distances from the beginning: the first branch is at +0, VMOV
            // at +2, SVC at +6 and the last branch at +8. Another instruction here would shift
            // them.
            program.code({0xE7FE, 0xEE00, 0x0A10, 0xDF00, 0xE7FE}); // b to itself; vmov s0, r0; svc; b to itself
            program.at(place + handler);
            // VMOV takes four bytes, so "bx lr" is at handler + 4, where the tests of returns set
            // the PC.
            program.code({0xEE00, 0x0A10, 0x4770}); // vmov s0, r0; bx lr
        }
        program.loadInto(machine);
        const char *const names[] = {"dbgen", "niden", "spiden", "spniden"};
        // The names are sorted so that the inputs a core lacks come last: version 7 has just
        // "dbgen", version 8 without the Security Extension also "niden", and cores with it all
        // four.
        for (std::size_t i = 0; i < (core.features.hasSecurityExtension ? 4 : core.features.isV8MProfile() ? 2 : 1); ++i)
            kq::connectPorts(debugInputs[i], machine.getModel().findPort(names[i]));
        permitDebugging("1111");
    }
    // Drives the inputs "dbgen", "niden", "spiden" and "spniden" to these levels.
    void permitDebugging(const char *levels)
    {
        // All four signals are driven, also those that aren't connected to the core. The string
        // therefore needs four characters for each model; other characters than '1' mean low.
        for (std::size_t i = 0; i < std::size(debugInputs); ++i)
            debugInputs[i].drive(levels[i] == '1');
    }
    // Resets the core, gives the Non-secure state its vector table, memory and stack, and leaves
    // the PC at the branch to itself in the user's own copy of the program. What a row needs
    // beyond that is applied afterwards.
    void begin(const User &user)
    {
        machine.reset();
        machine.run(1);
        // The SAU region that is selected after the reset spans 0x10000 to 0x1FFFF: the limit
        // 0x1FFE0 is extended by the 31 bytes of its last granule, and bit 0 enables the region.
        // Other memory stays Secure while SAU_CTRL is 1, unless a test adds regions.
        apply({{VTOR + ofNonSecure, nonSecure}, {SAU_RBAR, nonSecure}, {SAU_RLAR, nonSecure | 0xFFE1}, {SAU_CTRL, 1}, {State::IndexMsp + State::IndexOfNonSecure, MProfileProgram::stackTop}});
        // The setup above is written with the rights of the simulation's debugger, so it doesn't
        // depend on the user who is entered here.
        enter(user);
        core.setPC(code + (user.state == NonSecure ? nonSecure : 0));
    }
    // Goes on as this user, without an exception.
    void enter(const User &user)
    {
        // CONTROL has a copy for each state, and the one that belongs to the user must change. The
        // unary plus turns the enumerator into a plain number, so that both branches have an
        // arithmetic type.
        const std::uint32_t control = State::IndexControl + (user.state == NonSecure ? +State::IndexOfNonSecure : 0u);
        core.setSecurityState(user.state);
        // Bit 0 of CONTROL takes privileges away from thread mode. The other bits are kept, since
        // they tell which stack is in use and who has used the floating-point unit.
        core.writeRegisterByIndex(control, (core.readRegisterByIndex(control) & ~1u) | (user.source == Source::Unprivileged));
    }
    // A core without the Security Extension counts as Secure throughout, so the users S, s and D
    // remain for it.
    bool has(const User &user) const { return user.state == Secure || core.features.hasSecurityExtension; }
    // Writes as the simulation's own debugger, which differs from an external one
    // (OutsideDebugger). It can even set flags that the hardware sets otherwise, as the row "a
    // match that there wasn't" shows. With Secure as its state it reaches the registers of both
    // states.
    void write(std::uint32_t offset, std::uint32_t value) { registers.write(offset, 4, value, Source::Debugger, Secure); }
    // Reads without side effects, so that looking at a flag doesn't clear it. The test of the
    // simulation's debuggers relies on this and checks it.
    std::uint32_t read(std::uint32_t offset)
    {
        // Remains the result if the read provides no value.
        std::uint32_t value = 0;
        registers.read(offset, 4, value, Source::Debugger, Secure);
        return value;
    }
    // Applies the pairs in the order given. That matters where one register selects what the next
    // one means, as MPU_RNR does for MPU_RBAR and MPU_RLAR, and where a later pair overrides an
    // earlier one.
    void apply(const Settings &settings)
    {
        for (const auto &[place, value] : settings) {
            const std::uint32_t first = place & ~each;
            // TPR is the lowest offset in use, so smaller numbers are taken as indices of core
            // registers: {4, x} sets R4, {VTOR, x} writes to memory-mapped VTOR.
            const bool isOwn = first < TPR;
            // Both copies are candidates, but the second is skipped without "each". So {each +
            // CPACR, v} writes v to CPACR and to CPACR + ofNonSecure, {CPACR, v} to the first
            // alone. The distance between the copies differs for core registers and for offsets.
            for (const std::uint32_t number : {first, first + (isOwn ? +State::IndexOfNonSecure : ofNonSecure)})
                if (place & each || number == first)
                    isOwn ? core.writeRegisterByIndex(number, value) : write(number, value);
        }
    }

    // The handler ends before 0x700, where several tests put instructions of their own. The
    // constant nonSecure is both the start of the Non-secure memory and the distance from each
    // Secure address to its Non-secure counterpart.
    static constexpr std::uint32_t code = MProfileProgram::codeStart, handler = 0x600, nonSecure = 0x10000;
    host::Machine machine;
    // The references below depend on the members above them, so the order of declaration must
    // stay: machine, core, registers. The cast throws if the model isn't a core of the M profile.
    CoreStateM &core = dynamic_cast<CoreStateM &>(machine.getCore().getState());
    SystemControlSpace &registers = *core.controlSpace;

private:
    // Being declared last, the signals are destroyed before the machine that they are connected
    // to.
    kq::Signal debugInputs[4];
};

// Writes upper-case digits without a prefix or leading zeros, as the expected strings have them; 0
// becomes "0".
std::string hex(std::uint32_t value)
{
    // Eight digits of a 32-bit number and the terminating zero just fit.
    char text[9];
    std::snprintf(text, sizeof text, "%X", value);
    return text;
}

// --- Registers

struct RegisterRow {
    Model model;
    // What is set up before the access. If control is below Lock::LockCount, it is the number of a
    // lock and setting tells whether it is on; otherwise it is the offset of a register and
    // setting its value.
    std::uint32_t control, setting;
    const char *name;
    // From "special" on, place is the number of a special register plus that constant. If written
    // is 0, nothing is written and the row shows what each user reads.
    std::uint32_t place, written;
    std::string expected;
};
constexpr std::uint32_t special = SystemControlSpace::size; // what follows are the registers of MRS and MSR
// The included text becomes the initialisers of this array, so its entries have to follow the
// order of the fields of RegisterRow.
const RegisterRow registerRows[] = {
#include "Guest/MProfilePermissions.inc"
};

using Values = std::array<std::uint32_t, std::size(users)>;

// The simulation's debugger (Source::Debugger) doesn't count as one here.
bool isDebugger(const User &user) { return user.source == Source::OutsideDebugger; }

// Reads a register as every user, with the side effects that such reads have. Values stay 0 for
// users that the core lacks, and for debuggers where the register isn't in memory, since MRS is an
// instruction of software.
Values readAll(Trial &trial, std::uint32_t place)
{
    Values values{};
    for (std::size_t i = 0; i < std::size(users); ++i) {
        if (!trial.has(users[i]))
            continue;
        if (place < special) {
            // Whether the read was admitted isn't recorded; what counts is the value that the user
            // ends up with.
            trial.registers.read(place, 4, values[i], users[i].source, users[i].state);
        } else if (!isDebugger(users[i])) {
            // Special registers are read with the rights of the running code, so the core has to
            // become this user first.
            trial.enter(users[i]);
            values[i] = trial.core.readSpecialRegister(place - special);
            // Clearing the lowest bit of the index gives the privileged user of the same state: 1
            // becomes 0 and 3 becomes 2. Otherwise bit 0 of CONTROL would still be set at the next
            // reading, and difference() would report it as a change.
            trial.enter(users[i & ~1u]); // otherwise applications change CONTROL by entering
        }
    }
    return values;
}

// Tells whether the write was admitted. For special registers the answer is always true: a write
// without effect shows up as an empty difference instead of a refusal.
bool write(Trial &trial, std::uint32_t place, std::uint32_t value, const User &user)
{
    if (place < special)
        return trial.registers.write(place, 4, value, user.source, user.state);
    trial.enter(user);
    trial.core.writeSpecialRegister(place - special, value);
    // Goes back to the privileged user of that state, for the same reason as in readAll(). This
    // covers writers that aren't in the table, too.
    trial.enter(users[user.state == Secure ? 0 : 2]);
    return true;
}

// Groups the readers by the bits that changed for them. If S and s see bit 4 change and N sees bit
// 0, the text is ">N:1,Ss:10". It is empty if nobody sees a change.
std::string difference(const Values &before, const Values &after)
{
    // The map sorts by the changed bits, which makes the order of the groups independent of the
    // order of users.
    std::map<std::uint32_t, std::string> readers;
    for (std::size_t i = 0; i < std::size(users); ++i)
        if (const std::uint32_t change = before[i] ^ after[i])
            readers[change] += users[i].letter;
    std::string text;
    for (const auto &[change, letters] : readers)
        text += (text.empty() ? ">" : ",") + letters + ":" + hex(change);
    return text;
}

// Lets each user write in turn, from a fresh reset, and describes what all users see of it.
// Writers with the same outcome share an entry: "SN>SsNn:1 sn" means that writes by S and N change
// bit 0 for four readers, and writes by s and n change nothing. A refused write ends with "!".
std::string resultOf(Trial &trial, const RegisterRow &row)
{
    // A vector rather than a map, so that the entries keep the order in which their first writers
    // appear in the table of users.
    std::vector<std::pair<std::string, std::string>> results; // each with its writers
    for (const User &writer : users) {
        if (!trial.has(writer) || (row.place >= special && isDebugger(writer)))
            continue;
        trial.machine.reset();
        trial.machine.run(1);
        // The numbers of locks are so small that they can't be mistaken for offsets of registers.
        const bool isLock = row.control < Lock::LockCount;
        const auto lock = static_cast<Lock>(row.control);
        if (isLock)
            trial.registers.setLock(lock, row.setting);
        else
            trial.write(row.control, row.setting);
        readAll(trial, row.place); // clears what is only shown once
        // This second reading is the reference. Flags that the first one cleared would otherwise
        // look like effects of the write.
        const Values before = readAll(trial, row.place);
        // Stays if the write is refused.
        std::string result = "!";
        // Without a value to write, the reading is compared with zeros, so that the values
        // themselves appear.
        if (!row.written)
            result = difference({}, before);
        else if (write(trial, row.place, row.written, writer))
            result = difference(before, readAll(trial, row.place));
        // Looks for an earlier writer with the same result, adds an entry if there is none, and
        // appends the letter in either case.
        const auto same = std::ranges::find(results, result, &std::pair<std::string, std::string>::first);
        (same == results.end() ? results.emplace_back(result, "") : *same).second += writer.letter;
        // Writes back what the privileged user of each state saw before, as the simulation's
        // debugger. Otherwise the next writer, or the next row that shares this Trial, would begin
        // with a changed register.
        for (const std::size_t owner : {0, 2}) // some registers survive a reset
            if (trial.has(users[owner]))
                write(trial, row.place, before[owner], {' ', Source::Debugger, users[owner].state});
        // Locks are taken back explicitly because the Trial goes on to serve other writers and
        // rows.
        if (isLock)
            trial.registers.setLock(lock, false);
    }
    std::string rights;
    // The letters of the writers are left out when nothing was written, as the result is then a
    // plain reading.
    for (const auto &[result, writers] : results)
        rights += (rights.empty() ? "" : " ") + (row.written ? writers : "") + result;
    return rights;
}

// --- Debuggers

struct DebugRow {
    Model model;
    // Besides naming the row in messages, this is passed to permitDebugging(), so it must have
    // four characters.
    const char *name; // the levels of the inputs "dbgen", "niden", "spiden" and "spniden"
    // Applied while all inputs are still high; the levels of the row follow.
    Settings settings;
    std::string expected;
};

// The upper half of DHCSR must hold this key, or the register ignores the write. The control bits
// are added in the lower half.
constexpr std::uint32_t haltingKey = 0xA05F0000;

// Makes PendSV pending while a debugger asks for masked interrupts. If the next instruction
// doesn't lead to an exception, the request was honoured. A debugger without rights over this code
// has no such influence, and PendSV is taken.
bool masksInterrupts(Trial &trial, const User &user)
{
    // 9 is C_DEBUGEN (1) with C_MASKINTS (8); the mask has no effect unless debugging is enabled
    // as well.
    trial.write(DHCSR, haltingKey | 9);
    // PendSV exists in both states; the one of the user's state is chosen.
    trial.write(ICSR + (user.state == Secure ? 0 : ofNonSecure), 1 << 28); // PendSV
    trial.machine.run(1);
    return !trial.core.getExceptionNumber();
}

// Runs up to six instructions, one at a time, and stops at the first sign of the DebugMonitor. The
// core then remains in its handler, so callers that go on have to start anew.
bool takesMonitor(Trial &trial)
{
    constexpr std::uint32_t debugMonitor = 12;
    for (int i = 0; i < 6; ++i) {
        trial.machine.run(1);
        if (trial.core.getExceptionNumber() == debugMonitor)
            return true;
    }
    return false;
}

// Counts instructions, compares their addresses, and samples one.
std::string observe(Trial &trial)
{
    // The core is at a branch to itself, so all ten instructions below have this address. One
    // comparison and one sample are enough to recognise it.
    const auto pc = static_cast<std::uint32_t>(trial.core.getCurrentPC());
    // Turns on trace (bit 24 of DEMCR), lets event counter 0 count retired instructions (event 8),
    // and makes comparator 0 match instructions at the PC (function 2).
    trial.apply({{DEMCR, 1 << 24}, {PMU_EVTYPER0, 8}, {PMU_CNTENSET, 1}, {PMU_CTRL, 1}, {DWT_COMP0, pc}, {DWT_FUNCTION0, 2}});
    trial.machine.run(10);
    // Bit 24 of the comparator's function register is its flag for a match. DWT_PCSR yields the PC
    // only if the code may be sampled; other values count as closed.
    return std::string(trial.read(PMU_EVCNTR0) ? "c" : "") + (trial.read(DWT_FUNCTION0) >> 24 & 1 ? "w" : "") + (trial.read(DWT_PCSR) == pc ? "p" : "");
}

// Whether the overflow of a counter halts the core (O), or causes the DebugMonitor (o).
std::string overflow(Trial &trial)
{
    // The event counter has 16 bits, so from 0xFFFF the next counted instruction makes it
    // overflow. Bit 6 of DHCSR asks to halt then, bit 16 of DEMCR enables the DebugMonitor. Both
    // ways are open, and the core decides which one the event takes.
    trial.apply({{DHCSR, haltingKey | 1 << 6 | 1}, {DEMCR, 1 << 24 | 1 << 16}, {PMU_EVTYPER0, 8}, {PMU_EVCNTR0, 0xFFFF}, {PMU_INTENSET, 1}, {PMU_CNTENSET, 1}, {PMU_CTRL, 1}});
    // This has to run before the next line, since it is what executes the instructions that
    // overflow the counter.
    const bool isMonitored = takesMonitor(trial);
    // Halting is asked for first, because it is the stronger right and takes precedence in the
    // text.
    return trial.core.debug->isHalted() ? "O" : isMonitored ? "o" : "";
}

// A bit for each register that debuggers of a halted core can read: MSP; masks and CONTROL; MSP_NS, MSP_S and MSPLIM_S; masks and CONTROL of each
// state; S0
std::uint32_t openRegisters(Trial &trial)
{
    // A marker in DCRDR. A request to read a register that is closed leaves it as it is, so a
    // register counts as open if the marker is gone afterwards.
    constexpr std::uint32_t unchanged = 0x12345678;
    std::uint32_t open = 0;
    // The first number ends up in the highest bit. E2 is 11100010 in binary: 17, 20, 0x18 and 0x23
    // are open, which are the general view and the registers of the Non-secure state, while those
    // of the Secure state and S0 are closed.
    for (const std::uint32_t number : {17, 20, 0x18, 0x1A, 0x1C, 0x22, 0x23, 0x40}) {
        // DCRDR must be filled before DCRSR, because writing DCRSR starts the transfer. Bit 16 is
        // clear in all these numbers, which means reading.
        trial.apply({{DCRDR, unchanged}, {DCRSR, number}});
        open = open << 1 | (trial.read(DCRDR) != unchanged);
    }
    return open;
}

// DAUTHSTATUS, and for code of each user:
// - bits 22 to 20 of DHCSR
// - as which user a debugger reaches memory, several units of the core, and a lock ("-": not at all)
// - whether debuggers mask interrupts (i), the DebugMonitor steps (m), instructions are counted (c), compared (w) and sampled (p), overflows of
//   counters have an effect (O, o), and debuggers halt the core (h), read its registers, and mask its interrupts then (i)
std::string resultOf(Trial &trial, const DebugRow &row)
{
    std::string rights;
    // The user is the code that runs; debuggers appear in these rows by what they can do to it.
    for (const User &user : std::span(users).first(4)) {
        if (!trial.has(user))
            continue;
        // Each probe leaves the core changed, in a handler or halted, so each begins with this.
        // DHCSR and DAUTHCTRL of both states are cleared explicitly, so that no probe inherits
        // them. The inputs of the row come last, when everything else is in place.
        const auto begin = [&] {
            trial.permitDebugging("1111");
            trial.begin(user);
            trial.apply({{DHCSR, haltingKey}, {each + DAUTHCTRL, 0}});
            trial.apply(row.settings);
            trial.permitDebugging(row.name);
        };
        begin();
        // DAUTHSTATUS depends on the inputs and settings and not on the user, so it is shown once,
        // in front. Of the three bits of DHCSR, 1 means that Secure debugging is allowed, 2 that
        // applications of the Non-secure state are open, 4 that those of the Secure state are. So
        // "s5" combines 1 and 4.
        rights += (rights.empty() ? hex(trial.read(DAUTHSTATUS)) : "") + ' ' + user.letter + hex(trial.read(DHCSR) >> 20 & 7) + ':';
        // The letters follow the order of these addresses. "--N--N-N" means that the third, sixth
        // and eighth are open, as for privileged Non-secure accesses, and that the others, memory
        // at 0x9000 among them, are closed.
        for (const std::uint32_t address : {0x9000u, 0xE0000000u, 0xE0001FE0u, 0xE0003E00u, 0xE000E000u, 0xE0040000u, 0xE0040FB0u, 0xE0042000u}) {
            // The debugger asks for the most, a privileged Secure access, and admit() answers with
            // what it gets instead, or with nothing.
            const auto access = trial.core.debug->admit(address, {Secure, true});
            rights += !access ? '-' : access->state == Secure ? access->isPrivileged ? 'S' : 's' : access->isPrivileged ? 'N' : 'n';
        }
        rights += masksInterrupts(trial, user) ? ":i" : ":";
        begin();
        // Bit 16 enables the DebugMonitor and bit 18 lets it step, so it should come after an
        // instruction of code that it may interrupt.
        trial.write(DEMCR, 1 << 16 | 1 << 18); // single steps
        rights += takesMonitor(trial) ? "m" : "";
        begin();
        rights += observe(trial);
        begin();
        rights += overflow(trial);
        begin();
        // 3 is C_DEBUGEN with C_HALT.
        trial.write(DHCSR, haltingKey | 3);
        trial.machine.run(1);
        // What follows needs a halted core, so the text for this user ends here if the request to
        // halt was denied.
        if (!trial.core.debug->isHalted())
            continue;
        rights += "h" + hex(openRegisters(trial));
        // 11 adds C_MASKINTS to the two bits that keep the core halted. PendSV is made pending
        // only after that.
        trial.apply({{DHCSR, haltingKey | 11}, {ICSR + (user.state == Secure ? 0 : ofNonSecure), 1 << 28}});
        // Bits 20 to 12 of ICSR are the number of the pending exception that would come next; 0
        // means that the mask holds PendSV back.
        rights += trial.read(ICSR) >> 12 & 0x1FF ? "" : "i";
    }
    return rights;
}

// --- Exceptions

struct ExceptionRow {
    Model model;
    const char *name;
    // Applied after the floating-point unit has been used, just before the SVC.
    Settings settings;
    std::string expected;
};

// The exceptions that a call leads to, each with its security state and, while registers wait to be saved, the lowest bits of FPCCR (u: the
// states differ in whether UsageFaults could be taken). Behind a return (>0) follow FPCA and SFPA of CONTROL. Causes of faults are as in CFSR
// (C; c in the Non-secure one), HFSR (H) and SFSR (F). At the end the core may have locked up (!) or halted.
std::string resultOf(Trial &trial, const ExceptionRow &row)
{
    std::string course;
    for (const User &user : std::span(users).first(4)) {
        if (!trial.has(user))
            continue;
        trial.begin(user);
        // Opens the floating-point unit to everyone: NSACR for the Non-secure state, CPACR for
        // both levels of privilege. Bits 16 to 19 of SHCSR enable the handlers of MemManage
        // faults, BusFaults, UsageFaults and SecureFaults, without which they would escalate to a
        // HardFault.
        trial.apply({{NSACR, 0xC00}, {each + CPACR, 0xF << 20}, {each + SHCSR, 15 << 16}});
        // Skips the branch to itself. The VMOV that runs now makes the registers belong to this
        // user, so that the following SVC has to save them. Settings that deny access come after
        // it, or the VMOV itself would fail.
        trial.core.setPC(trial.core.getCurrentPC() + 2);
        trial.machine.run(1);
        trial.apply(row.settings);
        course += (course.empty() ? "" : " ") + std::string{user.letter};
        constexpr std::uint32_t usageFaultReady = 1 << 10;
        // Each state has its own view of FPCCR. The user's own shows whether its registers still
        // wait to be saved.
        const std::uint32_t own = user.state == Secure ? FPCCR : FPCCR + ofNonSecure, other = user.state == Secure ? FPCCR + ofNonSecure : FPCCR;
        constexpr std::pair<std::uint32_t, char> registers[] = {{CFSR, 'C'}, {CFSR + ofNonSecure, 'c'}, {HFSR, 'H'}, {SFSR, 'F'}};
        // The last value seen of each register, beginning with 0, so that a cause is written once,
        // when it appears.
        std::map<char, std::uint32_t> causes;
        std::uint32_t number = 0;
        // Up to three instructions follow: the SVC, the handler's VMOV and its return. For
        // "S>11S:4FD>0S:3", the SVC enters exception 11 and puts off saving the registers, VMOV
        // makes up for it without any event, and the return restores FPCA and SFPA.
        for (int i = 0; i < 3 && !trial.core.isLockedUp() && !trial.core.debug->isHalted(); ++i) {
            trial.machine.run(1);
            // An entry is added when the number of the exception changes. The exchange stores the
            // new number while it compares the old one.
            if (std::exchange(number, trial.core.getExceptionNumber()) != trial.core.getExceptionNumber()) {
                course += '>' + std::to_string(number = trial.core.getExceptionNumber()) + (trial.core.getSecurityState() == Secure ? 'S' : 'N');
                // 0 means that the core is back in thread mode. FPCA counts 1 here and SFPA 2, so
                // 3 is code of the Secure state that has used the unit.
                if (!number)
                    course += ':' + hex(trial.core.readRegisterByIndex(State::IndexControl) >> 2 & 3);
                // Bit 0 of FPCCR tells that saving is still due. Without it the other bits
                // describe nothing current, so they are left out. Bit 10 tells whether UsageFaults
                // could have been taken, and it is compared with that of the other state.
                if (const std::uint32_t context = trial.read(own) & 0x7FF; context & 1)
                    course += ':' + hex(context) + (trial.core.features.hasSecurityExtension && (context ^ trial.read(other)) & usageFaultReady ? "u" : "");
            }
            // The letter comes directly before the digits: "C80000" is CFSR with the value 80000,
            // no access to the coprocessor, and "F80" is SFSR with 80. HFSR is reduced to its
            // letter.
            for (const auto &[place, letter] : registers)
                if (const std::uint32_t value = trial.read(place); std::exchange(causes[letter], value) != value)
                    course += std::string(":") + letter + (place == HFSR ? "" : hex(value));
        }
        course += trial.core.isLockedUp() ? "!" : trial.core.debug->isHalted() ? " halts" : "";
    }
    return course;
}

// --- Memory

struct MemoryRow {
    Model model;
    const char *name;
    // 0 leaves the region off and thus Secure, 1 makes it Non-secure, and 3 makes it Secure but
    // callable from the Non-secure state.
    std::uint32_t attribution; // the lowest bits of SAU_RLAR
    // Bit 0 forbids execution. The two bits above are the access permission: 0 is for privileged
    // software alone, 2 for all, 4 and 6 are the same but read-only.
    std::uint32_t protection;  // the lowest bits of MPU_RBAR in both states
    // Applied last, with region 1 of the MPU still selected, so {each + MPU_RLAR, 0} switches off
    // the region under test.
    Settings settings;
    std::string expected;
};

// How reads, writes and branches by each user end: r, w and x if they are allowed, or an exception. Then whose data another master reads and
// writes on behalf of that user, and the upper halves of what TT and TTT answer.
std::string resultOf(Trial &trial, const MemoryRow &row)
{
    constexpr std::uint32_t place = 0x30000, program = 0x700, openToAll = 2;
    constexpr std::pair<char, std::uint16_t> accesses[] = {{'r', 0x6825}, {'w', 0x6025}, {'x', 0x4720}}; // ldr r5, [r4]; str r5, [r4]; bx r4
    // SG lets calls from the Non-secure state enter where memory is callable. In other memory it
    // does nothing, so the same target serves all rows.
    constexpr std::uint16_t target[] = {0xE97F, 0xE97F, 0xE7FE}; // sg; b to itself
    // Needed for admits() and testTarget(); a model with another kind of memory protection would
    // make the cast throw.
    PMSA &memory = dynamic_cast<PMSA &>(*trial.core.memory);
    std::string rights;
    for (const User &user : std::span(users).first(4)) {
        if (!trial.has(user))
            continue;
        rights += (rights.empty() ? "" : " ") + std::string{user.letter} + ':';
        std::string others;
        for (const auto &[letter, instruction] : accesses) {
            // Starts anew for each access, since the one before may have ended in a fault handler.
            trial.begin(user);
            // The target is written while the memory protection is still as after the reset; the
            // settings below can make the place read-only.
            trial.machine.write(place, target, sizeof target);
            const std::uint32_t address = program + (user.state == NonSecure ? Trial::nonSecure : 0);
            trial.machine.write(address, &instruction, sizeof instruction);
            // SAU region 1 and MPU region 1 cover 0x30000 to 0x30FFF and carry the attributes of
            // the row. MPU region 0 opens everything below to all, so the program and the stack
            // can't cause faults of their own. MPU_CTRL is 5: enabled, with the default map as
            // background for privileged software.
            trial.apply({{SAU_RNR, 1}, {SAU_RBAR, place}, {SAU_RLAR, place | 0xFE0 | row.attribution}, {each + SHCSR, 15 << 16}, {each + MPU_RNR, 0}, {each + MPU_RBAR, openToAll},
                         {each + MPU_RLAR, (place - 32) | 1}, {each + MPU_RNR, 1}, {each + MPU_RBAR, place | row.protection}, {each + MPU_RLAR, place | 0xFE1}, {each + MPU_CTRL, 5}});
            trial.apply(row.settings);
            // BX takes the instruction set from bit 0 of the address, which has to be set on this
            // profile. Loads and stores need the even address.
            trial.core.writeRegisterByIndex(4, letter == 'x' ? place | 1 : place);
            trial.core.setPC(address);
            // The answers for other masters and for TT don't depend on the access, so they are
            // gathered once per user.
            if (letter == 'r') {
                others = '+';
                for (const bool isRead : {true, false}) {
                    // Goes in as the state that asks and comes out as the state whose data is
                    // accessed, so it has to be set again for each call.
                    msecurity::State owner = user.state;
                    const bool isAdmitted = memory.admits(place, owner, user.source == Source::Privileged, isRead);
                    others += isAdmitted ? owner == Secure ? 'S' : 'N' : '-';
                }
                // TT uses the user's own privilege, TTT asks as an application. For applications
                // both answers are the same.
                for (const bool isPrivileged : {user.source == Source::Privileged, false})
                    others += '+' + hex(memory.testTarget(place, user.state, isPrivileged) >> 16);
            }
            // A branch succeeds by itself and fails when its target is fetched, so a second
            // instruction has to run.
            trial.machine.run(letter == 'x' ? 2 : 1);
            const std::uint32_t exception = trial.core.getExceptionNumber();
            // Each access adds one character or number. "rw7" means that reading and writing work,
            // and that the branch ends in a SecureFault.
            rights += exception ? std::to_string(exception) : std::string{letter};
        }
        rights += others;
    }
    return rights;
}

// --- Instructions

struct InstructionRow {
    Model model;
    const char *name;
    std::array<std::uint16_t, 2> code; // the second halfword can be a NOP
    // Applied after the defaults, so rows can take back access to the floating-point unit or
    // replace R4.
    Settings settings;
    std::string expected;
};

// The exception that each user gets (!: the core locks up), and its cause, as SFSR has it for a SecureFault, and CFSR for others
std::string resultOf(Trial &trial, const InstructionRow &row)
{
    constexpr std::uint32_t program = 0x700, data = 0x9000;
    std::string ends;
    for (const User &user : std::span(users).first(4)) {
        if (!trial.has(user))
            continue;
        // Instruction and data lie in the half of memory that belongs to the user's state, so that
        // faults come from the instruction and not from the attribution.
        const std::uint32_t own = user.state == NonSecure ? Trial::nonSecure : 0;
        trial.begin(user);
        trial.machine.write(program + own, row.code.data(), sizeof row.code);
        // R4 is the base address or branch target of the encodings in the table; it points to data
        // that the user may access.
        trial.core.writeRegisterByIndex(4, data + own);
        trial.apply({{NSACR, 0xC00}, {each + CPACR, 0xF << 20}, {each + SHCSR, 15 << 16}});
        trial.apply(row.settings);
        trial.core.setPC(program + own);
        trial.machine.run(1);
        // Faults can be handled by the other state than the one that caused them, so CFSR of both
        // states is combined. SFSR has no Non-secure counterpart that would have to be added.
        const std::uint32_t exception = trial.core.getExceptionNumber(), cause = exception == 7 ? trial.read(SFSR) : trial.read(CFSR) | trial.read(CFSR + ofNonSecure);
        // "N6:10000" is a UsageFault in privileged Non-secure code because of an undefined
        // instruction (bit 16). "-" means that no exception came, which can still go with a cause,
        // as in "S-:8200", where the fault was ignored.
        ends += (ends.empty() ? "" : " ") + std::string{user.letter} + (trial.core.isLockedUp() ? "!" : exception ? std::to_string(exception) : "-") + (cause ? ":" + hex(cause) : "");
    }
    return ends;
}

// --- Contexts of the floating-point unit

struct ContextRow : InstructionRow {};

// What an instruction of Secure code leaves in R5, FPSCR, S0, and FPCA and SFPA of CONTROL
std::string resultOf(Trial &trial, const ContextRow &row)
{
    // The instruction is followed by a loop at "end". The frame holds what a return from a
    // function takes off the Secure stack: the address to go on at, with the Thumb bit, and a
    // status word. At 0xEF3C is FPDSCR, the initial status of the floating-point unit for new
    // contexts.
    constexpr std::uint32_t program = 0x700, end = program + 4, defaultStatus = 0xEF3C + ofNonSecure, frameOfCall[] = {end | 1, 0};
    constexpr std::uint16_t loop = 0xE7FE; // b to itself
    trial.begin(users[0]);
    trial.machine.write(program, row.code.data(), sizeof row.code);
    trial.machine.write(end, &loop, sizeof loop);
    // The stack pointer is still at stackTop, so the frame begins exactly where a return code in
    // BX makes the core look for it.
    trial.machine.write(MProfileProgram::stackTop, frameOfCall, sizeof frameOfCall);
    // The values are chosen to be told apart in the result: FPSCR C00000, the Non-secure default
    // 1000000, S0 7 and R5 80400000. When FPCXTNS is read and the caller hasn't used the unit, R5
    // becomes 1040000, the Non-secure default with 4 as its LTPSIZE.
    trial.apply({{NSACR, 0xC00}, {each + CPACR, 0xF << 20}, {State::IndexFpscr, 0xC00000}, {defaultStatus, 0x1000000}, {State::IndexS0, 7}, {5, 0x80400000}});
    trial.apply(row.settings);
    trial.core.setPC(program);
    // Three instructions are needed for an SVC with its handler, VMOV and return. Shorter cases
    // spend the rest in a branch to itself, which changes none of the registers shown.
    trial.machine.run(3);
    std::string result;
    // The unary plus makes the enumerators numbers, so that the list has a single type.
    for (const std::uint32_t index : {5u, +State::IndexFpscr, +State::IndexS0})
        result += hex(static_cast<std::uint32_t>(trial.core.readRegisterByIndex(index))) + ' ';
    return result + hex(trial.core.readRegisterByIndex(State::IndexControl) >> 2 & 3);
}

// --- Addresses of faults

struct FaultAddressRow {
    Model model;
    const char *name;
    Settings settings;
    std::string expected;
};

// Where the address of a load is that fails: in MMFAR of the Secure state (M) or the Non-secure one (m), BFAR (B) or SFAR (F). Then which of
// them are valid since then.
std::string resultOf(Trial &trial, const FaultAddressRow &row)
{
    // MMFAR, BFAR and SFAR are the registers for addresses of MemManage faults, BusFaults and
    // SecureFaults. At the address of the load nothing answers.
    constexpr std::uint32_t program = 0x700, address = 0x60000000, MMFAR = 0xED34, BFAR = 0xED38, SFAR = 0xEDE8;
    constexpr std::uint16_t load = 0x6825; // ldr r5, [r4]
    // Each address register with the status register and the bit in it that declares the address
    // valid.
    constexpr struct {
        char letter;
        std::uint32_t place, status, isValid;
    } registers[] = {{'M', MMFAR, CFSR, 1 << 7}, {'m', MMFAR + ofNonSecure, CFSR + ofNonSecure, 1 << 7}, {'B', BFAR, CFSR, 1 << 15}, {'F', SFAR, SFSR, 1 << 6}};
    std::string places;
    // Privileged software of each state is enough here; on cores with one state the second is
    // skipped.
    for (const User &user : {users[0], users[2]}) {
        if (!trial.has(user))
            continue;
        const std::uint32_t own = user.state == NonSecure ? Trial::nonSecure : 0;
        trial.begin(user);
        trial.machine.write(program + own, &load, sizeof load);
        // Addresses of earlier faults could survive in these registers and would be taken for new
        // ones.
        for (const auto &reg : registers)
            trial.write(reg.place, 0);
        // A third SAU region makes the 32 bytes at the address Non-secure, so that a Non-secure
        // load gets as far as the bus. Rows with {SAU_RLAR, 0} switch this region off again, and
        // the load then ends in a SecureFault.
        trial.apply({{4, address}, {SAU_RNR, 2}, {SAU_RBAR, address}, {SAU_RLAR, address | 1}});
        trial.apply(row.settings);
        trial.core.setPC(program + own);
        std::string before, valid;
        // Settings of the row may have made an address valid already. Those are remembered, so
        // that only new ones are reported.
        for (const auto &reg : registers)
            before += trial.read(reg.status) & reg.isValid ? reg.letter : ' ';
        trial.machine.run(1);
        places += (places.empty() ? "" : " ") + std::string{user.letter} + ':';
        for (const auto &reg : registers) {
            // Several letters can show up for one fault. On cores with a single register for all
            // addresses each readable view shows it: "S:MBF+B" means that three views contain the
            // address, but just BFAR is declared valid.
            places += trial.read(reg.place) == address ? std::string{reg.letter} : "";
            valid += trial.read(reg.status) & reg.isValid && before.find(reg.letter) == before.npos ? std::string{reg.letter} : "";
        }
        places += valid.empty() ? "" : '+' + valid;
    }
    return places;
}

// --- Returns from exceptions

struct ReturnRow {
    Model model;
    const char *name;
    // These exceptions belong to the Secure state unless the register has ofNonSecure added.
    Settings settings;     // which exceptions are pending
    // The bits are inverted in the return code, so 1 turns a final B8 into B9 and 0 leaves it as
    // the core made it.
    std::uint32_t changed; // bits of the first handler's return code
    std::string expected;
};

// What debuggers catch when the first handler returns (see DebugUnitM::CatchNumber), and what follows: the exception and its security state, the
// lowest bits of its return code, R4, and causes of faults
std::string resultOf(Trial &trial, const ReturnRow &row)
{
    // The handler's "bx lr" is executed directly, without its VMOV. R14 contains the return code.
    constexpr std::uint32_t returns = Trial::handler + 4, returnCode = 14;
    const auto readRegister = [&](std::uint32_t number) { return static_cast<std::uint32_t>(trial.core.readRegisterByIndex(number)); };
    // Sets or, with an empty function, removes the same action for all numbers of returns, of both
    // security states.
    const auto catchReturns = [&](const DebuggerImpl::Hit &hit) {
        for (std::uint32_t number = DebugUnitM::Returns; number < DebugUnitM::Returns + 2 * DebugUnitM::OfNonSecure; ++number)
            trial.machine.getCore().getDebugger().catchException(number, hit);
    };
    std::string course;
    // Notes the number and lets the core run on, so that catching doesn't disturb what follows.
    // The function refers to the local text, so it must be removed before this one returns.
    catchReturns([&course](std::uint32_t number) { return course += std::to_string(number) + '>', BreakpointAnswer::GoOn; });
    for (const User &user : {users[0], users[2]}) {
        course += (course.empty() ? "" : " ") + std::string{user.letter};
        trial.begin(user);
        trial.apply({{each + SHCSR, 15 << 16}});
        trial.apply(row.settings);
        // The pending exception is taken now, which makes the core fill R14 with a return code.
        trial.machine.run(1);
        // R4 gets 9 inside the handler. It shows afterwards whether the next handler sees this
        // value, the interrupted code's or a cleared register.
        trial.apply({{4, 9}, {returnCode, readRegister(returnCode) ^ row.changed}});
        // The state that counts is that of the handler, which can differ from the state of the
        // interrupted user.
        trial.core.setPC(returns + (trial.core.getSecurityState() == NonSecure ? Trial::nonSecure : 0));
        // Instead of resuming the interrupted code, the core goes on with the next pending
        // exception, or with the fault that a wrong return code causes.
        trial.machine.run(1);
        // In "S160>15N:F8:0:0:0", the return with number 160 is caught and Non-secure SysTick
        // follows. Its return code ends with F8, R4 is cleared because Secure code was
        // interrupted, and neither CFSR nor SFSR has a cause.
        course += std::to_string(trial.core.getExceptionNumber()) + (trial.core.getSecurityState() == Secure ? 'S' : 'N');
        for (const std::uint32_t value : {readRegister(returnCode) & 0xFF, readRegister(4), trial.read(CFSR) | trial.read(CFSR + ofNonSecure), trial.read(SFSR)})
            course += ':' + hex(value);
    }
    // Debuggers of this Trial stay for further rows, and the actions would refer to a text that no
    // longer exists.
    catchReturns({});
    return course;
}

// --- Counters

struct CounterRow {
    Model model;
    const char *name;
    // The offset of the register that is watched. It may also hold a flag, as DWT_FUNCTION0 does.
    std::uint32_t counter;
    Settings settings;
    std::string expected;
};

// Lists the users whose code makes the register change within ten instructions. has() isn't asked
// here, so the rows need a core with both security states.
std::string resultOf(Trial &trial, const CounterRow &row)
{
    std::string counts;
    for (const User &user : std::span(users).first(4)) {
        trial.begin(user);
        // Enables trace, and in the PMU event counter 0 and the cycle counter (bit 31). They don't
        // run before a row sets PMU_CTRL, and a row can turn trace off again with {DEMCR, 0}.
        trial.apply({{DEMCR, 1 << 24}, {PMU_EVTYPER0, 8}, {PMU_CNTENSET, 1u << 31 | 1}});
        trial.apply(row.settings);
        const std::uint32_t before = trial.read(row.counter);
        trial.machine.run(10);
        counts += trial.read(row.counter) != before ? std::string{user.letter} : "";
    }
    return counts;
}

// --- The simulation's debuggers

struct SimulationRow {
    Model model;
    const char *name;
    Settings settings;
    // With a value in "written" the register is written instead.
    std::uint32_t place, written; // 0: it is read
    std::string expected;
};

// Which bits of a register change when Secure software (S), an external debugger (D) or the simulation's debugger (X) reads or writes it
std::string resultOf(Trial &trial, const SimulationRow &row)
{
    std::string changes;
    // The first two are software and an external debugger, both with access to the Secure state;
    // the third is the source that Trial itself uses. All three look at the same prepared state,
    // which is made again for each.
    for (const User &user : {users[0], users[4], User{'X', Source::Debugger, Secure}}) {
        trial.begin(users[0]);
        trial.apply(row.settings);
        // Gives the hardware time to set its flags: a timer that reloads 3 passes zero and sets
        // its flag in bit 16.
        trial.machine.run(20);
        // This read and the one after the access come from the simulation's debugger. They must
        // have no side effects, or every change would be credited to them or hidden by them.
        const std::uint32_t before = trial.read(row.place);
        std::uint32_t value = 0;
        row.written ? trial.registers.write(row.place, 4, row.written, user.source, user.state) : trial.registers.read(row.place, 4, value, user.source, user.state);
        if (const std::uint32_t change = trial.read(row.place) ^ before)
            changes += (changes.empty() ? "" : " ") + std::string{user.letter} + ':' + hex(change);
    }
    return changes;
}

// Rows of each table begin with the model and a name, and end with what is expected.
template <class Row, std::size_t count>
void check(const Row (&rows)[count])
{
    // One machine per model, made when its first row comes and kept for the other rows. The
    // functions above therefore reset the core or undo their changes. A Trial contains references
    // to its own machine, and try_emplace() constructs it in place.
    std::map<Model, Trial> trials;
    for (const Row &row : rows)
        EXPECT_EQ(resultOf(trials.try_emplace(row.model, row.model).first->second, row), row.expected) << row.name << ", row " << &row - rows;
}

}

// The rows show for each register and setting which users can change it, and which of them see the
// change. For rows without a write they show what each user reads.
TEST(MProfilePermissions, EachSeesAndChangesItsOwnRegisters)
{
    check(registerRows);
}

// Rows combine the four inputs with the bits of DAUTHCTRL that replace them or that open
// applications. The same rights can come about in several ways: "1000" with DAUTHCTRL 3 ends like
// "1111", as software then grants invasive Secure debugging in place of "spiden".
TEST(MProfilePermissions, DebuggersNeedPermission)
{
    // DAUTHSTATUS has two bits for each right, 2 for "off" and 3 for "on". In "AF00AF" the low
    // byte AF is 10 10 11 11 in binary: both Secure rights are off, both Non-secure ones on.
    // Accordingly only N and n can be halted, and of the registers E2 is open. The byte at the top
    // has the same layout for applications.
    const DebugRow rows[] = {
        {Plovo, "1111", {}, "FF00FF S1:SSSSSSSS:imcwpOhFFi s1:SSSSSSSS:imcwpOhFFi N1:SSSSNSSS:imcwpOhFFi n1:SSSSNSSS:imcwpOhFFi"},
        {Plovo, "0000", {}, "AA00AA S0:--N--N-N: s0:--N--N-N: N0:--N--N-N:m n0:--N--N-N:m"},
        {Plovo, "1000", {}, "AF00AF S0:NNNNNNNN: s0:NNNNNNNN: N0:NNNNNNNN:imcwpOhE2i n0:NNNNNNNN:imcwpOhE2i"},
        {Plovo, "0100", {}, "AE00AE S0:-NNN-NNN: s0:-NNN-NNN: N0:-NNN-NNN:mcwpo n0:-NNN-NNN:mcwpo"},
        {Plovo, "0010", {}, "AA00AA S0:--N--N-N:m s0:--N--N-N:m N0:--N--N-N:m n0:--N--N-N:m"},
        {Plovo, "0001", {}, "AA00AA S0:--N--N-N: s0:--N--N-N: N0:--N--N-N:m n0:--N--N-N:m"},
        {Plovo, "1010", {}, "FF00FF S1:SSSSSSSS:imcwpOhFFi s1:SSSSSSSS:imcwpOhFFi N1:SSSSNSSS:imcwpOhFFi n1:SSSSNSSS:imcwpOhFFi"},
        {Plovo, "1001", {}, "EF00EF S0:NNNNNNNN:cwp s0:NNNNNNNN:cwp N0:NNNNNNNN:imcwpOhE2i n0:NNNNNNNN:imcwpOhE2i"},
        {Plovo, "0101", {}, "EE00EE S0:-NNN-NNN:cwp s0:-NNN-NNN:cwp N0:-NNN-NNN:mcwpo n0:-NNN-NNN:mcwpo"},
        {Plovo, "0110", {}, "EE00EE S0:-NNN-NNN:mcwpo s0:-NNN-NNN:mcwpo N0:-NNN-NNN:mcwpo n0:-NNN-NNN:mcwpo"},
        {Plovo, "1111", {{DAUTHCTRL, 1}}, "EF00EF S0:NNNNNNNN:cwp s0:NNNNNNNN:cwp N0:NNNNNNNN:imcwpOhE2i n0:NNNNNNNN:imcwpOhE2i"},
        {Plovo, "1111", {{DAUTHCTRL, 4}}, "FF00FF S1:SSSSSSSS:imcwpOhFFi s1:SSSSSSSS:imcwpOhFFi N1:SSSSNSSS:imcwpOhFFi n1:SSSSNSSS:imcwpOhFFi"},
        {Plovo, "1111", {{DAUTHCTRL, 5}}, "AF00AF S0:NNNNNNNN: s0:NNNNNNNN: N0:NNNNNNNN:imcwpOhE2i n0:NNNNNNNN:imcwpOhE2i"},
        {Plovo, "1000", {{DAUTHCTRL, 3}}, "FF00FF S1:SSSSSSSS:imcwpOhFFi s1:SSSSSSSS:imcwpOhFFi N1:SSSSNSSS:imcwpOhFFi n1:SSSSNSSS:imcwpOhFFi"},
        {Plovo, "1000", {{DAUTHCTRL, 12}}, "EF00EF S0:NNNNNNNN:cwp s0:NNNNNNNN:cwp N0:NNNNNNNN:imcwpOhE2i n0:NNNNNNNN:imcwpOhE2i"},
        {Plovo, "0100", {{DAUTHCTRL, 12}}, "EE00EE S0:-NNN-NNN:cwp s0:-NNN-NNN:cwp N0:-NNN-NNN:mcwpo n0:-NNN-NNN:mcwpo"},
        {Plovo, "0000", {{DAUTHCTRL, 15}}, "AA00AA S0:--N--N-N:m s0:--N--N-N:m N0:--N--N-N:m n0:--N--N-N:m"},
        {Plovo, "0000", {{DAUTHCTRL, 1 << 8}}, "AA00AA S0:--N--N-N:m s0:--N--N-N:m N0:--N--N-N:m n0:--N--N-N:m"},
        {Plovo, "0000", {{DAUTHCTRL, 1 << 9}}, "AA00AA S0:-nnnnnnn: s0:-nnnnnnn: N0:-nnnnnnn:m n0:-nnnnnnn:m"},
        {Plovo, "0000", {{DAUTHCTRL, 1 << 10}}, "FF00AA S0:--N--N-N: s5:ssssssss:cwpOh44 N0:--N--N-N:m n2:nnnnnnnn:mcwpOh42"},
        {Plovo, "0000", {{DAUTHCTRL + ofNonSecure, 1 << 9}}, "AA00AA S0:-nnnnnnn: s0:-nnnnnnn: N0:-nnnnnnn:m n0:-nnnnnnn:m"},
        {Plovo, "0000", {{DAUTHCTRL + ofNonSecure, 1 << 10}}, "AF00AA S0:--N--N-N: s0:--N--N-N: N0:--N--N-N:m n2:nnnnnnnn:mcwpOh42"},
        {Plovo, "1000", {{DAUTHCTRL, 1 << 10}}, "FF00AF S0:NNNNNNNN: s5:ssssssss:cwpOh66 N0:NNNNNNNN:imcwpOhE2i n0:NNNNNNNN:imcwpOhE2i"},
        {Plovo, "1010", {{DAUTHCTRL, 1 << 10}}, "FF00FF S1:SSSSSSSS:imcwpOhFFi s1:SSSSSSSS:imcwpOhFFi N1:SSSSNSSS:imcwpOhFFi n1:SSSSNSSS:imcwpOhFFi"},
        {Plovo, "1000", {{DAUTHCTRL + ofNonSecure, 1 << 10}}, "AF00AF S0:NNNNNNNN: s0:NNNNNNNN: N0:NNNNNNNN:imcwpOhE2i n0:NNNNNNNN:imcwpOhE2i"},
        {Plovo, "0100", {{DAUTHCTRL, 1 << 10}}, "FF00AE S0:-NNN-NNN: s5:ssssssss:cwpOh44 N0:-NNN-NNN:mcwpo n2:nnnnnnnn:mcwpOh42"},
        {Plovo, "0000", {{DAUTHCTRL, 12}, {DAUTHCTRL + ofNonSecure, 1 << 10}}, "AF00AA S0:--N--N-N: s0:--N--N-N:cwp N0:--N--N-N:m n2:nnnnnnnn:mcwpOh42"},
        {Plovo, "1111", {{DSCSR, 1}}, "FF00FF S1:SSSSNSSS:imcwpOhFFi s1:SSSSNSSS:imcwpOhFFi N1:SSSSNSSS:imcwpOhFFi n1:SSSSNSSS:imcwpOhFFi"},
        {Plovo, "1111", {{DSCSR, 3}}, "FF00FF S1:SSSSSSSS:imcwpOhFFi s1:SSSSSSSS:imcwpOhFFi N1:SSSSSSSS:imcwpOhFFi n1:SSSSSSSS:imcwpOhFFi"},
        {Plovo, "1000", {{each + CPACR, 0xF << 20}}, "AF00AF S0:NNNNNNNN: s0:NNNNNNNN: N0:NNNNNNNN:imcwpOhE2i n0:NNNNNNNN:imcwpOhE2i"},
        {Plovo, "0000", {{DAUTHCTRL, 1 << 10}, {each + CPACR, 0xF << 20}}, "FF00AA S0:--N--N-N: s5:ssssssss:cwpOh45 N0:--N--N-N:m n2:nnnnnnnn:mcwpOh42"},
        {Plovo, "1000", {{FPCCR, 0xC0000000}}, "AF00AF S0:NNNNNNNN: s0:NNNNNNNN: N0:NNNNNNNN:imcwpOhE3i n0:NNNNNNNN:imcwpOhE3i"},
        {Plovo, "0000", {{DAUTHCTRL, 1 << 10}, {each + CPACR, 0xF << 20}, {FPCCR, 0xC0000005}, {FPCCR + 4, 0x9000}}, "FF00AA S0:--N--N-N: s5:ssssssss:cwpOh44 N0:--N--N-N:m n2:nnnnnnnn:mcwpOh42"},
        {Single8, "1100", {}, "F000F S0:SSSSSSSS:imcwpOhF9i s0:SSSSSSSS:imcwpOhF9i"},
        {Single8, "0000", {}, "A000A S0:--S--S-S:m s0:--S--S-S:m"},
        {Single8, "0100", {}, "E000E S0:-SSS-SSS:mcwpo s0:-SSS-SSS:mcwpo"},
        {Single8, "0000", {{DAUTHCTRL, 1 << 10}}, "F000A S0:--S--S-S:m s2:ssssssss:mcwpOh40"},
        {Single8, "0000", {{DAUTHCTRL, 1 << 9}}, "A000A S0:-sssssss:m s0:-sssssss:m"},
    };
    check(rows);
}

TEST(MProfilePermissions, FloatingPointRegistersAreSavedForTheirOwner)
{
    // Bit 31 alone in FPCCR keeps the automatic saving but not its delay (bit 30), so the
    // registers are stored on entry. The 7 combines read-only for all with a ban on execution, as
    // the lowest bits of MPU_RBAR.
    constexpr std::uint32_t atOnce = 1u << 31, readOnly = 7;
    // An example is "Secure denies, at once": the entry to SVCall can't store the registers, so a
    // UsageFault (6) comes with cause 80000. Its handler uses the unit, too, and escalates to a
    // HardFault (3). The VMOV in there fails again, and the core locks up.
    const ExceptionRow rows[] = {
        {Plovo, "lazily", {}, "S>11S:4FD>0S:3 s>11S:4FF>0S:3 N>11N:429>0N:1 n>11N:42B>0N:1"},
        {Plovo, "without handlers of faults", {{each + SHCSR, 0}, {each + CPACR, 0}}, "S>11S:1D>3S:1D:C80000:H! s>11S:1F>3S:1F:C80000:H! N>11N:9>3S:9:c80000:H:C80000! n>11N:B>3S:B:c80000:H:C80000!"},
        {Plovo, "at once", {{FPCCR, atOnce}}, "S>11S>0S:3 s>11S>0S:3 N>11N>0N:1 n>11N>0N:1"},
        {Plovo, "all handlers are ready", {{DEMCR, 1 << 16}}, "S>11S:5FD>0S:3 s>11S:5FF>0S:3 N>11N:429>0N:1 n>11N:42B>0N:1"},
        {Plovo, "interrupts are masked", {{DEMCR, 1 << 16}, {State::IndexPrimask, 1}}, "S>3S:1D:H>0S:3 s>3S:1F:H>0S:3 N>3S:9:H>0N:1 n>3S:B:H>0N:1"},
        {Plovo, "Non-secure interrupts are masked", {{DEMCR, 1 << 16}, {State::IndexPrimask + State::IndexOfNonSecure, 1}}, "S>3S:1D:H>0S:3 s>3S:1F:H>0S:3 N>3S:9:H>0N:1 n>3S:B:H>0N:1"},
        {Plovo, "Secure denies", {{CPACR, 0}}, "S>11S:4FD>3S:4FD:C80000:H! s>11S:4FF>3S:4FF:C80000:H! N>11N:429>0N:1 n>11N:42B>0N:1"},
        {Plovo, "Secure denies, at once", {{CPACR, 0}, {FPCCR, atOnce}}, "S>6S:C80000>3S:H! s>6S:C80000>3S:H! N>11N>0N:1 n>11N>0N:1"},
        {Plovo, "Non-secure denies, at once", {{CPACR + ofNonSecure, 0}, {FPCCR, atOnce}}, "S>11S>0S:3 s>11S>0S:3 N>6N:c80000>3S:H n>6N:c80000>3S:H"},
        {Plovo, "kept by Secure", {{NSACR, 0}}, "S>11S:4FD>0S:3 s>11S:4FF>0S:3 N>6S:C80000>11N n>6S:C80000>11N"},
        {Plovo, "for privileged", {{each + CPACR, 5 << 20}, {FPCCR, atOnce}}, "S>11S>0S:3 s>6S:C80000>11S N>11N>0N:1 n>6N:c80000>11N"},
        {Plovo, "off", {{CPPWR, 1 << 20}}, "S>11S:4FD>3S:4FD:C80000:H! s>11S:4FF>3S:4FF:C80000:H! N>11N:429>3S:429:c80000:H:C80000! n>11N:42B>3S:42B:c80000:H:C80000!"},
        {Plovo, "off for Secure", {{CPPWR, 3 << 20}}, "S>11S:4FD>3S:4FD:C80000:H! s>11S:4FF>3S:4FF:C80000:H! N>11N:429>3S:429:C80000:H! n>11N:42B>3S:42B:C80000:H!"},
        {Plovo, "stack limit", {{each + State::IndexMspLimit, MProfileProgram::stackTop - 0x40}}, "S>6S:6FD:C100000>11S s>6S:6FF:C100000>11S N>6N:629:c100000>11N n>6N:62B:c100000>11N"},
        {Plovo, "stack limit, at once", {{each + State::IndexMspLimit, MProfileProgram::stackTop - 0x40}, {FPCCR, atOnce}}, "S>6S:C100000>11S s>6S:C100000>11S N>6N:c100000>11N n>6N:c100000>11N"},
        {Plovo, "protected stack, denied", {{each + MPU_RBAR, 0x1F000 | readOnly}, {each + MPU_RLAR, 0x1FFE1}, {each + MPU_CTRL, 5}, {FPCCR, atOnce}, {each + CPACR, 0}}, "S>4S:C10>3S:C80010:H! s>4S:C10>3S:C80010:H! N>4N:c10>3S:c80010:H:C80000! n>4N:c10>3S:c80010:H:C80000!"},
        {Plovo, "protected stack", {{each + MPU_RBAR, 0x1F000 | readOnly}, {each + MPU_RLAR, 0x1FFE1}, {each + MPU_CTRL, 5}}, "S>4S:4FD:C10:C30 s>4S:4FF:C10:C30 N>4N:429:c10:c30 n>4N:42B:c10:c30"},
        {Plovo, "protected stack, left by Secure code", {{each + MPU_RBAR, 0x1F000 | readOnly}, {each + MPU_RLAR, 0x1FFE1}, {each + MPU_CTRL, 5}, {FPCCR, 0xC0000005}, {FPCCR + 4, 0x9000}}, "S>4S:5:C10:F80>7S s>4S:5:C10:F80>7S N>4N:c10:F80>7S n>4N:c10:F80>7S"},
        {Plovo, "debuggers catch no access to the unit", {{DHCSR, 0xA05F0001}, {DEMCR, 1 << 5}, {each + CPACR, 0}, {FPCCR, atOnce}}, "S>6S:C80000 halts s>6S:C80000 halts N>6N:c80000 halts n>6N:c80000 halts"},
        {Plovo, "debuggers catch other faults", {{DHCSR, 0xA05F0001}, {DEMCR, 1 << 4}, {each + CPACR, 0}, {FPCCR, atOnce}}, "S>6S:C80000>3S:H! s>6S:C80000>3S:H! N>6N:c80000>3S:H:C80000! n>6N:c80000>3S:H:C80000!"},
        {Plovo, "debuggers catch no access to the unit, but in Secure code", {{DHCSR, 0xA05F0001}, {DEMCR, 1 << 5}, {DAUTHCTRL, 1}, {each + CPACR, 0}, {FPCCR, atOnce}}, "S>6S:C80000>3S:H! s>6S:C80000>3S:H! N>6N:c80000 halts n>6N:c80000 halts"},
        {Plovo, "left by Secure code", {{FPCCR, 0xC0000005}, {FPCCR + 4, 0x9000}}, "S>7S:5:F80>11S s>7S:5:F80>11S N>7S:F80>11N n>7S:F80>11N"},
        {Plovo, "Secure code has changed the other state's CONTROL", {{State::IndexControl + State::IndexOfNonSecure, 4}}, "S>11S:4FD>0S:3 s>11S:4FF>0S:3 N>11N:429>0N:1 n>11N:429>0N:1"},
        {Plovo, "by the handler alone", {{State::IndexControl, 0}}, "S>11S>0S:0 s>11S>0S:0 N>11N>0N:0 n>11N>0N:0"},
        {Plovo, "cleared by the return", {{FPCCR, 0xD0000000}}, "S>11S:4FD>0S:3 s>11S:4FF>0S:3 N>11N:429>0N:1 n>11N:42B>0N:1"},
        {Plovo, "debuggers catch SecureFaults", {{DHCSR, 0xA05F0001}, {DEMCR, 1 << 11}, {FPCCR, 0xC0000005}, {FPCCR + 4, 0x9000}}, "S>7S:5:F80 halts s>7S:5:F80 halts N>7S:F80 halts n>7S:F80 halts"},
        {Plovo, "lazily, which Secure code alone can change", {{FPCCR, 0xE0000000}, {FPCCR + ofNonSecure, atOnce}}, "S>11S:4FD>0S:3 s>11S:4FF>0S:3 N>11N:429>0N:1 n>11N:42B>0N:1"},
        {Single8, "lazily", {}, "S>11S:479>0S:1 s>11S:47B>0S:1"},
        {Single8, "at once", {{FPCCR, atOnce}}, "S>11S>0S:1 s>11S>0S:1"},
        {Single8, "all handlers are ready", {{DEMCR, 1 << 16}}, "S>11S:579>0S:1 s>11S:57B>0S:1"},
        {Single8, "interrupts are masked", {{DEMCR, 1 << 16}, {State::IndexPrimask, 1}}, "S>3S:19:H>0S:1 s>3S:1B:H>0S:1"},
        {Single8, "denied", {{CPACR, 0}}, "S>11S:479>3S:479:C80000:H! s>11S:47B>3S:47B:C80000:H!"},
        {Single8, "denied at once", {{CPACR, 0}, {FPCCR, atOnce}}, "S>6S:C80000>3S:H! s>6S:C80000>3S:H!"},
        {Single8, "for privileged", {{CPACR, 5 << 20}}, "S>11S:479>0S:1 s>11S:47B:C80000>6S"},
        {Single7, "lazily", {}, "S>11S:79>0S:1 s>11S:7B>0S:1"},
        {Single7, "at once", {{FPCCR, atOnce}}, "S>11S>0S:1 s>11S>0S:1"},
        {Single7, "all handlers are ready", {{DEMCR, 1 << 16}}, "S>11S:179>0S:1 s>11S:17B>0S:1"},
        {Single7, "interrupts are masked", {{DEMCR, 1 << 16}, {State::IndexPrimask, 1}}, "S>3S:19:H>0S:1 s>3S:1B:H>0S:1"},
        {Single7, "denied", {{CPACR, 0}}, "S>11S:79>3S:79:C80000:H! s>11S:7B>3S:7B:C80000:H!"},
        {Single7, "denied at once", {{CPACR, 0}, {FPCCR, atOnce}}, "S>6S:C80000>3S:H! s>6S:C80000>3S:H!"},
        {Single7, "protected stack, denied", {{MPU_RBAR, 0x1F000}, {MPU_RLAR, 6 << 24 | 11 << 1 | 1}, {MPU_CTRL, 5}, {FPCCR, atOnce}, {CPACR, 0}}, "S>4S:C10>3S:C80010:H! s>4S:C10>3S:C80010:H!"},
        {Single7, "for privileged", {{CPACR, 5 << 20}}, "S>11S:79>0S:1 s>11S:7B>6S:C80000"},
    };
    check(rows);
}

TEST(MProfilePermissions, MemoryIsOpenToThoseThatItIsFor)
{
    // TT answers with bits for the regions found and the rights: 4D is 1001101 in binary, which is
    // Secure memory that can be read and written, with a valid MPU region. 3F lacks the bit for
    // Secure memory and has those for Non-secure access and for a valid SAU region. Without an MPU
    // region, 3F becomes 3E.
    const MemoryRow rows[] = {
        {Plovo, "Secure", 0, 2, {}, "S:rwx+SS+4D+4D s:rwx+SS+40+40 N:777+--+D+D n:777+--+0+0"},
        {Plovo, "Non-secure", 1, 2, {}, "S:rw7+NN+3F+3F s:rw7+NN+2+2 N:rwx+NN+D+D n:rwx+NN+0+0"},
        {Plovo, "callable", 3, 2, {}, "S:rwx+SS+4F+4F s:rwx+SS+42+42 N:77x+--+D+D n:77x+--+0+0"},
        {Plovo, "for privileged software", 1, 0, {}, "S:rw7+NN+3F+3 s:447+--+2+2 N:rwx+NN+D+1 n:444+--+0+0"},
        {Plovo, "Secure, for privileged software", 0, 0, {}, "S:rwx+SS+4D+41 s:444+--+40+40 N:777+--+D+1 n:777+--+0+0"},
        {Plovo, "read-only", 1, 6, {}, "S:r47+NN+17+17 s:r47+N-+2+2 N:r4x+NN+5+5 n:r4x+N-+0+0"},
        {Plovo, "read-only for privileged software", 1, 4, {}, "S:r47+NN+17+3 s:447+--+2+2 N:r4x+NN+5+1 n:444+--+0+0"},
        {Plovo, "no code", 1, 3, {}, "S:rw7+NN+3F+3F s:rw7+NN+2+2 N:rw4+NN+D+D n:rw4+NN+0+0"},
        {Plovo, "no code, Secure", 0, 3, {}, "S:rw4+SS+4D+4D s:rw4+SS+40+40 N:777+--+D+D n:777+--+0+0"},
        {Plovo, "all memory is Non-secure", 0, 2, {{SAU_CTRL, 2}}, "S:773+NN+3D+3D s:773+NN+0+0 N:rwx+NN+D+D n:rwx+NN+0+0"},
        {Plovo, "no attribution", 1, 2, {{SAU_CTRL, 0}}, "S:rwx+SS+4D+4D s:rwx+SS+40+40 N:773+--+D+D n:773+--+0+0"},
        {Plovo, "background", 1, 2, {{each + MPU_RLAR, 0}}, "S:rw7+NN+3E+2 s:447+--+2+2 N:rwx+NN+C+0 n:444+--+0+0"},
        {Plovo, "no background", 1, 2, {{each + MPU_RLAR, 0}, {each + MPU_CTRL, 1}}, "S:447+NN+2+2 s:447+--+2+2 N:444+NN+0+0 n:444+--+0+0"},
        {Plovo, "no protection", 1, 2, {{each + MPU_CTRL, 0}}, "S:rw7+NN+3E+3E s:rw7+NN+2+2 N:rwx+NN+C+C n:rwx+NN+0+0"},
        {Plovo, "two regions", 1, 2, {{each + MPU_RNR, 2}, {each + MPU_RBAR, 0x30002}, {each + MPU_RLAR, 0x30FE1}}, "S:447+NN+2+2 s:447+--+2+2 N:444+NN+0+0 n:444+--+0+0"},
        {Plovo, "two attributions", 1, 2, {{SAU_RNR, 2}, {SAU_RBAR, 0x30000}, {SAU_RLAR, 0x30FE1}}, "S:rwx+SS+4D+4D s:rwx+SS+40+40 N:777+--+D+D n:777+--+0+0"},
        {Plovo, "privileged execute-never", 1, 2, {{each + MPU_RLAR, 0x30FF1}}, "S:rw7+NN+3F+3F s:rw7+NN+2+2 N:rw4+NN+D+D n:rwx+NN+0+0"},
        {Single8, "open", 1, 2, {}, "S:rwx+SS+D+D s:rwx+SS+0+0"},
        {Single8, "for privileged software", 0, 0, {}, "S:rwx+SS+D+1 s:444+--+0+0"},
        {Single8, "read-only", 0, 6, {}, "S:r4x+SS+5+5 s:r4x+S-+0+0"},
        {Single8, "no code", 0, 3, {}, "S:rw4+SS+D+D s:rw4+SS+0+0"},
    };
    check(rows);
}

TEST(MProfilePermissions, InstructionsEndAsTheirUserMay)
{
    // Many rows come again with access to the unit denied, which shows what is checked first. For
    // "VSTR FPCXTS" with CPACR 0, Secure code gets cause 80000 (no access), but Non-secure code
    // still 10000 (undefined). For "LDR where nothing answers", S gets a BusFault, while N already
    // fails with a SecureFault, as the address isn't attributed to it.
    const InstructionRow rows[] = {
        {Plovo, "VSTR VPR", {0xEDC4, 0x8F80}, {}, "S- s- N- n-"},
        {Plovo, "VLDR VPR", {0xEDD4, 0x8F80}, {}, "S- s- N- n-"},
        {Plovo, "VSTR FPCXTNS", {0xEDC4, 0xCF80}, {}, "S- s- N6:10000 n6:10000"},
        {Plovo, "VLDR FPCXTNS", {0xEDD4, 0xCF80}, {}, "S- s- N6:10000 n6:10000"},
        {Plovo, "VSTR FPCXTS", {0xEDC4, 0xEF80}, {}, "S- s- N6:10000 n6:10000"},
        {Plovo, "VLDR FPCXTS", {0xEDD4, 0xEF80}, {}, "S- s- N6:10000 n6:10000"},
        {Plovo, "VSTR FPSCR", {0xED84, 0x2F80}, {}, "S- s- N- n-"},
        {Plovo, "VMRS FPCXTNS", {0xEEFE, 0x0A10}, {}, "S- s- N6:10000 n6:10000"},
        {Plovo, "VMRS FPCXTS", {0xEEFF, 0x0A10}, {}, "S- s- N6:10000 n6:10000"},
        {Plovo, "VMRS VPR", {0xEEFC, 0x0A10}, {}, "S- s6:10000 N- n6:10000"},
        {Plovo, "VSCCLRM", {0xEC9F, 0x0A01}, {}, "S- s- N6:10000 n6:10000"},
        {Plovo, "VLSTM", {0xEC24, 0x0A00}, {}, "S- s- N6:10000 n6:10000"},
        {Plovo, "VLLDM", {0xEC34, 0x0A00}, {}, "S- s- N6:10000 n6:10000"},
        {Plovo, "VMOV", {0xEE00, 0x0A10}, {}, "S- s- N- n-"},
        {Plovo, "BXNS", {0x4724, 0xBF00}, {}, "S- s- N6:10000 n6:10000"},
        {Plovo, "BLXNS", {0x47A4, 0xBF00}, {}, "S- s- N6:10000 n6:10000"},
        {Plovo, "SG", {0xE97F, 0xE97F}, {}, "S- s- N- n-"},
        {Plovo, "TT", {0xE844, 0xF000}, {}, "S- s- N- n-"},
        {Plovo, "TTA", {0xE844, 0xF080}, {}, "S- s- N6:10000 n6:10000"},
        {Plovo, "BKPT", {0xBE00, 0xBF00}, {}, "S3 s3 N3 n3"},
        {Plovo, "SVC", {0xDF00, 0xBF00}, {}, "S11 s11 N11 n11"},
        {Plovo, "MRC", {0xEE10, 0x0010}, {}, "S6:80000 s6:80000 N6:80000 n6:80000"},
        {Plovo, "VSTR VPR", {0xEDC4, 0x8F80}, {{each + CPACR, 0}}, "S6:80000 s6:80000 N6:80000 n6:80000"},
        {Plovo, "VSTR FPCXTNS", {0xEDC4, 0xCF80}, {{CPACR, 0}}, "S- s- N6:10000 n6:10000"},
        {Plovo, "VSTR FPCXTS", {0xEDC4, 0xEF80}, {{CPACR, 0}}, "S6:80000 s6:80000 N6:10000 n6:10000"},
        {Plovo, "VSTR FPSCR", {0xED84, 0x2F80}, {{each + CPACR, 0}}, "S6:80000 s6:80000 N6:80000 n6:80000"},
        {Plovo, "VMRS FPCXTNS", {0xEEFE, 0x0A10}, {{CPACR, 0}}, "S- s- N6:10000 n6:10000"},
        {Plovo, "VMRS FPCXTS", {0xEEFF, 0x0A10}, {{CPACR, 0}}, "S6:80000 s6:80000 N6:10000 n6:10000"},
        {Plovo, "VSCCLRM", {0xEC9F, 0x0A01}, {{CPACR, 0}}, "S- s- N6:10000 n6:10000"},
        {Plovo, "VLSTM", {0xEC24, 0x0A00}, {{CPACR, 0}}, "S- s- N6:10000 n6:10000"},
        {Plovo, "VLLDM", {0xEC34, 0x0A00}, {{CPACR, 0}}, "S- s- N6:10000 n6:10000"},
        {Plovo, "VMOV", {0xEE00, 0x0A10}, {{each + CPACR, 0}}, "S6:80000 s6:80000 N6:80000 n6:80000"},
        {Plovo, "VSCCLRM of registers that aren't there", {0xECDF, 0xFA10}, {{each + CPACR, 0}}, "S6:80000 s6:80000 N6:10000 n6:10000"},
        {Plovo, "MRS SP_NS", {0xF3EF, 0x8598}, {}, "S- s- N- n-"},
        {Padwin, "SVC below the limit of the stack", {0xDF00, 0xBF00}, {{each + State::IndexMspLimit, MProfileProgram::stackTop}}, "S3 s3 N11 n11"},
        {Plovo, "VLSTM", {0xEC24, 0x0A00}, {{State::IndexControl, 12}}, "S- s- N6:10000 n6:10000"},
        {Plovo, "VLLDM", {0xEC34, 0x0A00}, {{State::IndexControl, 12}}, "S- s- N6:10000 n6:10000"},
        {Plovo, "VMOV", {0xEE00, 0x0A10}, {{NSACR, 0}}, "S- s- N6:80000 n6:80000"},
        {Plovo, "VLSTM", {0xEC24, 0x0A00}, {{State::IndexControl, 12}, {4, 0x9004}}, "S6:1000000 s6:1000000 N6:10000 n6:10000"},
        {Plovo, "VLSTM", {0xEC24, 0x0A00}, {{State::IndexControl, 12}, {FPCCR, 0xC0000005}, {FPCCR + 4, 0x9000}}, "S7:80 s7:80 N6:10000 n6:10000"},
        {Plovo, "VLLDM", {0xEC34, 0x0A00}, {{State::IndexControl, 12}, {4, 0x9004}}, "S6:1000000 s6:1000000 N6:10000 n6:10000"},
        {Plovo, "VLLDM", {0xEC34, 0x0A00}, {{State::IndexControl, 12}, {FPCCR, 0xC0000005}, {FPCCR + 4, 0x9000}}, "S- s- N6:10000 n6:10000"},
        {Plovo, "VLLDM", {0xEC34, 0x0A00}, {{State::IndexControl, 12}, {FPCCR, 0xC0000005}, {FPCCR + 4, 0x9000}, {4, 0x9004}}, "S- s- N6:10000 n6:10000"},
        {Plovo, "VMOV, another state's registers wait for Secure memory", {0xEE00, 0x0A10}, {{FPCCR, 0xC0000080}, {FPCCR + ofNonSecure, 0xC0000001}, {FPCCR + ofNonSecure + 4, 0x9000}}, "S7:60 s7:60 N7:60 n7:60"},
        {Plovo, "... when SecureFaults couldn't be taken", {0xEE00, 0x0A10}, {{FPCCR, 0xC0000040}, {FPCCR + ofNonSecure, 0xC0000041}, {FPCCR + ofNonSecure + 4, 0x9000}}, "S3 s3 N3 n3"},
        {Plovo, "VMOV, an application's registers wait for a closed place, when BusFaults couldn't be taken", {0xEE00, 0x0A10}, {{FPCCR, 0xC0000087}, {FPCCR + 4, 0xE000E100}}, "S3:2000 s3:2000 N3:2000 n3:2000"},
        {Single8, "VSTR FPCXTNS", {0xEDC4, 0xCF80}, {}, "S6:10000 s6:10000"},
        {Single8, "VSTR FPCXTS", {0xEDC4, 0xEF80}, {}, "S6:10000 s6:10000"},
        {Single8, "VLSTM", {0xEC24, 0x0A00}, {}, "S6:10000 s6:10000"},
        {Single8, "BXNS", {0x4724, 0xBF00}, {}, "S6:10000 s6:10000"},
        {Single8, "SG", {0xE97F, 0xE97F}, {}, "S- s-"},
        {Single8, "TTA", {0xE844, 0xF080}, {}, "S6:10000 s6:10000"},
        {Single8, "BKPT", {0xBE00, 0xBF00}, {}, "S3 s3"},
        {Plovo, "BKPT", {0xBE00, 0xBF00}, {{DEMCR, 1 << 16}}, "S12 s12 N12 n12"},
        {Plovo, "BKPT, the monitor is for applications", {0xBE00, 0xBF00}, {{DEMCR, 1 << 21}}, "S3 s12 N3 n12"},
        {Plovo, "BKPT", {0xBE00, 0xBF00}, {{DEMCR, 1 << 16}, {State::IndexPrimask, 1}}, "S3 s3 N3 n3"},
        {Plovo, "BKPT", {0xBE00, 0xBF00}, {{State::IndexFaultmask, 1}}, "S! s! N! n!"},
        {Plovo, "LDR where nothing answers", {0x6825, 0xBF00}, {{4, 0x60000000}}, "S5:8200 s5:8200 N7:48 n7:48"},
        {Plovo, "LDR where nothing answers", {0x6825, 0xBF00}, {{4, 0x60000000}, {CCR, 1 << 8}}, "S5:8200 s5:8200 N7:48 n7:48"},
        {Plovo, "LDR where nothing answers", {0x6825, 0xBF00}, {{4, 0x60000000}, {CCR, 1 << 8}, {State::IndexFaultmask, 1}}, "S-:8200 s-:8200 N! n!"},
        {Plovo, "LDR where nothing answers", {0x6825, 0xBF00}, {{4, 0x60000000}, {CCR, 1 << 8}, {SHCSR, 4}}, "S-:8200 s-:8200 N! n!"},
        {Plovo, "NOP while an NMI is pending", {0xBF00, 0xBF00}, {{AIRCR, 0x05FA2000}, {State::IndexFaultmask, 1}, {ICSR, 1u << 31}}, "S- s- N- n-"},
        {Plovo, "NOP while an NMI is pending", {0xBF00, 0xBF00}, {{AIRCR, 0x05FA2000}, {State::IndexFaultmask + State::IndexOfNonSecure, 1}, {ICSR, 1u << 31}}, "S2 s2 N2 n2"},
        {Plovo, "LDR where nothing answers", {0x6825, 0xBF00}, {{4, 0x60000000}, {SAU_RNR, 2}, {SAU_RBAR, 0x60000000}, {SAU_RLAR, 0x60000001}, {AIRCR, 0x05FA2000}, {each + CCR, 1 << 8}, {SHCSR + ofNonSecure, 4}}, "S!:8200 s!:8200 N-:8200 n-:8200"},
        {Plovo, "NOP while a HardFault of the Non-secure state is pending", {0xBF00, 0xBF00}, {{AIRCR, 0x05FA2000}, {SHCSR + ofNonSecure, 1 << 21}}, "S3 s3 N3 n3"},
        {Plovo, "BKPT", {0xBE00, 0xBF00}, {{State::IndexFaultmask + State::IndexOfNonSecure, 1}}, "S3 s3 N3 n3"},
        {Plovo, "VMRS of a register that isn't there", {0xEEF3, 0x0A10}, {{each + CPACR, 0}}, "S6:80000 s6:80000 N6:80000 n6:80000"},
        {Plovo, "LDR unaligned", {0x6825, 0xBF00}, {{4, 0x19001}, {each + CCR, 1 << 3}}, "S6:1000000 s6:1000000 N6:1000000 n6:1000000"},
        {Plovo, "BX to a function's return code", {0x4720, 0xBF00}, {{4, 0xFEFFFFFF}}, "S6:40000 s6:40000 N6:40000 n6:40000"},
        {Single8, "BX to a function's return code", {0x4720, 0xBF00}, {{4, 0xFEFFFFFF}}, "S- s-"},
        {Plovo, "UDIV by zero", {0xFBB4, 0xF5F6}, {{6, 0}, {each + CCR, 1 << 4}}, "S6:2000000 s6:2000000 N6:2000000 n6:2000000"},
        {Plovo, "LDRT of privileged memory", {0xF854, 0x5E00}, {{each + MPU_RBAR, 0x9000}, {each + MPU_RLAR, 0x1AFE1}, {each + MPU_CTRL, 5}}, "S4:82 s4:11 N4:82 n4:11"},
    };
    check(rows);
}

TEST(MProfilePermissions, SecureCodeKeepsFloatingPointOfItsCallerApart)
{
    // FPCA and SFPA in CONTROL: the unit has been used, and Secure code has used it. A caller that
    // used it before Secure code did is thus "used" without "bySecure".
    constexpr std::uint32_t control = State::IndexControl, used = 4, bySecure = 8;
    constexpr std::array<std::uint16_t, 2> readCallers{0xEEFE, 0x5A10}, writeCallers{0xEEEE, 0x5A10}, clear{0xEC9F, 0x0A01}; // vmrs r5, fpcxtns; vmsr fpcxtns, r5; vscclrm {s0, vpr}
    // With "the caller has", reading FPCXTNS yields the caller's status C00000 and leaves the
    // Non-secure default, 1040000, in FPSCR. With "so has Secure code", R5 is 80C00000: bit 31
    // stores SFPA next to the status, which itself stays.
    const ContextRow rows[] = {
        {Plovo, "VMRS FPCXTNS, the caller hasn't used the unit", readCallers, {}, "1040000 C00000 7 0"},
        {Plovo, "VMRS FPCXTNS, the caller has", readCallers, {{control, used}}, "C00000 1040000 7 1"},
        {Plovo, "VMRS FPCXTNS, so has Secure code", readCallers, {{control, used | bySecure}}, "80C00000 C00000 7 3"},
        {Plovo, "VMRS FPCXTNS, nobody notes who has", readCallers, {{FPCCR + ofNonSecure, 0}}, "C00000 1040000 7 0"},
        {Plovo, "VMSR FPCXTNS, the caller hasn't used the unit", writeCallers, {}, "80400000 C00000 7 0"},
        {Plovo, "VMSR FPCXTNS, the caller has", writeCallers, {{control, used}}, "80400000 400000 7 3"},
        {Plovo, "VSCCLRM, Secure code hasn't used the unit", clear, {}, "80400000 C00000 7 0"},
        {Plovo, "VSCCLRM, Secure code has", clear, {{control, used | bySecure}}, "80400000 C00000 0 3"},
        {Plovo, "VSCCLRM, nobody notes who has", clear, {{FPCCR, 0}}, "80400000 C00000 0 0"},
        {Plovo, "VMOV, the caller has used the unit", {0xEE00, 0x5A10}, {{control, used}}, "80400000 40000 80400000 3"},
        {Plovo, "VLDR FPSCR, nobody notes who has", {0xED94, 0x2F80}, {{FPCCR, 0}, {4, 0x700}}, "80400000 2F800094 7 0"},
        {Plovo, "VLSTM", {0xEC24, 0x0A00}, {{control, used | bySecure}, {4, 0x9000}}, "80400000 C00000 7 2"},
        {Plovo, "VLSTM, at once", {0xEC24, 0x0A00}, {{control, used | bySecure}, {4, 0x9000}, {FPCCR, 1u << 31}}, "80400000 40000 0 2"},
        {Plovo, "SVC, the handler has used the unit", {0xDF00, 0xE7FE}, {{0, 9}}, "80400000 40000 9 0"},
        {Plovo, "SVC, the return clears the unit", {0xDF00, 0xE7FE}, {{0, 9}, {FPCCR, 0xD0000000}}, "80400000 40000 0 0"},
        {Plovo, "return from a function", {0x4720, 0xE7FE}, {{4, 0xFEFFFFFF}, {control, used | bySecure}}, "80400000 C00000 7 1"},
        {Plovo, "call of a function", {0x47A4, 0xE7FE}, {{4, Trial::nonSecure + Trial::handler + 4}, {control, used}}, "80400000 C00000 7 1"},
        {Plovo, "call of a function, Secure code has used the unit", {0x47A4, 0xE7FE}, {{4, Trial::nonSecure + Trial::handler + 4}, {control, used | bySecure}}, "80400000 C00000 7 3"},
    };
    check(rows);
}

// A handler finds the state's own status on the stack, and can't have the return change more than that.
TEST(MProfilePermissions, NonSecureCodeHasNoSecureFloatingPoint)
{
    // The saved status is the eighth word of the basic frame, hence at 7 * 4 = 28. Bit 20 of this
    // word stands for SFPA when a return restores CONTROL.
    constexpr std::uint32_t status = 28, bySecure = 8, inStatus = 1 << 20;
    Trial trial(Plovo);
    trial.begin(users[2]);
    // SFPA is set although Non-secure code runs, which this code couldn't do itself. FPCA stays 0,
    // so the frame has no floating-point registers.
    trial.apply({{State::IndexControl, bySecure}, {FPCCR + ofNonSecure, 0}}); // by a debugger
    // Moves on to the SVC, past the first branch and the VMOV, since VMOV would use the unit.
    trial.core.setPC(trial.core.getCurrentPC() + 6);
    trial.machine.run(1);
    ASSERT_EQ(trial.core.getExceptionNumber(), 11u);
    // R13 is the stack pointer of the handler, which points to the frame right after entry.
    const std::uint64_t place = trial.core.readRegisterByIndex(13) + status;
    std::uint32_t word = 0;
    trial.machine.read(place, &word, sizeof word);
    EXPECT_EQ(word & inStatus, 0u);
    // Plays a handler that forges the bit in the frame before it returns.
    word |= inStatus;
    trial.machine.write(place, &word, sizeof word);
    trial.core.setPC(Trial::nonSecure + Trial::handler + 4); // bx lr
    trial.machine.run(1);
    EXPECT_EQ(trial.core.getExceptionNumber(), 0u);
    EXPECT_EQ(trial.core.readRegisterByIndex(State::IndexControl) & bySecure, 0u);
}

TEST(MProfilePermissions, AddressesOfFaultsAreForThoseWhoHandleThem)
{
    // One MPU region covers the program and the stack up to 0x1FFFF. With MPU_CTRL at 1 there is
    // no background map, so the load from 0x60000000 is a MemManage fault even for privileged
    // software.
    const Settings protection{{each + MPU_RBAR, 0}, {each + MPU_RLAR, 0x1FFE1}, {each + MPU_CTRL, 1}};
    // Writes to AIRCR need the key 0x05FA in the upper half; bit 13 (0x2000) hands BusFaults to
    // the Non-secure state. Rows that write CFSR or SFSR set a cause before the load, to show
    // whether the new address may replace one that a handler hasn't read yet.
    const FaultAddressRow rows[] = {
        {Plovo, "nothing answers", {}, "S:MBF+B N:MBF+B"},
        {Plovo, "nothing answers, and the Non-secure state handles that", {{AIRCR, 0x05FA2000}}, "S:mB+B N:mB+B"},
        {Plovo, "protected memory", protection, "S:MBF+M N:mB+m"},
        {Plovo, "Secure memory", {{SAU_RLAR, 0}}, "S:MBF+B N:MBF+F"},
        {SharingSarn, "protected memory while BFAR is valid", with(protection, {{CFSR, 1 << 9}}), "S:MBF+M N:"},
        {SharingSarn, "protected memory while BFAR of the Secure state is valid", with(protection, {{AIRCR, 0x05FA0000}, {CFSR, 1 << 9}}), "S: N:mB+m"},
        {SharingSarn, "protected memory while MMFAR is valid", with(protection, {{CFSR, 1 << 1}}), "S: N:"},
        {SharingSarn, "protected memory while MMFAR of the Non-secure state is valid", with(protection, {{CFSR + ofNonSecure, 1 << 1}}), "S:MBF+M N:"},
        {SharingSarn, "protected memory while SFAR is valid", with(protection, {{SFSR, 1 << 6}}), "S: N:mB+m"},
        {SharingSarn, "Secure memory while MMFAR is valid", {{SAU_RLAR, 0}, {CFSR, 1 << 1}}, "S: N:"},
        {Sarn, "nothing answers, and the registers are separate", {}, "S:B+B N:B+B"},
        {Sarn, "Secure memory, and the registers are separate", {{SAU_RLAR, 0}}, "S:B+B N:F+F"},
        {Single7, "protected memory while BFAR is valid", {{MPU_RBAR, 0}, {MPU_RLAR, 6 << 24 | 16 << 1 | 1}, {MPU_CTRL, 1}, {CFSR, 1 << 9}}, "S:"},
    };
    check(rows);
}

TEST(MProfilePermissions, ReturnCodesBelongToTheirState)
{
    // Both have the same priority, so PendSV (14) comes before SysTick (15), which then follows
    // the return.
    constexpr std::uint32_t pendSv = 1 << 28, both = pendSv | 1 << 26; // with SysTick, which comes later
    // Bit 0 of a return code says that the exception was taken to the Secure state. Bit 5 tells
    // how registers were stacked, namely whether the additional ones are left to be saved.
    constexpr std::uint32_t fromSecure = 1, withoutHidden = 1 << 5;
    // False claims by Non-secure handlers end in a SecureFault (7) with cause 4 in SFSR. In the
    // last row SHCSR is overwritten as a whole and UsageFaults lose their handler, so the wrong
    // return, cause 40000 in CFSR, becomes a HardFault.
    const ReturnRow rows[] = {
        {Pindro, "another exception follows", {{ICSR, both}}, 0, "S149>15S:F9:9:0:0 N149>15S:B9:9:0:0"},
        {Pindro, "another Non-secure exception follows", {{ICSR + ofNonSecure, both}}, 0, "S160>15N:F8:0:0:0 N160>15N:B8:9:0:0"},
        {Pindro, "a Non-secure handler claims to be Secure", {{ICSR + ofNonSecure, pendSv}}, fromSecure, "S160>7S:D9:0:0:4 N160>7S:B9:9:0:4"},
        {Pindro, "a Non-secure handler claims that registers are hidden", {{ICSR + ofNonSecure, pendSv}}, withoutHidden, "S160>7S:D9:0:0:4 N160>7S:99:9:0:4"},
        {Pindro, "the Secure handler of a SecureFault claims to be Non-secure", {{SHCSR, 1 << 20 | 1 << 19}}, fromSecure, "S146>3S:D9:0:40000:0 N146>3S:B9:9:40000:0"},
    };
    check(rows);
}

// The DebugMonitor belongs to the Non-secure state unless Secure code is open to debuggers.
TEST(MProfilePermissions, TraceToolsKnowWhoseMonitorStops)
{
    // Bit 0 of DAUTHCTRL makes the register decide about Secure debugging instead of the input; as
    // the bit beside it is 0, the answer is no.
    constexpr std::uint32_t raised = 0, monitorEnable = 1 << 16, closesSecure = 1;
    constexpr std::uint16_t breakpoint = 0xBE00;
    Trial trial(Plovo);
    std::vector<std::uint64_t> states;
    // The listener refers to "states", which is declared before it and so outlives it. Just the
    // phase in which an exception is raised counts; others would add further entries.
    const host::TraceListener listener(*trial.machine.getCore().getTraceRegistry().FindTraceSource("INFO_EXCEPTION_REASON"), [&](const host::TraceEvent &event) {
        if (event.number("PHASE") == raised)
            states.push_back(event.number("SecurityState"));
    });
    // Non-secure code hits the breakpoint in both rounds. What differs is whether Secure code is
    // open to debuggers, and this alone decides the state of the DebugMonitor.
    for (const std::uint32_t authentication : {0u, closesSecure}) {
        trial.begin(users[2]);
        trial.machine.write(trial.core.getCurrentPC(), &breakpoint, sizeof breakpoint);
        trial.apply({{DAUTHCTRL, authentication}, {DEMCR, monitorEnable}});
        trial.machine.run(1);
    }
    // Comparing the whole list also checks that each breakpoint raised exactly one exception.
    EXPECT_EQ(states, (std::vector<std::uint64_t>{Secure, NonSecure}));
}

TEST(MProfilePermissions, CountersHideWhatIsClosed)
{
    // For "a match", the comparator has the address of the Secure copy of the program. Non-secure
    // users execute theirs 0x10000 higher and can't match it, hence "Ss". The rows about cycles of
    // Non-secure code set bits that stop the counters in Secure code.
    const CounterRow rows[] = {
        {Plovo, "events", PMU_EVCNTR0, {{PMU_CTRL, 1}}, "SsNn"},
        {Plovo, "events without trace", PMU_EVCNTR0, {{PMU_CTRL, 1}, {DEMCR, 0}}, ""},
        {Plovo, "events, Secure code is closed", PMU_EVCNTR0, {{PMU_CTRL, 1}, {DAUTHCTRL, 5}}, "Nn"},
        {Plovo, "cycles", PMU_CCNTR, {{PMU_CTRL, 1}}, "SsNn"},
        {Plovo, "cycles without trace", PMU_CCNTR, {{PMU_CTRL, 1}, {DEMCR, 0}}, ""},
        {Plovo, "cycles of Non-secure code", PMU_CCNTR, {{PMU_CTRL, 1 | 1 << 5}}, "Nn"},
        {Plovo, "cycles, by DWT", DWT_CYCCNT, {{DWT_CTRL, 1}}, "SsNn"},
        {Plovo, "cycles without trace, by DWT", DWT_CYCCNT, {{DWT_CTRL, 1}, {DEMCR, 0}}, ""},
        {Plovo, "cycles of exceptions, by DWT", 0x100C, {{DWT_CTRL, 1 << 18}, {ICSR, 1 << 28}}, "SsNn"},
        {Plovo, "cycles of exceptions, by DWT, Secure code is closed", 0x100C, {{DWT_CTRL, 1 << 18}, {ICSR, 1 << 28}, {DAUTHCTRL, 5}}, ""},
        {Plovo, "cycles of exceptions without trace, by DWT", 0x100C, {{DWT_CTRL, 1 << 18}, {ICSR, 1 << 28}, {DEMCR, 0}}, ""},
        {Plovo, "a match", DWT_FUNCTION0, {{DWT_COMP0, Trial::code}, {DWT_FUNCTION0, 2}}, "Ss"},
        {Plovo, "a match without trace", DWT_FUNCTION0, {{DWT_COMP0, Trial::code}, {DWT_FUNCTION0, 2}, {DEMCR, 0}}, ""},
        {Plovo, "cycles of Non-secure code, by DWT", DWT_CYCCNT, {{DWT_CTRL, 1 | 1 << 23}}, "Nn"},
    };
    check(rows);
}

TEST(MProfilePermissions, TheSimulationsDebuggersChangeNothingByLookingAndAllByWriting)
{
    // Bit 24 is the flag for a match in DWT_FUNCTION0, which reading clears, except for the
    // simulation's debugger.
    constexpr std::uint32_t SYST_CSR = 0xE010, SYST_RVR = 0xE014, ERRSTATUS0 = 0x5010, matched = 1 << 24;
    // In the rows that read, X is missing from the result: its look at a flag leaves it set. In
    // the rows that write, it changes bits that others can't, so that tools can restore any state.
    const SimulationRow rows[] = {
        {Plovo, "the flag of a timer", {{SYST_RVR, 3}, {SYST_CSR, 5}}, SYST_CSR, 0, "S:10000 D:10000"},
        {Plovo, "a match", {{DEMCR, 1 << 24}, {DWT_FUNCTION0, matched}}, DWT_FUNCTION0, 0, "S:1000000 D:1000000"},
        {Plovo, "a match that there wasn't", {{DEMCR, 1 << 24}}, DWT_FUNCTION0, matched, "X:1000000"},
        {Plovo, "a reset", {}, DHCSR, 0, "S:2000000 D:2000000"},
        {Plovo, "an error", {}, ERRSTATUS0, 0x40000005, "S:5 D:5 X:40000005"},
    };
    check(rows);

    // The two lowest bits of DSCSR choose which state's registers debuggers see, here the Secure
    // ones. Bit 17 keeps the write from changing the current security state as well.
    constexpr std::uint32_t secureBank = 3, keepsState = 1 << 17;
    Trial trial(Plovo);
    // The order is the point: Secure debugging is closed, the choice is made, and then debugging
    // is opened again. The choice must have been stored although it had no effect at the time.
    for (const auto &[place, value] : {std::pair(DAUTHCTRL, 1u), {DSCSR, keepsState | secureBank}, {DAUTHCTRL, 0u}})
        trial.write(place, value);
    EXPECT_EQ(trial.read(DSCSR) & secureBank, secureBank) << "chosen while the Secure state was closed";
}

// A request to halt waits until such code runs. Meanwhile it is no debug event for the DebugMonitor, either.
TEST(MProfilePermissions, DebuggersHaltApplicationsThatAreOpenToThem)
{
    for (const Model model : {Plovo, Single8}) {
        Trial trial(model);
        trial.begin(users[0]);
        // Bit 10 of DAUTHCTRL opens applications to debuggers. The DebugMonitor is enabled so that
        // it would have a chance to take the event.
        trial.apply({{DAUTHCTRL, 1 << 10}, {DEMCR, 1 << 16}});
        // With all inputs low, the right over applications is the only one left.
        trial.permitDebugging("0000");
        trial.write(DHCSR, haltingKey | 3);
        // Privileged code runs first. The request stays pending, and DFSR shows that no debug
        // event has been recorded.
        trial.enter(users[0]);
        trial.machine.run(1);
        EXPECT_FALSE(trial.core.debug->isHalted());
        EXPECT_EQ(trial.read(DFSR), 0u);
        // The request isn't repeated; becoming an application is enough for the next instruction
        // to halt the core.
        trial.enter(users[1]);
        trial.machine.run(1);
        EXPECT_TRUE(trial.core.debug->isHalted());
    }
}

// Software asks for debug exceptions, but catching vectors is for debuggers that halt the core.
TEST(MProfilePermissions, OnlyDebuggersCatchExceptions)
{
    // Bit 7 of DEMCR catches UsageFaults caused by undefined instructions, among others, and bit 3
    // of DFSR records a catch.
    constexpr std::uint32_t SHPR1 = 0xED18, enablesMonitor = 1 << 16, catchesUndefined = 1 << 7, isCaught = 1 << 3;
    constexpr std::uint16_t undefined = 0xDE00;
    for (const bool hasDebugger : {false, true}) {
        Trial trial(Plovo);
        trial.begin(users[0]);
        trial.machine.write(trial.core.getCurrentPC(), &undefined, sizeof undefined);
        // UsageFaults get the low priority 0xE0. If the catch were an event for the DebugMonitor,
        // that exception would come first, and its number 12 would appear instead of 6. The bool
        // becomes bit 0 of DHCSR, which enables halting.
        trial.apply({{SHCSR, 1 << 18}, {SHPR1, 0xE0 << 16}, {DEMCR, enablesMonitor | catchesUndefined}, {DHCSR, haltingKey | hasDebugger}});
        trial.machine.run(1);
        EXPECT_EQ(trial.core.getExceptionNumber(), 6u);
        // The bit for the catch is set in DFSR just if halting is enabled, although DEMCR asks for
        // it in both rounds.
        EXPECT_EQ(trial.read(DFSR), hasDebugger ? isCaught : 0);
    }
}

// While a core is halted that only opens applications to debuggers, these can go on in the other state if an application runs there, too.
TEST(MProfilePermissions, DebuggersOfApplicationsEnterNoPrivilegedState)
{
    constexpr std::uint32_t controlOfNonSecure = State::IndexControl + State::IndexOfNonSecure;
    for (const std::uint32_t isUnprivileged : {0, 1}) {
        Trial trial(Plovo);
        trial.begin(users[1]);
        // The Non-secure state starts as an application, too; whether it still is one when the
        // debugger changes the state is decided below.
        trial.apply({{DAUTHCTRL, 1 << 10}, {controlOfNonSecure, 1}});
        trial.permitDebugging("0000");
        trial.write(DHCSR, haltingKey | 3);
        trial.machine.run(1);
        ASSERT_TRUE(trial.core.debug->isHalted());
        // CONTROL comes first because it decides about the second write. DSCSR with 0 asks for the
        // Non-secure state: bit 16, the current state, is cleared, and bit 17, which would prevent
        // that, is 0.
        trial.apply({{controlOfNonSecure, isUnprivileged}, {DSCSR, 0}});
        // If the Non-secure state would run with privileges, the core has to stay in the Secure
        // state.
        EXPECT_EQ(trial.core.getSecurityState(), isUnprivileged ? NonSecure : Secure);
    }
}

// The exception stays Secure, pending or active, although debuggers lose the Secure state meanwhile.
TEST(MProfilePermissions, ADebugMonitorKeepsItsState)
{
    // Bit 20 of DEMCR tells that the DebugMonitor belongs to the Secure state.
    constexpr std::uint32_t isSecure = 1 << 20;
    for (const std::uint32_t mask : {0, 1}) { // which leaves the exception pending
        Trial trial(Plovo);
        trial.begin(users[0]);
        // Bit 17 makes the DebugMonitor pending by software. PRIMASK decides in which of the two
        // conditions it is when debuggers lose their rights: with 0 it becomes active, with 1 it
        // remains pending.
        trial.apply({{State::IndexPrimask, mask}, {DEMCR, 1 << 16 | 1 << 17}});
        trial.machine.run(1);
        EXPECT_EQ(trial.core.getExceptionNumber(), mask ? 0u : 12u);
        // Lowers "spiden" alone. Without an exception under way, the DebugMonitor would now belong
        // to the Non-secure state.
        trial.permitDebugging("1101");
        EXPECT_EQ(trial.read(DEMCR) & isSecure, isSecure) << mask;
    }
}

// What an external debugger reads by the memory access port, with privileges and without
TEST(MProfilePermissions, DebuggersOnTheBusHaveTheirOwnRights)
{
    // Registers of the access port: Control selects size and privileges, Address the target, and
    // reading Data performs the access.
    enum Register : std::uint32_t { Control = 0x00, Address = 0x04, Data = 0x0C };
    constexpr std::uint32_t word = 2, privileged = 1 << 25, memory = 0x9000, forPrivileged = 0, forAll = 2, vectorTable = 0xE0000000 + VTOR;
    const struct {
        const char *name;
        std::uint32_t control, address, protection;
        const char *inputs;
        // Without a value, the access itself has to fail. This differs from the last case, where
        // the read succeeds but yields 0 instead of 0x400.
        std::optional<std::uint32_t> value;
    } cases[] = {
        {"memory for all", 0, memory, forAll, "1111", 0x77},
        {"memory for privileged code", 0, memory, forPrivileged, "1111", std::nullopt},
        {"the same with privileges", privileged, memory, forPrivileged, "1111", 0x77},
        {"a register", 0, vectorTable, forAll, "1111", 0x400},
        {"a register, open for applications", privileged, vectorTable, forAll, "0000", 0},
    };
    Trial trial(Plovo);
    qx::TestMaster port(trial.machine.getModel().findPort("dap_s"));
    for (const auto &[name, control, address, protection, inputs, value] : cases) {
        // An application runs, as debuggers get no more than rights over applications in the last
        // case.
        trial.begin(users[1]);
        trial.permitDebugging("1111");
        // The protection is set up as Secure, like the accesses that are expected to succeed.
        // Region and background map leave memory at 0x9000 to privileged accesses alone if the
        // protection is 0.
        trial.apply({{VTOR, 0x400}, {DAUTHCTRL, 1 << 10}, {MPU_RBAR, memory | protection}, {MPU_RLAR, memory | 0xFE1}, {MPU_CTRL, 5}});
        trial.permitDebugging(inputs);
        const std::uint32_t contents = 0x77;
        trial.machine.write(memory, &contents, sizeof contents);
        // Control and Address must be in place before Data is read, since that read starts the
        // transfer on the bus.
        port.write32(Control, control | word);
        port.write32(Address, address);
        std::uint32_t found = 0;
        const bool isRead = port.access<qx::AccessRead>(Data, &found, 2) == qx::Tx_Result::Ok;
        EXPECT_EQ(isRead ? std::optional(found) : std::nullopt, value) << name;
    }
}

TEST(MProfilePermissions, PeripheralsLearnOfDebuggersPrivileges)
{
    // Remembers whether the latest read came with privileges. It answers each one with success, so
    // the value that is read doesn't matter.
    struct Peripheral {
        bool isPrivileged = false;
        qx::Tx_Result read(qx::ReadTransaction transaction)
        {
            isPrivileged = transaction.attributes->attributes & qx::MemoryAttributes::Privileged;
            return qx::Tx_Result::Ok;
        }
    } peripheral;
    constexpr std::uint32_t place = 0x40000000, PAHBCR = 0x1E018;
    Trial trial(Plovo);
    qx::Device device;
    device.read.addBehaviour<&Peripheral::read>(&peripheral);
    // Turns transactions on the bus into calls of the device. The chain is: the core's peripheral
    // port, this slave, the device, and then Peripheral::read().
    qx::BusSlave slave("slave", trial.machine.getModel().getSimulationContext(), 0, 2);
    kq::connectPorts(slave.findPort("device"), device);
    kq::connectPorts(trial.machine.getModel().findPort("ahbp_m"), slave.findPort("qxbus_s"));
    qx::TestMaster debugger(trial.machine.getModel().findPort("ahbd"));
    trial.begin(users[0]);
    // Bit 0 enables the peripheral port, so that addresses from 0x40000000 on leave the core there
    // instead of by another port.
    trial.write(PAHBCR, 1);
    // The debugger enters by the core's debug port and comes out at the peripheral port. The
    // attribute has to make this way unchanged while the core itself runs privileged code.
    for (const std::uint32_t privileges : {0u, +qx::MemoryAttributes::Privileged}) {
        debugger.attributes.attributes = privileges;
        debugger.read32(place);
        EXPECT_EQ(peripheral.isPrivileged, privileges != 0);
    }
}

TEST(MProfilePermissions, OnlyPrivilegedCodeMasksInterrupts)
{
    constexpr std::uint32_t program = 0x700;
    constexpr std::uint16_t maskAll = 0xB673; // cpsid if
    Trial trial(Plovo);
    for (const User &user : std::span(users).first(4)) {
        trial.begin(user);
        const bool isNonSecure = user.state == NonSecure;
        // The bool counts as 0 or 1, which selects the copy of the program for the user's state.
        const std::uint32_t place = program + isNonSecure * Trial::nonSecure;
        trial.machine.write(place, &maskAll, sizeof maskAll);
        trial.core.setPC(place);
        trial.machine.run(1);
        // The same instruction asks for PRIMASK and FAULTMASK, and both are looked up in the
        // user's own state. Applications get no exception for it; their masks simply stay 0.
        for (const std::uint32_t mask : {+State::IndexPrimask, +State::IndexFaultmask})
            EXPECT_EQ(trial.core.readRegisterByIndex(mask + isNonSecure * State::IndexOfNonSecure), user.source == Source::Privileged) << user.letter << mask;
    }
}
