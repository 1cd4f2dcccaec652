#pragma once

#include "Bus/CoreWindow.h"
#include "Bus/RegisterFrame.h"
#include "Cache/Partitions.h"
#include "Framework/ParameterMap.h"
#include "Framework/SerializationInterface.h"
#include "Framework/Signal.h"
#include "Framework/TraceSource.h"
#include "Models/ClusterUnit.h"

#include <array>
#include <map>
#include <memory>
#include <string>
#include <vector>

namespace cache {
class Cache;
}
class Cluster;

// The registers by which software partitions the level 3 cache (MPAM): 64 KB on the cluster's way to its bus, with a bank for each security
// state. Only the architecture's own model has registers that assign portions of the cache and tell how much of it is in use. Settings for
// capacities and bandwidths are kept, but have no effect.
class PartitionRegisters final : public ClusterUnit, private qx::FrameObserver {
public:
    explicit PartitionRegisters(Cluster &cluster);
    ~PartitionRegisters() override;

    // Leads to the registers alone, for others than the cores.
    kq::Port &registerSide() { return window.registerSide(); }
    void reset() override;
    void clusterResetChanged(bool isHeld) override;
    void serialize(cp::SerializationInterface &serializer) override;

    // Features that rows in the table of registers depend on
    enum Feature : std::uint32_t {
        Selection = 1, Portions = 2, Bitmaps = 4, Capacities = 8, Strides = 16, Monitors = 32, MonitorSelection = 64, Usage = 128, LongCounter = 256
    };
    bool has(std::uint32_t feature) const { return features & feature; }

private:
    using Access = qx::RegisterAccess;
    using Word = std::uint64_t;
    enum Error : std::uint32_t { PartitionOutOfRange = 1, FilterOutOfRange = 4, MonitorOutOfRange = 5 };
    struct Monitor {
        cache::Partitions::Filter filter;
        bool isEnabled = false;
    };
    struct Bank {
        std::uint32_t maxId, maxGroup, portions, capacityBits, bandwidthBits;
        bool hasStride;
        std::vector<Monitor> monitors;

        Word partition = 0, monitor = 0; // the selected ones
        Word errorControl = 0, errorStatus = 0;
        std::map<std::uint32_t, Word> capacities, strides; // by partition
        Word bandwidthCount = 0, bandwidthCapture = 0;
    };
    Bank makeBank(const std::string &suffix) const;
    void findFeatures(const kq::ParameterMap &cluster);
    void identify();
    // Products leave some parameters out.
    std::uint32_t numberOf(const std::string &name, std::uint32_t otherwise = 0) const;
    bool isSet(const std::string &name) const;

    Bank &bankOf(const Access &access) { return banks[access.security]; }
    std::uint32_t partitionOf(const Access &access) { return bankOf(access).partition & 0xFFFF; }
    // Null, with an error when software writes, unless there is a monitor of the selected number.
    Monitor *monitorOf(const Access &access, bool isWrite);

    // --- Registers
    static const qx::FrameRow<PartitionRegisters> rows[];
    Word readSecureIdentification() const { return banks[0].maxId | banks[0].maxGroup << 16; }
    Word readPortionWidth(const Access &access) { return bankOf(access).portions; }
    Word readCapacityWidth(const Access &access) { return bankOf(access).capacityBits & 63; }
    Word readBandwidthFeatures(const Access &access) { return (bankOf(access).bandwidthBits & 63) | bankOf(access).hasStride << 13; }
    Word readMonitorFeatures(const Access &access) { return Word{!bankOf(access).monitors.empty()} << 16; }
    Word readMonitorCount(const Access &access) { return bankOf(access).monitors.size() & 0xFFFF; }
    Word readErrorControl(const Access &access) { return bankOf(access).errorControl; }
    void writeErrorControl(Word value, const Access &access);
    Word readErrorStatus(const Access &access) { return bankOf(access).errorStatus; }
    void writeErrorStatus(Word value, const Access &access);
    Word readPartition(const Access &access) { return bankOf(access).partition; }
    void writePartition(Word value, const Access &access);
    Word readPortions(const Access &access);
    void writePortions(Word value, const Access &access);
    Word readCapacity(const Access &access) { return bankOf(access).capacities[partitionOf(access)]; }
    void writeCapacity(Word value, const Access &access);
    Word readStride(const Access &access) { return bankOf(access).strides[partitionOf(access)]; }
    void writeStride(Word value, const Access &access);
    Word readMonitor(const Access &access) { return bankOf(access).monitor; }
    void writeMonitor(Word value, const Access &access) { bankOf(access).monitor = value & 0x0F00FFFF; }
    Word readFilter(const Access &access);
    void writeFilter(Word value, const Access &access);
    Word readControl(const Access &access);
    void writeControl(Word value, const Access &access);
    Word readUsage(const Access &access);
    void writeUsage(Word, const Access &access) { monitorOf(access, true); }
    Word readBandwidthCount(const Access &access) { return bankOf(access).bandwidthCount; }
    void writeBandwidthCount(Word value, const Access &access) { bankOf(access).bandwidthCount = value & bandwidthBits; }
    Word readBandwidthCapture(const Access &access) { return bankOf(access).bandwidthCapture; }
    void writeBandwidthCapture(Word value, const Access &access) { bankOf(access).bandwidthCapture = value; }

    void reportError(const Access &access, std::uint32_t id, std::uint32_t group, Error error);
    bool wantsInterrupt(std::uint32_t bank) const;
    void driveInterrupt(std::uint32_t bank);

    // --- Accesses
    std::uint32_t route(qx::RemapRequest &request);
    template <class Transaction> qx::Tx_Result access(const Transaction &transaction, bool isWrite);
    qx::Tx_Result read(qx::ReadTransaction transaction);
    qx::Tx_Result write(qx::WriteTransaction transaction);
    void onAccess(const qx::FrameEvent &event) override;
    bool comparesValues() const override { return writes.subscribedFieldMask() != 0; }

    const std::uint64_t base;
    const kq::ParameterMap parameters;
    cache::Cache *const level3;
    std::uint32_t features = 0;
    Word identification = 0, implementer = 0, bandwidthMonitors = 0, bandwidthBits = 0;
    bool hasInstances = false; // of resources
    std::array<kq::Signal, 2> errorInterrupts; // of the unit that the cores share: "mpam_err_irq_s", "mpam_err_irq_ns"
    std::unique_ptr<cache::Partitions> partitions; // null when the cache knows none
    std::array<Bank, 2> banks;                     // Secure, Non-secure
    std::array<bool, 2> isAsserted{};

    qx::CoreWindow window;
    qx::RegisterFrame<PartitionRegisters> frame;

    using Name = trace_fixed_length_string<64>;
    trace_source_t<std::uint64_t, std::uint32_t, Name> reads;
    trace_source_t<std::uint64_t, std::uint32_t, std::uint32_t, Name> writes;
    trace_source_t<std::uint64_t, bool, Name, bool> restricted;
    trace_source_t<std::uint64_t> writesToReadOnly, readsOfWriteOnly;
    trace_source_t<bool, std::uint64_t> missing;
    trace_source_t<bool, std::uint16_t, std::uint16_t, std::uint8_t> errors;
};
