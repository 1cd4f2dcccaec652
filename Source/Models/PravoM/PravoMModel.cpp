// Offers the M-profile models to hosts, and has the helpers of ModelRecord.h for the tables that describe these models, in Version6.cpp,
// Version7.cpp and Version8.cpp.

#include "Models/PravoM/PravoMModel.h"

#include "Core/Component/Core.h"
#include "Registry/ParameterCompletion.h"
#include "Registry/ParameterGroups.h"

#include <algorithm>
#include <bit>
#include <cstdio>
#include <cstdlib>
#include <deque>
#include <map>
#include <stdexcept>
#include <string>

static constexpr ParameterRow rows[] = {
    flag("semihosting-enable", true, "Serve semihosting calls."),
    number("semihosting-Kesto_SVC", 171, 0, 255, "Immediate of the breakpoint instruction that makes a semihosting call."),
    text("semihosting-cmd_line", "", "Command line of the program."),
    number("semihosting-heap_base", 0, 0, 0xFFFFFFFF, "Where the program's heap begins."),
    number("semihosting-heap_limit", 0x10700000, 0, 0xFFFFFFFF, "Where the program's heap ends."),
    number("semihosting-stack_base", 0x10700000, 0, 0xFFFFFFFF, "Where the program's stack begins."),
    number("semihosting-stack_limit", 0x10800000, 0, 0xFFFFFFFF, "Where the program's stack ends."),
    text("semihosting-cwd", "", "Directory in which the program opens files."),
    flag("semihosting-prefix", false, "Begin each line of the console with the name of the core."),
    number("min_sync_level", 0, 0, 3, "force minimum syncLevel (0=off=default,1=syncState,2=postInsnIO,3=postInsnAll)", RunTime),
    number("cpi_mul", 1, 1, 0x7FFFFFFF, "Cycles for each instruction, times cpi_div.", RunTime),
    number("cpi_div", 1, 1, 0x7FFFFFFF, "Divides cpi_mul.", RunTime),
    number("master_id", 0, 0, 0xFFFFFFFF, "By which the bus knows the core."),
};
const std::span<const ParameterRow> everyCoreRows = rows;

static constexpr ParameterRow wayRows[] = {
    number("dcache-ways", 4, 1, 64, "L1 D-cache ways (sets are implicit from size)"),
    number("icache-ways", 2, 1, 64, "L1 I-cache ways (sets are implicit from size)"),
    flag("dcache-state_modelled", false, "Set whether D-cache has stateful implementation", RunTime),
    flag("icache-state_modelled", false, "Set whether I-cache has stateful implementation", RunTime),
    flag("duplicate_OSKI_TCM_writes", false, "What debuggers write goes to a coupled memory, whether it is on or off, and to the memory behind it."),
};
const std::span<const ParameterRow> cacheWayRows = wayRows;

static constexpr ParameterRow scheduler[] = {
    number("scheduler_mode", 0, 0, 3, "Control the interleaving of instructions in this processor (0=default long quantum, 1=low latency mode, short quantum and signal checking, 2=lock-breaking mode, long quantum with additional context switches near load-exclusive instructions, 3=ISSCompare)"),
};
const std::span<const ParameterRow> schedulerRows = scheduler;

void addCaches(MProfileDescription &core, std::uint32_t dataBytes, std::uint32_t instructionBytes)
{
    constexpr std::uint32_t oneLevel = 0x09000000, dataEnable = 1 << 16, instructionEnable = 1 << 17;
    const auto usable = [](std::uint32_t bytes) { return !bytes || (std::has_single_bit(bytes) && bytes >= 0x1000 && bytes <= 0x10000) ? bytes : 0x8000; };
    core.dataCacheBytes = usable(dataBytes);
    core.instructionCacheBytes = usable(instructionBytes);
    if (!dataBytes && !instructionBytes)
        return;
    core.features.cacheLevels = oneLevel | (dataBytes ? 2 : 0) | (instructionBytes ? 1 : 0);
    core.features.cacheType = 0x8303C003;
    core.features.configurationMask |= (dataBytes ? dataEnable : 0) | (instructionBytes ? instructionEnable : 0);
}

void addSoftwareLocks(MProfileDescription &core, bool withInstrumentation, bool withBreakpoints)
{
    const bool units[] = {core.debug.hasInstrumentation && withInstrumentation, core.debug.watchComparators != 0,
                          core.debug.breakComparators + core.debug.literalComparators && withBreakpoints};
    for (std::size_t unit = 0; unit < std::size(units); ++unit)
        core.settings.softwareLocks |= std::uint32_t{units[unit]} << unit;
}

