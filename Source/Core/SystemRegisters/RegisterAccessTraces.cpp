/*
 * Defines the trace sources for system register accesses and fires them. The constructor gives
 * each source its list of fields, publish() completes the lists for the core at hand and hands the
 * sources to the registry, and the fire functions then pass one argument for each field. The
 * arguments have to follow the order of the fields, so a change to a list needs the same change in
 * the matching fire call. The flags that publish() stores also decide how writes are fired and
 * what nameless registers are called.
 */
#include "Core/SystemRegisters/RegisterAccessTraces.h"

#include "Features/CoreFeatures.h"
#include "Framework/ComponentTrace.h"

namespace {

using kq::FieldKind;
using kq::TraceField;

// The states that each core can report; publish() adds 2 and 3 for cores with realm management.
constexpr kq::EnumName securityStates[] = {{0, "Secure"}, {1, "NonSecure"}};

// The lists below share these fields. opc and opc1 describe the same opcode under two names, and
// the two REG_NAME fields differ only in their description.
constexpr TraceField crn{"CRn", "CRn", FieldKind::Unsigned, 1}, crm{"CRm", "CRm", FieldKind::Unsigned, 1},
    opc0{"opc0", "opcode 0", FieldKind::Unsigned, 1}, opc1{"opc1", "opcode 1", FieldKind::Unsigned, 1},
    opc{"opc", "opcode 1", FieldKind::Unsigned, 1}, opc2{"opc2", "opcode 2", FieldKind::Unsigned, 1},
    bank{"NS", "Secure or nonsecure banked register is accessed.", FieldKind::Boolean, 1},
    securityState{"SECURITY_STATE", "The current security state.", FieldKind::Enumeration, 1, 0, securityStates},
    undefined{"UNDEF", "The register accessed is undefined.", FieldKind::Boolean, 1},
    coreNumber{"CORE_NUM", "Core number in a multi processor.", FieldKind::Unsigned, 1},
    registerName{"REG_NAME", "Name of the CP15 register accessed.", FieldKind::Text, 0, 64},
    debugRegisterName{"REG_NAME", "Name of the CP14 register accessed.", FieldKind::Text, 0, 64},
    registerNumber{"REGNUM", "Internal register number", FieldKind::Enumeration, 4},
    physicalNumber{"REGNUM_PHYS", "Internal register number physically accessed (e.g. in presense of VHE redirection)", FieldKind::Enumeration, 4};

// The size is in bytes: 4 for 32-bit registers, 8 for 64-bit ones.
constexpr TraceField readValue(std::uint16_t size) { return {"VALUE", "The value read.", FieldKind::Unsigned, size}; }
constexpr TraceField writtenValue(std::uint16_t size) { return {"VALUE", "The new value written.", FieldKind::Unsigned, size}; }
constexpr TraceField updatedValue(std::uint16_t size)
{
    return {"UPDATED_VALUE", "Updated value of the register now it has been written.", FieldKind::Unsigned, size};
}

// The order in each list is the order of arguments in the fire call. debugWriteFields stops after
// the written value, because publish() decides whether an updated value comes next before it
// appends debugWriteEnd. The sysreg lists must begin with the two register numbers, which
// setRegisterNames() addresses as fields 0 and 1, and they have neither a security state nor a
// name in text.
constexpr TraceField
    debugReadFields[] = {crn, opc1, crm, opc2, bank, securityState, readValue(4), undefined, coreNumber, debugRegisterName},
    debugWriteFields[] = {crn, opc1, crm, opc2, bank, securityState, writtenValue(4)}, debugWriteEnd[] = {undefined, coreNumber, debugRegisterName},
    read32Fields[] = {crn, opc1, crm, opc2, bank, securityState, readValue(4), undefined, coreNumber, registerName},
    write32Fields[] = {crn, opc1, crm, opc2, bank, securityState, writtenValue(4), updatedValue(4), undefined, coreNumber, registerName},
    read64Fields[] = {crm, opc, bank, securityState, readValue(8), undefined, coreNumber, registerName},
    write64Fields[] = {crm, opc, bank, securityState, writtenValue(8), updatedValue(8), undefined, coreNumber, registerName},
    sysregReadFields[] = {registerNumber, physicalNumber, readValue(8), undefined, coreNumber, crm, crn, opc0, opc, opc2, bank},
    sysregWriteFields[] = {registerNumber, physicalNumber, writtenValue(8), updatedValue(8), undefined, coreNumber, crm, crn, opc0, opc, opc2, bank};

bool isUndefined(const RegisterAccessTraces::Access &access)
{
    // Trapped accesses count as defined: UNDEF is set for this one outcome.
    return access.outcome == AccessOutcome::Undefined;
}

}

