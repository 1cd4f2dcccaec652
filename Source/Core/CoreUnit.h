#pragma once

namespace cp {
class SerializationInterface;
}
namespace kq {
class ClockSignal;
class ComponentTrace;
}
struct RegisterUnits;

// A part of a core that comes with a feature and minds its own business: monitors, timers, debug logic. The core's state
// owns its units and tells them, in the order in which they were added, what happens to the core; whoever needs a certain
// one asks the state for it by its type.
class CoreUnit {
public:
    CoreUnit() = default;
    CoreUnit(const CoreUnit &) = delete;
    CoreUnit &operator=(const CoreUnit &) = delete;
    virtual ~CoreUnit() = default;

    // After the core's own registers.
    virtual void reset(bool /*powerOn*/) {}
    // The exception level, the security state or what they depend on may be another one.
    virtual void contextChanged() {}

    // The core's clock, once.
    virtual void connect(kq::ClockSignal &) {}
    // Adds the unit's AArch64 registers: rows of Core/SystemRegisters/Table.
    virtual void defineRegisters(const RegisterUnits &) {}
    // Those that are the unit's own
    virtual void publishTraceSources(kq::ComponentTrace &) {}
    virtual void serialize(cp::SerializationInterface &) {}
};
