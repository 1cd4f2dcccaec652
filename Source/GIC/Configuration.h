#pragma once

#include "Bus/PartitionLabels.h"
#include "Core/Interrupts/Interrupt.h"

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <vector>

namespace kq {
class ParameterMap;
}

namespace GICv3 {

// Where a shared interrupt goes: to one core, or to any that takes part.
struct Route {
    std::uint32_t affinity = 0;
    bool toAny = false;

    bool operator==(const Route &) const = default;
};

// What software can tell apart in interrupt controllers, as the parameters of the model say it.
struct Configuration {
    // Tells of parameters that don't fit each other; throws when nothing can be built from them.
    using Warn = std::function<void(const std::string &text, bool isError)>;
    Configuration(const kq::ParameterMap &parameters, const Warn &warn);

    // --- Identification
    std::uint32_t implementation; // GICD_IIDR, GICR_IIDR and GITS_IIDR
    bool hasOneProperties; // what a core's GICR_PROPBASER says holds for all
    std::uint64_t distributorId, redistributorId, translationId; // the bytes of the PIDR registers; 0: the architecture's own
    unsigned architecture() const { return isVersion2 ? 2 : hasVirtualMessages ? 4 : 3; }
    bool hasStatus;         // registers that record wrong accesses
    bool isLaterProduct;    // with the registers of the products since OrbCinder
    bool isVersion2;        // pretends to be of the version before

    // --- Security and routing
    bool hasTwoSecurityStates, isSecurityAlwaysOn;
    bool isRoutingFixed;        // by affinity; otherwise software can ask for that of version 2
    bool hasLegacyRegisters;    // even so
    unsigned legacyCores;       // that software of version 2 can name
    bool hasFixedTargets;       // for it, all shared interrupts go to the first core
    bool hasAffinity3, hasRangeSelector;
    bool hasNoAnyCoreRouting;
    std::map<std::uint32_t, Route> fixedRoutes, resetRoutes;
    Route defaultRoute;
    std::map<std::uint32_t, std::uint32_t> routeMasks;
    std::uint32_t defaultRouteMask;
    bool hasGroupSelection;     // cores can decline interrupts that others could take (DPG)
    bool selectsRoutedOnly;     // DPG-ARE-only
    bool hasActivityInputs;

    // --- Interrupts
    unsigned priorityBits, idBits;
    unsigned sharedInterrupts, extendedSharedInterrupts, extendedPrivateInterrupts;
    std::vector<std::pair<std::uint32_t, std::uint32_t>> missing; // ranges of shared interrupts that don't exist
    std::uint16_t privateInterrupts; // which of 16 to 31 exist
    unsigned lockableInterrupts;
    bool hasNonMaskable;
    bool hasSharedMessages;     // shared interrupts are also sent as messages
    bool alwaysEnablesSoftwareInterrupts; // for software of version 2
    bool ignoresUnroutedSGIs;             // of system registers, while nothing is routed by affinity
    bool isSecureWithOneState;            // software of the only security state
    // Two bits for each of 16 interrupts, and one for each
    struct Fields {
        std::uint32_t writable, reset;
    };
    Fields softwareKinds, privateKinds, sharedKinds, privateGroups;
    std::uint32_t reservedKindBits;

    // --- Redistributors
    bool startsAwake;
    bool offersOneAtATime;

    // --- Messages (LPIs)
    unsigned translationServices;
    bool hasDirectMessages, hasInvalidation;
    bool hasMessages() const { return !isVersion2 && (translationServices || hasDirectMessages); }
    bool canDisableMessages, showsThat;
    bool cachesProperties, checksProperties, tracesAllProperties; // that software has in memory
    bool hasFixedProperties;
    std::uint64_t propertiesReset;
    unsigned sharedProperties; // how many levels of affinity share a table
    unsigned addressBits;
    bool supportsShareability, supportsOuterCacheability; // software chooses how tables are accessed
    bool hasPartitions;         // and for which memory partition
    std::uint16_t maxPartition;
    std::uint8_t maxPartitionGroup;
    qx::PartitionLabels partitionLabels;
    std::uint32_t partitionLimits() const { return maxPartition | std::uint32_t{maxPartitionGroup} << 16; }
    qx::MemoryPartition partitionOf(std::uint32_t value) const { return qx::MemoryPartition::fromRegister(value, maxPartition, maxPartitionGroup); }

    // --- Messages to guests, sent without their hypervisors
    bool hasVirtualMessages;      // version 4
    bool showsLoading;            // GICR_VPENDBASER.Dirty also while a guest comes
    bool hasVirtualCoreTable;     // version 4.1
    bool hasNoIndividualDoorbells;
    bool groupsControlDoorbell;   // none for guests that have the interrupt's group off
    unsigned virtualCoreEntryWords; // of 8 bytes
    std::uint32_t type2;          // GICD_TYPER2

    // --- Several chips that work as one
    bool hasOtherChips;
    unsigned chip;              // its number
    unsigned chipLevel;         // of affinities
    unsigned coresOfChip;       // at most, on any of them
    unsigned coreNumberBits;    // the lower part of a core's number, which tells it from others of its chip

    std::uint8_t implementedPriority() const { return static_cast<std::uint8_t>(0xFF << (8 - priorityBits)); }
    // Of a shared interrupt, which needn't be implemented
    bool isSharedNumber(std::uint32_t id) const { return isShared(id) && (id < endOfShared || extendedSharedInterrupts); }
    bool hasExtendedInterrupts() const { return extendedSharedInterrupts || extendedPrivateInterrupts; }
};

}
