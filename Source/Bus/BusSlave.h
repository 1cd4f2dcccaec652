#pragma once

#include "Bus/Bus.h"
#include "Bus/BusSlaveControl.h"
#include "Bus/BusSlaveTraces.h"
#include "Bus/IntervalMap.h"
#include "Bus/LegacyTransactionForwarder.h"
#include "Bus/MemoryPage.h"
#include "Bus/PageGroups.h"
#include "Framework/Component.h"
#include "Framework/Signal.h"

#include <map>
#include <memory>

namespace qx {

// Answers the bus for a device model or as plain memory. Ports: "qxbus_s" to the bus, "device" to the model behind it,
// "control" to set it up (see BusSlaveControl) and "reset". Everything belongs to the device until setAccess says otherwise.
// Accesses that the device has no behaviour for end with SlaveError.
class BusSlave : public kq::Component {
public:
    // Addresses wrap around at the size; with 0 they never do. Devices get beats of at most 2^log2MaxAccess bytes.
    BusSlave(const std::string &instanceName, kq::SimulationContext *context, std::uint64_t size, unsigned log2MaxAccess);
    ~BusSlave() override;

    kq::ComponentTrace &getTraces() { return traces.registry; }

private:
    friend class MemoryPage;

    // Host memory that the device has provided for the addresses from start on.
    template <class Byte>
    struct Region {
        std::uint64_t start = 0;
        Byte *storage = nullptr;
        std::uint64_t latency = 0; // ticks for each byte

        Byte *at(std::uint64_t address) const { return storage ? storage + (address - start) : nullptr; }
    };

    template <class Access> Tx_Result access(DownstreamRequest<Access> *request);
    MemoryPage &pageAt(std::uint64_t address);
    // The slave's own storage, in pieces of 64 MiB. The fill pattern is copied to it where memory is first written.
    std::uint8_t *ownStorage(std::uint64_t address);
    // The range of a call from the control port, which gives the first address after it, or all ones for no end.
    AddressRange rangeTo(std::uint64_t start, std::uint64_t end);
    template <class Visit> void forEachPage(const AddressRange &range, Visit &&visit);

    void setFillPattern(std::uint32_t low, std::uint32_t high);
    void setAccess(std::uint64_t start, std::uint64_t end, accessType type, accessMode mode);
    const std::uint8_t *getReadStorage(std::uint64_t address, std::uint64_t *limit);
    std::uint8_t *getWriteStorage(std::uint64_t address, std::uint64_t *limit);
    void forgetContents();
    std::uint8_t *getTagStorage(std::uint64_t address, bool isWritten);
    std::uint32_t getRegionIterHandle();
    bool getNextRegionInfo(std::uint32_t handle, QXBusSlaveRegionInfo *info);
    void closeRegionIterHandle(std::uint32_t handle);
    // The latencies are seconds for each byte.
    template <class Byte>
    void provideStorage(IntervalMap<Region<Byte>> &regions, std::uint64_t start, std::uint64_t end, Byte *storage, double latency);
    std::uint64_t ticks(double seconds) const;
    void configure(const slave_config_t *newConfig) { config = *newConfig; }
    void revokePrefetch(AddressRange range); // called by the device, to end direct access to its memory
    void noteReset(); // ends requests in progress; memory keeps its contents
    void reportMissing(std::uint64_t address, bool hasDevice); // nothing answers an access
    void checkDevice(); // tells the platform if there are several

    Bus bus;
    Device device;
    BusSlaveControl slaveControl;
    kq::Signal reset;

    const std::uint64_t size;
    const unsigned log2MaxAccess;
    slave_config_t config;
    BusSlaveTraces traces;

    alignas(16) std::uint8_t fillPattern[4096] = {}; // what memory reads as until it is written
    std::map<std::uint64_t, std::uint8_t *> storage; // by address >> 26
    IntervalMap<accessMode> readModes{accessMode::Device};
    IntervalMap<accessMode> writeModes{accessMode::Device};
    IntervalMap<Region<const std::uint8_t>> readRegions{{}};
    IntervalMap<Region<std::uint8_t>> writeRegions{{}};
    PageGroups<std::unique_ptr<MemoryPage>, 1024> pages; // made at the first access, from the modes, regions and storage above
    std::map<std::uint32_t, std::vector<QXBusSlaveRegionInfo>> regionLists;
    std::uint32_t nextHandle = 1;
    bool hasMemory = false; // setAccess has said where
    bool isMissingReported = false, isSharingReported = false, isWrongRangeReported = false;
    LegacyTransactionForwarder forwarder; // for masters that send whole transactions and open no channels
};

} // namespace qx
