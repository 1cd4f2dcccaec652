/*
 * Describes the target's registers, bit fields and parameters as numbered resources in named
 * groups, and reads and writes their values for clients. Requests go through withAllResources,
 * which completes the register tables first, so that lookups also find what a new plug-in has
 * brought. A register's id is its number in the target, while parameters get ids from
 * firstParameter on. Reads and writes look up each id and then take the register or the parameter
 * path. A resource that fails is listed as an error beside the results of the others, but an
 * unknown id ends the whole call.
 */
#include "Core/Component/Core.h"
#include "Debug/CoreDebugRegBuilder.h"
#include "Debug/CoreOski.h"
#include "Debug/Nuvio/CoreNuvio.h"
#include "Registry/OskiProtocol.h"

#include <algorithm>
#include <cstring>
#include <utility>

using namespace nuvio::r0master;
using namespace zorvane;

namespace {

// A register's number in debug information, and above that the machine number that ELF files have for the architecture: together they mean
// the same register on all targets. On cores without AArch64, names of groups don't begin with the instruction set.
std::uint64_t canonicalNumber(const std::string &group, std::uint32_t debugNumber)
{
    constexpr std::uint64_t aarch32 = 40, aarch64 = 183;
    // For debug number 31 in a group of AArch64 this gives 0xB70000001F, with 183 in the upper
    // half.
    return (group.starts_with("AArch64") ? aarch64 : aarch32) << 32 | debugNumber;
}

// Tags for registers with a special purpose, for clients that don't know their names.
constexpr struct {
    const char *name, *tag;
} registerTags[] = {
    {"SP", "isSp"}, {"X30", "isLr"}, {"X29", "isFramePointer"}, {"R13", "isSp"}, {"R14", "isLr"},
    {"icount", "isInstructionCounter"}, {"PC_MEMSPACE", "isPcSpaceId"}, {"PC_MEMSPACE", "isSpSpaceId"},
};

// Clients see all system registers of an instruction set in one group. Only the copies of the two security states keep their own groups.
std::string groupOf(const std::string &group)
{
    constexpr const char *merged[] = {"BRB regs", "Cache Ops", "Control", "Debug", "ID", "Mesko", "PERF", "Prof", "RAS regs", "TLB Ops", "VA to PA"};
    // The set is the text before the first space. AArch64 RAS regs becomes AArch64 System, while
    // AArch64 Core isn't in the list and keeps its name, as does a group without a space.
    const std::string set = group.substr(0, group.find(' '));
    const bool isMerged = std::ranges::any_of(merged, [&](const char *name) { return group == set + " " + name; });
    return isMerged && set.starts_with("AArch") ? set + " System" : group;
}

// Expects the published name and the merged group. For a whole register, parent is its own number;
// only a bit field has another one, and then gets a parent and an offset.
NuvioValue describe(const OskiRegInfo_t &info, const std::string &name, const std::string &group, std::uint64_t parent, bool isPc)
{
    const std::string description = info.description;
    NuvioValue::Object members{{"rscId", info.number}, {"name", name}, {"cname", identifierOf(name)}, {"bitWidth", info.width}};
    if (description != name && !description.empty())
        members.push_back({"description", description});
    if (info.display == OskiDisplay::Text)
        members.push_back({"type", "string"});
    NuvioValue::Array names;
    // Values without a name are skipped, but the others keep their numbers: the names A, empty and
    // C give symbols for 0 and 2.
    for (std::uint32_t value = 0; value < info.valueNames; ++value) {
        if (*info.valueName[value])
            names.push_back(NuvioValue::Object{{"value", value}, {"symbol", info.valueName[value]}});
    }
    if (!names.empty())
        members.push_back({"enums", std::move(names)});
    if (info.access != OskiAccess::ReadWrite)
        members.push_back({"rwMode", info.access == OskiAccess::ReadOnly ? "r" : "w"});
    NuvioValue::Object tags;
    if (isPc)
        tags.push_back({"isPc", true});
    // The group counts too, so that a register that happens to be called SP elsewhere isn't taken
    // for the stack pointer.
    for (const auto &row : registerTags)
        if (row.name == name && (group.ends_with("Core") || group == "Simulation" || group == "Pseudo registers"))
            tags.push_back({row.tag, true});
    if (!tags.empty())
        members.push_back({"tags", std::move(tags)});
    NuvioValue::Object registerInfo;
    if (info.debugNumber != oskiNone)
        registerInfo.push_back({"canonicalRn", canonicalNumber(group, info.debugNumber)});
    if (parent != info.number) {
        members.push_back({"parentRscId", parent});
        registerInfo.push_back({"lsbOffset", info.lsb});
    }
    members.push_back({"registerInfo", std::move(registerInfo)});
    return members;
}

}

