#pragma once

#include "Framework/SerializationInterface.h"
#include "Models/QorRuvelCoreBehaviour.h"

struct RegisterUnits;

// The registers of one core to which its model gives a meaning: the auxiliary control registers, which keep their
// values when the core is reset.
class QorRuvelCoreBehaviour::SystemRegisterProxy : public cp::Serializable {
public:
    SystemRegisterProxy() = default;
    SystemRegisterProxy(const SystemRegisterProxy &) = delete;
    SystemRegisterProxy &operator=(const SystemRegisterProxy &) = delete;

    void serialize(const char *name, cp::SerializationInterface *serializer) override;

    std::uint64_t readACTLREl1() const { return actlrEl1; }
    void writeACTLREl1(std::uint64_t value) { actlrEl1 = value; }
    std::uint64_t readACTLREl2() const { return actlrEl2; }
    void writeACTLREl2(std::uint64_t value) { actlrEl2 = value; }
    std::uint64_t readACTLREl3() const { return actlrEl3; }
    void writeACTLREl3(std::uint64_t value) { actlrEl3 = value; }
    std::uint32_t readREVIDREl1() const { return 0; }

    void defineRegisters(const RegisterUnits &units);

private:
    std::uint64_t actlrEl1 = 0, actlrEl2 = 0, actlrEl3 = 0;
};
