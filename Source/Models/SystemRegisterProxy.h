#pragma once

#include "Framework/SerializationInterface.h"
#include "Models/QorRuvelCoreBehaviour.h"

class RuvelSystemRegister;
class SystemRegisterAccessList;
struct RegisterUnits;

// The registers of one core to which its model gives a meaning: the auxiliary control registers, which keep their
// values when the core is reset.
class QorRuvelCoreBehaviour::SystemRegisterProxy : public cp::Serializable {
public:
    SystemRegisterProxy() = default;
    SystemRegisterProxy(const SystemRegisterProxy &) = delete;
    SystemRegisterProxy &operator=(const SystemRegisterProxy &) = delete;

    void serialize(const char *name, cp::SerializationInterface *serializer) override;

    std::uint32_t readREVIDREl1() const { return 0; }

    void defineRegisters(const RegisterUnits &units);

private:
    // 32 bits wide on cores without the second half
    template <std::uint64_t SystemRegisterProxy::*value>
    std::shared_ptr<RuvelSystemRegister> auxiliaryControl(SystemRegisterAccessList access, bool isWide);

    std::uint64_t actlrEl1 = 0, actlrEl2 = 0, actlrEl3 = 0;
};
