/*
 * Defines conditions for the rows of the feature table, then builds the table from the included
 * rows and hands it out as a span. The conditions look at a core's records only when they are
 * called, so one constant table serves all cores. They are functions, function templates or
 * lambdas without captures, since ArchitectureFeature keeps plain function pointers.
 */
#include "Core/SystemRegisters/ArchitectureFeatures.h"

#include "Features/ControlRegisterBits.h"
#include "Features/CoreCacheConfiguration.h"
#include "Features/CoreFeatures.h"
#include "Features/CoreMemoryConfiguration.h"
#include "Framework/Bits.h"
#include "RAS/ErrorRecordSettings.h"

#include <type_traits>

namespace {

using Core = CoreRecords;
using Features = CoreFeatures;
using Memory = CoreMemoryConfiguration;
using Caches = CoreCacheConfiguration;
using Id = IdentificationValues;
using Resets = ControlRegisterResets;

// Only the type of the unnamed pointer matters: it selects the overload, and so the record that a
// field belongs to. A further kind of record needs an overload here.
const Features &recordOf(const Core &core, const Features *) { return core.features; }
const Memory &recordOf(const Core &core, const Memory *) { return core.memory; }
const Caches &recordOf(const Core &core, const Caches *) { return core.caches; }

template <class Record, class Value>
Value valueOf(const Core &core, Value Record::*field)
{
    return recordOf(core, static_cast<const Record *>(nullptr)).*field;
}

// Whether a field of one of the records is set, or has at least this level.
template <auto field, unsigned level = 1>
bool has(const Core &core)
{
    // A flag that is true counts as 1 and so passes the default level. For a field that holds 1,
    // has<field, 2> is false.
    return valueOf(core, field) >= level;
}

template <auto... conditions>
bool all(const Core &core)
{
    // Asks from left to right, up to the first false. Without conditions the result is true, while
    // that of any() is false.
    return (conditions(core) && ...);
}

template <auto... conditions>
bool any(const Core &core)
{
    return (conditions(core) || ...);
}

template <RuvelCrypto::CryptoFeatures2::Index index>
bool hasCrypto(const Core &core) { return core.features.cryptoFeatures.get(index); }

// A core can be without error records, so they are tested before the call.
bool injectsFaults(const Core &core) { return core.features.errorRecords && core.features.errorRecords->injectsFaults(); }
template <PartitionFeatures::Version bit>
bool hasPartitions(const Core &core) { return core.features.partitions.version & bit; }
constexpr auto onHost = has<&Features::hasVirtualizationHostExtensions>;
constexpr auto hasFloatingPoint = has<&Features::floatingPointVersion>;
constexpr auto hasVectors = has<&Features::advancedSimdVersion>;
constexpr auto hasContextNumbers = [](const Core &core) { return core.features.hasSoftwareContextNumbers(); };
constexpr auto hasTagControls = [](const Core &core) { return core.features.hasTagCheckOverride(); };
constexpr auto hasActivityRegisters = [](const Core &core) { return core.features.hasActivityMonitors && core.features.activityMonitors.hasRegisters; };
constexpr auto hasTags = has<&Features::memoryTaggingSupportLevel>;
// Tests for exactly 1, where has<> would accept higher values as well.
constexpr auto countsThreads = [](const Core &core) { return core.features.threadMonitoring == 1; };
constexpr auto fromVersion8_4 = [](const Core &core) { return core.features.architectureVersion >= ArchitectureVersion::V8_4; };
constexpr auto beforeVersion8_4 = [](const Core &core) { return !fromVersion8_4(core); };
// The limit includes the levels below it: a core with a limit of 2 meets this condition and the
// next.
constexpr auto aarch32AtEL1 = [](const Core &core) { return core.features.max32BitEL >= 1; };
constexpr auto aarch32AtEL2 = [](const Core &core) { return core.features.max32BitEL >= 2; };

constexpr std::uint64_t authenticationKeys = bit(Sctlr::EnIA) | bit(Sctlr::EnIB) | bit(Sctlr::EnDA) | bit(Sctlr::EnDB);

// The rows are included inside the namespace and after the helpers, so that they can name them.
constexpr ArchitectureFeature table[] = {
#include "Core/SystemRegisters/ArchitectureFeatures.inc"
};

}

std::span<const ArchitectureFeature> getArchitectureFeatures()
{
    // The table has static storage, so the span stays valid for the whole run.
    return table;
}
