#include "Debug/CoreOski.h"
#include "Debug/Nuvio/CoreNuvio.h"

#include <algorithm>
#include <bit>

using namespace nuvio::r0master;
using namespace zorvane;

namespace {

// Numbers that mean the same for every target.
enum CanonicalSpace : std::uint64_t {
    SecureMonitor = 0x1000, Guest = 0x1001, Hypervisor = 0x1002, CurrentSpace = 0x10FF, SecurePhysical = 0x1200, NonSecurePhysical = 0x1201,
    NoSpace = ~std::uint64_t{0},
};

constexpr struct {
    const char *name;
    CanonicalSpace number;
} canonicalSpaces[] = {
    {"Secure Monitor", SecureMonitor},
    {"Guest", Guest},
    {"NS Hyp", Hypervisor},
    {"Physical Memory (Secure)", SecurePhysical},
    {"Physical Memory (Non Secure)", NonSecurePhysical},
};

constexpr struct {
    CanonicalSpace from, to;
    const char *description;
} translations[] = {
    {Guest, SecurePhysical, "Guest/Normal to Physical Memory (Secure)"},
    {SecureMonitor, SecurePhysical, "Secure Monitor to Physical Memory (Secure)"},
    {Guest, NonSecurePhysical, "Guest/Normal to Physical Memory (Non Secure)"},
    {Hypervisor, NonSecurePhysical, "NS Hyp to Physical Memory (Non Secure)"},
};

// Each failed element by its address.
NuvioValue withErrors(NuvioValue::Object result, std::uint64_t address, std::uint32_t width, std::uint32_t done, std::uint32_t count)
{
    NuvioValue::Words errors;
    for (; done < count; ++done)
        errors.insert(errors.end(), {address + std::uint64_t{done} * width, std::uint64_t{E_error_memory_abort}});
    if (!errors.empty())
        result.push_back({"error", std::move(errors)});
    return result;
}

}

void CoreNuvio::describeMemory()
{
    OskiTargetFeatures_t features;
    target.OskiGetTargetFeatures(&features);
    std::vector<OskiMemSpaceInfo_t> infos(features.memorySpaces);
    std::uint32_t count = 0;
    target.OskiMemGetSpaces(0, features.memorySpaces, &count, infos.data());
    for (const OskiMemSpaceInfo_t &info : infos) {
        const auto known = std::ranges::find(canonicalSpaces, std::string_view(info.name), [](const auto &row) { return std::string_view(row.name); });
        spaces.push_back({info.name, info.maxAddress, known == std::end(canonicalSpaces) ? NoSpace : known->number});
    }
    spaces.push_back({"Current", ~std::uint64_t{0}, CurrentSpace});
}

void CoreNuvio::addMemoryFunctions()
{
    const NuvioFunction::Argument space{"spaceId", "NumberU64"}, address{"address", "NumberU64"}, width{"byteWidth", "NumberU64"},
        count{"count", "NumberU64"};
    add("memory_getMemorySpaces", "The views that the core has of its memory.", {}, "MemorySpaceInfo[]", &CoreNuvio::getMemorySpaces);
    add("memory_read", "Reads elements without any side effect. They are packed into the words of 'data', the first one lowest.",
        {space, address, width, count}, "MemoryReadResult", &CoreNuvio::readMemory);
    add("memory_write", "Writes elements that are packed in the same way.", {space, address, width, count, {"data", "NumberU64[]"}},
        "MemoryWriteResult", &CoreNuvio::writeMemory);
    add("memory_translateAddress", "The address that one of another space stands for.", {space, address, {"outSpaceId", "NumberU64"}},
        "MemoryAddressTranslationResult", &CoreNuvio::translateAddress);
    add("memory_getUsefulAddressTranslations", "Between which spaces addresses can be translated.", {},
        "MemorySupportedAddressTranslationResult[]", &CoreNuvio::getTranslations);
}

