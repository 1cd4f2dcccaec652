#include "Core/StateM/CustomDatapaths.h"

#include "Core/StateM/CoprocessorsM.h"
#include "Core/StateM/CoreStateM.h"
#include "Core/StateM/Vector/VectorExecution.h"

#include <algorithm>
#include <cstdio>
#include <iterator>
#include <optional>

namespace {

using kq::CustomOperation;
using enum CustomOperation::Registers;

constexpr std::uint32_t floatingPointAccess = ~(1u << 2); // reasons to refuse an instruction that uses the floating-point unit
constexpr unsigned flags = 15;

constexpr std::uint32_t field(std::uint32_t word, unsigned lowest, unsigned bits) { return word >> lowest & ((1u << bits) - 1); }

struct Encoding {
    std::uint32_t mask, value, immediate;
    std::uint8_t sources;
    CustomOperation::Registers registers; // a bit of the instruction can select pairs of these, or doubles instead of singles
};
constexpr Encoding encodings[] = {
    {0x0FC00000, 0x0E000000, 0x003F00BF, 0, General},
    {0x0FC00000, 0x0E400000, 0x003000BF, 1, General},
    {0x0F800000, 0x0E800000, 0x007000B0, 2, General},
    {0x0EB00040, 0x0C200000, 0x000F00BF, 0, Single},
    {0x0EB00040, 0x0C300000, 0x000F0090, 1, Single},
    {0x0E800040, 0x0C800000, 0x00300010, 2, Single},
    {0x0EF01040, 0x0C200040, 0x010F00BF, 0, VectorWord},
    {0x0EF01061, 0x0C300040, 0x010F0090, 1, VectorWord},
    {0x0EC110E1, 0x0C800040, 0x01300010, 2, VectorWord},
};

std::uint32_t gather(std::uint32_t word, std::uint32_t mask)
{
    std::uint32_t value = 0;
    for (unsigned bit = 32; bit--;)
        if (mask >> bit & 1)
            value = value << 1 | (word >> bit & 1);
    return value;
}

// Floating-point registers have a fifth bit, in another place of the instruction.
std::uint8_t registerNumber(CustomOperation::Registers registers, std::uint32_t word, unsigned fourBits, unsigned oneBit)
{
    const std::uint32_t four = field(word, fourBits, 4), one = field(word, oneBit, 1);
    return static_cast<std::uint8_t>(registers == Single ? four << 1 | one : registers == Double ? one << 4 | four : registers == VectorWord ? four >> 1 : four);
}

std::optional<CustomOperation> decode(std::uint32_t word)
{
    const auto *const encoding = std::ranges::find_if(encodings, [word](const Encoding &row) { return (word & row.mask) == row.value; });
    if (encoding == std::end(encodings))
        return std::nullopt;
    const bool isGeneral = encoding->registers == General;
    const auto registers = isGeneral && field(word, 6, 1) ? GeneralPair : encoding->registers == Single && field(word, 24, 1) ? Double : encoding->registers;
    CustomOperation operation{.coprocessor = static_cast<std::uint8_t>(field(word, 8, 3)), .sources = encoding->sources, .registers = registers,
                              .accumulates = field(word, 28, 1) != 0, .immediate = gather(word, encoding->immediate)};
    if (isGeneral) {
        const bool hasTwoSources = encoding->sources == 2;
        operation.destination = registerNumber(registers, word, hasTwoSources ? 0 : 12, 0);
        operation.source[0] = registerNumber(registers, word, 16, 0);
        operation.source[1] = registerNumber(registers, word, 12, 0);
    } else {
        operation.destination = registerNumber(registers, word, 12, 22);
        const std::uint8_t first = registerNumber(registers, word, 16, 7), last = registerNumber(registers, word, 0, 5);
        operation.source[0] = encoding->sources == 2 ? first : last;
        operation.source[1] = last;
    }
    std::fill(operation.source + operation.sources, std::end(operation.source), 0);
    return operation;
}

// Cores of this profile only have D0 to D15.
bool namesMissingRegister(const CustomOperation &operation)
{
    return operation.registers == Double && (operation.destination | operation.source[0] | operation.source[1]) > 15;
}

std::string describe(kq::CorePlugin<kq::CustomDatapath> &plugin)
{
    return '"' + std::string(plugin.getName()) + "\" (from " + plugin.getSource() + ")";
}

} // namespace

CustomDatapaths::CustomDatapaths(CoreStateM &core, const std::string &name, kq::SimulationContext *context, Report report)
    : Client(context, kq::CustomDatapath::interfaceName)
    , core(core)
    , name(name)
    , report(std::move(report))
{
    core.coprocessors->custom = this;
}

CustomDatapaths::~CustomDatapaths()
{
    if (datapath)
        plugins.at(name)->destroy(datapath);
}

