#pragma once

#include "GIC/ChipLink.h"
#include "GIC/Configuration.h"
#include "GIC/DistributorInterruptSet.h"
#include "GIC/MessageOrder.h"
#include "GIC/Redistributor.h"
#include "GIC/UnitMonitor.h"
#include "GIC/RegisterBlock.h"

#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <unordered_map>
#include <vector>

namespace cp {
class SerializationInterface;
}

namespace GICv3 {

class ErrorRecords;
class ControllerTables;
enum class SoftwareError : std::uint8_t;

// The part of the interrupt controller that all cores share. It keeps the shared interrupts, chooses a core for each, and
// delivers interrupts that software sends. Software of version 2 finds all interrupts here and addresses up to eight cores, by a
// bit for each; newer software routes interrupts by affinity.
class Distributor final : public OrderReceiver {
public:
    Distributor(const Configuration &configuration, ControllerTables &memory);
    Distributor(const Distributor &) = delete;
    Distributor &operator=(const Distributor &) = delete;

    // Where errors of software are recorded. The distributor decides whether Non-secure software sees the records (GICD_SAC).
    void setErrorRecords(ErrorRecords &records) { errorRecords = &records; }
    // Records an error of software. False if this controller has no error records.
    bool report(SoftwareError error, std::optional<std::uint64_t> information = {}) const;
    void reportRefusal(std::uint32_t offset, unsigned bytes, bool isWrite) const;
    void reportCommand(bool hasOwnCode, std::uint32_t error) const override;
    // Shows the user a warning about wrong use.
    std::function<void(const char *text)> warn = [](const char *) {};
    // Called once, when software first wakes a redistributor.
    std::function<void()> onFirstWake;

    // To be called before anything else, in the order of the redistributors' frames.
    Redistributor &addRedistributor(std::uint32_t affinity, std::uint32_t number);
    const std::vector<std::unique_ptr<Redistributor>> &getRedistributors() const { return redistributors; }
    // The order in which the cores take interrupts that any core could take
    void setTurns(const std::vector<std::uint32_t> &affinities);

    void reset();
    // A reset that drives no signal and fires no trace event, to test checkpoints
    void forget();
    // Includes all redistributors
    void serialize(cp::SerializationInterface &serializer);
    void setSharedInput(std::uint32_t id, bool level);
    // The input "cfgsdisable": while it is set, software can't reconfigure the lockable Secure interrupts.
    void setLocked(bool locked);

    // --- Registers. The frame's second half repeats those by which devices set interrupts.
    static constexpr unsigned frameSize = 0x10000;
    qx::RegisterFrame<Distributor> &getRegisters() { return frame; }
    UnitMonitor &getMonitor() { return monitor; }
    std::uint64_t readInterrupts(InterruptField field, std::uint32_t firstId, const qx::RegisterAccess &access);
    void writeInterrupts(InterruptField field, std::uint32_t firstId, std::uint32_t value, const qx::RegisterAccess &access);

    // --- For the redistributors
    bool hasSecurity() const { return !(control & securityDisabled); }
    // Whether interrupts of group 1 or of the others are routed by affinity.
    bool isRouted(bool isGroup1) const { return control & (isGroup1 || !hasSecurity() ? routesNonSecure : routesSecure); }
    // Whether there is a Secure group 1. Otherwise its interrupts count as group 0.
    bool hasSecureGroup1() const { return hasSecurity() && control & routesSecure; }
    GroupFlags enabledGroups() const;
    const Configuration &getConfiguration() const { return configuration; }
    ControllerTables &getMemory() { return memory; }
    void sendSGI(const Redistributor &source, const Command &request);
    // A core has activated, given back or ended a shared interrupt.
    void activated(std::uint32_t id, const Redistributor &core);
    void released(std::uint32_t id, const Redistributor &core);
    void deactivated(std::uint32_t id, GroupFlags allowed, bool isOfCore = true);
    // A core has fallen asleep or woken up, or has switched groups on or off.
    void coreChanged();

