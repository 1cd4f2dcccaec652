#pragma once

#include "Core/CoreUnit.h"
#include "Core/State/Coprocessors.h"

class CoreStateRuvel;
struct ControlRegisterResets;

// The coprocessors of a core with exception levels. They get instructions that are undefined otherwise. CPACR and NSACR, by which software
// enables coprocessors, have fields for those that exist.
class CoprocessorsAR final : public CoreUnit, public Coprocessors {
public:
    CoprocessorsAR(CoreStateRuvel &core, ControlRegisterResets &registers);

    // Executes an instruction of 4 bytes. False if it is undefined: there is no such coprocessor, or the core can't use it now. isDone is
    // false if the core has taken an exception instead.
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
    const std::uint64_t ownAccess, ownNonSecureAccess; // writable bits of CPACR and NSACR without any coprocessor
};
