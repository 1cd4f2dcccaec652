/*
 * Turns the model's parameters into the fields of a Configuration: numbers are limited to what the
 * controller can have, and features that need another one, or that version 2 lacks, are switched
 * off. Contradictions that can be resolved or tolerated go to the warn callback, others throw. The
 * order matters, as later steps read fields set earlier: checkIdBits() needs to know which kinds
 * of interrupt exist, and RouteReader needs the routing features and the range of shared
 * interrupts. Both therefore work on the partly built object at the end of the constructor.
 */
#include "GIC/Configuration.h"

#include "Core/Interrupts/Affinity.h"
#include "Framework/ParameterMap.h"
#include "Framework/TextScanner.h"
#include "GIC/ProductParameters.h"

#include <algorithm>
#include <bit>
#include <stdexcept>

// Reads the parameters of an interrupt controller, and warns of those that don't fit each other.

namespace GICv3 {

namespace {

// How many bits interrupt numbers need at least, for each kind of interrupt to exist.
constexpr unsigned bitsForMessages = 14, bitsForExtendedShared = 13, bitsForExtendedPrivate = 11, usualBits = 10;

// --- Where interrupts are routed

class RouteReader {
public:
    // Keeps references to its arguments, so it must not outlive them. The configuration must
    // already have hasAffinity3, hasNoAnyCoreRouting and extendedSharedInterrupts, which the
    // methods read.
    RouteReader(const kq::ParameterMap &parameters, const Configuration &configuration, const Configuration::Warn &warn)
        : parameters(parameters)
        , configuration(configuration)
        , warn(warn)
    {
    }

    // Parses a list like "40=0.0.1.0, 41=*".
    std::map<std::uint32_t, Route> readList(const char *name, const char *what, bool allowsAny) const
    {
        // If a number is listed twice, the later route replaces the earlier one. A wrong item
        // throws, so the caller gets nothing of the list, not even the items before it.
        std::map<std::uint32_t, Route> routes;
        const std::string text = textOf(name);
        TextScanner scanner(text);
        while (!scanner.atEnd()) {
            // Taken before parsing moves the scanner on, so that the error can tell where the item
            // begins.
            const std::size_t start = scanner.position();
            const auto item = scanner.parseKeyValue(",");
            const auto id = TextScanner(item.key).parseNumberToken();
            // The number may belong to an interrupt that is missing: just its range is checked.
            if (!id || !configuration.isSharedNumber(static_cast<std::uint32_t>(*id)))
                throw std::runtime_error("The interrupt id specified in parameter is not a SPI at character " + std::to_string(start) + " in " + text);
            const auto route = parse(std::string(item.value), allowsAny);
            if (!route)
                throw std::runtime_error("The cpu affinity value " + std::string(item.value) + " is not valid");
            routes[static_cast<std::uint32_t>(*id)] = fit(*route, what, std::string(name) + " parameter for interrupt " + std::to_string(*id), false);
        }
        return routes;
    }

    // Without a text, otherwise is returned as it is, without passing through fit(), so the caller
    // must give a value that suits the controller.
    Route readOne(const char *name, const char *what, Route otherwise, bool allowsAny) const
    {
        const std::string text = textOf(name);
        if (text.empty())
            return otherwise;
        const auto route = parse(text, allowsAny);
        if (!route)
            throw std::runtime_error("The value specified for " + std::string(name) + " parameter is not valid ");
        return fit(*route, what, std::string(name) + " parameter", true);
    }

private:
    std::string textOf(const char *name) const { return parameters.getString(name); }

    // Gives nothing unless the text is exactly one affinity, or "*" where that is allowed. Masks
    // don't allow it, since they are taken from the affinity alone.
    static std::optional<Route> parse(const std::string &text, bool allowsAny)
    {
        if (trimWhitespace(text) == "*")
            return allowsAny ? std::optional(Route{.toAny = true}) : std::nullopt;
        const auto affinities = parseAffinities(text);
        return affinities && affinities->size() == 1 ? std::optional(Route{affinities->front()}) : std::nullopt;
    }

    // Changes the route to one that the controller supports. tellsOfMode: also warns if it was "*", which the controller lacks.
    Route fit(Route route, const char *what, const std::string &where, bool tellsOfMode) const
    {
        const std::string value = std::string("The ") + what + ' ' + (route.toAny ? "*" : affinityText(route.affinity)) + " specified in " + where + " is not valid. ";
        // Affinity 3 is the top byte: without support for it, 0x01000203 becomes 0x00000203.
        if (!configuration.hasAffinity3 && route.affinity >> 24) {
            warn(value + "The affinity3 value should be zero when GICD.A3V is zero. The affinity3 value will be forced to zero.", false);
            route.affinity &= 0xFFFFFF;
        }
        if (configuration.hasNoAnyCoreRouting && route.toAny) {
            if (tellsOfMode)
                warn(value + "It corresponds to IRM=1 when IRM is RAZ/WI", false);
            // The affinity of a "*" is 0, so the interrupt now goes to the core with affinity 0.
            // For lists this happens without a warning.
            route.toAny = false;
        }
        return route;
    }