template <NuvioValue (CoreNuvio::*function)(const NuvioArguments &)>
NuvioValue CoreNuvio::withAllResources(const NuvioArguments &arguments)
{
    return inSimulation([&] {
        describeRegisters();
        return (this->*function)(arguments);
    });
}

void CoreNuvio::addResourceFunctions()
{
    const NuvioFunction::Argument ids{"rscIds", "NumberU64[]"};
    add("resource_getListOfResourceGroups", "The groups of registers, and the parameters.", {}, "ResourceGroupInfo[]", &CoreNuvio::withAllResources<&CoreNuvio::getResourceGroups>);
    add("resource_getList", "All registers and their bit fields, those of a group, or a single one.",
        {{"group", "String", true}, {"rscId", "NumberU64", true}}, "ResourceInfo[]", &CoreNuvio::withAllResources<&CoreNuvio::getResources>);
    add("resource_getResourceInfo", "The one of that name in a group.", {{"name", "String"}, {"group", "String"}}, "ResourceInfo",
        &CoreNuvio::withAllResources<&CoreNuvio::getResourceInfo>);
    add("resource_read", "The values, in the order that is asked for: numbers in 'data', as many words as each needs, and texts in 'strings'.",
        {ids}, "ResourceReadResult", &CoreNuvio::withAllResources<&CoreNuvio::readResources>);
    add("resource_write", "Writes values that come in the same way.", {ids, {"data", "NumberU64[]"}, {"strings", "String[]", true}},
        "ResourceWriteResult", &CoreNuvio::withAllResources<&CoreNuvio::writeResources>);
}

// Adds only what isn't described yet, so it can run before each request. If the groups have as
// many registers in total as at the last call, it returns early; otherwise it goes through all of
// them and skips the known ones.
void CoreNuvio::describeRegisters()
{
    std::uint32_t count = 0, registers = 0;
    OskiRegGroup_t first;
    target.OskiRegGetGroups(0, 1, &count, &first); // this also describes the groups of new plug-ins
    OskiTargetFeatures_t features;
    // Must follow the call above, since the number of groups has to include those just described.
    target.OskiGetTargetFeatures(&features);
    std::vector<OskiRegGroup_t> described(features.registerGroups);
    target.OskiRegGetGroups(0, described.size(), &count, described.data());
    for (const OskiRegGroup_t &each : described)
        registers += each.registers;
    // Stores the new sum and compares the old one. If a plug-in brings 10 registers to 200, 210
    // differs from 200 and the walk starts; the next call finds 210 again and returns.
    if (std::exchange(describedRegisters, registers) == registers)
        return;
    constexpr std::uint32_t atOnce = 64;
    std::vector<OskiRegInfo_t> infos(atOnce);
    // Filled during the walk, so the target must list a register before its bit fields: a field
    // that came first would be described as a register of its own.
    std::map<std::uint32_t, std::uint32_t> parents; // the register of each bit field, by the field's number
    for (const OskiRegGroup_t &each : described) {
        const std::string groupName = groupOf(each.name);
        if (std::ranges::find(groups, groupName, &ResourceGroup::name) == groups.end())
            groups.push_back({groupName});
        // Looked up only after the push_back, which may move the groups. Several groups of the
        // target can share this one.
        ResourceGroup &group = *std::ranges::find(groups, groupName, &ResourceGroup::name);
        // Goes on by the count that the target has given, not by 64. A group of 150 registers can
        // take three calls, with 64, 64 and 22.
        for (std::uint32_t start = 0; start < each.registers; start += count) {
            target.OskiRegGetMap(each.id, start, atOnce, &count, infos.data());
            for (std::uint32_t i = 0; i < count; ++i) {
                const OskiRegInfo_t &info = infos[i];
                // A known register keeps its first description, and isn't entered in its group
                // again when the walk is repeated.
                if (resources.contains(info.number))
                    continue;
                std::vector<std::uint32_t> fields(info.fields);
                std::uint32_t actual = 0;
                target.OskiRegGetCompound(info.number, 0, info.fields, &actual, fields.data());
                for (const std::uint32_t field : fields)
                    parents[field] = info.number;
                const auto parent = parents.find(info.number);
                std::string name = info.name;
                if (parent != parents.end()) {
                    // The parent has its entry already, made in the same turn that put its fields
                    // into parents. A field name that doesn't begin with the prefix stays whole,
                    // as erase then removes nothing.
                    const std::string prefix = CoreDebugRegBuilder::fieldPrefix(resources[parent->second].description.find("name")->as<std::string>());
                    name.erase(0, name.starts_with(prefix) ? prefix.size() : 0);
                } else if (group.name == "AArch32 Normal World")
                    name.insert(1, "S"); // the prefix N_ becomes NS_
                resources[info.number] = {info.number, info.width, info.display == OskiDisplay::Text, false,
                                          describe(info, name, group.name, parent == parents.end() ? info.number : parent->second, info.number == features.pcRegister)};
                group.members.push_back(info.number);
            }
        }
    }
}

