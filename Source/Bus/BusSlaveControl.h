#pragma once

#include "Framework/Port.h"

#include <cstdint>

namespace qx {

enum class accessType : std::uint32_t { Read, Write, ReadWrite };

// What a bus slave does with accesses to a range.
enum class accessMode : std::uint32_t {
    Memory, // served from its storage
    Device, // handed to the device
    Error,  // refused
    Ignore, // reads give zero, writes are dropped
};

struct QXBusSlaveRegionInfo {
    std::uint64_t start;
    std::uint64_t end; // the first address after the region
};

// What a bus slave serves; see BusSlave.
struct slave_config_t {
    std::uint32_t servedKinds = 0x00c5f83f; // a bit for each TransactionKind; other kinds succeed without effect
    bool acceptAtomics = false;      // devices get accesses that have a payload instead of data
    bool acceptFarAtomics = true;    // memory makes atomic accesses itself
    bool forwardZeroLength = false;  // requests without data, which ask for direct access, reach the device
    bool monitoredExclusives = false; // exclusive accesses to memory go to the device, which monitors them; otherwise they fail
    bool trackedMemory = false;      // reads of what nobody has written are reported; there is no direct access
};

// Sets up the memory of a bus slave. Addresses are offsets in the slave; each end is the first address after the
// range, or all ones for everything from the start on.
class BusSlaveControl : public kq::Port {
public:
    BusSlaveControl();

    // The words that memory reads as before it is written: at multiples of 8, and 4 bytes after them.
    kq::SlaveConnector<void(std::uint32_t, std::uint32_t)> setFillPattern;
    kq::SlaveConnector<void(std::uint64_t, std::uint64_t, accessType, accessMode)> setAccess;

    // The host memory of an offset. The second argument, which may be null, receives the first offset that it doesn't cover.
    kq::SlaveConnector<const std::uint8_t *(std::uint64_t, std::uint64_t *)> getReadStorage;
    kq::SlaveConnector<std::uint8_t *(std::uint64_t, std::uint64_t *)> getWriteStorage;

    // Fills all memory with the pattern, as if nobody had written it.
    kq::SlaveConnector<void()> forgetContents;

    // The allocation tags of the 4 KiB page that the offset lies in, a byte for each 16 bytes. The second argument says whether they are to
    // be written; if not, the result is null for a page whose tags nobody has used.
    kq::SlaveConnector<std::uint8_t *(std::uint64_t, bool)> getTagStorage;

    // Lists the regions that differ from the fill pattern or have tags, the highest first; false after the last.
    kq::SlaveConnector<std::uint32_t()> getRegionIterHandle;
    kq::SlaveConnector<bool(std::uint32_t, QXBusSlaveRegionInfo *)> getNextRegionInfo;
    kq::SlaveConnector<void(std::uint32_t)> closeRegionIterHandle;

    // Host memory that serves a range from now on; null gives it back to the slave's own. The latencies are seconds
    // for each byte.
    kq::SlaveConnector<void(std::uint64_t, std::uint64_t, const std::uint8_t *)> provideReadStorage;
    kq::SlaveConnector<void(std::uint64_t, std::uint64_t, const std::uint8_t *, double)> provideReadStorageEx;
    kq::SlaveConnector<void(std::uint64_t, std::uint64_t, std::uint8_t *)> provideWriteStorage;
    kq::SlaveConnector<void(std::uint64_t, std::uint64_t, std::uint8_t *, double)> provideWriteStorageEx;
    kq::SlaveConnector<void(std::uint64_t, std::uint64_t, std::uint8_t *)> provideReadWriteStorage;
    kq::SlaveConnector<void(std::uint64_t, std::uint64_t, std::uint8_t *, double, double)> provideReadWriteStorageEx;

    kq::SlaveConnector<void(const slave_config_t *)> configure;
    kq::SlaveConnector<void()> reset;
};

} // namespace qx