    const kq::ParameterMap &parameters;
    const Configuration &configuration;
    const Configuration::Warn &warn;
};

// Tests the kinds of interrupt from the one that needs the most bits to the one that needs the
// fewest, so the first that exists decides.
unsigned checkIdBits(unsigned asked, const Configuration &configuration, const Configuration::Warn &warn)
{
    // With messages the replacement is larger than the least value: 12 becomes 16, but 14 is kept.
    // For the extended kinds both are the same, so 12 becomes 13 if there are extended shared
    // interrupts.
    const auto atLeast = [&](unsigned least, unsigned otherwise, const std::string &reason, const char *replacement) {
        if (asked >= least)
            return asked;
        warn("param IRI-ID-bits cannot be less than " + std::to_string(least) + " when " + reason + " Overwriting the param with the " + replacement + "value "
                 + std::to_string(otherwise), false);
        return otherwise;
    };
    if (configuration.translationServices || configuration.hasDirectMessages)
        return atLeast(bitsForMessages, 16, "LPI is supported!", "default ");
    if (configuration.extendedSharedInterrupts)
        return atLeast(bitsForExtendedShared, bitsForExtendedShared, "extended SPI is supported but LPI is not supported!", "");
    if (configuration.extendedPrivateInterrupts)
        return atLeast(bitsForExtendedPrivate, bitsForExtendedPrivate, "extended PPI is supported but extended SPI and LPI are not supported!", "");
    // Without messages or extended interrupts the parameter has no effect, and no warning tells of
    // it.
    return usualBits;
}

// GICD_ICFGR has two bits for each interrupt: those of the interrupts that exist.
std::uint32_t kindBitsOf(std::uint16_t interrupts)
{
    // Each bit i of the argument becomes the bits 2i and 2i+1: 0b101 gives 0x33.
    std::uint32_t bits = 0;
    for (unsigned i = 0; i < 16; ++i)
        bits |= (interrupts >> i & 1) * 3u << 2 * i;
    return bits;
}

}

Configuration::Configuration(const kq::ParameterMap &parameters, const Warn &warn)
{
    const auto flag = [&](const char *name) { return parameters.getBool(name); };
    const auto number = [&](const char *name) { return parameters.getUint32(name); };

    // Bits 20 to 23 are reserved in these registers, so the parameter can't set them.
    implementation = number("IIDR") & ~0xF00000u;
    distributorId = parameters.getUint64("GICD_PIDR");
    redistributorId = parameters.getUint64("GICR_PIDR");
    translationId = parameters.getUint64("GITS_PIDR");
    hasStatus = flag("STATUSR-implemented");
    const std::string device = parameters.getString("device");
    isLaterProduct = device == "OrbCinder" || device == "OrbDaro" || device == "OrbEmber";
    isVersion2 = flag("gicv2-only");

    hasTwoSecurityStates = flag("has-two-security-states");
    isSecurityAlwaysOn = flag("DS-fixed-to-zero");
    // DS fixed to zero keeps two security states in use, so it can't be combined with having one.
    if (isSecurityAlwaysOn && !hasTwoSecurityStates)
        throw std::runtime_error("GICv3 cannot be configured to have GICD_CTLR.DS RAZ?WI when it only supports a single security state (has-single-security-state=1");
    isRoutingFixed = flag("ARE-fixed-to-one");
    // The registers are absent only if both parameters ask for it: software that can still choose
    // the routing of version 2 needs them.
    hasLegacyRegisters = !(isRoutingFixed && flag("GICD-legacy-registers-as-reserved"));
    // GICD_ITARGETSR has a byte for each interrupt with a bit for each core, hence at most 8
    // cores.
    legacyCores = isRoutingFixed ? 0 : std::min(number("non-ARE-core-count"), 8u);
    hasFixedTargets = flag("GICD_ITARGETSR-RAZWI");
    hasAffinity3 = flag("A3-affinity-supported");
    hasRangeSelector = flag("sgi-range-selector-support");
    hasNoAnyCoreRouting = flag("IROUTER-IRM-RAZ-WI");
    hasGroupSelection = flag("DPG-bits-implemented");
    selectsRoutedOnly = flag("DPG-ARE-only");
    hasActivityInputs = flag("cpu_active_supported");

    // implementedPriority() shifts by 8 minus this number, which must not be negative. 5 bits give
    // 0xF8.
    priorityBits = std::clamp(number("priority-bits"), 4u, 8u);
    // The warning changes nothing: the controller keeps its 4 bits.
    if (hasTwoSecurityStates && priorityBits == 4)
        warn("GICv3 architecture mandates at least 5 bits priorities support for PE supporting 2 security states", true);
    // The counts are cut silently to the size of each range of interrupt numbers.
    sharedInterrupts = std::min(number("SPI-count"), endOfShared - firstShared);
    extendedSharedInterrupts = std::min(number("extended-spi-count"), endOfExtendedShared - firstExtendedShared);
    extendedPrivateInterrupts = std::min(number("extended-ppi-count"), endOfExtendedPrivate - firstExtendedPrivate);
    std::vector<std::pair<std::uint64_t, std::uint64_t>> ranges;
    const std::string missingText = parameters.getString("SPI-unimplemented");
    TextScanner missingScanner(missingText);
    missingScanner.parseNumberRanges(ranges);
    // Text that the scanner left unread means that the list has something other than ranges in it.
    // Ignoring it would let interrupts exist that were meant to be missing.
    if (!missingScanner.atEnd())
        throw std::runtime_error("The SPI-uniplemented parameter cannot be parsed");
    missing.assign(ranges.begin(), ranges.end());
    privateInterrupts = static_cast<std::uint16_t>(number("PPI-implemented-mask"));
    lockableInterrupts = isVersion2 ? std::min(number("lockable-SPI-count"), 31u) : 0;
    hasNonMaskable = flag("has_nmi");
    hasSharedMessages = !isVersion2 && flag("SPI-message-based-support");
    alwaysEnablesSoftwareInterrupts = flag("legacy-sgi-enable-rao");
    ignoresUnroutedSGIs = flag("ignore-generate-sgi-when-no-are");
    isSecureWithOneState = flag("GICD_CTLR-DS-1-means-secure-only");
    softwareKinds = {number("ICFGR-SGI-mask"), number("ICFGR-SGI-reset")};
    // Needs privateInterrupts from above: software can't write the bits of an interrupt that
    // doesn't exist. The reset value isn't masked.
    privateKinds = {number("ICFGR-PPI-mask") & kindBitsOf(privateInterrupts), number("ICFGR-PPI-reset")};
    sharedKinds = {number("ICFGR-SPI-mask"), number("ICFGR-SPI-reset")};
    // Interrupts 16 to 31 take the upper half and 0 to 15 the lower. With both masks at 0xFFFF and
    // privateInterrupts at 0xFE00, the writable bits are 0xFE00FFFF.
    privateGroups = {(number("IGROUP-PPI-mask") & privateInterrupts) << 16 | (number("IGROUP-SGI-mask") & 0xFFFF),
                     number("IGROUP-PPI-reset") << 16 | (number("IGROUP-SGI-reset") & 0xFFFF)};
    reservedKindBits = flag("ICFGR-rsvd-bit") ? 0x55555555 : 0;

    // Version 2 has no GICR_WAKER by which software could wake anything.
    startsAwake = isVersion2 || flag("wakeup-on-reset");
    offersOneAtATime = flag("single-set-support");

    translationServices = isVersion2 ? 0 : number("ITS-count");
    hasVirtualMessages = !isVersion2 && flag("virtual-lpi-support");
    if (isVersion2 && flag("virtual-lpi-support"))
        warn("Virtual LPIs can not be supported in GICv2 only mode. Defaulting virtual lpi support to false.", false);
    // hasVirtualMessages is already false for version 2, so this is too.
    hasVirtualCoreTable = hasVirtualMessages && flag("has-gicv4.1");
    showsLoading = flag("has_VPENDBASER-dirty-flag-on-load");
    // Isn't cleared for version 2. hasMessages() also tests isVersion2, so use that to find out
    // whether there are messages.
    hasDirectMessages = flag("direct-lpi-support") || flag("has-gicv4.1");
    hasInvalidation = flag("GICR-invalidate-registers-implemented");
    if (translationServices >= 2 && flag("monolithic"))
        warn("requested " + std::to_string(translationServices) + " ITSs but also to be monolithic. 'monolithic' parameter is ignored.", true);
    // One translation service or none is accepted; from two on, the parameter has no effect.
    hasOneProperties = flag("monolithic") && translationServices < 2;
    // Both settings stay in force despite the warning.
    if (translationServices && flag("direct-lpi-support"))
        warn("requested a non-zero ITS-count but with direct-lpi-support. This is not supported and may result in unpredictable behaviour.", false);
    canDisableMessages = flag("allow-LPIEN-clear");
    showsThat = canDisableMessages && flag("GICR-clear-enable-supported");
    cachesProperties = number("LPI-cache-type") == 1;
    checksProperties = flag("LPI-cache-check-data");
    tracesAllProperties = flag("trace-speculative-lpi-property-update");
    hasFixedProperties = flag("GICR_PROPBASER-read-only");
    propertiesReset = parameters.getUint64("GICR_PROPBASER-reset-value");
    sharedProperties = number("common-lpi-configuration") & 3;
    addressBits = std::clamp(number("PA_SIZE"), 24u, 52u);
    supportsShareability = flag("supports-shareability");
    supportsOuterCacheability = flag("outer-cacheability-support");
    hasPartitions = !isVersion2 && flag("has_mpam");
    maxPartition = static_cast<std::uint16_t>(number("mpam_max_partid"));
    maxPartitionGroup = static_cast<std::uint8_t>(number("mpam_max_pmg"));
    // The labels are parsed only if they will be used. If that fails, the error is reported,
    // partitionLabels keeps its default and construction goes on.
    if (hasPartitions)
        try {
            partitionLabels = qx::PartitionLabels(parameters.getString("output_attributes"));
        } catch (const std::runtime_error &error) {
            warn(std::string("Error while processing parameter 'output_attributes': ") + error.what()
                     + "\nCorrect format is output_attributes=\"ExtendedID[62:55]=MPAM_PMG, ExtendedID[54:39]=MPAM_PARTID, ExtendedID[38]=MPAM_NS\"",
                 true);
        }
    hasNoIndividualDoorbells = flag("individual-doorbell-not-supported");
    groupsControlDoorbell = flag("group-enables-control-doorbell");
    hasOtherChips = flag("enable-multichip-operation") && !isVersion2;
    chip = number("chip-id");
    // Any value other than 2 means level 3.
    chipLevel = parameters.getUint32("chip-select-affinity-level") == 2 ? 2 : 3;
    // At least 1, so that subtracting 1 for coreNumberBits can't wrap around.
    coresOfChip = std::max(number("max-pe-on-chip"), 1u);
    const auto cores = parseAffinities(readParameterText(parameters, "CPU-affinities"));
    // The bits needed for the highest number, counting from 0: 1 core needs 0 bits, 5 to 8 cores
    // need 3, and 9 need 4. The larger of the two counts is used, and a list that can't be parsed
    // counts as 0.
    coreNumberBits = std::bit_width(std::max<std::size_t>(coresOfChip, cores ? cores->size() : 0) - 1);
    constexpr unsigned entryWords = 5; // what this model needs for an entry, in words of 8 bytes
    // Raised in any case, but the warning below comes only if the table exists.
    virtualCoreEntryWords = std::max(number("vPE-table-entry-size-in-doubleword"), entryWords);
    if (hasVirtualCoreTable && number("vPE-table-entry-size-in-doubleword") < entryWords)
        warn("The architecture requires the vPE table entry size to be between 4 and 8 double words, and the model implementation for the vPE table entry demands a size of at least "
                 + std::to_string(entryWords) + " double words. Overwriting the value for vPE-table-entry-size-in-doubleword with " + std::to_string(entryWords),
             false);
    constexpr std::uint32_t hasGuestLength = 1 << 7, guestLength = 31;
    type2 = number("GICD_TYPER2") & (hasGuestLength | guestLength);
    // The length in the low five bits has a meaning only if bit 7 is set: 0x8F is kept, while 0x0F
    // becomes 0.
    if (!(type2 & hasGuestLength) && type2) {
        if (hasVirtualCoreTable)
            warn("GICD_TYPER2.VIL==false means that VID should be RES0 in the same register, but VID is not zero. Zeroing VID.", false);
        type2 = 0;
    }
    // Must follow the settings for messages and extended interrupts, on which the least number of
    // bits depends.
    idBits = checkIdBits(parameters.getUint32("IRI-ID-bits"), *this, warn);

    const RouteReader routes(parameters, *this, warn);
    // An error in the fixed routes is reported and leaves the map empty. Errors in the other route
    // parameters below leave the constructor as exceptions.
    try {
        fixedRoutes = routes.readList("fixed-routed-spis", "fixed affinity value", true);
    } catch (const std::runtime_error &error) {
        warn(error.what(), true);
    }
    defaultRoute = routes.readOne("irouter-default-reset", "default reset value", {}, true);
    resetRoutes = routes.readList("irouter-reset-values", "affinity reset value", true);
    // By default software can write every affinity bit that exists: without affinity 3, these are
    // the lower 24.
    defaultRouteMask = routes.readOne("irouter-default-mask", "default mask value", {hasAffinity3 ? 0xFFFFFFFF : 0xFFFFFF}, false).affinity;
    // Only the listed interrupts get an entry; for the others defaultRouteMask applies.
    for (const auto &[id, route] : routes.readList("irouter-mask-values", "affinity mask value", false))
        routeMasks[id] = route.affinity;
}

}
