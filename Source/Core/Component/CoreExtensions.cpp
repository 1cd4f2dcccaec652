#include "Core/Component/CoreExtensions.h"

#include "Core/Component/CoreScheduler.h"
#include "Core/Component/PointerAuthentication.h"
#include "Core/Component/PowerMitigation.h"
#include "Core/Debug/DebuggerImpl.h"
#include "Core/StateRuvel/CoprocessorsAR.h"
#include "Core/StateM/CoreStateM.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Core/StateRuvel/FineGrainedTraps.h"
#include "Core/SystemRegisters/StandardAccessControls.h"
#include "Core/SystemRegisters/SysCoproc.h"
#include "Core/SystemRegisters/Table/NestedRegisters.h"
#include "Translator/DecodedInst.h"

#include <algorithm>
#include <cstdio>
#include <iterator>

namespace {

using kq::CoprocessorRegisterName, kq::ExtensionRegisterName;

// What a plug-in decides about accesses to a register
class PluginRule final : public SystemRegisterAccessControl {
public:
    explicit PluginRule(kq::RegisterRule &rule) : rule(rule) {}
    AccessOutcome checkRead(bool nonSecure, unsigned level) override { return outcomeOf(rule.check(false, nonSecure, level)); }
    AccessOutcome checkWrite(bool nonSecure, unsigned level) override { return outcomeOf(rule.check(true, nonSecure, level)); }

private:
    static AccessOutcome outcomeOf(kq::RegisterAccess access)
    {
        using enum AccessOutcome;
        constexpr AccessOutcome outcomes[] = {Allowed, Ignored, Undefined, TrapToEl1, TrapToEl2, TrapToEl3};
        const auto number = static_cast<std::size_t>(access);
        return number < std::size(outcomes) ? outcomes[number] : Undefined;
    }

    kq::RegisterRule &rule;
};

// A plug-in's instruction or register may change signals, which other components must see at the right time. A core that is ahead of the
// platform in annotated time therefore gives the instruction up, and executes it again when the platform has caught up.
bool waitsForOthers(CoreState &core)
{
    constexpr TimedInstruction changesSignals{SyncReason::ChangeSignal, true};
    const CoreScheduler *const scheduler = core.scheduler;
    return scheduler && scheduler->isSyncPointDue() && scheduler->mayWaitBefore(changesSignals) && core.turn.isHeld && core.debugger->isolatesAccess(1);
}

AccessOutcome undefinedUnless(bool done) { return done ? AccessOutcome::Allowed : AccessOutcome::Undefined; }

class AddedRegister final : public RuvelSystemRegister {
public:
    AddedRegister(SystemRegisterAccessControl *access, kq::ExtensionRegister &reg)
        : RuvelSystemRegister(SystemRegisterAccessList{access, &rule})
        , rule(reg)
        , reg(reg)
    {
    }
    AccessOutcome read(CoreState &core, std::uint64_t &value, std::uint32_t) override { return undefinedUnless(!waitsForOthers(core) && (value = reg.read(), true)); }
    AccessOutcome write(CoreState &core, std::uint64_t value, std::uint32_t) override { return undefinedUnless(!waitsForOthers(core) && reg.write(value)); }
    void debugRead(CoreState &, std::uint64_t &value, std::uint32_t) override { value = reg.debugRead(); }
    void debugWrite(CoreState &, std::uint64_t value, std::uint32_t) override { reg.debugWrite(value); }
    std::uint32_t trapSyndrome(std::uint32_t key, unsigned transferRegister, bool isRead) const override
    {
        return reg.trapSyndrome(transferRegister, isRead, RuvelSystemRegister::trapSyndrome(key, transferRegister, isRead));
    }

private:
    PluginRule rule;
    kq::ExtensionRegister &reg;
};

template <class Value>
class AddedCoprocessorRegister final : public SystemRegister<Value> {
public:
    AddedCoprocessorRegister(CoreState &core, SystemRegisterAccessControl *access, kq::ExtensionRegister &reg)
        : SystemRegister<Value>(SystemRegisterAccessList{access, &rule}, SystemRegisterAccessList{access, &rule})
        , core(core)
        , rule(reg)
        , reg(reg)
    {
    }
    Value getValue(std::uint32_t) override { return static_cast<Value>(reg.read()); }
    AccessOutcome readValue(Value &value, std::uint32_t) override { return undefinedUnless(!waitsForOthers(core) && (value = getValue(0), true)); }
    AccessOutcome setValue(Value value, std::uint32_t) override { return undefinedUnless(!waitsForOthers(core) && reg.write(value)); }
    Value peekValue(std::uint32_t) override { return static_cast<Value>(reg.debugRead()); }
    AccessOutcome pokeValue(Value value, std::uint32_t) override { return undefinedUnless(reg.debugWrite(value)); }

private:
    CoreState &core;
    PluginRule rule;
    kq::ExtensionRegister &reg;
};

// Passes accesses to one of the core's registers through a plug-in, except where a guest hypervisor's access goes to memory instead.
class InterceptedRegister final : public RuvelSystemRegister {
public:
    explicit InterceptedRegister(kq::RegisterInterceptor &interceptor) : interceptor(interceptor), rule(interceptor) {}
    std::shared_ptr<RuvelSystemRegister> own;

