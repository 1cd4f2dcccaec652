#pragma once

#include <cstdint>
#include <initializer_list>
#include <vector>

// What becomes of an access to a system register.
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
    MemoryAccessFailed = 15, // of the memory that stands in for the register
    BecomesMemoryAccess = 16,
};

// Translated code looks at these bits, and takes nothing for granted while one of them is set, or a single one clear.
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
    // Reads from the level are allowed at least while the bits that this adds are clear. False if bits alone don't tell.
    virtual bool allowsReadsUnless(std::vector<ObjectingBits> &, unsigned /*level*/) const { return false; }
    virtual bool allowsWritesUnless(std::vector<ObjectingBits> &, unsigned /*level*/) const { return false; }
    // For rules that look at the value.
    virtual AccessOutcome checkReadValue(std::uint64_t, bool nonSecure, unsigned level) { return checkRead(nonSecure, level); }
    virtual AccessOutcome checkWriteValue(std::uint64_t, bool nonSecure, unsigned level) { return checkWrite(nonSecure, level); }
};

// Rules in order of precedence: the first that objects decides. They belong to others and may stand in many lists.
class SystemRegisterAccessList : public SystemRegisterAccessControl {
public:
    SystemRegisterAccessList() = default;
    // Null stands for a rule that the core doesn't have.
    SystemRegisterAccessList(std::initializer_list<SystemRegisterAccessControl *> rules);

    void add(SystemRegisterAccessControl *rule);
    void remove(const SystemRegisterAccessControl &rule) { std::erase(controls, &rule); }
    bool isEmpty() const { return controls.empty(); }
    // The first says whom a register is for, and whether to read or to write; others, when. Null without any.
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
