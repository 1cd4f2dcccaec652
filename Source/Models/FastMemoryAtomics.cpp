#include "Models/FastMemoryAtomics.h"

#include "Bus/AtomicPayload.h"
#include "Bus/BusSlaveTraces.h"
#include "Debug/OskiBase.h"
#include "Framework/SimulationContext.h"
#include "Framework/Version.h"

#include <algorithm>
#include <bit>

FastMemoryAtomics::FastMemoryAtomics(const std::string &instanceName, kq::SimulationContext *context)
    : Component(instanceName, context)
    , accesses(memory)
    , traces("LLRAMAtomicOpFilter", quorinVersion)
    , performed([this](bool) { onWatch(); }, "ATOMIC_SLAVE_ACCESS", "Information on the atomic operation at slave side.", qx::atomicAccessFields(false))
    , view(std::make_unique<kq::OskiBase>(getHierarchicalName(), context ? context->getHostComponent() : nullptr, traces))
{
    traces.addTraceSource(&performed);
    registerOskiInterface("", view.get());
    control.populateOskiMap.addBehaviour<&FastMemoryAtomics::populateOskiMap>(this);
}

FastMemoryAtomics::~FastMemoryAtomics() = default;

qx::Tx_Result FastMemoryAtomics::interceptRead(std::uint64_t address, qx::TransactionRecord &record, Continuation &next)
{
    using Attributes = qx::MemoryAttributes;
    using Result = qx::BusSlaveTraces::AtomicResult;
    if (!record.atomic)
        return next.forward(address, record);
    qx::AtomicPayload &payload = *record.atomic;
    Attributes attributes = next.getAttributes();
    attributes.attributes &= ~std::uint32_t{Attributes::NonAddressRouted};
    attributes.userWord &= ~(std::uint64_t{0xF} << 32);

    std::uint8_t data[sizeof payload.prior] = {};
    constexpr std::uint32_t widestBeat = 8;
    const std::uint32_t wholeBeat = std::min<std::uint32_t>(payload.size, widestBeat), beat = address % wholeBeat ? 1 : wholeBeat;
    const qx::TransactionGenerator::Beats beats{.data = data, .log2Size = std::countr_zero(beat), .count = payload.size / beat};
    const qx::Tx_Result read = accesses.read(attributes, address, beats);
    payload.served = true;
    payload.status = static_cast<std::uint32_t>(read);
    Result result = Result::ReadFailed;
    if (read == qx::Tx_Result::Ok && payload.apply(data)) {
        const qx::Tx_Result written = accesses.write(attributes, address, beats);
        payload.status = static_cast<std::uint32_t>(written);
        result = written == qx::Tx_Result::Ok ? Result::Success : Result::WriteFailed;
    }
    const std::uint32_t compared = payload.operation == qx::AtomicPayload::CompareAndSwap ? payload.size : 0;
    performed.fire(attributes.masterId, address, (attributes.attributes & Attributes::NonSecure) != 0, payload.operation, result,
                   kq::TraceBytes{payload.replacement(), payload.size}, kq::TraceBytes{payload.operand, compared},
                   kq::TraceBytes{payload.prior, payload.wantsPrior ? payload.size : 0u}, kq::TraceBytes{data, payload.size});
    return qx::Tx_Result::NoTransfer;
}