    AccessOutcome read(CoreState &core, std::uint64_t &value, std::uint32_t key) override
    {
        const AccessOutcome outcome = own->read(core, value, key);
        if (outcome == AccessOutcome::Allowed && !own->isInMemory())
            value = interceptor.read(value);
        return outcome;
    }
    AccessOutcome write(CoreState &core, std::uint64_t value, std::uint32_t key) override
    {
        return own->write(core, own->isInMemory() ? value : interceptor.written(value), key);
    }
    AccessOutcome checkRead(bool nonSecure, unsigned level) override
    {
        const AccessOutcome outcome = own->checkRead(nonSecure, level);
        return outcome == AccessOutcome::Allowed ? rule.checkRead(nonSecure, level) : outcome;
    }
    AccessOutcome checkWrite(bool nonSecure, unsigned level) override
    {
        const AccessOutcome outcome = own->checkWrite(nonSecure, level);
        return outcome == AccessOutcome::Allowed ? rule.checkWrite(nonSecure, level) : outcome;
    }
    void debugRead(CoreState &core, std::uint64_t &value, std::uint32_t key) override
    {
        own->debugRead(core, value, key);
        value = interceptor.debugRead(value);
    }
    void debugWrite(CoreState &core, std::uint64_t value, std::uint32_t key) override { own->debugWrite(core, interceptor.debugWritten(value), key); }
    bool isInMemory() const override { return own->isInMemory(); }
    unsigned getWidth() const override { return own->getWidth(); }
    std::uint32_t getEncoding() const override { return own->getEncoding(); }

private:
    kq::RegisterInterceptor &interceptor;
    PluginRule rule;
};

template <class Value>
class InterceptedCoprocessorRegister final : public SystemRegister<Value> {
public:
    explicit InterceptedCoprocessorRegister(kq::RegisterInterceptor &interceptor) : SystemRegister<Value>({}, {}), interceptor(interceptor), rule(interceptor) {}
    std::shared_ptr<SystemRegister<Value>> own;

    Value getValue(std::uint32_t bank) override { return static_cast<Value>(interceptor.read(own->getValue(bank))); }
    AccessOutcome readValue(Value &value, std::uint32_t bank) override
    {
        const AccessOutcome outcome = own->readValue(value, bank);
        if (outcome == AccessOutcome::Allowed)
            value = static_cast<Value>(interceptor.read(value));
        return outcome;
    }
    AccessOutcome setValue(Value value, std::uint32_t bank) override { return own->setValue(static_cast<Value>(interceptor.written(value)), bank); }
    Value peekValue(std::uint32_t bank) override { return static_cast<Value>(interceptor.debugRead(own->peekValue(bank))); }
    AccessOutcome pokeValue(Value value, std::uint32_t bank) override { return own->pokeValue(static_cast<Value>(interceptor.debugWritten(value)), bank); }
    bool isBanked() const override { return own->isBanked(); }
    AccessOutcome checkRead(std::uint32_t bank, bool nonSecure, unsigned level) override
    {
        const AccessOutcome outcome = own->checkRead(bank, nonSecure, level);
        return outcome == AccessOutcome::Allowed ? rule.checkRead(nonSecure, level) : outcome;
    }
    AccessOutcome checkWrite(std::uint32_t bank, bool nonSecure, unsigned level) override
    {
        const AccessOutcome outcome = own->checkWrite(bank, nonSecure, level);
        return outcome == AccessOutcome::Allowed ? rule.checkWrite(nonSecure, level) : outcome;
    }

private:
    kq::RegisterInterceptor &interceptor;
    PluginRule rule;
};

// Two independent copies of a register, for Secure and Non-secure software. One of them can be missing.
template <class Value>
class SeparateCopies final : public SystemRegister<Value> {
public:
    SeparateCopies() : SystemRegister<Value>({}, {}) {}
    std::shared_ptr<SystemRegister<Value>> copies[2];