    // The number by which software addresses a core
    std::uint32_t numberOf(const Redistributor &core) const;
    bool hasOwnCore(std::uint32_t number) const override { return coreOfNumber(number) != nullptr; }
    bool takesMessages(std::uint32_t number) const override;
    // Whether the core exists on this chip, or its number is that of another chip which is online
    bool hasCore(std::uint32_t number) const;
    // The properties of a message for another chip: software has the same table for all cores.
    LPITableHandler::Properties propertiesOfMessage(std::uint32_t id) const;
    void carryOut(const MessageOrder &order) override;
    // The core that runs the guest with this table of pending interrupts; null if none does.
    Redistributor *hostOf(std::uint64_t pendingTable) const;
    void setHost(std::uint64_t pendingTable, Redistributor *host);

    // --- Several chips. The link is null if there is only one.
    ChipLink *getLink() { return link.get(); }
    std::uint8_t ownChip() const override { return link ? link->getNumber() : 0; }
    std::uint32_t getControl() const { return control; }
    void setControl(std::uint32_t value);
    void setOwnInput(std::uint32_t id, bool level);
    // Accesses by software on another chip to registers of interrupts that this chip owns
    void writeForOther(const ChipLink::RegisterWrite &write);
    std::uint64_t readForOther(unsigned code, unsigned index, bool isNonSecure);
    // Takes an interrupt that another chip owns, for a core of this one.
    void receiveInterrupt(const Interrupt &interrupt, std::uint32_t affinity);
    // Gives up an interrupt that another chip owns. Returns whether it was pending.
    bool dropInterrupt(std::uint32_t id);
    // An interrupt that this chip has given to another one was activated there, came back, or has ended.
    void takenThere(std::uint32_t id, std::uint8_t chip);
    void returned(std::uint32_t id, std::uint8_t chip);
    void endInterrupt(std::uint32_t id);
    void receiveRemoteSGI(std::uint64_t message);

    // A device has set or cleared a shared interrupt by writing the register that is named. Non-secure writes change Secure interrupts
    // only if GICD_NSACR permits it.
    void setByMessage(std::uint32_t id, bool on, bool isNonSecure, const char *reg);
    // The same by the Secure registers, which do nothing if there is only one security state.
    void setBySecureMessage(std::uint32_t id, bool on);

private:
    enum Control : std::uint32_t {
        EnableGroup0 = 1,
        EnableGroup1NonSecure = 2,
        EnableGroup1Secure = 4,
        routesSecure = 1 << 4,
        routesNonSecure = 1 << 5,
        securityDisabled = 1 << 6,
        wakesForAny = 1 << 7, // E1NWF: interrupts for any core may wake a sleeping one
    };
    static constexpr std::uint32_t testAccess = 1, recordAccess = 2, traceAccess = 4; // GICD_SAC: what Non-secure software may access
    struct Destination {
        Route route;
        Redistributor *offeredTo = nullptr;
        bool isAsked = false; // another core could take it as well, so this one may give it back
        const Redistributor *lastTaker = nullptr;
        std::uint8_t chip = ChipLink::nobody; // the chip that the interrupt was given to
        bool isTaken = false;                 // a core of that chip has activated it
        Interrupt given;                      // the interrupt as that chip was told it
    };
    static std::span<const qx::FrameRow<Distributor>> registerRows();
    std::map<std::uint64_t, Redistributor *> guestHosts;

    // --- Shared interrupts, in both ranges of numbers
    DistributorInterruptSet &setOf(std::uint32_t id) { return id < firstExtendedPrivate ? interrupts : extendedInterrupts; }
    bool contains(std::uint32_t id) const { return interrupts.contains(id) || extendedInterrupts.contains(id); }
    Destination &destinationOf(std::uint32_t id) { return destinations[id < endOfShared ? id - firstShared : id - firstExtendedShared + interrupts.end() - firstShared]; }
    template <class Visit>
    void forEachShared(Visit visit)
    {
        for (DistributorInterruptSet *const set : {&interrupts, &extendedInterrupts})
            for (std::uint32_t id = set->begin(); id != set->end(); ++id)
                visit(id, (*set)[id]);
    }