// Doesn't look for known entries as describeRegisters does, so it must run only once: a second
// call would add the group again.
void CoreNuvio::describeParameters()
{
    ResourceGroup group{"Parameters"};
    std::uint64_t id = firstParameter;
    OskiParameterInfo_t info;
    std::uint32_t count = 1;
    for (std::uint32_t start = 0; target.OskiGetParameters(start, 1, &count, &info) == OskiStatusOk && count == 1; ++start) {
        const bool isText = info.dataType == ParameterType::String, isInitial = !info.isRunTime;
        // The width later tells the types apart: writeParameter takes 1 as a truth value and 64 as
        // an integer.
        const std::uint64_t width = isText ? 0 : info.dataType == ParameterType::Bool ? 1 : 64;
        const auto word = [](std::int64_t value) { return Value::Words{static_cast<std::uint64_t>(value)}; };
        Value::Object parameterInfo{{"initOnly", isInitial}};
        if (isText)
            parameterInfo.push_back({"defaultString", info.defaultString});
        else
            parameterInfo.insert(parameterInfo.end(),
                                 {{"defaultData", word(info.defaultValue)}, {"min", word(info.minimum)}, {"max", word(info.maximum)}});
        Value::Object members{{"rscId", id}, {"name", info.name}, {"cname", identifierOf(info.name)}, {"bitWidth", width},
                              {"type", isText ? "string" : ""}, {"rwMode", isInitial ? "r" : ""}, {"description", info.description},
                              {"parameterInfo", std::move(parameterInfo)}};
        group.members.push_back(id);
        resources[id++] = {info.id, width, isText, true, std::move(members), isInitial};
    }
    // By these parameters, clients can ask for short turns, so that the core sees signals at once.
    for (const char *const name : {"Korvex-MaxLatency", "Korvex-TicksPerCall"}) {
        const Value::Words one{1};
        Value::Object members{{"rscId", id}, {"name", name}, {"cname", identifierOf(name)}, {"bitWidth", 1}, {"type", ""}, {"rwMode", ""}, {"description", name},
                              {"parameterInfo", Value::Object{{"initOnly", false}, {"defaultData", one}, {"min", one}, {"max", one}}}};
        group.members.push_back(id);
        // The number 0 isn't used, since isHidden sends reads and writes to the core, by name.
        // Clients can still find these by id or by name, though the lists omit them.
        resources[id++] = {0, 1, false, true, std::move(members), false, true};
    }
    groups.push_back(std::move(group));
}

const CoreNuvio::Resource &CoreNuvio::resource(std::uint64_t id)
{
    const auto found = resources.find(id);
    if (found == resources.end())
        throw NuvioErrorException(E_unknown_resource_id, "Unknown resource id.");
    return found->second;
}

const CoreNuvio::ResourceGroup &CoreNuvio::resourceGroup(const std::string &name)
{
    const auto found = std::ranges::find(groups, name, &ResourceGroup::name);
    if (found == groups.end())
        throw NuvioErrorException(E_unknown_resource_group, "Unknown resource group.");
    return *found;
}

