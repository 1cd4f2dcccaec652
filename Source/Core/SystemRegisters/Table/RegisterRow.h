#pragma once

#include "Core/Debug/V8DebugBackend.h"
#include "Core/Interrupts/CPUInterface.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Core/StateRuvel/FineGrainedTraps.h"
#include "Core/StateRuvel/LevelAccessControls.h"
#include "Core/SystemRegisters/IdentificationValues.h"
#include "Core/SystemRegisters/RegisterField.h"
#include "Core/SystemRegisters/RegisterTable.h"
#include "Core/SystemRegisters/StandardAccessControls.h"
#include "Core/SystemRegisters/SysCoproc.h"
#include "Core/SystemRegisters/SystemRegisterTemplates.h"
#include "Core/Timer/TimerComponent.h"
#include "Features/CoreFeatures.h"
#include "Memory/VMSA/V8LORegion.h"
#include "Memory/VMSA/VMSA.h"

#include <array>
#include <memory>
#include <span>
#include <type_traits>

// How a system register is written as one row of a table:
//
//     {"ESR_EL1", "Exception syndrome (EL1)", {3, 0, 5, 2, 0}, {el1, tvm, trvm, fineTrap<16>}, kept<&State::esr, 1>}
//
// Its name and long name, its encoding (op0, op1, CRn, CRm, op2), the rules that guard it, in order, and where its
// value comes from; then, where needed, on which cores it exists and which fields debuggers show.
namespace registerTable {

using State = CoreStateRuvel;

using Rule = SystemRegisterAccessControl *(const RegisterUnits &units);
using Create = std::shared_ptr<RuvelSystemRegister>(SystemRegisterAccessList access, const RegisterUnits &units);

// On which cores a register exists (null: on all), and on which it only reads as zero, as those of EL2 do at EL3 of a core without EL2.
struct Presence {
    constexpr Presence(Guard *exists = nullptr, Guard *isZero = nullptr)
        : exists(exists)
        , isZero(isZero)
    {
    }

