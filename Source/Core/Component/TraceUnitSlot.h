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

// The place for a trace unit, which a core only has by a plug-in. From then on software finds its registers among those of the
// system, and debuggers find them on their bus.
class TraceUnitSlot final : public CoreUnit, private FactoryPluginLoader<kq::CorePlugin<kq::TraceUnit>>::Client, private kq::TracedCore {
public:
    static constexpr unsigned signalCount = 4;

    TraceUnitSlot(CoreStateRuvel &core, SysCoproc &registers, kq::SimulationContext *context);
    ~TraceUnitSlot() override;

    bool isTaken() const { return unit; }
    bool hasRegisters() const; // for software
    // By the number of the register's word. False when there is no unit, or it refuses.
    bool read(unsigned word, unsigned bytes, std::uint64_t &value, kq::TraceUnit::Requester who) { return unit && unit->read(word, bytes, value, who); }
    bool write(unsigned word, unsigned bytes, std::uint64_t value, kq::TraceUnit::Requester who) { return unit && unit->write(word, bytes, value, who); }

    std::array<kq::Signal, signalCount> inputs, outputs;
    kq::Signal unitReset, externalReset; // of the unit, and of what takes its trace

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