    Value getValue(std::uint32_t bank) override { return copies[bank] ? copies[bank]->getValue(bank) : 0; }
    AccessOutcome readValue(Value &value, std::uint32_t bank) override { return copies[bank] ? copies[bank]->readValue(value, bank) : AccessOutcome::Undefined; }
    AccessOutcome setValue(Value value, std::uint32_t bank) override { return copies[bank] ? copies[bank]->setValue(value, bank) : AccessOutcome::Undefined; }
    Value peekValue(std::uint32_t bank) override { return copies[bank] ? copies[bank]->peekValue(bank) : 0; }
    AccessOutcome pokeValue(Value value, std::uint32_t bank) override { return copies[bank] ? copies[bank]->pokeValue(value, bank) : AccessOutcome::Undefined; }
    bool isBanked() const override { return true; }
    AccessOutcome checkRead(std::uint32_t bank, bool nonSecure, unsigned level) override
    {
        return copies[bank] ? copies[bank]->checkRead(bank, nonSecure, level) : AccessOutcome::Undefined;
    }
    AccessOutcome checkWrite(std::uint32_t bank, bool nonSecure, unsigned level) override
    {
        return copies[bank] ? copies[bank]->checkWrite(bank, nonSecure, level) : AccessOutcome::Undefined;
    }
};

Cp15Encoding encodingOf(const CoprocessorRegisterName &name) { return {name.crn, name.opc1, name.crm, name.opc2, name.coprocessor}; }
Cp15Encoding64 wideEncodingOf(const CoprocessorRegisterName &name) { return {name.opc1, name.crm, name.coprocessor}; }
std::uint32_t keyOf(const ExtensionRegisterName &name) { return SysRegEncoding{name.op0, name.op1, name.crn, name.crm, name.op2}.key(); }

// The place in the register table that a name stands for: one or both copies of a register of 32 or 64 bits.
template <class Value>
class CoprocessorPlace {
public:
    using Register = std::shared_ptr<SystemRegister<Value>>;

    CoprocessorPlace(SysCoproc &registers, const CoprocessorRegisterName &name)
        : registers(registers)
        , name(name)
        , present(find())
        , separate(dynamic_cast<SeparateCopies<Value> *>(present))
    {
    }
    bool isTaken() const { return separate && !isOfBoth() ? separate->copies[bank()] != nullptr : present != nullptr; }

    void add(Register reg) const
    {
        if (isOfBoth())
            return define(std::move(reg));
        if (separate)
            return static_cast<void>(separate->copies[bank()] = std::move(reg));
        const auto copies = std::make_shared<SeparateCopies<Value>>();
        copies->copies[bank()] = std::move(reg);
        define(copies);
    }
    void intercept(kq::RegisterInterceptor &interceptor) const
    {
        const auto intercepted = std::make_shared<InterceptedCoprocessorRegister<Value>>(interceptor);
        if (isOfBoth()) {
            intercepted->own = replace(intercepted);
        } else if (separate) {
            intercepted->own = std::exchange(separate->copies[bank()], intercepted);
        } else {
            const auto copies = std::make_shared<SeparateCopies<Value>>();
            intercepted->own = copies->copies[!bank()] = replace(copies);
            copies->copies[bank()] = intercepted;
        }
    }

private:
    static constexpr bool isWide = sizeof(Value) == sizeof(std::uint64_t);

    bool isOfBoth() const { return name.copy == CoprocessorRegisterName::Copy::Both; }
    unsigned bank() const { return name.copy == CoprocessorRegisterName::Copy::NonSecure; }
    SystemRegister<Value> *find() const
    {
        if constexpr (isWide)
            return registers.findRegister64(wideEncodingOf(name));
        else
            return registers.findRegister32(encodingOf(name));
    }
    void define(Register reg) const
    {
        if constexpr (isWide)
            registers.addRegister64(name.name, wideEncodingOf(name), std::move(reg));
        else
            registers.addRegister32(name.name, encodingOf(name), std::move(reg));
    }
    Register replace(Register reg) const
    {
        if constexpr (isWide)
            return registers.replaceRegister64(wideEncodingOf(name), std::move(reg));
        else
            return registers.replaceRegister32(encodingOf(name), std::move(reg));
    }

