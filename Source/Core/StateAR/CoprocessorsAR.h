#pragma once

#include "Core/CoreUnit.h"
#include "Core/State/Coprocessors.h"

class CoreStateAR;
struct ControlRegisterResets;

// They get the instructions that an A-profile core itself calls undefined. CPACR and NSACR, by which software allows that,
// have fields for those that are there.
class CoprocessorsAR final : public CoreUnit, public Coprocessors {
public:
    CoprocessorsAR(CoreStateAR &core, ControlRegisterResets &registers);

    // An instruction of 4 bytes for nobody here, or for one that the core may not use now, is undefined.
    Coprocessor::Status execute(std::uint32_t instruction);

private:
    void add(Coprocessor *coprocessor, std::uint32_t number) override;
    void remove(Coprocessor *coprocessor, std::uint32_t number) override;
    bool isPrivileged() override;
    bool isNonSecure() override;
    bool isAllowed(std::uint32_t number);
    void updateAccess();

    CoreStateAR &core;
    ControlRegisterResets &registers;
    const std::uint64_t ownAccess, ownNonSecureAccess; // what the registers have without anybody here
};