CoreNuvio::Value CoreNuvio::getResourceGroups(const Arguments &)
{
    Value::Array result;
    for (const ResourceGroup &group : groups) {
        // A copy, because the group itself must keep the hidden ids for getResourceInfo.
        Value::Words listed = group.members;
        std::erase_if(listed, [this](std::uint64_t id) { return resources[id].isHidden; });
        result.push_back(Value::Object{{"name", group.name}, {"cname", identifierOf(group.name)}, {"resourceList", std::move(listed)}});
    }
    return result;
}

// Both arguments are optional and narrow the list together: an id outside the given group gives an
// empty list, while an unknown id or group is an error. A hidden resource appears only if its id
// is asked for.
CoreNuvio::Value CoreNuvio::getResources(const Arguments &arguments)
{
    const auto id = arguments.find<std::uint64_t>("rscId");
    const auto group = arguments.find<std::string>("group");
    if (id)
        resource(*id);
    Value::Array result;
    const auto add = [&](std::uint64_t each) {
        if (id ? *id == each : !resources[each].isHidden)
            result.push_back(resources[each].description);
    };
    if (group)
        std::ranges::for_each(resourceGroup(*group).members, add);
    else
        for (const auto &[each, description] : resources)
            add(each);
    return result;
}

CoreNuvio::Value CoreNuvio::getResourceInfo(const Arguments &arguments)
{
    const auto name = arguments.get<std::string>("name");
    for (const std::uint64_t id : resourceGroup(arguments.get<std::string>("group")).members) {
        if (resources[id].description.find("name")->as<std::string>() == name)
            return resources[id].description;
    }
    throw NuvioErrorException(E_unknown_resource_name, "Unknown resource name.");
}

// --- Values

CoreNuvio::Value CoreNuvio::readResources(const Arguments &arguments)
{
    // Neither data nor strings name their resource, so clients find a value by its position alone.
    // The errors are pairs of an id and a code.
    Value::Words data, errors;
    Value::Array strings;
    for (const std::uint64_t id : arguments.get<Value::Words>("rscIds")) {
        const Resource &wanted = resource(id);
        // The words start as zeros and stay so if the read fails. If a resource of two words fails
        // between two of one word, data still has four words, and the last value is where the
        // client expects it. A text that fails leaves an empty string.
        ResourceValue value{Value::Words(wanted.words()), {}};
        if (!(wanted.isParameter ? readParameter(wanted, value) : readRegister(wanted, value)))
            errors.insert(errors.end(), {id, std::uint64_t{E_error_reading_resource}});
        data.insert(data.end(), value.words.begin(), value.words.end());
        if (wanted.isText)
            strings.push_back(std::move(value.text));
    }
    Value::Object result{{"data", std::move(data)}};
    if (!strings.empty())
        result.push_back({"strings", std::move(strings)});
    if (!errors.empty())
        result.push_back({"error", std::move(errors)});
    return result;
}

// Hands out data and strings in the order of the ids, by two iterators that advance independently.
// The sizes are checked just before each write, so when data run short, the resources ahead have
// been written. Words left over are ignored.
CoreNuvio::Value CoreNuvio::writeResources(const Arguments &arguments)
{
    const auto ids = arguments.get<Value::Words>("rscIds");
    const auto data = arguments.get<Value::Words>("data");
    const auto strings = arguments.find<Value::Texts>("strings").value_or(Value::Texts());
    auto nextWord = data.begin();
    auto nextString = strings.begin();
    Value::Words errors;
    for (const std::uint64_t id : ids) {
        const Resource &wanted = resource(id);
        if (wanted.isText && nextString == strings.end())
            throw NuvioErrorException(E_data_size_error, "Not enough strings for specified resources.");
        if (wanted.words() > static_cast<std::size_t>(data.end() - nextWord))
            throw NuvioErrorException(E_data_size_error, "Not enough data for specified resources.");
        const auto firstWord = std::exchange(nextWord, nextWord + wanted.words());
        const ResourceValue value{Value::Words(firstWord, nextWord), wanted.isText ? *nextString++ : ""};
        // A failed write doesn't stop the others. If the parameter can't be set at run time, the
        // code gives that as the reason.
        if (!(wanted.isParameter ? writeParameter(wanted, value) : writeRegister(wanted, value)))
            errors.insert(errors.end(), {id, static_cast<std::uint64_t>(wanted.isInitial ? E_writing_init_time_parameter : E_error_writing_resource)});
    }
    return errors.empty() ? Value::Object() : Value::Object{{"error", std::move(errors)}};
}

