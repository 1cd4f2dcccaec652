#pragma once

#include "Core/CoreUnit.h"

#include <cstdint>
#include <memory>

class RuvelSystemRegister;
class SystemRegisterAccessList;
struct RegisterUnits;

// What the architecture leaves to implementations: the revision, and the auxiliary control registers of a core that isn't a
// product's. These mean nothing.
class AuxiliaryRegisters final : public CoreUnit {
public:
    explicit AuxiliaryRegisters(std::uint32_t revision) : revision(revision) {}

    void reset(bool powerOn) override;
    void defineRegisters(const RegisterUnits &units) override;
    void serialize(cp::SerializationInterface &serializer) override;

private:
    // 32 bits wide on cores without the second half
    template <std::uint64_t AuxiliaryRegisters::*value>
    static std::shared_ptr<RuvelSystemRegister> auxiliaryControl(SystemRegisterAccessList access, const RegisterUnits &units);
    template <std::uint64_t AuxiliaryRegisters::*value>
    std::uint32_t readHalf() const { return static_cast<std::uint32_t>(this->*value); }
    template <std::uint64_t AuxiliaryRegisters::*value>
    void writeHalf(std::uint64_t written) { this->*value = static_cast<std::uint32_t>(written); }

    const std::uint32_t revision;
    std::uint64_t actlrEl1 = 0, actlrEl2 = 0, actlrEl3 = 0;
};
