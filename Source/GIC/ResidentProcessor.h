#pragma once

#include "GIC/ControllerTables.h"
#include "GIC/PendingInterruptTrackingSystem.h"

#include <array>
#include <cstdint>

namespace cp {
class SerializationInterface;
}

namespace GICv3 {

class Redistributor;
struct Configuration;

// Delivers interrupts to the guest (a virtual processor) that runs on a core, without its hypervisor: messages of devices, and in version
// 4.1 interrupts that guests send. Each guest has a table in memory with a bit for each pending interrupt, which is kept up to date even
// while the guest runs. While it is away, an interrupt to its hypervisor (a doorbell) tells that something is pending.
class ResidentProcessor final : private PendingInterruptTrackingSystem::Owner {
public:
    // How translation services identify a guest. In version 4.0 there is only its table of pending bits.
    struct Guest {
        std::uint16_t number = 0;
        std::uint64_t pendingTable = 0;
    };

    ResidentProcessor(Redistributor &core, ControllerTables &memory, const Configuration &configuration);

    void reset();
    void serialize(cp::SerializationInterface &serializer);

    // --- Registers: GICR_VPROPBASER, GICR_VPENDBASER, GICR_VSGIR with GICR_VSGIPENDR
    std::uint64_t readTable() const { return table; }
    void writeTable(std::uint64_t value);
    std::uint64_t readControl() const;
    void writeControl(std::uint64_t value);
    void querySoftwareInterrupts(std::uint16_t number);
    std::uint32_t readSoftwareInterrupts() const { return queried; }

    // --- Interrupts of any guest, whether it runs or not
    const Guest &getResident() const { return resident; }
    bool isHere(std::uint64_t pendingTable) const { return isResident && resident.pendingTable == pendingTable; }
    static bool isPending(ControllerTables &memory, const Guest &guest, std::uint32_t id, const qx::MemoryAttributes &attributes = ControllerTables::usual);
    void setPending(const Guest &guest, std::uint32_t id, std::uint32_t doorbell);
    void clearPending(const Guest &guest, std::uint32_t id);
    // Software has changed the properties of one interrupt, or of all, in memory.
    void propertiesChanged(const Guest &guest, std::uint32_t id);
    void allPropertiesChanged(const Guest &guest);
    // Version 4.1: the properties of an interrupt that software sends to a guest
    struct SoftwareInterrupt {
        bool isEnabled = false, isGroup1 = false, isNonMaskable = false;
        std::uint8_t priority = 0;
    };
    void configure(const Guest &guest, std::uint32_t id, const SoftwareInterrupt &settings);

    // --- Version 4.1: the table of all guests, which redistributors write on orders of translation services.
    struct Mapping {
        std::uint64_t properties, pendingTable, core;
        unsigned idBits;
        std::uint32_t doorbell;
        bool isNew; // first mapping of this guest
    };
    void map(std::uint16_t number, const Mapping &mapping);
    void unmap(std::uint16_t number);
    bool promisesEmptyTables() const { return table >> 52 & 1; } // GICR_VPROPBASER.Z
    // Whether the guest has exactly this mapping already.
    bool isMappedAs(std::uint16_t number, std::uint64_t core, std::uint32_t doorbell, bool rings);
    // The guest moves here, to "core". If "rings", its pending doorbell moves, too. Returns the doorbell that it had before, or none.
    std::uint32_t take(std::uint16_t number, std::uint64_t core, std::uint32_t doorbell, bool rings);
    void doorbellChanged(std::uint16_t number); // software has changed the properties of the guest's doorbell in memory
    // Finds a guest by its number. If it isn't mapped, trace tools are told, and the result has no table.
    Guest find(std::uint16_t number);

    // --- Messages from the CPU interface
    void activated(std::uint32_t id);
    void released(std::uint32_t id) { waiting.released(id); }
    void cleared() { waiting.cleared(); }
    void quiesced() { waiting.quiesced(); }
    void setEnables(bool group0, bool group1);
    // Offers the next interrupt, if the link to the CPU interface is free.
    void update() { waiting.update(); }

private:
    using Entry = std::array<std::uint64_t, 5>;
    // The 16 interrupts that software can send: four fields of flags, and priorities of four bits each
    struct SoftwareInterrupts {
        std::uint64_t flags, priorities;
    };
    struct Resident : Guest {
        std::uint64_t properties = 0;
        unsigned idBits = 0;
    };
    // What is remembered of a guest that doesn't run. It is part of the table of guests, so that all cores with that table know it.
    struct Absent {
        bool hasRung = false;   // the doorbell has rung, or isn't wanted: it stays silent until the guest has run again or moved
        bool isAwaited = false; // its hypervisor has asked for a doorbell, which may have rung since
        std::array<bool, 2> groups{true, true};
    };
    static std::uint64_t pendingTableOf(const Entry &entry);
    Entry readEntry(std::uint16_t number);
    void writeEntry(std::uint16_t number, const Entry &entry, unsigned firstWord = 0);
    static Absent absentIn(const Entry &entry);
    static void setAbsent(Entry &entry, const Absent &guest);
    void remember(std::uint16_t number, const Absent &guest);
    bool belongsHere(const Entry &entry) const;
    SoftwareInterrupts readSoftwareInterrupts(std::uint64_t pendingTable);
    void writePendingBit(std::uint64_t pendingTable, std::uint32_t id, bool value);
    std::uint8_t readProperties(std::uint64_t properties, std::uint32_t id);

    void enter(const Resident &guest);
    void leave();
    void controlByNumber(std::uint64_t value);
    void offer(std::uint32_t id);
    void offerAll();
    bool mayRing(const Guest &guest, std::uint32_t id);
    bool isEnabled(const Guest &guest, std::uint32_t id);
    void ring(const Guest &guest, std::uint32_t doorbell);

    void sendSet(const Interrupt &interrupt) override;
    void sendClear(std::uint32_t id) override;
    void returnToDistributor(std::uint32_t) override {}
    bool isLinkBusy() const override;
    GroupFlags enabledGroups() const override { return enabled; }

    Redistributor &core;
    ControllerTables &memory;
    const Configuration &configuration;

    std::uint64_t table = 0, control = 0;
    qx::MemoryAttributes attributes = ControllerTables::usual;
    Resident resident;
    bool isResident = false, isLoading = false;
    bool leftInterrupts = false; // the last guest had pending interrupts when it left
    GroupFlags enabled;
    PendingInterruptTrackingSystem waiting;
    std::uint32_t queried = 0;
};

}