// The target reads and writes long registers in pieces.

bool CoreNuvio::readRegister(const Resource &wanted, ResourceValue &value)
{
    constexpr std::size_t piece = sizeof(OskiReg_t::bytes);
    std::string bytes;
    OskiReg_t part;
    part.number = wanted.number;
    std::size_t length = piece;
    // A number is complete when its words are filled, a text when a piece has a terminating zero,
    // which gives a length below the piece. If a piece had 16 bytes, a text of 20 characters would
    // take two reads, with 16 and 4, and one of 16 characters also two, the second with 0. The
    // length starts as a full piece so that the first read takes place.
    for (; wanted.isText ? length == piece : bytes.size() < value.words.size() * 8; ++part.chunk) {
        std::uint32_t done = 0;
        if (target.OskiRegRead(1, &part, &done) != OskiStatusOk)
            return false;
        const auto *text = reinterpret_cast<const char *>(part.bytes);
        length = wanted.isText ? strnlen(text, piece) : piece;
        bytes.append(text, length);
    }
    if (wanted.isText)
        value.text = std::move(bytes);
    else
        std::memcpy(value.words.data(), bytes.data(), value.words.size() * 8);
    return true;
}

bool CoreNuvio::writeRegister(const Resource &wanted, const ResourceValue &value)
{
    constexpr std::size_t piece = sizeof(OskiReg_t::bytes);
    std::string bytes(reinterpret_cast<const char *>(value.words.data()), value.words.size() * 8);
    if (wanted.isText) {
        bytes = value.text;
        // If a piece had 16 bytes, 20 characters would grow to 32, and 16 characters also to 32,
        // so that a zero follows in either case.
        bytes.resize((bytes.size() / piece + 1) * piece); // the target takes a text as complete when a piece has a terminating zero
    }
    OskiReg_t part;
    part.number = wanted.number;
    for (std::size_t start = 0; start < bytes.size(); start += piece, ++part.chunk) {
        std::uint32_t done = 0;
        bytes.copy(reinterpret_cast<char *>(part.bytes), piece, start);
        if (target.OskiRegWrite(1, &part, &done) != OskiStatusOk)
            return false;
    }
    return true;
}

bool CoreNuvio::readParameter(const Resource &wanted, ResourceValue &value)
{
    // These have no number in the target, so the core is asked by name. If it has no value, they
    // read as 0.
    if (wanted.isHidden) {
        value.words[0] = inSimulation([&] { return core.getRuntimeParameter(wanted.description.find("name")->as<std::string>()).value_or(0); }).as<std::uint64_t>();
        return true;
    }
    OskiParameterValue_t record;
    record.parameterId = wanted.number;
    std::uint32_t done = 0;
    if (target.OskiGetParameterValues(1, &done, &record) != OskiStatusOk || done != 1)
        return false;
    if (wanted.isText)
        value.text = record.stringValue;
    else
        value.words[0] = static_cast<std::uint64_t>(record.intValue);
    return true;
}

bool CoreNuvio::writeParameter(const Resource &wanted, const ResourceValue &value)
{
    // Numbers other than 1 are refused before the core is asked, and the caller lists the write as
    // failed.
    if (wanted.isHidden)
        return value.words[0] == 1
               && inSimulation([&] { return core.setRuntimeParameter(wanted.description.find("name")->as<std::string>(), 1); }).as<bool>();
    if (wanted.width == 1 && value.words[0] > 1)
        return false; // the target itself would take any number as true
    OskiParameterValue_t record;
    record.parameterId = wanted.number;
    record.dataType = wanted.isText ? ParameterType::String : wanted.width == 1 ? ParameterType::Bool : ParameterType::Integer;
    copyText(record.stringValue, value.text.c_str());
    // Reverses the conversion of the read: 0xFFFFFFFFFFFFFFFF becomes -1 again. A text has no
    // number to convert.
    record.intValue = wanted.isText ? 0 : static_cast<std::int64_t>(value.words[0]);
    OskiFactoryErrorMessage_t error;
    return target.OskiSetParameters(1, &record, &error) == OskiStatusOk;
}
