#pragma once

#include "Bus/QXBusMapper.h"
#include "Bus/QXBusMapperControl.h"
#include "Bus/RemapTransactionIntermediary.h"
#include "Models/ClusterUnit.h"

#include <cstdint>

class Cluster;
namespace kq {
class ParameterMap;
}

// Lets devices access memory through the cores' caches, at "acp_s". Only the memory types that the cluster is made for are accepted. On
// clusters that don't support exclusive accesses there, these are made like others, but answered as if nobody monitored them.
class AcceleratorPort final : public ClusterUnit, private qx::RemapTransactionIntermediary {
public:
    AcceleratorPort(Cluster &cluster, const kq::ParameterMap &parameters);

private:
    std::uint32_t route(qx::RemapRequest &request);
    qx::Tx_Result interceptRead(std::uint64_t address, qx::TransactionRecord &record, Continuation &next) override;
    qx::Tx_Result interceptWrite(std::uint64_t address, qx::TransactionRecord &record, Continuation &next) override;

    const std::uint32_t mask, pattern; // which inner attributes accesses must have
    const bool supportsExclusives;
    const bool sharesFurther;          // Inner Shareable accesses of devices count as Outer Shareable
    qx::QXBusMapper mapper;
    qx::QXBusMapperControl control;
};