    SysCoproc &registers;
    const CoprocessorRegisterName &name;
    SystemRegister<Value> *const present;
    SeparateCopies<Value> *const separate;
};

// Says why a register can't be added or intercepted.
bool refuse(const char *request, const CoprocessorRegisterName &name, const char *reason)
{
    std::fprintf(stderr, "cannot %s register { coproc=%u crn=%u opc1=%u crm=%u opc2=%u bank=%u }: %s\n", request, name.coprocessor, name.crn, name.opc1, name.crm, name.opc2,
                 name.copy == CoprocessorRegisterName::Copy::NonSecure, reason);
    return false;
}

bool refuse(const char *request, const ExtensionRegisterName &name, const std::string &reason)
{
    std::fprintf(stderr, "cannot %s register { op0=%u op1=%u crn=%u crm=%u op2=%u }: %s\n", request, name.op0, name.op1, name.crn, name.crm, name.op2, reason.c_str());
    return false;
}

}

CoreExtensions::CoreExtensions(CoreState &core, SysCoproc *registers, kq::SimulationContext *context)
    : Client(context, kq::CoreExtension::interfaceName)
    , core(core)
    , registers(registers)
{
    core.extensions = this;
}

CoreExtensions::~CoreExtensions()
{
    for (const auto &[plugin, extension] : extensions)
        plugin->destroy(extension);
}

void CoreExtensions::factoryAvailable(Plugin *plugin)
{
    if (kq::CoreExtension *const extension = plugin->create(*this))
        extensions.push_back({plugin, extension});
    core.requestCodeCacheFlush(); // the plug-in may execute instructions that are translated already
    if (PointerAuthentication *const pointers = core.find<PointerAuthentication>())
        pointers->forgetSignatures();
}

bool CoreExtensions::execute(std::uint32_t size)
{
    if ((extensions.empty() && !coprocessors) || core.isHalted) // a halted core's instruction comes from the debugger, not from memory
        return false;
    if (waitsForOthers(core) || (core.debugger && core.debugger->hasInterruptedAccess())) // the access to a plug-in's register has given the instruction up
        return true;
    const std::uint64_t pc = core.getCurrentPC();
    const CoreStateRuvel *const ruvel = core.asCoreStateRuvel();
    const std::uint8_t set = ruvel && ruvel->isAArch64State() ? kq::A64Set : core.getInstructionSetState() ? kq::T32Set : kq::A32Set;
    std::uint32_t opcode = 0;
    if (!core.debugger->readProgram(pc, &opcode, size, set == kq::T32Set ? 2 : 4))
        return false;
    const kq::Instruction instruction{pc, set == kq::T32Set && size == 4 ? opcode << 16 | opcode >> 16 : opcode, static_cast<std::uint8_t>(size), set};
    const auto user = std::ranges::find_if(extensions, [&](const Extension &known) { return known.extension->execute(instruction); });
    if (user == extensions.end()) {
        bool isDone = false;
        const bool isTaken = coprocessors && size == 4 && coprocessors->execute(instruction.opcode, isDone);
        if (!isDone)
            return isTaken;
    }
    if (PowerMitigation *const mitigation = core.find<PowerMitigation>())
        mitigation->addActivity(1); // such instructions count as twice the activity
    if (set == kq::T32Set)
        core.advanceItState();
    if (core.getCurrentPC() == pc)
        core.setPC(pc + (user == extensions.end() ? size : user->extension->getSize(instruction)));
    return true;
}

bool CoreExtensions::executeInDebugState(std::uint32_t opcode)
{
    const kq::Instruction instruction{core.getCurrentPC(), opcode, sizeof opcode, kq::A64Set};
    return std::ranges::any_of(extensions, [&](const Extension &known) { return known.extension->worksInDebugState(instruction) && known.extension->execute(instruction); });
}

static std::uint8_t numberOf(InstructionSet set)
{
    return set == InstructionSet::A64 ? kq::A64Set : set == InstructionSet::T32 ? kq::T32Set : kq::A32Set;
}

bool CoreExtensions::isFor(InstructionSet set, std::uint64_t address, std::uint32_t opcode, std::uint8_t size, bool isUndefined) const
{
    const kq::Instruction instruction{address, opcode, size, numberOf(set)};
    return std::ranges::any_of(extensions, [&](const Extension &known) { return isUndefined ? known.extension->knows(instruction) : known.extension->replaces(instruction); });
}

