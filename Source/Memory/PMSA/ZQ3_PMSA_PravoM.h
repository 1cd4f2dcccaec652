/*
 * Keeps the registers of the protection unit together with the mappings made under them. The write
 * methods change control and regions, areaAt() interprets them, and the translate methods hand out
 * mappings that stay the property of this class. Whoever writes registers finishes with
 * applyChanges().
 */
#pragma once

#include "Memory/CoreMemory.h"
#include "Memory/PMSA/MemoryPMSAInterfaceM.h"
#include "Memory/PMSA/PMSAMemoryMapping.h"
#include "Memory/VMSA/MemoryAttributes.h"

#include <map>
#include <memory>
#include <vector>

// The memory system of an M-profile core: addresses are physical. A default map says what lies where; regions of the
// protection unit can say something else.
class ZQ3_PMSA_PravoM final : public CoreMemory, public MemoryPMSAInterfaceM {
public:
    // The features fix the number of regions for good. If it is 0, the registers read as 0 and
    // ignore writes.
    ZQ3_PMSA_PravoM(const std::string &instanceName, const CoreFeatures &features, const CoreCacheConfiguration &caches);
    ~ZQ3_PMSA_PravoM() override;

    // What an address is, and who may do what there: Permission bits as for an MMU.
    struct Area {
        MemoryAttributes attributes;
        // Unprivileged bits are in the lower half and privileged ones in the upper half; 0 refuses
        // every access.
        std::uint8_t permissions = 0;
        bool isMapped = true; // some region or the default map says something about it
    };
    // Goes by the registers as they are now, even if applyChanges() is still due.
    Area areaAt(std::uint32_t address) const;
    // Destroys the mapping, so the caller must not use the reference afterwards.
    void forget(PMSAMemoryMapping &mapping);
    void reportFault(bool isData, std::uint64_t address, const Area &area, bool isWrite);

    // MemoryPMSAInterfaceM
    std::uint32_t readMpuType() const override { return static_cast<std::uint32_t>(regions.size()) << 8; }
    std::uint32_t readMpuCtrl() const override { return control; }
    void writeMpuCtrl(std::uint32_t value) override;
    std::uint32_t readMpuRnr() const override { return regionNumber; }
    void writeMpuRnr(std::uint32_t value) override;
    std::uint32_t readMpuRbar() const override;
    void writeMpuRbar(std::uint32_t value) override;
    std::uint32_t readMpuRasr() const override;
    void writeMpuRasr(std::uint32_t value) override;
    // Makes a difference only while control has Enable without EnableAtNegativePriority.
    void setNegativePriority(bool negative) override;
    void setAlignmentCheck(bool on) override;
    // Belongs after a group of register writes, since those don't call contextChanged()
    // themselves.
    void applyChanges() override;
    bool readVector(std::uint32_t address, std::uint32_t &value) override;

    // MemoryInterface
    MemoryPMSAInterfaceM *getPMSAInterfaceM() override { return this; }
    void reset(bool cold) override;
    void serialize(cp::SerializationInterface &serializer) override;
    std::uint64_t stripTag(std::uint64_t address) override { return address; }
    bool topByteIgnored(std::uint64_t, bool) override { return false; }
    std::uint32_t inputSize(std::uint64_t, std::uint32_t) override { return 32; }
    bool usesLongDescriptorFormat() override { return false; }
    void dropAllMappings() override { mappings.clear(); }
    // Later accesses find no mapping and have to make a new one.
    void revalidateWatchpoints() override { dropAllMappings(); }
    // There are no such registers in this profile.
    void writeSctlr(std::uint64_t, std::uint32_t) override {}
    void writeSctlrEl2(std::uint64_t) override {}
    void writeHcr(std::uint64_t) override {}
    void setHostExtensionEnabled(bool) override {}
    void setSecureEl2Enabled(bool) override {}
    void setLevelWidth(std::uint32_t, bool) override {}
    void writeContextId(std::uint32_t, std::uint32_t) override {}
    std::uint32_t readContextId(std::uint32_t) override { return 0; }
    bool matchesContextId(std::uint32_t) override { return false; }

    // MemorySystem
    qx::MemoryMapping *translateFetch(std::uint64_t address, bool debug) override;
    qx::MemoryMapping *translateData(std::uint64_t address, bool unprivileged, bool exclusive, bool debug, std::uint32_t atomicKind,
                                     std::uint32_t kind, bool asEl2) override;
    // Ignores the exception level: the request keeps its default privilege and is only marked as
    // one for debugging.
    qx::MemoryMapping *translateForDebug(std::uint64_t address, std::uint32_t exceptionLevel, bool intermediate) override;
    std::uint32_t currentAddressSize() override { return 32; }

private:
    // As software writes it, in MPU_RBAR and MPU_RASR.
    struct Region {
        std::uint32_t base = 0, attributes = 0;

        bool isEnabled() const { return attributes & 1; }
        // A field of 11 gives 2 << 11 = 4096 bytes. The largest, 31, gives 4 GiB, which doesn't
        // fit in 32 bits.
        std::uint64_t size() const { return std::uint64_t{2} << (attributes >> 1 & 31); }
        // A set bit disables its part: 0x81 takes out the first and the last one. In regions below
        // 256 bytes these bits have no effect.
        std::uint32_t disabledParts() const { return size() >= 256 ? attributes >> 8 & 0xFF : 0; } // eighths
        bool overlaps(std::uint32_t address, std::uint32_t length) const;
        bool contains(std::uint32_t address) const;
    };

    RegimeControls regimeControls() override { return {.alignmentCheck = alignmentCheck, .is64Bit = false}; }
    ViewConditions viewConditions() override;
    void dropMappings(std::uint32_t view) override;

    bool isEnabled() const;
    Area defaultAreaAt(std::uint32_t address) const;
    // No region ends within the page.
    bool isUniform(std::uint32_t page) const;
    // The pointer holds until the mapping is forgotten or dropped.
    qx::MemoryMapping *getMapping(std::uint64_t address, const PMSAMapping &request);

    std::vector<Region> regions;
    std::uint32_t control = 0;
    // Less than regions.size() unless there are no regions. The register methods rely on this and
    // check only for an empty vector.
    std::uint32_t regionNumber = 0;
    bool negativePriority = false;
    bool alignmentCheck = false;
    // Whether contextChanged() is still due; applyChanges() and reset() clear it.
    bool changed = false;
    // Writes to control, resets and restored checkpoints raise it too.
    std::uint32_t generation = 0; // of the regions

    // Each mapping has its own allocation, so that new entries don't move those already handed
    // out. The key includes the view, by which dropMappings() picks what to erase.
    std::map<PMSAMapping, std::unique_ptr<PMSAMemoryMapping>> mappings;
};
