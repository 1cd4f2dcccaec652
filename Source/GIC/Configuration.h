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

// Where a shared interrupt goes: to the core with this affinity, or to any core that accepts it.
struct Route {
    std::uint32_t affinity = 0;
    bool toAny = false;

    bool operator==(const Route &) const = default;
};

// The properties of an interrupt controller that software can see, computed from the model's parameters.
struct Configuration {
    // Called for parameters that contradict each other. The constructor throws when nothing can be built from them.
    using Warn = std::function<void(const std::string &text, bool isError)>;
    Configuration(const kq::ParameterMap &parameters, const Warn &warn);

    // --- Identification
    std::uint32_t implementation; // GICD_IIDR, GICR_IIDR and GITS_IIDR
    bool hasOneProperties; // all cores share the value of GICR_PROPBASER
    std::uint64_t distributorId, redistributorId, translationId; // the bytes of the PIDR registers; 0: the architecture's own
    unsigned architecture() const { return isVersion2 ? 2 : hasVirtualMessages ? 4 : 3; }
    bool hasStatus;         // GICD_STATUSR and its like record wrong accesses
    bool isLaterProduct;    // is OrbCinder or a newer product: these have registers of their own, such as GICR_PWRR
    bool isVersion2;        // looks like a controller of version 2

    // --- Security and routing
    bool hasTwoSecurityStates, isSecurityAlwaysOn;
    bool isRoutingFixed;        // always by affinity; otherwise software can choose the routing of version 2
    bool hasLegacyRegisters;    // the registers of version 2 exist even if routing is fixed
    unsigned legacyCores;       // number of cores that software of version 2 can address
    bool hasFixedTargets;       // for software of version 2, all shared interrupts go to the first core
    bool hasAffinity3, hasRangeSelector;
    bool hasNoAnyCoreRouting;
    std::map<std::uint32_t, Route> fixedRoutes, resetRoutes; // by interrupt number; software can't change the fixed ones
    Route defaultRoute;
    std::map<std::uint32_t, std::uint32_t> routeMasks; // the bits of a route that software can write, where defaultRouteMask doesn't apply
    std::uint32_t defaultRouteMask;
    bool hasGroupSelection;     // GICR_CTLR.DPG: software can exclude cores from interrupts that go to any core
    bool selectsRoutedOnly;     // DPG has no effect on the routing of version 2
    bool hasActivityInputs;     // inputs tell which cores are active: interrupts that go to any core prefer these

    // --- Interrupts
    unsigned priorityBits, idBits;
    unsigned sharedInterrupts, extendedSharedInterrupts, extendedPrivateInterrupts;
    std::vector<std::pair<std::uint32_t, std::uint32_t>> missing; // shared interrupts that don't exist: the first and the last of each range
    std::uint16_t privateInterrupts; // which of the interrupts 16 to 31 exist, a bit for each
    unsigned lockableInterrupts;
    bool hasNonMaskable;
    bool hasSharedMessages;     // devices can also set shared interrupts by writing to registers
    bool alwaysEnablesSoftwareInterrupts; // while routing is that of version 2
    bool ignoresUnroutedSGIs;             // requests by system registers are dropped while no group is routed by affinity
    bool isSecureWithOneState;            // with one security state, software counts as Secure, but ICC_SGI1R also reaches group 1
    // Fields of registers: two bits for each of 16 interrupts (kinds), or one for each of the private interrupts 0 to 31 (groups)
    struct Fields {
        std::uint32_t writable, reset;
    };
    Fields softwareKinds, privateKinds, sharedKinds, privateGroups;
    std::uint32_t reservedKindBits; // lower bits of the kinds, where Secure software reads 1

    // --- Redistributors
    bool startsAwake;           // after a reset, software needn't wake them by GICR_WAKER
    bool offersOneAtATime;      // take back the interrupt that a core has been offered before they offer it a better one

    // --- Messages (LPIs)
    unsigned translationServices;
    bool hasDirectMessages, hasInvalidation; // has GICR_SETLPIR and GICR_INVLPIR; has at least GICR_INVLPIR
    bool hasMessages() const { return !isVersion2 && (translationServices || hasDirectMessages); }
    bool canDisableMessages, showsThat; // software can clear GICR_CTLR.EnableLPIs; GICR_CTLR.CES says so
    bool cachesProperties, checksProperties, tracesAllProperties; // keeps LPIs' properties; traces where memory has others by now; traces all it keeps
    bool hasFixedProperties;    // software can't write GICR_PROPBASER
    std::uint64_t propertiesReset;
    unsigned sharedProperties; // GICR_TYPER.CommonLPIAff: which affinity levels cores with the same table have in common
    unsigned addressBits;
    bool supportsShareability, supportsOuterCacheability; // software chooses shareability and cacheability of tables
    bool hasPartitions;         // software chooses the memory partition of accesses to tables
    std::uint16_t maxPartition;
    std::uint8_t maxPartitionGroup;
    qx::PartitionLabels partitionLabels;
    std::uint32_t partitionLimits() const { return maxPartition | std::uint32_t{maxPartitionGroup} << 16; }
    qx::MemoryPartition partitionOf(std::uint32_t value) const { return qx::MemoryPartition::fromRegister(value, maxPartition, maxPartitionGroup); }

    // --- Messages to guests, sent without their hypervisors
    bool hasVirtualMessages;      // version 4
    bool showsLoading;            // GICR_VPENDBASER.Dirty is also set while a guest's interrupts are loaded
    bool hasVirtualCoreTable;     // version 4.1
    bool hasNoIndividualDoorbells;
    bool groupsControlDoorbell;   // no doorbell for interrupts whose group the guest has switched off
    unsigned virtualCoreEntryWords; // in units of 8 bytes
    std::uint32_t type2;          // GICD_TYPER2

    // --- Several chips that work as one
    bool hasOtherChips;
    unsigned chip;              // this chip's number
    unsigned chipLevel;         // the affinity level that holds the chip's number
    unsigned coresOfChip;       // the most cores that any chip has
    unsigned coreNumberBits;    // lower bits of a core's number, which count the cores of a chip; the chip's number is above them

    std::uint8_t implementedPriority() const { return static_cast<std::uint8_t>(0xFF << (8 - priorityBits)); }
    // Whether this can be the number of a shared interrupt. The interrupt itself may be missing.
    bool isSharedNumber(std::uint32_t id) const { return isShared(id) && (id < endOfShared || extendedSharedInterrupts); }
    bool hasExtendedInterrupts() const { return extendedSharedInterrupts || extendedPrivateInterrupts; }
};

}
