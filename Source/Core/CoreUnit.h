#pragma once

namespace cp {
class SerializationInterface;
}
namespace kq {
class ClockSignal;
class ComponentTrace;
}
struct RegisterUnits;

// A part of a core that comes with a feature and works independently of the rest: monitors, timers, debug logic. The core's state owns its
// units, and notifies them of what happens to the core, in the order in which they were added. Its find<Unit>() returns the unit of a
// certain type.
class CoreUnit {
public:
    CoreUnit() = default;
    CoreUnit(const CoreUnit &) = delete;
    CoreUnit &operator=(const CoreUnit &) = delete;
    virtual ~CoreUnit() = default;

    // Called after the core's own registers have been reset.
    virtual void reset(bool /*powerOn*/) {}
    // The exception level, the security state or what they depend on may have changed.
    virtual void contextChanged() {}

    // Called once, with the core's clock.
    virtual void connect(kq::ClockSignal &) {}
    // Adds the unit's AArch64 registers: rows of Core/SystemRegisters/Table.
    virtual void defineRegisters(const RegisterUnits &) {}
    // Adds the unit's own trace sources.
    virtual void publishTraceSources(kq::ComponentTrace &) {}
    virtual void serialize(cp::SerializationInterface &) {}
};
