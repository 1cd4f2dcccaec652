#pragma once

#include "Memory/DataSide/MemoryAccessInterface.h"

#include <cstdint>
#include <span>

class CoreMemoryDSideMappedBusMaster;

// Data accesses as they are made at run time: cuts addresses to the current width, decides which accesses may be
// unaligned, and reverses the bytes of big-endian data.
class MemoryAccess : public MemoryAccessInterface, public MemoryAccessSlowInterface {
public:
    // ppbLittleEndian: the private peripheral bus, 0xe0000000 to 0xe00fffff, is little-endian whatever the data are.
    MemoryAccess(CoreMemoryDSideMappedBusMaster &dataSide, bool ppbLittleEndian);

    void attachCoreState(CoreState *coreState) override;
    CoreState *getCoreState() const override { return coreState; }
    void setBigEndianData(bool on) override { bigEndianData = on; }
    void setAlignmentControls(bool strict) override { strictAlignment = strict; }
    void setDeviceMemory(bool mostly) override { deviceMemory = mostly; }
    void setAddress64(bool on) override { address64 = on; }
    void selectContext(std::uint32_t index) override;

    std::uint32_t read64(std::uint64_t address, void *data, std::uint32_t attributes) override;
    std::uint32_t read32(std::uint64_t address, void *data, std::uint32_t attributes) override;
    std::uint32_t read16(std::uint64_t address, void *data, std::uint32_t attributes) override;
    std::uint32_t read8(std::uint64_t address, void *data, std::uint32_t attributes) override;
    std::uint32_t readElements(std::uint64_t address, void *data, std::uint32_t size, std::uint32_t count,
                               DataAccessKind kind, std::uint32_t attributes, bool copyOnFault) override;
    std::uint32_t write64(std::uint64_t address, const void *data, std::uint32_t attributes) override;
    std::uint32_t write32(std::uint64_t address, const void *data, std::uint32_t attributes) override;
    std::uint32_t write16(std::uint64_t address, const void *data, std::uint32_t attributes) override;
    std::uint32_t write8(std::uint64_t address, const void *data, std::uint32_t attributes) override;
    std::uint32_t writeElements(std::uint64_t address, const void *data, std::uint32_t size, std::uint32_t count,
                                DataAccessKind kind, std::uint32_t attributes) override;
    std::uint32_t readTags(std::uint64_t address, std::uint8_t *tags, std::uint32_t count) override;
    std::uint32_t writeTags(std::uint64_t address, const std::uint8_t *tags, std::uint32_t count, std::uint32_t flags) override;
    std::uint32_t zeroBlock(std::uint64_t address) override;
    bool readDirectly(std::uint64_t address, void *data, std::uint32_t size) override;
    bool writeDirectly(std::uint64_t address, const void *data, std::uint32_t size) override;
    std::uint64_t withoutIgnoredBits(std::uint64_t address, std::uint32_t size) const override;
    std::uint8_t *getHostPage(std::uint64_t address, bool isRead) override;
    void clearExclusive() override;

    // One element of 1, 2, 4 or 8 bytes; translated code calls them.
    std::uint32_t readOne(std::uint64_t address, std::uint32_t log2Size, DataAccessKind kind, std::uint32_t attributes);
    std::uint32_t writeOne(std::uint64_t address, std::uint64_t value, std::uint32_t log2Size, DataAccessKind kind,
                           std::uint32_t attributes);
    void alignmentFault(std::uint64_t address, std::uint32_t faultCode);

protected:
    bool isReversed(std::uint64_t address) const;
    std::uint64_t truncated(std::uint64_t address) const { return address64 ? address : static_cast<std::uint32_t>(address); }

    CoreMemoryDSideMappedBusMaster &dataSide;
    CoreState *coreState = nullptr;
    std::uint64_t scratch = 0; // what readOne read
    const bool ppbLittleEndian;
    bool bigEndianData = false;
    bool address64 = false;
    bool strictAlignment = false;
    bool deviceMemory = false;

private:
    // How an access of several elements is made: in units of this many bytes, which must be aligned or may be anywhere.
    struct Units {
        std::uint32_t size;
        std::uint32_t count;
        bool aligned;
    };
    std::uint32_t takeIgnoredBits(std::uint64_t &address, std::uint32_t size, std::uint32_t count, DataAccessKind kind) const;
    // False after an alignment fault. The attributes tell the memory what it may refuse then.
    std::uint32_t readQuadwordsAround(std::uint64_t address, std::span<std::uint8_t> wanted, DataAccessKind kind, std::uint32_t attributes);
    bool chooseUnits(std::uint64_t address, std::uint32_t size, std::uint32_t count, DataAccessKind kind,
                     std::uint32_t &attributes, bool isRead, Units &units);
    bool mayLieAnywhere(std::uint64_t address, std::uint32_t total) const;
};
