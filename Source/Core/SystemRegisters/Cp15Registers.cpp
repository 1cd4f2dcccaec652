/*
 * Turns the opcode of a coprocessor instruction into an encoding, finds its register, and makes
 * the access if the rules and HSTR let it. Reads and writes of both widths share this path:
 * registerFor(), check(), isTrapped(), the register itself, then the observer and the traces.
 * Bank, level and traps come from the core's state, so a core must be attached before the first
 * access. Quicker ways for translated code leave the path out, and fall back on it when a rule may
 * object or somebody watches.
 */
#include "Core/SystemRegisters/Cp15Registers.h"

#include "Core/StateRuvel/CurrentWorld.h"
#include "Features/CoreFeatures.h"
#include "HostCode/CodeGen.h"

#include <algorithm>

// The AArch32 registers of coprocessors 15 and 14, in two tables: one for MRC and MCR, which transfer 32 bits, and one for MRRC and MCRR,
// which transfer 64.

Cp15Registers::Cp15Registers() = default;
Cp15Registers::~Cp15Registers() = default;

// --- Tables

template <class Value, class Encoding>
void Cp15Registers::add(Table<Value> &table, const std::string &name, Encoding encoding, std::shared_ptr<SystemRegister<Value>> reg)
{
    // Allocated with the first register: 32768 places for 32-bit encodings, 512 for 64-bit ones.
    // Until then find() answers null without indexing.
    if (table.places.empty())
        table.places.resize(Encoding::count);
    reg->setName(name);
    std::uint16_t &place = table.places[encoding.index()];
    // The new register takes over the old one's slot, so the count of registers stays the same.
    // Plain pointers to the old one remain valid only while somebody else owns it.
    if (place) {
        table.registers[place - 1] = std::move(reg);
        return;
    }
    table.registers.push_back(std::move(reg));
    // Taken after the push, the size is the place counted from 1: the first register gets 1, and 0
    // stays free for "none".
    place = static_cast<std::uint16_t>(table.registers.size());
}

template <class Value, class Encoding>
SystemRegister<Value> *Cp15Registers::find(const Table<Value> &table, const Encoding &encoding)
{
    const std::uint16_t place = table.places.empty() ? 0 : table.places[encoding.index()];
    return place ? table.registers[place - 1].get() : nullptr;
}

void Cp15Registers::addRegister32(const std::string &name, Cp15Encoding encoding, Register32 reg)
{
    add(registers32, name, encoding, std::move(reg));
}

void Cp15Registers::addRegister64(const std::string &name, Cp15Encoding64 encoding, Register64 reg)
{
    add(registers64, name, encoding, std::move(reg));
}

SystemRegister<std::uint64_t> *Cp15Registers::findRegister64(Cp15Encoding64 encoding) const
{
    return find(registers64, encoding);
}

SystemRegister<std::uint32_t> *Cp15Registers::findRegister32(Cp15Encoding encoding) const
{
    return find(registers32, encoding);
}

void Cp15Registers::setImplementationDefined32(Register32 trapped, Register32 c15)
{
    // The first register is used without a test and so must not be null. Both stay outside the
    // tables: findRegister32() and forEachAArch32Register() don't see them.
    trapped->setName("Dummy Register for TIDCP handling");
    if (c15)
        c15->setName("c15 dummy register");
    implementationDefined = std::move(trapped);
    implementationDefinedC15 = std::move(c15);
}

SystemRegister<std::uint32_t> *Cp15Registers::registerFor(const Cp15Encoding &encoding) const
{
    if (SystemRegister<std::uint32_t> *const reg = find(registers32, encoding); reg || encoding.coprocessor != 15)
        return reg;
    // IMPLEMENTATION DEFINED encodings that HCR.TIDCP traps: for each CRn, a bit for each CRm
    constexpr std::uint32_t ofCrn9 = 0x1E7, ofCrn10 = 0x113, ofCrn11 = 0x81FF;
    // For CRn 10 and CRm 4, 0x113 >> 4 is 0x11, whose lowest bit is set: the trapped register
    // answers. With CRm 5 the shift gives 8, the bit is clear, and null makes the access
    // Undefined.
    const std::uint32_t trapped = encoding.crn == 9 ? ofCrn9 : encoding.crn == 10 ? ofCrn10 : encoding.crn == 11 ? ofCrn11 : 0;
    return trapped >> encoding.crm & 1 ? implementationDefined.get() : encoding.crn == 15 ? implementationDefinedC15.get() : nullptr;
}

// --- Accesses

bool Cp15Registers::hasSecureBank() const
{
    // Can be asked before a core is attached, and is false then.
    return core && !core->isEL3AArch64();
}

