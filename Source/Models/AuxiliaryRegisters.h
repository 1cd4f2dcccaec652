#pragma once

#include "Core/CoreUnit.h"

#include <cstdint>
#include <memory>

class RuvelSystemRegister;
class SystemRegisterAccessList;
struct RegisterUnits;

// The identification and control registers whose meaning the architecture leaves to implementations: REVIDR, and ACTLR of each
// exception level. On a core that models no product, the latter keep what software writes and do nothing.
class AuxiliaryRegisters final : public CoreUnit {
public:
    explicit AuxiliaryRegisters(std::uint32_t revision) : revision(revision) {}

    void reset(bool powerOn) override;
    void defineRegisters(const RegisterUnits &units) override;
    void serialize(cp::SerializationInterface &serializer) override;

private:
    // Only the lower 32 bits exist on cores without ACTLR2.
    template <std::uint64_t AuxiliaryRegisters::*value>
    static std::shared_ptr<RuvelSystemRegister> auxiliaryControl(SystemRegisterAccessList access, const RegisterUnits &units);
    template <std::uint64_t AuxiliaryRegisters::*value>
    std::uint32_t readHalf() const { return static_cast<std::uint32_t>(this->*value); }
    template <std::uint64_t AuxiliaryRegisters::*value>
    void writeHalf(std::uint64_t written) { this->*value = static_cast<std::uint32_t>(written); }

    const std::uint32_t revision;
    std::uint64_t actlrEl1 = 0, actlrEl2 = 0, actlrEl3 = 0;
};
