#pragma once

#include "Bus/BusSlave.h"
#include "Bus/QXBusMapper.h"
#include "Bus/QXBusMapperControl.h"
#include "Models/ClusterUnit.h"
#include "Models/Shared/PowerUnits.h"

#include <cstdint>
#include <vector>

class CoreErrorRecords;
class DebugWindow;
class Cluster;
class UnitTraces;
struct ClusterCore;

// The bus by which a system controller, which runs no code on the cluster's cores, reaches registers of the cluster: those of the shared
// unit, of cache partitions, errors and power policy units, and of each core the activity monitors and the limits of its power consumption.
// Each group has 64 KB. Addresses without a register, or with one that the master may not access, read as zero.
class UtilityBus final : public ClusterUnit, private qx::RemapTransactionIntermediary {
public:
    // The power policy units switch the cluster by this channel. Without registers for cache partitions, the last argument is null.
    UtilityBus(Cluster &cluster, kq::PChannel &power, kq::Port *partitions);

private:
    static constexpr std::uint32_t registers = 0, partitions = 1, firstPowerUnit = 2; // where an access can go
    struct Window {
        const char *name = nullptr;    // for trace tools; null where nothing lies
        const char *refusal = nullptr; // why nobody answers
        std::uint32_t core = 0;
        std::uint32_t port = registers;
        std::uint64_t place = 0; // the address at that port
    };

    Window findWindow(std::uint64_t address, bool isNonSecure) const;
    std::uint32_t route(qx::RemapRequest &request);
    qx::Tx_Result interceptRead(std::uint64_t address, qx::TransactionRecord &record, Continuation &next) override { return forwardOrRefuse(true, address, record, next); }
    qx::Tx_Result interceptWrite(std::uint64_t address, qx::TransactionRecord &record, Continuation &next) override { return forwardOrRefuse(false, address, record, next); }
    qx::Tx_Result forwardOrRefuse(bool isRead, std::uint64_t address, qx::TransactionRecord &record, Continuation &next);
    qx::Tx_Result read(qx::ReadTransaction transaction);
    qx::Tx_Result write(qx::WriteTransaction transaction);
    static const char *nameAt(std::uint64_t place);
    static std::uint32_t coreAt(std::uint64_t place);
    DebugWindow *activityAt(std::uint64_t place) const;
    std::uint64_t readRegister(std::uint64_t place);
    void writeRegister(std::uint64_t place, std::uint64_t value);

    const std::vector<ClusterCore> &cores;
    CoreErrorRecords *const errors;              // of a core that has the cluster's error record, or null
    const PowerUnits powerUnits;
    const std::vector<DebugWindow *> activity;   // monitors of each core, which can be null
    const bool hasPartitions;
    UnitTraces &traces;
    qx::QXBusMapper mapper;
    qx::QXBusMapperControl control;
    qx::BusSlave slave;
    qx::Device device;
};