std::uint32_t CoreNuvio::spaceOf(const Arguments &arguments, const char *argument)
{
    const std::uint64_t id = arguments.get(argument);
    if (id >= spaces.size())
        throw NuvioErrorException(E_unknown_memory_space_id, "Unknown memory space id.");
    if (spaces[id].canonicalNumber != CurrentSpace)
        return static_cast<std::uint32_t>(id);
    return static_cast<std::uint32_t>(inSimulation([this] { return target.currentMemorySpace(); }).as<std::uint64_t>());
}

CoreNuvio::Value CoreNuvio::getMemorySpaces(const Arguments &)
{
    Value::Array result;
    for (const MemorySpace &space : spaces) {
        Value::Object members{{"spaceId", result.size()}, {"name", space.name}, {"maxAddr", space.maxAddress}, {"endianness", "variable"}};
        if (space.canonicalNumber != NoSpace)
            members.push_back({"canonicalMsn", space.canonicalNumber});
        result.push_back(std::move(members));
    }
    return result;
}

CoreNuvio::MemoryRange CoreNuvio::memoryRange(const Arguments &arguments)
{
    constexpr std::uint64_t widest = 8, largest = 16 << 20;
    const OskiAddress_t start{0, spaceOf(arguments), arguments.get("address")};
    const std::uint64_t width = arguments.get("byteWidth");
    if (!std::has_single_bit(width) || width > widest)
        throw NuvioErrorException(E_data_size_error, "byteWidth must be power of 2");
    if (start.address % width)
        throw NuvioErrorException(E_unaligned_access, "address must be naturally aligned");
    const std::uint64_t count = arguments.get("count");
    if (count == 0 || count > largest / width)
        throw NuvioErrorException(E_data_size_error, count ? "Count is too large" : "Count must be non-zero");
    return {start, static_cast<std::uint32_t>(width), static_cast<std::uint32_t>(count)};
}

CoreNuvio::Value CoreNuvio::readMemory(const Arguments &arguments)
{
    const MemoryRange range = memoryRange(arguments);
    Value::Words data(range.words());
    std::uint32_t done = 0;
    target.OskiMemRead(range.start, range.count, range.width, reinterpret_cast<std::uint8_t *>(data.data()), &done);
    return withErrors({{"data", std::move(data)}}, range.start.address, range.width, done, range.count);
}

CoreNuvio::Value CoreNuvio::writeMemory(const Arguments &arguments)
{
    const MemoryRange range = memoryRange(arguments);
    const auto data = arguments.get<Value::Words>("data");
    if (data.size() < range.words())
        throw NuvioErrorException(E_data_size_error, "Not enough data");
    std::uint32_t done = 0;
    target.OskiMemWrite(range.start, range.count, range.width, reinterpret_cast<const std::uint8_t *>(data.data()), &done);
    return withErrors({}, range.start.address, range.width, done, range.count);
}

CoreNuvio::Value CoreNuvio::translateAddress(const Arguments &arguments)
{
    const std::uint32_t from = spaceOf(arguments), to = spaceOf(arguments, "outSpaceId");
    if (std::ranges::none_of(translations, [&](const auto &row) {
            return row.from == spaces[from].canonicalNumber && row.to == spaces[to].canonicalNumber;
        }))
        throw NuvioErrorException(E_unsupported_translation, "Unsupported translation.");
    const OskiAddress_t physical = target.OskiMemTranslateAddress({0, from, arguments.get("address")});
    return Value::Object{{"address", physical.space == oskiNone ? Value::Words{} : Value::Words{physical.address}}};
}

CoreNuvio::Value CoreNuvio::getTranslations(const Arguments &)
{
    Value::Array result;
    for (const auto &[from, to, description] : translations) {
        const auto in = std::ranges::find(spaces, std::uint64_t{from}, &MemorySpace::canonicalNumber);
        const auto out = std::ranges::find(spaces, std::uint64_t{to}, &MemorySpace::canonicalNumber);
        if (in != spaces.end() && out != spaces.end())
            result.push_back(Value::Object{{"inSpaceId", in - spaces.begin()}, {"outSpaceId", out - spaces.begin()}, {"description", description}});
    }
    return result;
}
