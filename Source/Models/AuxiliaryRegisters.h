#pragma once

#include "Framework/SerializationInterface.h"

#include <cstdint>
#include <memory>

class RuvelSystemRegister;
class SystemRegisterAccessList;
struct RegisterUnits;

// What the architecture leaves to implementations: the revision, and the auxiliary control registers of a core that isn't a
// product's. These mean nothing, and keep their values when the core is reset.
class AuxiliaryRegisters final : public cp::Serializable {
public:
    explicit AuxiliaryRegisters(std::uint32_t revision) : revision(revision) {}
    AuxiliaryRegisters(const AuxiliaryRegisters &) = delete;
    AuxiliaryRegisters &operator=(const AuxiliaryRegisters &) = delete;

    void serialize(const char *name, cp::SerializationInterface *serializer) override;

    std::uint32_t readREVIDREl1() const { return revision; }

    void defineRegisters(const RegisterUnits &units);

private:
    // 32 bits wide on cores without the second half
    template <std::uint64_t AuxiliaryRegisters::*value>
    std::shared_ptr<RuvelSystemRegister> auxiliaryControl(SystemRegisterAccessList access, bool isWide);

    const std::uint32_t revision;
    std::uint64_t actlrEl1 = 0, actlrEl2 = 0, actlrEl3 = 0;
};