    std::uint32_t resetControl() const;
    std::uint32_t readControl(const qx::RegisterAccess &access) const;
    void writeControl(std::uint32_t value, const qx::RegisterAccess &access);
    void sendSGI(const Redistributor *source, const Command &request);
    void tellOfAbsent(std::uint32_t cluster, std::uint32_t missing, const Command &request) const;
    std::uint32_t readType() const;
    std::uint32_t readAccessControl(const qx::RegisterAccess &access) const;
    void writeAccessControl(std::uint32_t value, const qx::RegisterAccess &access);
    bool mayUsePrivate(const Redistributor *core, InterruptField field, std::uint32_t firstId, const qx::RegisterAccess &access, bool isRead) const;
    bool hasField(InterruptField field, std::uint32_t firstId) const;
    InterruptView viewOfShared(InterruptField, bool isNonSecure) const;
    std::uint32_t readSent(qx::RegisterAccess access);
    void tellOfRouting(const qx::RegisterAccess &access, bool isRead, const std::string &reg) const;
    void tellOfUpdate(InterruptField field, std::uint32_t id) const;
    void tellOfReset();
    void tellOfNoChange(InterruptField field, std::uint32_t firstId, std::uint32_t value);
    bool mayUseChips(const qx::RegisterAccess &access, bool isRead, const char *reg) const;
    bool mayRoute(std::uint32_t id, const qx::RegisterAccess &access, bool isRead);
    std::uint64_t readRoute(std::uint32_t id, const qx::RegisterAccess &access);
    void writeRoute(std::uint32_t id, std::uint64_t value, const qx::RegisterAccess &access);
    void sendLegacySGI(std::uint32_t value, const qx::RegisterAccess &access);
    // The core that accesses a register; null if this chip doesn't have it.
    Redistributor *requesterOf(const qx::RegisterAccess &access);
    std::uint8_t legacyBitOf(const Redistributor *core) const;

    // The reason is what other chips are told if they lose the interrupt.
    void offerInterrupt(std::uint32_t id, ChipLink::Reason reason = ChipLink::Reason::Register);
    void withdrawInterrupt(std::uint32_t id, ChipLink::Reason reason = ChipLink::Reason::Register);
    void tellOfAway(std::uint32_t id, bool on, bool isByLine);
    void setAbsentInput(std::uint32_t id, bool level);
    void traceForGuest(const MessageOrder &order, const UnitMonitor &core) const;
    void chooseCore(const DistributorInterrupt &interrupt, Destination &destination);
    Redistributor *findCore(std::uint32_t affinity) const;
    Redistributor &closestTo(std::uint32_t affinity) const;
    Redistributor *coreOfNumber(std::uint32_t number) const;

    const Configuration &configuration;
    ControllerTables &memory;
    DistributorInterruptSet interrupts, extendedInterrupts;
    std::vector<Destination> destinations; // of the shared interrupts
    std::set<std::uint32_t> absentInputs;  // inputs of missing interrupts that are set
    bool isAbsentInputReported = false;
    std::vector<std::unique_ptr<Redistributor>> redistributors;
    std::unordered_map<std::uint32_t, Redistributor *> coresByAffinity;
    std::vector<Redistributor *> legacyCores; // by the numbers that software of version 2 uses
    std::vector<Redistributor *> turns;
    std::uint32_t control = 0;                // GICD_CTLR
    bool isLocked = false;
    std::uint32_t accessControl = traceAccess;         // GICD_SAC, without the bit that the error records keep
    bool isTestAccessFixed = false;
    ErrorRecords *errorRecords = nullptr;
    std::unique_ptr<ChipLink> link;

    Identification identification;
    UnitMonitor monitor;
    qx::RegisterFrame<Distributor> frame;
};

}