// The core uses the plug-in that its parameters name. If two have that name, the first one counts.
void CustomDatapaths::factoryAvailable(Plugin *plugin)
{
    const auto [known, isNew] = plugins.try_emplace(plugin->getName(), plugin);
    if (!isNew)
        std::fprintf(stderr, "CDE implementation %s conflicts with %s\n", describe(*plugin).c_str(), describe(*known->second).c_str());
    else if (known->first == name)
        datapath = plugin->create(core.getInstanceName().c_str());
}

void CustomDatapaths::reportMissing()
{
    if (datapath || std::exchange(isMissingReported, true))
        return;
    const std::string &instance = core.getInstanceName();
    std::string text = "Could not resolve the CDE implementation \"" + name + "\" for " + instance + ". ";
    text += plugins.empty() ? "No CDE implemenations registered with simulation. " : "CDE implementations registered with simulation are: ";
    for (const auto &[known, plugin] : plugins)
        text += "\n * " + describe(*plugin);
    report(text + (plugins.empty() ? "" : "\n") + "CDE support will be disabled for " + instance + ".\n");
}

std::uint32_t CustomDatapaths::execute(std::uint32_t word)
{
    std::optional<CustomOperation> operation = decode(word);
    const bool isOfGeneral = field(word, 25, 1), exists = operation && (operation->registers != VectorWord || core.vectors);
    if (isOfGeneral)
        return exists ? calculateGeneral(*operation) : +VectorUnit::Undefined;
    if (const std::uint32_t reasons = core.fpAccessTrapWord & floatingPointAccess; reasons && (exists || core.coprocessors->configuration.preparesUnknown))
        if (const std::uint32_t denied = core.prepareFloatingPoint(reasons))
            return denied;
    if (!exists || namesMissingRegister(*operation))
        return VectorUnit::Undefined;
    if (operation->registers != VectorWord)
        return calculateFloatingPoint(*operation);
    return core.vectors->executeCustom([](VectorExecution &execution) { return execution.core.coprocessors->custom->calculateVector(execution); }, word);
}

std::uint32_t CustomDatapaths::calculateGeneral(CustomOperation &operation)
{
    const auto read = [this](unsigned number) { return number == flags ? core.getNZCV() : core.r[number]; };
    const auto write = [this](unsigned number, std::uint32_t value) {
        if (number == flags)
            core.setNZCV(value & 0xF0000000);
        else
            core.writeGeneral(number, value);
    };
    const unsigned lower = operation.destination, upper = lower + 1;
    const bool isPair = operation.registers == GeneralPair;
    // A pair whose upper register stands for the flags has no lower one.
    const bool hasLower = !isPair || upper < flags;
    operation.oldValue = (hasLower ? read(lower) : 0) | (isPair ? std::uint64_t{read(upper)} << 32 : 0);
    for (unsigned i = 0; i < operation.sources; ++i)
        operation.operand[i] = read(operation.source[i]);
    std::uint64_t result = 0;
    if (!datapath->compute(operation, result))
        return VectorUnit::Undefined;
    if (hasLower)
        write(lower, static_cast<std::uint32_t>(result));
    if (isPair)
        write(upper, static_cast<std::uint32_t>(result >> 32));
    return VectorUnit::Finished;
}

std::uint32_t CustomDatapaths::calculateFloatingPoint(CustomOperation &operation)
{
    constexpr auto layout = CoreState::RegisterLayout::AArch32;
    const bool isDouble = operation.registers == Double;
    const auto read = [&](unsigned number) { return isDouble ? core.readDRegister(number, layout) : core.readSRegister(number); };
    operation.oldValue = read(operation.destination);
    for (unsigned i = 0; i < operation.sources; ++i)
        operation.operand[i] = read(operation.source[i]);
    std::uint64_t result = 0;
    if (!datapath->compute(operation, result))
        return VectorUnit::Undefined;
    if (isDouble)
        core.writeDRegister(operation.destination, result, layout);
    else
        core.writeSRegister(operation.destination, static_cast<std::uint32_t>(result));
    return VectorUnit::Finished;
}

std::uint32_t CustomDatapaths::calculateVector(VectorExecution &execution)
{
    CustomOperation operation = *decode(execution.word);
    for (unsigned beat = execution.beat; beat < execution.end; ++beat) {
        const auto read = [&](unsigned vector) { return execution.read<std::uint32_t>(vector)[beat]; };
        operation.word = static_cast<std::uint8_t>(beat);
        operation.bytes = execution.active >> beat * VectorUnit::beatBytes & 0xF;
        operation.oldValue = operation.accumulates ? read(operation.destination) : 0;
        for (unsigned i = 0; i < operation.sources; ++i)
            operation.operand[i] = read(operation.source[i]);
        std::uint64_t result = 0;
        if (!datapath->compute(operation, result))
            return VectorUnit::Undefined;
        Lanes<std::uint32_t> words{};
        words[beat] = static_cast<std::uint32_t>(result);
        execution.writeBytes(operation.destination, words.data(), execution.active & VectorUnit::bytesOf(beat, beat + 1));
    }
    return VectorUnit::Finished;
}
