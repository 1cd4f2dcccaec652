#pragma once

#include "Bus/PartitionLabels.h"
#include "Core/CoreUnit.h"
#include "Core/SystemRegisters/AccessControl.h"

#include <array>
#include <cstdint>
#include <memory>

class CoreStateRuvel;
struct PartitionFeatures;

// Resource partitioning (FEAT_MPAM): software assigns a partition to the accesses of each exception level, and hypervisors translate the
// partition numbers of their guests. Accesses carry the partition, so that caches and memories can share out their resources by it.
class MemoryPartitions final : public CoreUnit, public qx::PartitionSource {
public:
    explicit MemoryPartitions(CoreStateRuvel &core);

    void reset(bool powerOn) override;
    void defineRegisters(const RegisterUnits &units) override;
    void serialize(cp::SerializationInterface &serializer) override;

    qx::MemoryPartition partitionOf(unsigned level, bool isData) const override;

    // --- Registers
    std::uint64_t readContext(std::uint32_t level) const; // MPAM0_EL1 to MPAM3_EL3
    void writeContext(std::uint64_t value, std::uint32_t level);
    std::uint64_t identification() const;
    std::uint64_t getGuestControl() const { return guestControl; } // MPAMHCR_EL2
    void setGuestControl(std::uint64_t value);
    std::uint64_t getValidMappings() const { return validMappings; } // MPAMVPMV_EL2
    void setValidMappings(std::uint64_t value);
    std::uint64_t getMappings(std::uint32_t index) const { return writtenMappings[index]; } // MPAMVPM<n>_EL2
    void setMappings(std::uint64_t value, std::uint32_t index);

    // Rules for accesses to these registers
    const std::unique_ptr<SystemRegisterAccessControl> monitors, ofEL0, ofEL1, ofIdentification, ofVirtualIds;

private:
    static constexpr std::uint32_t mappingsEach = 4;

    std::uint64_t writableBits(std::uint32_t level) const;
    std::uint64_t highestContext() const;
    bool isEnabled() const;
    bool isSecure() const; // Root state isn't Secure
    bool isSecureDefault() const;
    bool hasAlternative(std::uint32_t level) const;
    std::uint8_t spaceOf(std::uint32_t level) const;
    bool isMapped(bool ofApplications) const;
    std::uint32_t physicalId(std::uint32_t virtualId) const;
    std::uint32_t idOf(unsigned level, bool isData) const;
    void changed();

    CoreStateRuvel &core;
    const PartitionFeatures &features;
    std::array<std::uint64_t, 4> contexts{}; // by exception level
    std::uint64_t guestControl = 0, validMappings = 0;
    std::array<std::uint64_t, 8> mappings{}, writtenMappings{}; // writes take effect at the next synchronisation
};
