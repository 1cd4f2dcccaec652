#pragma once

#include "Core/SystemRegisters/AccessControl.h"
#include "Core/SystemRegisters/RegisterField.h"
#include "Core/SystemRegisters/SystemRegister.h"

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <utility>

// How MCR and MRC name a register, and how MCRR and MRRC do.
struct Cp15Encoding {
    unsigned crn, opc1, crm, opc2;
    unsigned coprocessor = 15; // or 14, for debug

    static constexpr Cp15Encoding fromInstruction(std::uint32_t opcode)
    {
        return {opcode >> 16 & 15, opcode >> 21 & 7, opcode & 15, opcode >> 5 & 7, opcode >> 8 & 15};
    }
    static constexpr unsigned count = 1 << 15;
    constexpr unsigned index() const { return (((coprocessor & 1) * 16 + crn) * 16 + crm) * 64 + opc2 * 8 + opc1; }
    static constexpr Cp15Encoding fromIndex(unsigned index)
    {
        return {index >> 10 & 15, index & 7, index >> 6 & 15, index >> 3 & 7, 14 | index >> 14};
    }
    // The number by which HSTR traps the access: CRn of coprocessor 15. There is no trap for 14.
    constexpr unsigned primary() const { return coprocessor == 15 ? crn : 14; }
};

struct Cp15Encoding64 {
    unsigned opc1, crm;
    unsigned coprocessor = 15;

    static constexpr Cp15Encoding64 fromInstruction(std::uint32_t opcode) { return {opcode >> 4 & 15, opcode & 15, opcode >> 8 & 15}; }
    static constexpr unsigned count = 1 << 9;
    constexpr unsigned index() const { return ((coprocessor & 1) * 16 + crm) * 16 + opc1; }
    static constexpr Cp15Encoding64 fromIndex(unsigned index) { return {index & 15, index >> 4 & 15, 14 | index >> 8}; }
    constexpr unsigned primary() const { return coprocessor == 15 ? crm : 14; }
};

// A system register of AArch32, 32 bits wide or, for MCRR and MRRC, 64. Bank 0 is the Secure copy, bank 1 the
// Non-secure one; each is guarded by rules of its own.
template <class Value>
class SystemRegister {
public:
    SystemRegister(SystemRegisterAccessList secure, SystemRegisterAccessList nonSecure)
        : access{std::move(secure), std::move(nonSecure)}
    {
    }
    SystemRegister(const SystemRegister &) = delete;
    SystemRegister &operator=(const SystemRegister &) = delete;
    virtual ~SystemRegister() = default;

    virtual Value getValue(std::uint32_t bank) = 0;
    // A read by software, which the unit behind the register can refuse.
    virtual AccessOutcome readValue(Value &value, std::uint32_t bank) { return value = getValue(bank), AccessOutcome::Allowed; }
    virtual AccessOutcome setValue(Value value, std::uint32_t bank) = 0;
    // For debuggers and traces: without the side effects that reading some registers has.
    virtual Value peekValue(std::uint32_t bank) { return getValue(bank); }
    // A debugger's write
    virtual AccessOutcome pokeValue(Value value, std::uint32_t bank) { return setValue(value, bank); }
    // Whether the two banks hold values of their own.
    virtual bool isBanked() const { return false; }

    virtual AccessOutcome checkRead(std::uint32_t bank, bool nonSecure, unsigned level) { return access[bank].checkRead(nonSecure, level); }
    virtual AccessOutcome checkWrite(std::uint32_t bank, bool nonSecure, unsigned level) { return access[bank].checkWrite(nonSecure, level); }
    // The field with the Non-secure copy, for translated code to read while the rules allow it. Null if a read does more than that.
    const std::uint32_t *storage = nullptr;
    const SystemRegisterAccessList &rulesOf(std::uint32_t bank) const { return access[bank]; }
    CountReader *readCount = nullptr; // see RuvelSystemRegister

    // Adds a rule after the others. The register doesn't own it.
    void addAccessRule(SystemRegisterAccessControl &rule, std::uint32_t bank) { access[bank].add(&rule); }
    void removeAccessRule(const SystemRegisterAccessControl &rule, std::uint32_t bank) { access[bank].remove(rule); }

    const std::string &getName() const { return name; }
    void setName(std::string newName) { name = std::move(newName); }

    // What debuggers show. With long descriptors some registers have another name, and other fields.
    struct View {
        std::span<const registerTable::Field> fields;
        const char *otherName = nullptr;
        std::span<const registerTable::Field> otherFields = {};
        bool isHidden = false;
    };
    View view;

private:
    SystemRegisterAccessList access[2];
    std::string name = "Undefined";
};

// A register whose value is in a unit of the core, with a copy for each bank if it is banked. Without a getter, it is an instruction of the
// unit. Rows of the register table make such registers with view<>.
template <class Value>
class SystemRegisterHandler final : public SystemRegister<Value> {
public:
    using Getter = Value(void *unit, std::uint32_t bank);
    using Setter = AccessOutcome(void *unit, Value value, std::uint32_t bank);

    SystemRegisterHandler(SystemRegisterAccessList secure, SystemRegisterAccessList nonSecure, void *unit, Getter *get,
                          Setter *set, bool banked)
        : SystemRegister<Value>(std::move(secure), std::move(nonSecure))
        , unit(unit)
        , get(get)
        , set(set)
        , banked(banked)
    {
    }

    Value getValue(std::uint32_t bank) override { return get ? get(unit, bank) : 0; }
    AccessOutcome setValue(Value value, std::uint32_t bank) override
    {
        return set ? set(unit, value, bank) : AccessOutcome::Allowed;
    }
    bool isBanked() const override { return banked; }

private:
    void *unit;
    Getter *get;
    Setter *set;
    bool banked;
};

// A register that keeps its value itself, or never changes it.
template <class Value>
class SystemRegisterStored final : public SystemRegister<Value> {
public:
    SystemRegisterStored(SystemRegisterAccessList secure, SystemRegisterAccessList nonSecure, Value value, bool isFixed)
        : SystemRegister<Value>(std::move(secure), std::move(nonSecure))
        , value(value)
        , isFixed(isFixed)
    {
    }

    Value getValue(std::uint32_t) override { return value; }
    AccessOutcome setValue(Value newValue, std::uint32_t) override
    {
        if (!isFixed)
            value = newValue;
        return AccessOutcome::Allowed;
    }

private:
    Value value;
    bool isFixed;
};
