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

// What devices may ask of the cores' caches at "acp_s": accesses to the kinds of memory that the cluster is made for. Exclusive
// ones are mostly made, but answered as if nobody monitored them.
class AcceleratorPort final : public ClusterUnit, private qx::RemapTransactionIntermediary {
public:
    AcceleratorPort(Cluster &cluster, const kq::ParameterMap &parameters);

private:
    std::uint32_t route(qx::RemapRequest &request);
    qx::Tx_Result interceptRead(std::uint64_t address, qx::TransactionRecord &record, Continuation &next) override;
    qx::Tx_Result interceptWrite(std::uint64_t address, qx::TransactionRecord &record, Continuation &next) override;

    const std::uint32_t mask, pattern; // that the inner attributes have to have there
    const bool supportsExclusives;
    const bool sharesFurther;          // what devices share with the cluster alone
    qx::QXBusMapper mapper;
    qx::QXBusMapperControl control;
};