    Guard *exists, *isZero;
};

struct Row {
    const char *name;
    const char *description;
    SysRegEncoding encoding;
    std::array<Rule *, 8> access;
    Create *create;
    Presence presence = {};
    std::span<const Field> fields = {};
    bool contextChanging = false;
};

// --- Where values come from

template <class Unit>
Unit &unitOf(const RegisterUnits &units)
{
    if constexpr (std::is_base_of_v<Unit, CoreStateRuvel>)
        return units.state;
    else if constexpr (std::is_same_v<Unit, V8LORegion>)
        return units.mmu.getLORegions();
    else if constexpr (std::is_same_v<Unit, GICv3::VirtualCPUInterface>)
        return units.state.interruptInterface->guest;
    else if constexpr (std::is_same_v<Unit, FineGrainedTraps>)
        return *units.state.fineGrainedTraps;
    else if constexpr (std::is_base_of_v<CoreUnit, Unit>)
        return *units.state.find<Unit>();
    else
        return units.mmu;
}

template <class>
struct MemberOf;
template <class Owner, class Type>
struct MemberOf<Type Owner::*> {
    // Members of the state's base classes are accessed through CoreStateRuvel.
    using Unit = std::conditional_t<std::is_base_of_v<Owner, CoreStateRuvel>, CoreStateRuvel, Owner>;
};

// A field of a unit. For a register whose writes take effect late, the value that was written last.
template <auto field, auto... index>
auto &fieldIn(typename MemberOf<decltype(field)>::Unit &unit)
{
    if constexpr (sizeof...(index) == 1)
        return (unit.*field)[(index, ...)];
    else if constexpr (requires { (unit.*field).written; })
        return (unit.*field).written;
    else
        return unit.*field;
}

template <auto get, auto... index>
auto readUnit(typename MemberOf<decltype(get)>::Unit &unit)
{
    if constexpr (std::is_member_function_pointer_v<decltype(get)>)
        return (unit.*get)(index...);
    else
        return fieldIn<get, index...>(unit);
}

template <auto set, auto... index>
void writeUnit(typename MemberOf<decltype(set)>::Unit &unit, std::uint64_t value)
{
    if constexpr (std::is_member_function_pointer_v<decltype(set)>)
        (unit.*set)(value, index...);
    else if constexpr (sizeof...(index) == 1)
        (unit.*set)[(index, ...)] = value;
    else
        unit.*set = value;
}

// The 64-bit field behind a register, so that code can read it without a call; null if there is none. Getters that only read a field return
// a reference to it.
template <auto get, auto... index>
const std::uint64_t *storageIn(typename MemberOf<decltype(get)>::Unit &unit)
{
    if constexpr (std::is_member_function_pointer_v<decltype(get)>) {
        if constexpr (std::is_same_v<decltype((unit.*get)(index...)), const std::uint64_t &>)
            return &(unit.*get)(index...);
    } else if constexpr (std::is_same_v<decltype(fieldIn<get, index...>(unit)), std::uint64_t &>) {
        return &fieldIn<get, index...>(unit);
    }
    return nullptr;
}

// A register in a unit of the core: calls its member functions or uses its field, with an index where the unit has several.
template <auto get, auto set, auto... index>
std::shared_ptr<RuvelSystemRegister> unit(SystemRegisterAccessList access, const RegisterUnits &units)
{
    using Unit = typename MemberOf<decltype(get)>::Unit;
    UnitRegister64::Setter *setter = nullptr;
    if constexpr (!std::is_null_pointer_v<decltype(set)>)
        setter = [](void *unit, std::uint64_t value) { writeUnit<set, index...>(*static_cast<Unit *>(unit), value); };
    Unit &owner = unitOf<Unit>(units);
    return std::make_shared<UnitRegister64>(
        std::move(access), 8 * sizeof(readUnit<get, index...>(owner)), &owner,
        [](void *unit) -> std::uint64_t { return readUnit<get, index...>(*static_cast<Unit *>(unit)); }, setter, storageIn<get, index...>(owner));
}

// A register that only keeps bits, in a field of the core's state. The mask of writable bits can be that of a ControlRegisterResets member.
template <Keeping how, auto writable, auto field, auto... index>
std::shared_ptr<RuvelSystemRegister> keeping(SystemRegisterAccessList access, const RegisterUnits &units)
{
    auto &value = fieldIn<field, index...>(units.state);
    std::uint64_t mask;
    if constexpr (std::is_member_pointer_v<decltype(writable)>)
        mask = (units.features.controlRegisters.*writable).writable;
    else
        mask = writable;
    return std::make_shared<KeptRegister<std::remove_reference_t<decltype(value)>>>(std::move(access), value, mask, how);
}

template <auto writable, auto field, auto... index>
constexpr Create *keptBits = keeping<Keeping{}, writable, field, index...>;
template <auto field, auto... index>
constexpr Create *kept = keptBits<~0ull, field, index...>;
// For fields that the core's state saves in checkpoints itself, and for registers whose writes take effect at the next synchronisation.
template <auto writable, auto field, auto... index>
constexpr Create *fieldBits = keeping<Keeping{.isSaved = false}, writable, field, index...>;
template <lateRegister::Number number, auto writable, auto field, bool isSaved = true>
constexpr Create *lateBits = keeping<Keeping{isSaved, number}, writable, field>;

// A register of a translation regime, in the copy of a bank.
template <VMSA::Register reg, std::uint32_t bank>
constexpr Create *ofRegime = unit<&VMSA::readRegister, &VMSA::writeRegister, reg, bank>;

// An instruction that is encoded as a register write: it calls a member function of a unit.
template <auto operation>
std::shared_ptr<RuvelSystemRegister> instruction(SystemRegisterAccessList access, const RegisterUnits &units)
{
    using Unit = typename MemberOf<decltype(operation)>::Unit;
    return std::make_shared<UnitRegister64>(
        std::move(access), 64, &unitOf<Unit>(units), [](void *) -> std::uint64_t { return 0; },
        [](void *unit, std::uint64_t) { (static_cast<Unit *>(unit)->*operation)(); });
}

template <std::uint64_t value>
std::shared_ptr<RuvelSystemRegister> constant(SystemRegisterAccessList access, const RegisterUnits &)
{
    return std::make_shared<ConstantRegister64>(std::move(access), value);
}

template <auto value>
std::shared_ptr<RuvelSystemRegister> identification(SystemRegisterAccessList access, const RegisterUnits &units)
{
    return std::make_shared<ConstantRegister64>(std::move(access), units.identification.*value);
}

// --- Who may access a register

// Software can read and write the register from these exception levels on, or never.
template <unsigned read, unsigned write = read>
SystemRegisterAccessControl *levels(const RegisterUnits &)
{
    return &fromLevels<read, write>;
}

template <auto lock>
SystemRegisterAccessControl *lockedBy(const RegisterUnits &units)
{
    return (units.registers.*lock).get();
}

template <auto control>
SystemRegisterAccessControl *trap(const RegisterUnits &units)
{
    return (units.state.accessControls().*control).get();
}

template <auto control>
SystemRegisterAccessControl *timerRule(const RegisterUnits &units)
{
    return (units.state.timer->access.*control).get();
}

// Wraps a trap rule for the status of the debug communications channel (DCC) and for debug identification. On some cores, it doesn't hold
// while the core is halted.
template <auto rule>
SystemRegisterAccessControl *ofChannel(const RegisterUnits &units)
{
    return unitOf<V8DebugBackend>(units).ruleOfChannel(rule(units));
}

inline SystemRegisterAccessControl *userChannelRule(const RegisterUnits &units)
{
    return unitOf<V8DebugBackend>(units).userChannelTrap.get();
}

// The value of a control register that is in effect, which can be older than the one written last
template <auto control>
const auto &effective(const State &core)
{
    if constexpr (requires { (core.*control).applied; })
        return (core.*control).applied;
    else
        return core.*control;
}

template <auto control, BitTrap trap>
SystemRegisterAccessControl *byBit(const RegisterUnits &units)
{
    return units.state.accessControls().byBit(
        trap, [](const State &core) -> std::uint64_t { return effective<control>(core); }, reinterpret_cast<const std::uint32_t *>(&effective<control>(units.state)));
}

// Traps EL0's accesses by a bit of SCTLR_ELx.
template <unsigned bit>
inline constexpr Rule *userTrap = byBit<&State::currentSctlr, BitTrap{1, bit}>;
template <unsigned bit>
inline constexpr Rule *userTrapWhenClear = byBit<&State::currentSctlr, BitTrap{1, bit, true}>;
template <auto control, unsigned bit>
inline constexpr Rule *toEL2 = byBit<control, BitTrap{2, bit}>;
template <auto control, unsigned bit>
inline constexpr Rule *toEL2WhenClear = byBit<control, BitTrap{2, bit, true}>;
template <auto control, unsigned bit>
inline constexpr Rule *toEL3 = byBit<control, BitTrap{3, bit}>;
template <auto control, unsigned bit>
inline constexpr Rule *toEL3WhenClear = byBit<control, BitTrap{3, bit, true}>;
template <unsigned bit> // by a bit of HCR_EL2
inline constexpr Rule *writeTrap = byBit<&State::hcr, BitTrap{2, bit, false, BitTrap::WritesOnly, BitTrap::Hosts}>;
template <unsigned bit> // by a bit of MDCR_EL2
inline constexpr Rule *debugTrap = byBit<&State::hdcr, BitTrap{2, bit, false, BitTrap::ReadsAndWrites, BitTrap::Debuggers}>;
template <unsigned bit> // by a bit of MDCR_EL3
inline constexpr Rule *debugTrapToEL3 = byBit<&State::mdcrEL3, BitTrap{3, bit, false, BitTrap::ReadsAndWrites, BitTrap::AArch32}>;

inline constexpr Rule
    *el0 = levels<0>,
    *el0Read = levels<0, never>,
    *el0Write = levels<never, 0>,
    *el0ReadEl1Write = levels<0, 1>,
    *el1 = levels<1>,
    *el1Read = levels<1, never>,
    *el1Write = levels<never, 1>,
    *el2 = trap<&LevelAccessControls::rwFromEL2>,
    *el2Read = trap<&LevelAccessControls::readOnlyFromEL2>,
    *el2Write = trap<&LevelAccessControls::writeOnlyFromEL2>,
    *el3 = levels<3>,
    *el3Read = levels<3, never>,
    *el3Write = levels<never, 3>,

