#pragma once

#include "Core/CoreUnit.h"
#include "Core/State/Coprocessors.h"

class CoreStateRuvel;
struct ControlRegisterResets;

// They get the instructions that an A-profile core itself calls undefined. CPACR and NSACR, by which software allows that,
// have fields for those that are there.
class CoprocessorsAR final : public CoreUnit, public Coprocessors {
public:
    CoprocessorsAR(CoreStateRuvel &core, ControlRegisterResets &registers);

    // Of 4 bytes. It is done, or the core has taken an exception in its place; false when it is undefined, as one for nobody
    // here is, or for one that the core may not use now.
    bool execute(std::uint32_t instruction, bool &isDone);

private:
    void add(Coprocessor *coprocessor, std::uint32_t number) override;
    void remove(Coprocessor *coprocessor, std::uint32_t number) override;
    bool isPrivileged() override;
    bool isNonSecure() override;
    bool isAllowed(std::uint32_t number);
    void updateAccess();

    CoreStateRuvel &core;
    ControlRegisterResets &registers;
    const std::uint64_t ownAccess, ownNonSecureAccess; // what the registers have without anybody here
};
