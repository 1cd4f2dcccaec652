#pragma once

#include "Framework/SerializationInterface.h"
#include "Models/QorRuvelCoreBehaviour.h"

struct RegisterUnits;

// A register that a model keeps itself.
template <class Value>
struct RegisterValueHolder {
    Value value = 0;
    Value writeMask = static_cast<Value>(~Value{0});
    Value resetValue = 0;

    void write(Value written) { value = (value & ~writeMask) | (written & writeMask); }
    void reset() { value = resetValue; }
};

// The registers of one core to which its model gives a meaning: the auxiliary control registers, and in
// product models the implementation-defined ones.
class QorRuvelCoreBehaviour::SystemRegisterProxy : public cp::Serializable {
public:
    SystemRegisterProxy() = default;
    SystemRegisterProxy(const SystemRegisterProxy &) = delete;
    SystemRegisterProxy &operator=(const SystemRegisterProxy &) = delete;

    void serialize(const char *name, cp::SerializationInterface *serializer) override;

    virtual std::uint64_t readACTLREl1() { return actlrEl1.value; }
    virtual void writeACTLREl1(std::uint64_t value) { actlrEl1.write(value); }
    virtual std::uint64_t readACTLREl2() { return actlrEl2.value; }
    virtual void writeACTLREl2(std::uint64_t value) { actlrEl2.write(value); }
    virtual std::uint64_t readACTLREl3() { return actlrEl3.value; }
    virtual void writeACTLREl3(std::uint64_t value) { actlrEl3.write(value); }
    virtual std::uint32_t readREVIDREl1() { return 0; }

    // The level is that of the core's reset.
    virtual void reset(std::uint32_t) {}

    // Binds the auxiliary registers, then the model's own.
    void defineRegisters(const RegisterUnits &units);

protected:
    virtual void addImplementationDefinedRegisters(const RegisterUnits &) {}

    RegisterValueHolder<std::uint64_t> actlrEl1, actlrEl2, actlrEl3;
};
