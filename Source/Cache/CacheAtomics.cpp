#include "Bus/AtomicPayload.h"
#include "Cache/Cache.h"

#include <cstring>

// Atomic operations that masters leave to the unit with the data.

namespace cache {

using Kind = qx::TransactionKind;

qx::Tx_Result Cache::change(Request &request, qx::AtomicPayload &payload)
{
    if (request.address.alignedTo(configuration.geometry.lineLength) != SpaceAddress::fromValue(request.address.value() + request.size - 1).alignedTo(configuration.geometry.lineLength))
        return Result::NoTransfer; // the master reads and writes instead
    const bool isCacheable = isKept(request);
    Line *line = isCacheable ? lookUp(request) : nullptr;
    if (isCacheable) {
        request.ticks += line ? latencies.hit : latencies.miss;
        countAccess(line, line ? static_cast<kq::EventSourceBase &>(traces.writeHit) : traces.writeMiss, request);
    }
    if (!line && isCacheable && request.attributes.isKeptWhenWritten && !request.attributes.isWrittenThrough) {
        Result result;
        line = fill(request, true, result);
        if (!line) {
            payload.served = true;
            payload.status = static_cast<std::uint32_t>(result);
            return Result::NoTransfer;
        }
    }
    charge(request, false);
    if (!line || request.attributes.isWrittenThrough) {
        if (line)
            clean(*line, {.cleans = true, .invalidates = true});
        if (request.isShareable() && askAbove(Kind::CleanInvalid, request, snooped.get()) & ACE::PassDirty)
            writeSnoopedBack(Kind::WriteBack, request);
        return changeBelow(request, payload);
    }
    if (!line->isUnique)
        makeUnique(*line, request);
    if (line->isWatched)
        revokeGrants(*line);
    if (payload.apply(dataAt(*line, request)))
        setDirty(*line, true);
    if (traces.afterAtomic.isActive())
        traces.afterAtomic.fire(request.attributes.masterId, lines.indexOf(*line), line->address.address(), line->address.isNonSecure(), request.address.address(),
                                payload.operation, payload.isBigEndian, kq::TraceBytes{payload.operand, static_cast<std::uint32_t>(payload.replacement() + payload.size - payload.operand)},
                                kq::TraceBytes{payload.prior, payload.size}, kq::TraceBytes{lines.dataOf(*line), configuration.geometry.lineLength}, line->address.space());
    return Result::NoTransfer;
}

// Has memory perform the operation. If it can't, the cache reads and writes.
qx::Tx_Result Cache::changeBelow(Request &request, qx::AtomicPayload &payload)
{
    qx::TransactionRecord record;
    record.atomic = &payload;
    record.count = 0;
    record.coherence = ACE::FromCache;
    qx::MemoryAttributes attributes = request.attributes;
    attributes.userWord |= std::uint64_t{static_cast<std::uint8_t>(qx::MemoryAttributes::TransactionClass::FarAtomic)} << 32;
    const Result result = below.channels<qx::AccessRead>().acquire(request.address.address(), record, attributes).result;
    request.ticks += record.elapsedTicks;
    if (payload.served)
        return result;

    enum : std::uint32_t { Success, ReadFailed, WriteFailed };
    std::uint8_t value[sizeof payload.prior] = {};
    const auto transfer = [&]<class Access>(Access) {
        const Answer answer = transferBelow<Access>(Kind::Default, request.attributes, request.address, value, payload.size);
        request.ticks += answer.ticks;
        return answer.result;
    };
    std::uint32_t outcome = ReadFailed;
    Result status = transfer(qx::AccessRead());
    payload.served = true;
    if (status == Result::Ok && payload.apply(value)) {
        if (std::memcmp(value, payload.prior, payload.size) != 0)
            status = transfer(qx::AccessWrite());
        outcome = status == Result::Ok ? Success : WriteFailed;
    }
    payload.status = static_cast<std::uint32_t>(status);
    const bool compares = payload.operation == qx::AtomicPayload::CompareAndSwap;
    traces.atomicBelow.fire(request.attributes.masterId, request.address.address(), request.address.isNonSecure(), payload.operation, outcome,
                            kq::TraceBytes{payload.replacement(), payload.size}, kq::TraceBytes{payload.operand, compares ? payload.size : 0u},
                            kq::TraceBytes{payload.prior, payload.wantsPrior ? payload.size : 0u}, kq::TraceBytes{value, payload.size}, request.address.space());
    return Result::NoTransfer;
}

}