bool CoreExtensions::print(InstructionSet set, std::uint64_t address, std::uint32_t opcode, std::span<char> text) const
{
    const bool isShort = set == InstructionSet::T32 && !(opcode >> 16);
    const kq::Instruction instruction{address, opcode, static_cast<std::uint8_t>(isShort ? 2 : 4), numberOf(set)};
    return std::ranges::any_of(extensions, [&](const Extension &known) { return known.extension->disassemble(instruction, text.data(), text.size()); });
}

bool CoreExtensions::sign(const kq::Signature &signature, std::uint64_t &code) const
{
    return std::ranges::any_of(extensions, [&](const Extension &known) { return known.extension->sign(signature, code); });
}

void CoreExtensions::throttle() const
{
    for (const Extension &known : extensions)
        known.extension->throttle();
}

bool CoreExtensions::isBarrierComplete() const
{
    return std::ranges::all_of(extensions, [](const Extension &known) { return known.extension->completesBarrier(); });
}

const char *CoreExtensions::getName()
{
    return core.getInstanceName().c_str();
}

std::uint32_t CoreExtensions::getNumber()
{
    return core.coreNumber;
}

unsigned CoreExtensions::getExceptionLevel()
{
    return core.exceptionLevel;
}

bool CoreExtensions::allowsScalableVectors()
{
    return core.features.allowsScalableVectors && core.features.hasFloatingPoint();
}

std::uint64_t CoreExtensions::readRegister(unsigned number)
{
    return core.readRegisterByIndex(number);
}

void CoreExtensions::writeRegister(unsigned number, std::uint64_t value)
{
    core.writeRegisterByIndex(number, value);
}

std::uint64_t CoreExtensions::readVector(unsigned half)
{
    return core.readDRegister(half, CoreState::RegisterLayout::AArch32);
}

void CoreExtensions::writeVector(unsigned half, std::uint64_t value)
{
    core.writeDRegister(half, value, CoreState::RegisterLayout::AArch32);
}

std::uint32_t CoreExtensions::readFlags()
{
    return core.getNZCV();
}

void CoreExtensions::writeFlags(std::uint32_t flags)
{
    core.setNZCV(flags & 0xF0000000);
}

std::uint32_t CoreExtensions::readProgram(std::uint64_t address)
{
    std::uint32_t word = 0;
    const bool isT32 = !core.isAArch64State() && core.getInstructionSetState();
    return core.debugger->readProgram(address, &word, sizeof word, isT32 ? 2 : 4) ? word : 0;
}

SystemRegisterAccessControl *CoreExtensions::fromLevel(unsigned level) const
{
    SystemRegisterAccessControl *const fromLevel[] = {&fromLevels<0>, &fromLevels<1>, &fromLevels<2>, &fromLevels<3>};
    return fromLevel[std::min<std::size_t>(level, 3)];
}

// Called when a register has been added or intercepted: drops translated code, which depends on the registers that exist.
bool CoreExtensions::accept()
{
    core.requestCodeCacheFlush();
    return true;
}

bool CoreExtensions::addRegister(const ExtensionRegisterName &name, kq::ExtensionRegister &reg)
{
    if (!registers)
        return refuse("add", name, "the core has no system registers");
    if (const RuvelSystemRegister *const present = registers->findRuvelRegister(keyOf(name)))
        return refuse("add", name, "register already exists as " + present->getName());
    registers->addRuvelRegister(name.name, "added by a plug-in", keyOf(name), std::make_shared<AddedRegister>(fromLevel(name.lowestLevel), reg));
    registers->nameRegisters();
    if (name.memoryOffset != ExtensionRegisterName::NotInMemory && core.features.hasVncrEL2) {
        using enum CoreStateRuvel::NestedCondition;
        constexpr CoreStateRuvel::NestedCondition conditions[] = {WithoutNV1, WithNV1, WithAnyNV1};
        registerTable::defineNestedRegister(*registers, *core.asCoreStateRuvel(), keyOf(name), static_cast<std::uint32_t>(name.memoryOffset),
                                            conditions[static_cast<std::size_t>(name.nested)]);
    }
    // Hypervisors can trap two registers that only plug-ins add.
    constexpr std::pair<SysRegEncoding, unsigned> trapped[] = {{{3, 0, 1, 2, 4}, 54}, {{3, 3, 13, 0, 5}, 55}}; // SMPRI_EL1, TPIDR2_EL0
    const CoreStateRuvel *const ruvel = core.asCoreStateRuvel();
    for (const auto &[encoding, bit] : trapped)
        if (ruvel && ruvel->fineGrainedTraps && encoding.key() == keyOf(name))
            ruvel->fineGrainedTraps->makeRule(FineGrainedTraps::Reads, FineGrainedTraps::Writes, bit, true);
    return accept();
}