// SCR.NS selects the bank even in Monitor mode, which so reaches both copies. With an AArch64 EL3 there is only one copy.
std::uint32_t Cp15Registers::currentBank() const
{
    return core->isEL3AArch64() || core->scr & 1 << Scr::NS;
}

// The exception level whose rights an access has. Before version 8, a debugger of a halted core has at least those of
// EL1, and in Secure state those of EL3.
unsigned Cp15Registers::accessLevel() const
{
    const unsigned level = core->exceptionLevel;
    const bool isDebuggers = core->isHalted && core->features.debug.isClassic;
    // For such a debugger, Non-secure level 0 becomes 1 and level 2 stays 2, while any Secure
    // level becomes 3.
    return !isDebuggers ? level : core->nonSecure ? std::max(level, 1u) : 3;
}

template <class Value>
AccessOutcome Cp15Registers::check(SystemRegister<Value> *reg, bool isRead) const
{
    // The bank selects the list of rules, and the security state is passed on separately, because
    // the two can differ: with an AArch64 EL3, Secure accesses use bank 1 too.
    const std::uint32_t bank = currentBank(), level = accessLevel();
    return !reg ? AccessOutcome::Undefined : isRead ? reg->checkRead(bank, core->nonSecure, level) : reg->checkWrite(bank, core->nonSecure, level);
}

bool Cp15Registers::isTrapped(unsigned primary, AccessOutcome outcome) const
{
    const unsigned level = accessLevel();
    // From EL1 the trap wins over any outcome, even Undefined. From EL0 it needs an access that
    // the rules allow; otherwise their own outcome stands. Levels 2 and 3 are never trapped.
    const bool canTrap = level == 1 || (level == 0 && outcome == AccessOutcome::Allowed);
    return hasBit(core->hstr, primary) && canTrap && core->isBelowEnabledEL2() && !core->isHostRegime();
}

RegisterAccessTraces::Access Cp15Registers::describe(AccessOutcome outcome, bool nonSecureBank) const
{
    return {outcome, nonSecureBank, static_cast<std::uint8_t>(currentWorld(*core)), core->coreNumber};
}

static Cp15Encoding inOneTable(const Cp15Encoding &encoding) { return encoding; }
// CRn ends at 15, so 16 can't be mistaken for a 32-bit encoding: opc1 2 with CRm 14 becomes CRn
// 16, opc1 2, CRm 14, opc2 0.
static Cp15Encoding inOneTable(const Cp15Encoding64 &encoding) { return {Cp15Registers::pairs, encoding.opc1, encoding.crm, 0, encoding.coprocessor}; }

template <class Value, class Encoding>
std::string Cp15Registers::tracedName(const SystemRegister<Value> *reg, const Encoding &encoding) const
{
    // Without a name from the function the register's own is used, and an encoding without a
    // register gets an empty one.
    const char *const name = reg && findTracedName ? findTracedName(inOneTable(encoding)) : nullptr;
    return name ? name : reg ? reg->getName() : "";
}

template <class Value, class Encoding>
AccessOutcome Cp15Registers::read(const Encoding &encoding, kq::EventSourceBase &source, Value &value)
{
    constexpr std::uint32_t refused = 0xDEADDEAD;
    // Set before anything can fail, so that an access that never reaches the register leaves a
    // defined value.
    value = refused;
    SystemRegister<Value> *reg = registerFor(encoding);
    AccessOutcome outcome = check(reg, true);
    // Leaves before the observer and the traces, which therefore don't hear of accesses that HSTR
    // traps.
    if (isTrapped(encoding.primary(), outcome))
        return AccessOutcome::TrapToEl2;
    if (outcome == AccessOutcome::Allowed)
        outcome = reg->readValue(value, currentBank());
    if (*accessObserver && outcome == AccessOutcome::Allowed)
        (*accessObserver)({placeOf(encoding), currentBank(), false, value, value});
    // Reads that were refused or found no register are traced too, with their outcome.
    if (source.isActive())
        traces.fireRead(encoding, value, tracedName(reg, encoding), describe(outcome, currentBank()));
    return outcome;
}

template <class Value, class Encoding>
AccessOutcome Cp15Registers::write(const Encoding &encoding, kq::EventSourceBase &source, Value value)
{
    // Taken before the write, which may change SCR.NS itself: the values before and after must
    // come from the same copy.
    const std::uint32_t bank = currentBank();
    SystemRegister<Value> *reg = registerFor(encoding);
    AccessOutcome outcome = check(reg, false);
    if (isTrapped(encoding.primary(), outcome))
        return AccessOutcome::TrapToEl2;
    if (outcome == AccessOutcome::Allowed) {
        const Value before = *accessObserver ? reg->peekValue(bank) : 0;
        outcome = reg->setValue(value, bank);
        // Reads the register back, as it may not have kept the value as written. Peeking avoids
        // the side effects of a read.
        if (*accessObserver && outcome == AccessOutcome::Allowed)
            (*accessObserver)({placeOf(encoding), bank, true, before, reg->peekValue(bank)});
    }
    if (source.isActive())
        traces.fireWrite(encoding, value, reg ? reg->peekValue(bank) : 0, tracedName(reg, encoding), describe(outcome, currentBank()));
    return outcome;
}