RegisterAccessTraces::RegisterAccessTraces()
    : cp14Read("CP14_READ", "System Coprocessor register read.", debugReadFields)
    , cp14Write("CP14_WRITE", "System Coprocessor register write.", debugWriteFields)
    , cp15Read("CP15_READ", "System Coprocessor register read.", read32Fields)
    , cp15Write("CP15_WRITE", "System Control Coprocessor register write.", write32Fields)
    , cp15Read64("CP15_READ64", "System Coprocessor register read.", read64Fields)
    , cp15Write64("CP15_WRITE64", "System Coprocessor register write.", write64Fields)
    , sysregRead64("SYSREG_READ64", "System Coprocessor register read.", sysregReadFields)
    , sysregWrite64("SYSREG_WRITE64", "System Coprocessor register write.", sysregWriteFields)
{
}

void RegisterAccessTraces::publish(kq::ComponentTrace &registry, const CoreFeatures &features)
{
    // Both flags are needed later by nameFor(), and isOldDebug also by fireWrite(), so publish()
    // has to run before accesses are reported.
    isOldDebug = features.isBeforeVersion7();
    isDebugOfVersion7 = features.profile == CoreFeatures::ClassicProfile && features.architectureVersion == ArchitectureVersion::V7;
    if (isOldDebug) {
        cp14Write.setDescription("Writes to the System Coprocessor registers.");
        cp14Read.setDescription("Reads to the System Coprocessor registers.");
    } else {
        // This has to happen before debugWriteEnd is appended. CP14_WRITE then has the same layout
        // as CP15_WRITE, and fireWrite() can serve both with one call.
        cp14Write.addField(updatedValue(4));
    }
    for (const TraceField &field : debugWriteEnd)
        cp14Write.addField(field);
    // The sysreg sources are left out because they have no SECURITY_STATE field. The field is
    // looked up by name as its position varies: it is 5 in the 32-bit lists and 3 in the 64-bit
    // ones.
    for (kq::EventSourceBase *source : {&cp14Write, &cp14Read, &cp15Write, &cp15Read, &cp15Write64, &cp15Read64})
        for (const auto &[state, name] : {std::pair{2, "Root"}, {3, "Realm"}})
            if (features.hasRealmManagement)
                source->addFieldEnumValue(source->FindField("SECURITY_STATE")->GetIndex(), state, name);
    // The sources are handed over once their fields are complete.
    for (kq::EventSourceBase *source : {&cp14Write, &cp14Read, &cp15Write, &cp15Read, &cp15Write64, &cp15Read64, &sysregWrite64, &sysregRead64})
        registry.addTraceSource(source);
}

void RegisterAccessTraces::setRegisterNames(const std::function<void(const NameRegister &)> &nameAll)
{
    for (kq::EventSourceBase *source : {&sysregWrite64, &sysregRead64}) {
        // Field 0 is REGNUM and field 1 is REGNUM_PHYS. Both hold register keys, so they get the
        // same names.
        for (const std::uint32_t field : {0, 1})
            source->addFieldEnumValuesLater(field, [=] {
                // The outer lambda holds its own copy of nameAll, since it can run long after the
                // caller's function is gone. It also keeps a pointer to a source in this object,
                // which therefore has to stay where it is.
                nameAll([=](std::uint32_t key, const std::string &name) { source->addFieldEnumValue(field, key, name.c_str()); });
            });
    }
}

// Accesses to coprocessor 14 aren't reported if a hypervisor or a debugger traps them.
bool RegisterAccessTraces::isTold(const Cp15Encoding &encoding, const Access &access)
{
    // For other coprocessors, trapped accesses are reported too.
    return encoding.coprocessor != 14 || (access.outcome != AccessOutcome::TrapToEl2 && access.outcome != AccessOutcome::DebugTrap);
}

void RegisterAccessTraces::fireRead(Cp15Encoding e, std::uint32_t value, const std::string &registerName, const Access &access)
{
    // This is a reference to the caller's string or to one of the static names in nameFor(), so
    // nothing is copied for an access that isn't told.
    const std::string &name = nameFor(e, registerName);
    if (isTold(e, access))
        reads(e).fire(e.crn, e.opc1, e.crm, e.opc2, access.nonSecureBank, access.securityState, value, isUndefined(access), access.coreNumber, name);
}

