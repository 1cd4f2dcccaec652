#include "Core/Component/TraceUnitSlot.h"

#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Core/StateRuvel/FineGrainedTraps.h"
#include "Core/StateRuvel/LevelAccessControls.h"
#include "Core/SystemRegisters/RegisterTable.h"
#include "Core/SystemRegisters/StandardAccessControls.h"
#include "Core/SystemRegisters/SysCoproc.h"
#include "Core/Timer/TimerComponent.h"
#include "Features/CoreFeatures.h"

#include <string>

namespace {

constexpr std::uint32_t registerSize = 4;
constexpr const char *unknownTraceRegister = "UnknownETMv4";
constexpr unsigned untrapped = 64;
enum Access { ReadOnly, WriteOnly, ReadWrite };

const struct Row {
    std::uint32_t offset;
    const char *name, *description;
    Access access;
    unsigned trap;
    unsigned count = 1, first = 0;
    std::uint32_t step = registerSize;
} rows[] = {
#include "Core/Component/TraceRegisters.inc"
};

std::string numbered(std::string text, unsigned number)
{
    const std::size_t place = text.find('#');
    return place == std::string::npos ? text : text.replace(place, 1, std::to_string(number));
}

class TraceRegister final : public RuvelSystemRegister {
public:
    TraceRegister(SystemRegisterAccessList access, TraceUnitSlot &slot, unsigned word)
        : RuvelSystemRegister(std::move(access))
        , slot(slot)
        , word(word)
    {
    }
    AccessOutcome read(CoreState &, std::uint64_t &value, std::uint32_t) override
    {
        return slot.read(word, sizeof value, value, kq::TraceUnit::Software) ? AccessOutcome::Allowed : AccessOutcome::Undefined;
    }
    AccessOutcome write(CoreState &, std::uint64_t value, std::uint32_t) override
    {
        return slot.write(word, sizeof value, value, kq::TraceUnit::Software) ? AccessOutcome::Allowed : AccessOutcome::Undefined;
    }

private:
    TraceUnitSlot &slot;
    const unsigned word;
};

class ClassicTraceRegister final : public SystemRegister<std::uint32_t> {
public:
    ClassicTraceRegister(const SystemRegisterAccessList &access, TraceUnitSlot &slot, unsigned word)
        : SystemRegister(access, access)
        , slot(slot)
        , word(word)
    {
    }
    std::uint32_t getValue(std::uint32_t bank) override
    {
        std::uint32_t value = 0;
        readValue(value, bank);
        return value;
    }
    AccessOutcome readValue(std::uint32_t &value, std::uint32_t) override
    {
        std::uint64_t found = 0;
        const bool isAccepted = slot.read(word, registerSize, found, kq::TraceUnit::Software);
        value = static_cast<std::uint32_t>(found);
        return isAccepted ? AccessOutcome::Allowed : AccessOutcome::Undefined;
    }
    AccessOutcome setValue(std::uint32_t value, std::uint32_t) override
    {
        return slot.write(word, registerSize, value, kq::TraceUnit::Software) ? AccessOutcome::Allowed : AccessOutcome::Undefined;
    }

private:
    TraceUnitSlot &slot;
    const unsigned word;
};

}

TraceUnitSlot::TraceUnitSlot(CoreStateRuvel &core, SysCoproc &registers, kq::SimulationContext *context)
    : Client(context, kq::TraceUnit::interfaceName)
    , core(core)
    , registers(registers)
    , kernelTrap(std::make_unique<SystemRegisterAccessControls::GenericSystemRegisterAccessControl>([&core](bool, unsigned level) {
        constexpr unsigned trapsTrace = 28;
        return level == 1 && hasBit(core.cpacr, trapsTrace) ? AccessOutcome::TrapToEl1 : AccessOutcome::Allowed;
    }))
{
    for (std::uint32_t number = 0; number < signalCount; ++number)
        inputs[number].setValue.addOwnedBehaviour<&TraceUnitSlot::inputChanged>(this, number);
    unitReset.setValue.addOwnedBehaviour<&TraceUnitSlot::resetChanged>(this, false);
    externalReset.setValue.addOwnedBehaviour<&TraceUnitSlot::resetChanged>(this, true);
}