AccessOutcome Cp15Registers::readCP15(std::uint32_t mrc, std::uint32_t &value)
{
    const Cp15Encoding encoding = Cp15Encoding::fromInstruction(mrc);
    return read(encoding, traces.reads(encoding), value);
}

// Splits the conditions for a plain load in two. What is settled during translation is checked
// here; what can change later is tested by the generated code each time it runs. The rules are
// asked for the current exception level, so the code holds for that level only.
bool Cp15Registers::emitQuietReadCP15(CodeGen &code, HostRegister to, std::uint32_t mrc, CGLabel &ask) const
{
    constexpr std::uint32_t nonSecureBank = 1, nonSecure = 1 << Scr::NS; // reads the Non-secure copy; while SCR.NS is clear, the code jumps to "ask"
    const Cp15Encoding encoding = Cp15Encoding::fromInstruction(mrc);
    const SystemRegister<std::uint32_t> *const reg = registerFor(encoding);
    // The HSTR bit sends the code to "ask" even where isTrapped() would let the access pass, which
    // the full path then decides. For CRn 1 the mask is 1 << 1 = 2.
    std::vector<ObjectingBits> unless{{reinterpret_cast<const std::uint32_t *>(&core->scr), nonSecure, true}, {&core->hstr.low, 1u << encoding.primary()}};
    // Has to come before the first instruction is generated, since false promises that there is no
    // code. A halted core is left out because accessLevel() can then be higher than the level used
    // here.
    if (!reg || !reg->storage || core->isHalted || !reg->rulesOf(nonSecureBank).allowsReadsUnless(unless, core->exceptionLevel))
        return false;
    const std::uint8_t &isObserved = accessObserver->isActive;
    // The flags are tested by address and not by their present values, so that tracing or an
    // observer that starts later also affects code that exists already.
    for (const std::uint8_t *const listens : {&areCp15ReadsTraced, &isObserved}) {
        code.cmp(variable(listens), 0);
        code.jump(HostCondition::NotEqual, ask);
    }
    for (const ObjectingBits &objecting : unless) {
        code.test(variable(objecting.word), objecting.bits);
        // With bits 6, a word of 2 is enough to jump, as one set bit makes the result nonzero.
        // With whenClear the jump needs all bits clear, which is why that suits a single bit only.
        code.jump(objecting.whenClear ? HostCondition::Zero : HostCondition::NotZero, ask);
    }
    code.mov(to.as(4), variable(reg->storage));
    return true;
}

AccessOutcome Cp15Registers::writeCP15(std::uint32_t mcr, std::uint32_t value)
{
    const Cp15Encoding encoding = Cp15Encoding::fromInstruction(mcr);
    return write(encoding, traces.writes(encoding), value);
}

AccessOutcome Cp15Registers::checkWriteCP15(std::uint32_t mcr)
{
    // Asks the rules alone, so neither the observer nor the traces hear of it.
    return check(registerFor(Cp15Encoding::fromInstruction(mcr)), false);
}

AccessOutcome Cp15Registers::readCP15_64(std::uint32_t mrrc, std::uint64_t &value)
{
    return read(Cp15Encoding64::fromInstruction(mrrc), traces.cp15Read64, value);
}

std::uint32_t Cp15Registers::readCountCP15(std::uint32_t mrrc, std::uint64_t &value)
{
    SystemRegister<std::uint64_t> *const reg = registerFor(Cp15Encoding64::fromInstruction(mrrc));
    const bool isHeard = traces.cp15Read64.isActive() || *accessObserver;
    // Somebody who listens needs the full path, which reports the read. A missing register fails
    // check(), so it is never used here; but readCount isn't tested, so isCountCP15() must hold
    // for the opcode.
    return !isHeard && check(reg, true) == AccessOutcome::Allowed && reg->readCount(core->timer, value); // HSTR has no trap for the timers' registers
}

bool Cp15Registers::isCountCP15(std::uint32_t mrrc) const
{
    const SystemRegister<std::uint64_t> *const reg = registerFor(Cp15Encoding64::fromInstruction(mrrc));
    // Depends only on which register is defined, not on rules or the core's state, so true doesn't
    // mean that the read is allowed.
    return reg && reg->readCount;
}

AccessOutcome Cp15Registers::writeCP15_64(std::uint32_t mcrr, std::uint64_t value)
{
    return write(Cp15Encoding64::fromInstruction(mcrr), traces.cp15Write64, value);
}