void addCoupledMemories(MProfileDescription &core, std::array<std::uint32_t, 2> bytes, std::array<bool, 2> areEnabled)
{
    constexpr std::uint32_t kilobyte = 1024, bases[] = {0, 0x20000000}, smallest = 0x1000, largest = 0x1000000;
    core.memoryPorts.hasCoupledMemories = true;
    for (std::size_t index = 0; index < bytes.size(); ++index) {
        const std::uint32_t size = bytes[index] ? std::clamp(std::bit_ceil(bytes[index]), smallest, largest) : 0;
        if (size != bytes[index])
            std::fprintf(stderr, "Warning: Invalid %ctcm_size %u corrected to %u\n", "id"[index], bytes[index] / kilobyte, size / kilobyte);
        core.coupledMemories[index] = {.size = size, .base = bases[index], .isEnabledAtReset = size && areEnabled[index]};
        core.features.featureRegisters[ID_MMFR0] |= std::uint32_t{size != 0} << 16;
    }
}

void readCoupledMemories(const kq::ParameterMap &parameters, MProfileDescription &core)
{
    constexpr std::uint32_t kilobyte = 1024;
    addCoupledMemories(core, {parameters.getUint32("itcm_size") * kilobyte, parameters.getUint32("dtcm_size") * kilobyte},
                       {parameters.getBool("itcm_enable"), parameters.getBool("dtcm_enable")});
}

void addPeripheralPort(MProfileDescription &core, std::uint32_t sizeCode, bool isEnabled)
{
    core.ports.push_back(peripheralPort);
    if (!sizeCode)
        return;
    core.memoryPorts.peripheralBytes = 0x4000000u << (sizeCode - 1);
    core.memoryPorts.isPeripheralEnabled = isEnabled;
}

std::vector<ParameterRow> join(std::initializer_list<std::span<const ParameterRow>> tables, std::initializer_list<ParameterRow> own)
{
    std::vector<ParameterRow> all;
    for (const auto &table : tables)
        all.insert(all.end(), table.begin(), table.end());
    all.insert(all.end(), own);
    return all;
}

ModelParts PravoMModel::getParts(const std::string &, std::uint32_t) const
{
    return {{{record.name, "", record.description, "Core", true}, "", record.parameters()}};
}

// Adds common parameters that aren't listed, but that every core reads, such as those of semihosting.
void PravoMModel::completeParameters(ParameterCompletion &completion, const std::string &modelName) const
{
    TargetInfoRegistryObject::completeParameters(completion, modelName);
    for (const auto group : {ParameterGroupId::CoreCommon, ParameterGroupId::UnlistedCluster, ParameterGroupId::UnlistedCore})
        completion.add("", getParameterGroup(group));
}

// Parses values that replace those of system registers: "0xE000ED00=0x410FC241" for a whole register, "0xE000ED14+3-4" to set bit 3 and
// clear bit 4.
static std::map<std::uint32_t, MProfileSettings::ReadOverride> parseReadOverrides(const std::string &text)
{
    std::map<std::uint32_t, MProfileSettings::ReadOverride> overrides;
    const char *at = text.c_str();
    while (*at) {
        char *end;
        MProfileSettings::ReadOverride &entry = overrides[(std::strtoul(at, &end, 0) - SystemControlSpace::base) % SystemControlSpace::size & ~3u];
        entry = {};
        for (at = end; *at && *at != ','; at = end) {
            const char operation = *at;
            const auto operand = static_cast<std::uint32_t>(std::strtoul(at + 1, &end, 0));
            if (operation == '=')
                entry = {0, operand};
            else if (operation == '+')
                entry.adds |= 1u << operand % 32;
            else if (operation == '-')
                entry.keeps &= ~(1u << operand % 32);
            else
                throw std::runtime_error(std::string("Unknown op ") + operation + " in ISSCmp_sysreg_read_hack");
        }
        at += *at == ',';
    }
    return overrides;
}

std::unique_ptr<kq::Component> PravoMModel::create(kq::SimulationContext *context, const std::string &instanceName, kq::ParameterMap &parameters) const
{
    const auto describe = [&] {
        try {
            return record.describe(parameters);
        } catch (const NeedsMainline &) {
            throw std::runtime_error("V8.1M architecture requires Mainline extension. Please set " + instanceName + " parameter baseline=0.");
        }
    };
    MProfileDescription description = describe();
    // Checkpoints compare parameters. WICLINES matters even with the value that is its default: without it, each interrupt has a line.
    if (description.wakeUpLines)
        parameters.set("WICLINES in effect", description.wakeUpLines);
    description.settings.readOverrides = parseReadOverrides(parameters.getString("ISSCmp_sysreg_read_hack"));
    return std::make_unique<ProcessorM>(instanceName, context, parameters, description, Core::create);
}

std::span<const TargetInfoRegistryObject *const> getMProfileModels()
{
    static std::deque<PravoMModel> models;
    static const auto all = [] {
        std::vector<const TargetInfoRegistryObject *> list;
        const std::pair<const char *, std::span<const ModelRecord>> families[]
            = {{"M profile, version 6", version6Models}, {"M profile, version 7", version7Models}, {"M profile, version 8", version8Models}};
        for (const auto &[family, records] : families)
            for (const ModelRecord &record : records)
                list.push_back(&models.emplace_back(record, family));
        return list;
    }();
    return all;
}
