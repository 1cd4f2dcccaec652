#pragma once

#include "Bus/TransactionAttributes.h"
#include "Cache/LineStore.h"
#include "Framework/EventSource.h"

#include <functional>

namespace kq {
class ComponentTrace;
}

namespace cache {

// What a cache tells trace tools.
class CacheTraceSources {
public:
    // While somebody watches every access, none may be made directly: the cache is told when that begins and ends.
    explicit CacheTraceSources(std::function<void(bool)> accessesWatched);

    void publish(kq::ComponentTrace &registry);
    static const char *nameOf(qx::TransactionKind kind);

    class AccessSource final : public kq::EventSourceBase {
    public:
        AccessSource(CacheTraceSources &owner, const char *name, const char *description, std::span<const kq::TraceField> fields)
            : EventSourceBase(name, description, fields)
            , owner(owner)
        {
        }

    private:
        void activationChanged(bool isActive) override { owner.accessesWatched(isActive); }
        CacheTraceSources &owner;
    };

    // What a maintenance operation by set and way did to its line, as the trace writes it.
    enum LineChange : std::uint8_t { WasInvalid = 'I', OtherSpaceDirty = 'D', OtherSpaceClean = 'C', WasClean = 'X', WasDirty = 'x' };

private:
    std::function<void(bool)> accessesWatched;

public:
    kq::EventSourceBase unaskedPorts, untoldPorts; // in reset
    AccessSource readHit, writeHit;
    kq::EventSourceBase readMiss, writeMiss;
    AccessSource afterRead, afterWrite, afterAtomic;
    kq::EventSourceBase atomicBelow; // which the cache makes in memory
    kq::EventSourceBase lineFilled, lineWritten, lineInvalid, lineDirty, eviction;
    kq::EventSourceBase mixedAttributes, mixedPage, pageMismatch, mismatchedLine; // the latter follows for each line of the page
    kq::EventSourceBase dirtyInBothStates, lateAbort;
    kq::EventSourceBase cleanBySetWay, invalidateBySetWay, invalidateAll;
};

}