void RegisterAccessTraces::fireWrite(Cp15Encoding e, std::uint32_t value, std::uint32_t now, const std::string &registerName, const Access &access)
{
    const std::string &name = nameFor(e, registerName);
    if (!isTold(e, access))
        return;
    // On these cores CP14_WRITE has no UPDATED_VALUE field. Passing "now" would shift the outcome,
    // the core number and the name by one field.
    if (isOldDebug && e.coprocessor == 14)
        return cp14Write.fire(e.crn, e.opc1, e.crm, e.opc2, access.nonSecureBank, access.securityState, value, isUndefined(access), access.coreNumber, name);
    writes(e).fire(e.crn, e.opc1, e.crm, e.opc2, access.nonSecureBank, access.securityState, value, now, isUndefined(access), access.coreNumber, name);
}

void RegisterAccessTraces::fireRead(Cp15Encoding64 e, std::uint64_t value, const std::string &name, const Access &access)
{
    // Accesses of 64 bits don't go through isTold(), so trapped ones are reported as well. There
    // is no CRn or second opcode to pass.
    cp15Read64.fire(e.crm, e.opc1, access.nonSecureBank, access.securityState, value, isUndefined(access), access.coreNumber, nameFor({}, name));
}

void RegisterAccessTraces::fireWrite(Cp15Encoding64 e, std::uint64_t value, std::uint64_t now, const std::string &name, const Access &access)
{
    cp15Write64.fire(e.crm, e.opc1, access.nonSecureBank, access.securityState, value, now, isUndefined(access), access.coreNumber, nameFor({}, name));
}

const std::string &RegisterAccessTraces::nameFor(const Cp15Encoding &encoding, const std::string &name) const
{
    // The names are static because the function returns a reference to them.
    static const std::string undefined = "Undefined", unknown = "Unknown", ofTraceUnit = "UnknownETM";
    const bool isDebug = encoding.coprocessor == 14, isTraceUnit = isDebug && encoding.opc1 == 1 && encoding.crn < 8;
    // A register's own name comes first. Without one, coprocessor 14 with opcode 1 of 1 and CRn 3
    // gives "Unknown" on the oldest cores, "UnknownETM" on a classic version 7 core and
    // "Undefined" on others. With CRn 9, the version 7 core says "Undefined", too.
    return !name.empty() ? name : isDebug && isOldDebug ? unknown : isTraceUnit && isDebugOfVersion7 ? ofTraceUnit : undefined;
}

std::uint32_t RegisterAccessTraces::numberOf(std::uint32_t key, std::uint32_t physical) const
{
    // These are the encodings of SPSR_EL1 and ELR_EL1, which an access at EL2 can have redirected
    // to the EL2 registers.
    constexpr std::uint32_t savedStatus = SysRegEncoding{3, 0, 4, 0, 0}.key(), returnAddress = SysRegEncoding{3, 0, 4, 0, 1}.key();
    const bool isOfReturn = key == savedStatus || key == returnAddress;
    // This choice affects REGNUM alone; REGNUM_PHYS reports the physical register in any case.
    return physicalNames == AllRegisters || (physicalNames == ExceptionReturnRegisters && isOfReturn) ? physical : key;
}

void RegisterAccessTraces::fireRead(std::uint32_t key, std::uint32_t physical, std::uint64_t value, const Access &access)
{
    // The opcode fields come from the register that is reached, even if REGNUM shows the one in
    // the instruction. If SPSR_EL1 is redirected to SPSR_EL2 and physicalNames is NoRegister,
    // REGNUM names SPSR_EL1 but opc reads 4.
    const auto e = SysRegEncoding::fromKey(physical);
    sysregRead64.fire(numberOf(key, physical), physical, value, isUndefined(access), access.coreNumber, e.crm, e.crn, e.op0, e.op1, e.op2, access.nonSecureBank);
}

void RegisterAccessTraces::fireWrite(std::uint32_t key, std::uint32_t physical, std::uint64_t value, std::uint64_t now, const Access &access)
{
    // As for reads, the opcodes are those of the physical register. "now" has to follow the
    // written value, as UPDATED_VALUE does in the list.
    const auto e = SysRegEncoding::fromKey(physical);
    sysregWrite64.fire(numberOf(key, physical), physical, value, now, isUndefined(access), access.coreNumber, e.crm, e.crn, e.op0, e.op1, e.op2, access.nonSecureBank);
}
