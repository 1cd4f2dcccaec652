#pragma once

#include <cstdint>
#include <initializer_list>
#include <vector>

// The outcome of an access to a system register.
enum class AccessOutcome : std::uint32_t {
    Allowed = 0,
    Undefined = 1,
    Refused = 2,             // by the unit behind the register
    TrapToEl1 = 7,
    TrapToEl2 = 8,
    TrapToEl3 = 9,
    FloatingPointTrap = 10,
    DebugTrap = 11,          // to an external debugger
    Ignored = 12,            // completes without effect
    FailsTransaction = 14,
    MemoryAccessFailed = 15, // of an access to memory that stands in for the register
    BecomesMemoryAccess = 16,
};

// Bits of the core's state that a rule depends on. Translated code tests them itself, and asks the rule only if one of them is set (with
// whenClear, which is for a single bit: clear).
struct ObjectingBits {
    const std::uint32_t *word;
    std::uint32_t bits;
    bool whenClear = false;
};

// One rule that decides whether a register may be accessed. Levels are exception levels, 0 to 3.
class SystemRegisterAccessControl {
public:
    virtual ~SystemRegisterAccessControl() = default;

    virtual AccessOutcome checkRead(bool, unsigned) { return AccessOutcome::Allowed; }
    virtual AccessOutcome checkWrite(bool, unsigned) { return AccessOutcome::Allowed; }
    // Adds bits. While none of them objects, reads from this level are allowed. False if the rule depends on more than bits.
    virtual bool allowsReadsUnless(std::vector<ObjectingBits> &, unsigned /*level*/) const { return false; }
    virtual bool allowsWritesUnless(std::vector<ObjectingBits> &, unsigned /*level*/) const { return false; }
    // For rules that depend on the value.
    virtual AccessOutcome checkReadValue(std::uint64_t, bool nonSecure, unsigned level) { return checkRead(nonSecure, level); }
    virtual AccessOutcome checkWriteValue(std::uint64_t, bool nonSecure, unsigned level) { return checkWrite(nonSecure, level); }
};

// Rules in order of precedence: the first one that objects decides. The list doesn't own them; one rule can be in many lists.
class SystemRegisterAccessList : public SystemRegisterAccessControl {
public:
    SystemRegisterAccessList() = default;
    // Null stands for a rule that the core doesn't have.
    SystemRegisterAccessList(std::initializer_list<SystemRegisterAccessControl *> rules);

    void add(SystemRegisterAccessControl *rule);
    void remove(const SystemRegisterAccessControl &rule) { std::erase(controls, &rule); }
    bool isEmpty() const { return controls.empty(); }
    // The rule that says which levels may read and write the register at all; the later ones depend on the core's state. Null without any.
    SystemRegisterAccessControl *first() const { return controls.empty() ? nullptr : controls.front(); }

    AccessOutcome checkRead(bool nonSecure, unsigned level) override;
    AccessOutcome checkWrite(bool nonSecure, unsigned level) override;
    bool allowsReadsUnless(std::vector<ObjectingBits> &, unsigned level) const override;
    bool allowsWritesUnless(std::vector<ObjectingBits> &, unsigned level) const override;
    AccessOutcome checkReadValue(std::uint64_t value, bool nonSecure, unsigned level) override;
    AccessOutcome checkWriteValue(std::uint64_t value, bool nonSecure, unsigned level) override;

private:
    template <class Check>
    AccessOutcome firstObjection(Check check);

    std::vector<SystemRegisterAccessControl *> controls;
};
