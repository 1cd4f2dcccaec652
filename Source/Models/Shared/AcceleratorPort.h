#pragma once

#include "Bus/QXBusMapper.h"
#include "Bus/QXBusMapperControl.h"
#include "Bus/RemapTransactionIntermediary.h"

#include <cstdint>
#include <string>

// What devices may ask of the cores' caches at "acp_s": accesses to the kinds of memory that the cluster is made for. Exclusive
// ones are mostly made, but answered as if nobody monitored them.
class AcceleratorPort : private qx::RemapTransactionIntermediary {
public:
    AcceleratorPort(const std::string &name, kq::SimulationContext *context, const kq::ParameterMap &parameters);

    kq::Port &deviceSide() { return mapper.findPort("qxbus_s"); }
    kq::Port &clusterSide() { return mapper.findPort("qxbus_m"); }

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