TraceUnitSlot::~TraceUnitSlot()
{
    if (unit)
        plugin->destroy(unit);
}

bool TraceUnitSlot::hasRegisters() const
{
    return unit && core.features.debug.hasTraceRegisters;
}

// Only the first plug-in that makes a unit is used.
void TraceUnitSlot::factoryAvailable(Plugin *newPlugin)
{
    if (unit || !(unit = newPlugin->create(*this)))
        return;
    plugin = newPlugin;
    if (!hasRegisters())
        return;
    addRegisters();
    core.requestCodeCacheFlush();
}

void TraceUnitSlot::addRegisters()
{
    using enum FineGrainedTraps::Register;
    const LevelAccessControls &traps = core.accessControls();
    SystemRegisterAccessControl *const fromEL1[] = {&fromLevels<1, never>, &fromLevels<never, 1>, &fromLevels<1>};
    for (const Row &row : rows) {
        SystemRegisterAccessControl *const fineTrap = core.fineGrainedTraps && row.trap != untrapped
                                                          ? &core.fineGrainedTraps->makeRule(row.access == WriteOnly ? None : DebugReads, row.access == ReadOnly ? None : DebugWrites, row.trap)
                                                          : nullptr;
        const SystemRegisterAccessList access{fromEL1[row.access], kernelTrap.get(), traps.cptrEl2TtaTrap.get(), fineTrap, traps.cptrEl3TtaTrap.get()};
        for (unsigned number = 0; number < row.count; ++number) {
            const unsigned word = (row.offset + number * row.step) / registerSize, crn = word >> 7, crm = word & 15, op2 = word >> 4 & 7;
            const std::string name = numbered(row.name, row.first + number);
            registers.addRuvelRegister(name, numbered(row.description, row.first + number), SysRegEncoding{2, 1, crn, crm, op2}.key(),
                                       std::make_shared<TraceRegister>(access, *this, word));
            registers.addRegister32(name, {.crn = crn, .opc1 = 1, .crm = crm, .opc2 = op2, .coprocessor = 14}, std::make_shared<ClassicTraceRegister>(access, *this, word));
        }
    }
    if (core.fineGrainedTraps)
        showTraceTraps(registers, *core.fineGrainedTraps);
    // Accesses to all other words go to the unit as well, which decides whether it has such registers.
    constexpr unsigned words = 1024;
    const SystemRegisterAccessList access{fromEL1[ReadWrite], kernelTrap.get(), traps.cptrEl2TtaTrap.get(), traps.cptrEl3TtaTrap.get()};
    for (unsigned word = 0; word < words; ++word) {
        const std::uint32_t key = SysRegEncoding{2, 1, word >> 7, word & 15, word >> 4 & 7}.key();
        if (registers.findRuvelRegister(key))
            continue;
        registers.addRuvelRegister(unknownTraceRegister, unknownTraceRegister, key, std::make_shared<TraceRegister>(access, *this, word));
        const auto inAArch32 = std::make_shared<ClassicTraceRegister>(access, *this, word);
        inAArch32->view.isHidden = true;
        registers.addRegister32(unknownTraceRegister, {.crn = word >> 7, .opc1 = 1, .crm = word & 15, .opc2 = word >> 4 & 7, .coprocessor = 14}, inAArch32);
    }
}

void TraceUnitSlot::inputChanged(std::uint32_t number, kq::Signal::State level)
{
    if (unit)
        unit->inputChanged(number, level == kq::Signal::Set);
}

void TraceUnitSlot::resetChanged(std::uint32_t isExternal, kq::Signal::State level)
{
    if (unit && level == kq::Signal::Set)
        unit->reset(isExternal);
}

const char *TraceUnitSlot::getName()
{
    return core.getInstanceName().c_str();
}

std::uint32_t TraceUnitSlot::getNumber()
{
    return core.coreNumber;
}

std::uint64_t TraceUnitSlot::getTime()
{
    TimerComponent *const timer = core.find<TimerComponent>();
    return timer ? timer->getSystemCount() : 0;
}

void TraceUnitSlot::setOutput(unsigned number, bool isOn)
{
    if (number < signalCount)
        outputs[number].drive(isOn);
}
