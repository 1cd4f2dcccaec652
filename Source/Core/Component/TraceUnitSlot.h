#pragma once

#include "Core/CoreUnit.h"
#include "Framework/CorePlugins.h"
#include "Framework/Signal.h"

#include <array>
#include <cstdint>
#include <memory>

class CoreStateRuvel;
class SysCoproc;
class SystemRegisterAccessControl;

// The place for a core's trace unit, which only a plug-in can provide. Software then finds the unit's registers among the system registers,
// and debuggers find them on the debug bus.
class TraceUnitSlot final : public CoreUnit, private FactoryPluginLoader<kq::CorePlugin<kq::TraceUnit>>::Client, private kq::TracedCore {
public:
    static constexpr unsigned signalCount = 4;

    TraceUnitSlot(CoreStateRuvel &core, SysCoproc &registers, kq::SimulationContext *context);
    ~TraceUnitSlot() override;

    bool isTaken() const { return unit; }
    bool hasRegisters() const; // for software
    // word is the register's offset in words. False when there is no unit, or it refuses the access.
    bool read(unsigned word, unsigned bytes, std::uint64_t &value, kq::TraceUnit::Requester who) { return unit && unit->read(word, bytes, value, who); }
    bool write(unsigned word, unsigned bytes, std::uint64_t value, kq::TraceUnit::Requester who) { return unit && unit->write(word, bytes, value, who); }

    std::array<kq::Signal, signalCount> inputs, outputs;
    kq::Signal unitReset, externalReset; // reset the unit, or only the components that receive its trace

private:
    using Plugin = kq::CorePlugin<kq::TraceUnit>;

    void factoryAvailable(Plugin *plugin) override;
    void addRegisters();
    void inputChanged(std::uint32_t number, kq::Signal::State level);
    void resetChanged(std::uint32_t isExternal, kq::Signal::State level);

    // kq::TracedCore
    const char *getName() override;
    std::uint32_t getNumber() override;
    std::uint64_t getTime() override;
    void setOutput(unsigned number, bool isOn) override;

    CoreStateRuvel &core;
    SysCoproc &registers;
    Plugin *plugin = nullptr;
    kq::TraceUnit *unit = nullptr;
    const std::unique_ptr<SystemRegisterAccessControl> kernelTrap; // CPACR_EL1.TTA
};