    *tvm = writeTrap<Hcr::TVM>,
    *trvm = byBit<&State::hcr, BitTrap{2, Hcr::TRVM, false, BitTrap::ReadsOnly}>,
    *tid1 = toEL2<&State::hcr, Hcr::TID1>,
    *tid2 = toEL2<&State::hcr, Hcr::TID2>,
    *tid3 = toEL2<&State::hcr, Hcr::TID3>,
    *tid4 = toEL2<&State::hcr, Hcr::TID4>,
    *tid5 = toEL2<&State::hcr, Hcr::TID5>,
    *tidcp = toEL2<&State::hcr, Hcr::TIDCP>,
    *tacr = toEL2<&State::hcr, Hcr::TACR>,
    *ttlb = writeTrap<Hcr::TTLB>,
    *ttlbis = writeTrap<Hcr::TTLBIS>,
    *ttlbos = writeTrap<Hcr::TTLBOS>,
    *tpu = writeTrap<Hcr::TPU>,
    *tpc = writeTrap<Hcr::TPCP>,
    *tsw = writeTrap<Hcr::TSW>,
    *ticab = writeTrap<Hcr::TICAB>,
    *tocu = writeTrap<Hcr::TOCU>,
    *tcpacEl2 = toEL2<&State::hcptr, 31>,
    *tcpacEl3 = toEL3<&State::cptrEL3, 31>,
    *nv1Trap = trap<&LevelAccessControls::nv1Trap>,
    *secureOnly = trap<&LevelAccessControls::secureOnly>,
    *secureLock = lockedBy<&SysCoproc::secureLock>,
    *secureLock2 = lockedBy<&SysCoproc::secureLock2>,
    // traps for debug registers, and for the channel to a debugger
    *tde = trap<&LevelAccessControls::mdcrEl2TdeTrap>,
    *tda = debugTrap<9>,
    *tdaEl3 = debugTrapToEL3<9>,
    *tdra = debugTrap<11>,
    *tdccEl2 = ofChannel<toEL2<&State::hdcr, 27>>,
    *tdccEl3 = ofChannel<toEL3<&State::mdcrEL3, 27>>,
    *tdccEl1 = ofChannel<userChannelRule>,
    *tdaHalt = [](const RegisterUnits &units) { return unitOf<V8DebugBackend>(units).softwareAccessTrap.get(); },
    *idTrap = trap<&LevelAccessControls::identificationTrap>; // has to stand before el1Read

// Traps accesses by a bit of the fine-grained trap registers. It has to stand before the traps to EL3. Software can write those bits of the
// trap registers that some rule uses.
template <FineGrainedTraps::Register reads, FineGrainedTraps::Register writes, unsigned bit, bool trapsWhenClear = false>
SystemRegisterAccessControl *fineGrained(const RegisterUnits &units)
{
    return units.state.fineGrainedTraps ? &units.state.fineGrainedTraps->makeRule(reads, writes, bit, trapsWhenClear) : nullptr;
}

template <unsigned bit>
inline constexpr Rule *fineTrap = fineGrained<FineGrainedTraps::Reads, FineGrainedTraps::Writes, bit>;
template <unsigned bit>
inline constexpr Rule *fineTrapWhenClear = fineGrained<FineGrainedTraps::Reads, FineGrainedTraps::Writes, bit, true>;
template <unsigned bit>
inline constexpr Rule *fineReadTrap = fineGrained<FineGrainedTraps::Reads, FineGrainedTraps::None, bit>;
template <unsigned bit>
inline constexpr Rule *fineInstructionTrap = fineGrained<FineGrainedTraps::None, FineGrainedTraps::Instructions, bit>;
template <unsigned bit>
inline constexpr Rule *fineInstructionTrapWhenClear = fineGrained<FineGrainedTraps::None, FineGrainedTraps::Instructions, bit, true>;
template <unsigned bit>
inline constexpr Rule *fineDebugTrap = fineGrained<FineGrainedTraps::DebugReads, FineGrainedTraps::DebugWrites, bit>;
template <unsigned bit>
inline constexpr Rule *fineDebugTrapWhenClear = fineGrained<FineGrainedTraps::DebugReads, FineGrainedTraps::DebugWrites, bit, true>;
template <unsigned bit>
inline constexpr Rule *fineDebugReadTrapWhenClear = fineGrained<FineGrainedTraps::DebugReads, FineGrainedTraps::None, bit, true>;
template <unsigned bit>
inline constexpr Rule *fineDebugReadTrap = fineGrained<FineGrainedTraps::DebugReads, FineGrainedTraps::None, bit>;
template <unsigned bit>
inline constexpr Rule *fineDebugWriteTrap = fineGrained<FineGrainedTraps::None, FineGrainedTraps::DebugWrites, bit>;
// For registers that software below EL2 can't write: only reads need a trap.
template <unsigned bit>
inline constexpr Rule *fineActivityTrap = fineGrained<FineGrainedTraps::ActivityReads, FineGrainedTraps::None, bit>;

// --- On which cores it exists

inline bool hasEL3(const CoreFeatures &features) { return features.hasEL3; }
inline bool hasEL2(const CoreFeatures &features) { return features.hasEL2; }
inline bool hasSecureEL2(const CoreFeatures &features) { return features.hasSecureEL2; }
inline bool hasNoEL2(const CoreFeatures &features) { return !features.hasEL2; }
inline constexpr Presence zeroWithoutEL2{hasEL2, hasNoEL2};
inline bool hasNoEL2ButHost(const CoreFeatures &features) { return !features.hasEL2 && features.architectureVersion >= ArchitectureVersion::V8_1; }
inline bool hasHost(const CoreFeatures &features) { return features.hasVirtualizationHostExtensions; }
inline bool hasAArch32(const CoreFeatures &features) { return features.max32BitEL >= 0; }

// Whether an identification register (CRm, op2) with this value is still a reserved encoding: it came with a later version.
bool isReserved(const CoreFeatures &features, unsigned crm, unsigned op2, std::uint64_t value);

// The rules of a register in their order, after the first one, if that is given. Null stands for a rule that the core lacks.
SystemRegisterAccessList accessList(const RegisterUnits &units, std::span<Rule *const> rules, Rule *first = nullptr);

// --- The name by which a host at EL2 accesses a register of EL1 or EL0

constexpr SysRegEncoding aliasForHost(SysRegEncoding lower)
{
    constexpr SysRegEncoding firstTfsrEL1 = {3, 0, 6, 5, 0}; // the encoding that TFSR_EL1 had at first
    if (lower.key() == firstTfsrEL1.key())
        return {3, 5, 6, 6, 0};
    lower.op1 = 5;
    return lower;
}

// --- The tables, in the order in which they are walked

extern const std::span<const Row> identificationRegisters, controlRegisters, translationRegisters, exceptionRegisters,
    threadRegisters, hypervisorRegisters;

// Creates the registers of a table. Units also define their own registers this way.
void defineRows(std::span<const Row> rows, const RegisterUnits &units);

// For registers whose names or rules aren't constant.
RuvelSystemRegister &defineRegister(const std::string &name, const std::string &description, SysRegEncoding encoding, std::initializer_list<Rule *> access,
                    Create *create, const RegisterUnits &units);

// The registers of AArch32, if the core has it.
void defineAArch32Registers(const RegisterUnits &units);

// The registers of FEAT_FGT. Called after the tables, whose rules say which trap bits exist.
void defineFineGrainedTraps(const RegisterUnits &units);

// Maintenance of TLBs and caches, and address translation: registers that are only written.
void defineSystemInstructions(const RegisterUnits &units);
// Called after the tables, whose registers it replaces.
void defineHostRegisters(const RegisterUnits &units);
// Lets a guest hypervisor find registers in memory.
void defineNestedRegisters(const RegisterUnits &units);

}
