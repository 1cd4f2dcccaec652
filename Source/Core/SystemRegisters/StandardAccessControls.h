#pragma once

#include "Core/SystemRegisters/AccessControl.h"

// Allows reads and writes from a level on; a level of 4 allows none.
class SystemRegisterPermCheck final : public SystemRegisterAccessControl {
public:
    SystemRegisterPermCheck(unsigned readLevel, unsigned writeLevel)
        : readLevel(readLevel)
        , writeLevel(writeLevel)
    {
    }

    AccessOutcome checkRead(bool, unsigned level) override { return answer(level >= readLevel); }
    AccessOutcome checkWrite(bool, unsigned level) override { return answer(level >= writeLevel); }
    bool allowsReadsUnless(std::vector<ObjectingBits> &, unsigned level) const override { return level >= readLevel; }
    bool allowsWritesUnless(std::vector<ObjectingBits> &, unsigned level) const override { return level >= writeLevel; }

private:
    static AccessOutcome answer(bool allowed) { return allowed ? AccessOutcome::Allowed : AccessOutcome::Undefined; }

    unsigned readLevel;
    unsigned writeLevel;
};

// Allows accesses from one security state only.
class SystemRegisterSecureCheck final : public SystemRegisterAccessControl {
public:
    explicit SystemRegisterSecureCheck(bool nonSecure)
        : required(nonSecure)
    {
    }

    AccessOutcome checkRead(bool nonSecure, unsigned) override
    {
        return nonSecure == required ? AccessOutcome::Allowed : AccessOutcome::Undefined;
    }
    AccessOutcome checkWrite(bool nonSecure, unsigned level) override { return checkRead(nonSecure, level); }

private:
    bool required;
};