bool CoreExtensions::addCoprocessorRegister(const CoprocessorRegisterName &name, kq::ExtensionRegister &reg)
{
    if (!registers)
        return refuse("add", name, "registers cannot be added to this coprocessor");
    if (name.coprocessor != 14 && name.coprocessor != 15)
        return refuse("add", name, "cannot add registers to this coprocessor");
    if (name.bits != 32 && (name.bits != 64 || name.coprocessor == 14))
        return refuse("add", name, name.coprocessor == 14 ? "only 32-bit registers can be added to this coprocessor" : "only 32- or 64-bit registers can be added to this coprocessor");
    if (name.bits == 64 && (name.crn || name.opc2))
        return refuse("add", name, "invalid encoding for this coprocessor");
    const auto add = [&]<class Value>(const CoprocessorPlace<Value> &place) {
        if (place.isTaken())
            return refuse("add", name, "register already exists");
        place.add(std::make_shared<AddedCoprocessorRegister<Value>>(core, fromLevel(name.lowestLevel), reg));
        return accept();
    };
    return name.bits == 64 ? add(CoprocessorPlace<std::uint64_t>(*registers, name)) : add(CoprocessorPlace<std::uint32_t>(*registers, name));
}

bool CoreExtensions::interceptRegister(const ExtensionRegisterName &name, kq::RegisterInterceptor &interceptor)
{
    if (!registers || !registers->findRuvelRegister(keyOf(name)))
        return refuse("intercept", name, "register does not exist");
    const auto intercepted = std::make_shared<InterceptedRegister>(interceptor);
    intercepted->own = registers->replaceRuvelRegister(keyOf(name), intercepted);
    return accept();
}

bool CoreExtensions::interceptCoprocessorRegister(const CoprocessorRegisterName &name, kq::RegisterInterceptor &interceptor)
{
    const auto intercept = [&]<class Value>(const CoprocessorPlace<Value> &place) {
        if (!place.isTaken())
            return refuse("intercept", name, "register does not exist");
        place.intercept(interceptor);
        return accept();
    };
    if (name.bits != 32 && name.bits != 64)
        return refuse("intercept", name, "only 32-bit and 64-bit system registers can be intercepted");
    if (name.coprocessor != 15)
        return refuse("intercept", name, "system registers can only be intercepted on coprocessor 15");
    if (!registers)
        return refuse("intercept", name, "register does not exist");
    return name.bits == 64 ? intercept(CoprocessorPlace<std::uint64_t>(*registers, name)) : intercept(CoprocessorPlace<std::uint32_t>(*registers, name));
}

kq::RegisterAccess CoreExtensions::ask(const char *rule, bool isWrite, bool nonSecure, unsigned level)
{
    using enum kq::RegisterAccess;
    if (!registers)
        return Allowed;
    const std::string_view name = rule;
    if (name == "cp15sdisable" || name == "cp15sdisable2")
        return isWrite && (name == "cp15sdisable" ? registers->cp15sDisable : registers->cp15sDisable2) ? Undefined : Allowed;
    constexpr std::pair<std::string_view, unsigned> traps[] = {{"HFGR_ICC_IGRPENn_EL1", 39}, {"HFGR_nSMPRI_EL1", 54}, {"HFGR_nTPIDR2_EL0", 55}};
    const CoreStateRuvel *const ruvel = core.asCoreStateRuvel();
    const FineGrainedTraps *const rules = ruvel ? ruvel->fineGrainedTraps.get() : nullptr;
    for (const auto &[trap, bit] : traps)
        if (rules && name == trap && rules->isTrapped(isWrite ? FineGrainedTraps::Writes : FineGrainedTraps::Reads, bit, nonSecure, level))
            return TrappedToEL2;
    return Allowed;
}

void CoreExtensions::wake()
{
    core.scheduler->wakeUp();
}

void CoreExtensions::synchronize()
{
    if (core.scheduler->isSyncPointDue())
        core.scheduler->endTurnBefore(SyncReason::ChangeSignal);
}
