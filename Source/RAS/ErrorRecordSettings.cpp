/*
 * Turns a core's parameters, several of them JSON text, into an ErrorRecordSettings with one
 * element for each error record. ErrorRecordSettings::read() runs the steps in a fixed order:
 * readFeatures() appends a record for each JSON entry, the list then grows to the configured
 * number, and readInjection() and readExtras() fill in records by index, so they need the final
 * list. Unusable input ends in a std::runtime_error with a message for the user, while deprecated
 * or ignored parameters only cause warnings.
 */
#include "RAS/ErrorRecordSettings.h"

#include "Framework/JSONObjectChecker.h"
#include "Framework/JSONReader.h"
#include "Framework/ParameterMap.h"
#include "RAS/ErrorRecord.h"

#include <algorithm>
#include <atomic>
#include <fstream>
#include <sstream>
#include <stdexcept>
#include <utility>

// Reads the parameters that say which error records a core has, and what each of them can do.

namespace ras {

namespace {

using kq::JSONValue;

// Warnings that are only shown once in the process, in which simulations can run on several threads
enum Once { FeatureFile, Timestamp, Critical, Injection, onceCount };

// Wraps the caller's callback, which it holds by reference and which must therefore outlive it.
// The flags are static, so they are shared by all instances and cores.
class Warnings {
public:
    explicit Warnings(const ErrorRecordSettings::Warn &warn)
        : warn(warn)
    {
    }
    void operator()(Once kind, const std::string &text) const
    {
        static std::atomic<bool> wasSaid[onceCount];
        // The exchange lets just one thread see false, even if several arrive together. Texts of
        // the same kind share a flag: after one warning about the feature file, the other isn't
        // shown.
        if (!wasSaid[kind].exchange(true))
            warn(text);
    }

private:
    const ErrorRecordSettings::Warn &warn;
};

struct Key {
    const char *name;
    unsigned lsb, width;
    std::uint32_t allowed; // a bit for each allowed value
    const char *values;    // for the message, whose wording users' scripts may know: keep it
};
// Bit n stands for the value n. 13 is binary 1101 and allows 0, 2 and 3; likewise, 0x15 in the
// table allows 0, 2 and 4.
constexpr std::uint32_t upTo1 = 3, upTo2 = 7, upTo3 = 15, not1 = 13;
constexpr Key keys[] = {
    {"ED", 0, 2, upTo3, "betwn 0x0 & 0x3"},         {"IMPDEF_3_2", 2, 2, upTo3, "between 0x0 & 0x3"}, {"UI", 4, 2, upTo3, "betwn 0x0 & 0x3"},
    {"FI", 6, 2, upTo3, "betwn 0x0 & 0x3"},         {"UE", 8, 2, upTo3, "betwn 0x0 & 0x3"},           {"CFI", 10, 2, not1, "0x0, 0x2 or 0x3"},
    {"DUI", 16, 2, not1, "0x0, 0x2 or 0x3"},        {"CEC", 12, 3, 0x15, "0x0, 0x2 or 0x4"},          {"RP", 15, 1, upTo1, "0x0 or 0x1"},
    {"CEO", 18, 2, upTo1, "0x0 or 0x1"},            {"CI", 22, 2, upTo2, "0x0, 0x1 or 0x2"},          {"TS", 24, 2, upTo2, "0x0, 0x1 or 0x2"},
    {"INJ", 20, 2, upTo1, "0x0 or 0x1"},            {"FRX", 31, 1, upTo1, "0x0 or 0x1"},
};
// Fields that only exist if FRX is 1
constexpr Key extendedKeys[] = {
    {"UC", 48, 1, upTo1, "0x0 or 0x1"}, {"UEU", 49, 1, upTo1, "0x0 or 0x1"}, {"UER", 50, 1, upTo1, "0x0 or 0x1"},
    {"UEO", 51, 1, upTo1, "0x0 or 0x1"}, {"DE", 52, 1, upTo1, "0x0 or 0x1"}, {"CE", 53, 2, upTo3, "betwn 0x0 & 0x3"},
};

// Old parameters for the first record, which fields of its features have replaced
const struct Deprecated {
    Once kind;
    const char *parameter, *key;
    Field field;
} deprecated[] = {
    {Critical, "has_ras_critical_error", "CI", feature::critical},
    {Timestamp, "has_ras_timestamp", "TS", feature::timestamp},
    {Injection, "has_ras_fault_injection", "INJ", feature::injection},
};

// Checks a field and moves it to its place in the feature word: CFI with 3 gives 0xC00, while CFI
// with 1 is refused because bit 1 of its mask is clear. The key must be present; featuresOf() sees
// to that.
std::uint64_t readKey(const JSONValue &object, const Key &key)
{
    const JSONValue &value = object.get(key.name);
    // A negative number becomes the largest one, which fails the test below. That test must
    // compare with 31 first, since shifting the 32-bit mask by more would be undefined.
    const std::uint64_t number = value.kind() == JSONValue::NegativeInteger ? ~std::uint64_t{0} : value.asInteger<std::uint64_t>();
    if (number > 31 || !(key.allowed >> number & 1))
        throw std::runtime_error(std::string("Core RAS feature register ") + key.name + " value should be " + key.values + ".");
    return number << key.lsb;
}

// Whether all cores of the cluster share the record
bool isSharedByCluster(const JSONValue &object)
{
    std::string text = object.get("Visibility").asString();
    // Upper and lower case don't matter. The parameter is an unsigned char because std::tolower is
    // undefined for negative values other than EOF.
    std::ranges::transform(text, text.begin(), [](unsigned char c) { return std::tolower(c); });
    if (text != "core" && text != "cluster")
        throw std::runtime_error("Core RAS feature register Visibility should have value \"Core\" or \"Cluster\"");
    return text == "cluster";
}

// Lets users write a single object in place of an array with one element. The pointers refer into
// the value, which must outlive the result; an empty array gives no entries.
std::vector<const JSONValue *> entriesOf(const JSONValue &value)
{
    std::vector<const JSONValue *> entries;
    if (value.kind() != JSONValue::ArrayKind)
        return {&value};
    for (const JSONValue &element : value.elements())
        entries.push_back(&element);
    return entries;
}

std::string featureText(const kq::ParameterMap &parameters, const Warnings &warn)
{
    const std::string &text = parameters.getString("error_record_feature_register"), &name = parameters.getString("error_record_feature_register_json_file");
    if (name.empty())
        return text;
    std::ifstream file(name);
    if (!file) {
        warn(FeatureFile, "Could not open " + name + " (from error_record_feature_register_json_file), using error_record_feature_register parameter instead");
        return text;
    }
    if (!text.empty())
        warn(FeatureFile, "Since error_record_feature_register_json_file points to a valid file, error_record_feature_register parameter will be ignored");
    std::ostringstream contents;
    // An empty file leaves the result empty, which readFeatures() treats like a missing parameter,
    // even if the other parameter has text.
    contents << file.rdbuf();
    return contents.str();
}

void readFeatures(ErrorRecordSettings &settings, const kq::ParameterMap &parameters, bool hasFaultInjection, const Warnings &warn)
{
    const std::string text = featureText(parameters, warn);
    // Without a description the feature words stay 0 and name no injection, so this flag makes
    // injectsFaults() report it all the same. The deprecated parameters for single features aren't
    // looked at in that case.
    settings.injectsAnyway = text.empty() && hasFaultInjection;
    if (text.empty())
        return;
    // For some products, more text follows the JSON value. It is ignored.
    const std::optional<JSONValue> value = kq::parseJSON(text);
    if (!value)
        throw std::runtime_error("Core's RAS Feature Register JSON format not correct.");
    for (const JSONValue *const entry : entriesOf(*value)) {
        const bool isFirst = settings.records.empty();
        // A blank object adds a record to the node of the one before it, and so shares that
        // record's visibility. An entry with members starts a new node and sets its own; without
        // the key, the record belongs to the core alone.
        ErrorRecordSettings::Record record{.isOfCluster = !isFirst && settings.records.back().isOfCluster};
        if (!entry->members().empty()) {
            record.startsNode = true;
            entry->get("ED");
            record.features = ErrorRecordSettings::featuresOf(*entry);
            record.isOfCluster = entry->hasKey("Visibility") && isSharedByCluster(*entry);
        }
        for (const Deprecated &old : deprecated) {
            // Old parameters only affect the first record, and 0 counts as not given. For
            // injection, the caller's hasFaultInjection takes the place of the parameter's value,
            // so the parameter alone can't turn it on.
            const std::uint32_t given = !isFirst || !parameters.getUint32(old.parameter) ? 0 : old.kind == Injection ? hasFaultInjection : parameters.getUint32(old.parameter);
            if (given && entry->hasKey(old.key)) {
                warn(old.kind, std::string("Deprecated ") + old.parameter + " parameter ignored since the " + old.key
                                   + " field of parameter error_record_feature_register supersedes it.");
            } else if (given) {
                warn(old.kind, std::string(old.parameter) + " parameter is deprecated, please use the " + old.key
                                   + " field in JSON of parameter error_record_feature_register instead");
                // The key is absent here, so its field is still 0 and can be set by OR:
                // has_ras_timestamp with 2 adds 0x2000000.
                record.features |= std::uint64_t{given} << old.field.lsb;
            }
        }
        settings.records.push_back(record);
    }
}

// Reads which faults software can inject.
void readInjection(ErrorRecordSettings &settings, const std::string &text, const ErrorRecordSettings::Warn &warn)
{
    if (text.empty())
        return;
    const std::optional<JSONValue> value = kq::parseJSON(text);
    if (!value)
        throw std::runtime_error("Core's Pseudo Fault Generation Feature Register JSON format not correct.");
    const std::vector<const JSONValue *> entries = entriesOf(*value);
    // Without records, a single object is only worth a warning. An array with elements fails the
    // next test instead, which also keeps the index in the loop below within the records. Fewer
    // entries than records are fine: the rest get no injection bits.
    if (settings.records.empty() && value->kind() != JSONValue::ArrayKind)
        return warn("Core's Pseudo Fault Generation Feature Register defined with the number of error records set to 0");
    if (entries.size() > settings.records.size())
        throw std::runtime_error("Core's Pseudo Fault Generation Feature Register JSON format defines more ERXPFGFRs than there are error records");

    constexpr struct {
        const char *name;
        unsigned lsb, largest;
    } fields[] = {{"OF", 0, 1}, {"UC", 1, 1}, {"UEU", 2, 1}, {"UER", 3, 1}, {"UEO", 4, 1}, {"CE", 6, 3}, {"CI", 8, 1},
                  {"ER", 9, 1}, {"PN", 10, 1}, {"AV", 11, 1}, {"MV", 12, 1}, {"SYN", 29, 1}, {"R", 30, 1}, {"DE", 5, 1}};
    // Problems with fields are collected over all entries, so that the user sees them together.
    // Each of the fields must be given for a record that starts a node.
    std::string errors;
    for (std::size_t i = 0; i < entries.size(); ++i) {
        const JSONValue &entry = *entries[i];
        // Injection is described once for a node, at its first record. The entries of its other
        // records only keep the indices in step and must be blank.
        if (!settings.records[i].startsNode) {
            if (!entry.members().empty())
                throw std::runtime_error("Core's Pseudo Fault Generation Feature Register JSON format defines a ERXPFGR at error record index " + std::to_string(i)
                                         + " which isn't the first record in a node. We expect this to be a blank JSON object");
            continue;
        }
        for (const auto &[name, lsb, largest] : fields) {
            if (!entry.hasKey(name)) {
                errors += std::string(" - Unknown field, ") + name + ", has been specified for ERXPFGF.\n";
                continue;
            }
            const JSONValue &field = entry.get(name);
            // true and false stand for 1 and 0. Numbers must not be negative or exceed the field's
            // largest value: CE with 3 sets bits 6 and 7, but 4 is an error.
            const bool isFlag = field.kind() == JSONValue::True || field.kind() == JSONValue::False;
            if (!isFlag && field.kind() != JSONValue::NonNegativeInteger)
                errors += std::string(" - Unallowed type has been used for ERXPFGF with \"") + name + "\" field.\n";
            else if (const std::uint64_t number = isFlag ? field.asBool() : field.asInteger<std::uint64_t>(); number > largest)
                errors += std::string(" - Unallowed value has been given to ERXPFGF with \"") + name + "\" field.\n";
            else
                settings.records[i].injection |= number << lsb;
        }
    }
    if (!errors.empty())
        throw std::runtime_error("Core's Pseudo Fault Generation Register parameter JSON format not correct with:\n" + errors + " * Parameter given : " + text + "\n");
}

// Reads which bits software can write in ERR<n>MISC0 and ERR<n>STATUS.IERR, and the reset value of ERR<n>MISC0, from the parameter
// ras_extra_configurations. Errors name the instance of the core.
void readExtras(ErrorRecordSettings &settings, const std::string &text, std::uint64_t miscWritable, const std::string &instance)
{
    // This comes before the early return, so that records without a configuration of their own get
    // the common mask too.
    for (ErrorRecordSettings::Record &record : settings.records)
        record.miscWritable = miscWritable;
    if (text.empty())
        return;
    std::string errors;
    std::vector<bool> isConfigured(settings.records.size());
    const std::optional<JSONValue> value = kq::parseJSON(text);
    if (!value)
        errors = "Invalid JSON format.";
    else
        for (const JSONValue *const entry : entriesOf(*value)) {
            constexpr std::uint64_t allCodes = 0xFF00;
            // Starts at 0 so that the messages below have a number to show even if no index could
            // be read.
            std::uint32_t index = 0;
            std::uint64_t writable, reset, codes;
            kq::JSONObjectChecker checker("ras_extra_configurations", *entry, errors);
            // The limit is chosen separately for an empty list, where size() - 1 would wrap around
            // to a huge number.
            checker.readRequired("Index", "error record index", index, 0, settings.records.empty() ? 0 : settings.records.size() - 1);
            checker.readOptional("ERXMISC0_mask", "write mask for ERXMISC0", writable, miscWritable);
            checker.readOptional("ERXMISC0_reset", "reset value for ERXMISC0", reset, 0);
            checker.readOptional("ERXSTATUS_IERR_mask", "mask for implemented bits in ERXSTATUS.IERR, bits [15:8]", codes, allCodes, allCodes,
                                 "Invalid IERR mask. Valid mask: 0x[00-FF]00, bits 15-8.");
            // Without records, index 0 is still within the limit above, so the empty list has to
            // be refused here, before the index is used. The values read are only used if the
            // checker has accepted the whole entry.
            if (!checker.finish() || settings.records.empty()) {
                errors += " for Index " + std::to_string(index) + '\n';
            } else if (isConfigured[index]) {
                // A second entry for a record is an error and doesn't override the first.
                errors += "Duplicate configuration for index " + std::to_string(index) + '\n';
            } else {
                isConfigured[index] = true;
                settings.records[index].miscWritable = writable;
                settings.records[index].miscReset = reset;
                settings.records[index].codes = static_cast<std::uint32_t>(codes);
            }
        }
    if (!errors.empty())
        throw std::runtime_error(instance + ": Configuration error for parameter ras_extra_configurations:\n" + errors);
}

}

// Missing keys leave their fields 0. The main table has to be read first, as its FRX decides
// whether the extended keys count; without it they are ignored, even if their values are invalid.
// For example, ED, FRX and DE with 1 each give 0x0010000080000001.
std::uint64_t ErrorRecordSettings::featuresOf(const JSONValue &object)
{
    std::uint64_t features = 0;
    const auto add = [&](const Key &key) { features |= object.hasKey(key.name) ? readKey(object, key) : 0; };
    std::ranges::for_each(keys, add);
    if (feature::isExtended.of(features))
        std::ranges::for_each(extendedKeys, add);
    return features;
}

// False if there are no records, even with injectsAnyway.
bool ErrorRecordSettings::injectsFaults() const
{
    return std::ranges::any_of(records, [this](const Record &record) { return injectsAnyway || feature::injection.of(record.features) != 0; });
}

ErrorRecordSettings ErrorRecordSettings::read(const kq::ParameterMap &parameters, const std::string &instance, bool isVersion1_1, bool hasFaultInjection, const Warn &warn)
{
    ErrorRecordSettings settings;
    settings.isVersion1_1 = isVersion1_1;
    readFeatures(settings, parameters, hasFaultInjection, Warnings(warn));
    const std::uint32_t count = parameters.getUint32("number_of_error_records");
    // A count of 0 leaves the number of records to the JSON text. Otherwise the text may describe
    // fewer records, but not more: with 3 entries, a count of 4 gives 4 records, 0 gives 3, and 2
    // is an error.
    if (count && settings.records.size() > count)
        throw std::runtime_error("Core's RAS Feature Register JSON array exceeds (" + std::to_string(settings.records.size()) + ") the number of error records ("
                                 + std::to_string(count) + ")");
    settings.records.resize(std::max<std::size_t>(count, settings.records.size()));
    // The first record starts a node even if its entry was blank or there was no text. This must
    // be set before readInjection(), which accepts injection fields only for records that start a
    // node.
    if (!settings.records.empty())
        settings.records[0].startsNode = true;
    readInjection(settings, parameters.getString("pseudo_fault_generation_feature_register"), warn);
    readExtras(settings, parameters.getString("ras_extra_configurations"), parameters.getUint64("ERXMISC0_mask"), instance);
    return settings;
}

}
