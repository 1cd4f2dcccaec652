#pragma once

#include "Bus/TransactionAttributes.h"
#include "Cache/LineStore.h"
#include "Framework/WatchedSource.h"

#include <array>
#include <bit>

namespace kq {
class ComponentTrace;
}

namespace cache {

// What a cache tells trace tools.
class CacheTraceSources {
public:
    // Told when trace tools begin and cease to listen to every access, or to the first one to each page: such accesses mustn't be made
    // directly.
    using Listener = kq::WatchedSource::Listener;
    CacheTraceSources(const Listener &accessesWatched, const Listener &pagesWatched);

    void publish(kq::ComponentTrace &registry);
    // Whether anybody wants to hear of single accesses or lines.
    bool areLinesWatched() const { return std::bit_cast<unsigned __int128>(linesWatched) != 0; }
    static const char *nameOf(qx::TransactionKind kind);

    // What a maintenance operation by set and way did to its line, as the trace writes it.
    enum LineChange : std::uint8_t { WasInvalid = 'I', OtherSpaceDirty = 'D', OtherSpaceClean = 'C', WasClean = 'X', WasDirty = 'x' };

private:
    alignas(16) std::array<std::uint8_t, 16> linesWatched{}; // a flag for each source

public:
    kq::EventSourceBase unaskedPorts, untoldPorts; // ports at which caches are in reset
    kq::WatchedSource readHit, writeHit;
    kq::EventSourceBase readMiss, writeMiss;
    kq::WatchedSource afterRead, afterWrite, afterAtomic;
    kq::EventSourceBase atomicBelow; // atomic operations that the cache makes in memory
    kq::EventSourceBase lineFilled, lineWritten, lineInvalid, lineDirty, eviction;
    kq::EventSourceBase mixedAttributes;
    kq::WatchedSource mixedPage, pageMismatch;
    kq::EventSourceBase mismatchedLine; // fired after pageMismatch, for each line of the page
    kq::EventSourceBase dirtyInBothStates, lateAbort;
    kq::EventSourceBase cleanBySetWay, invalidateBySetWay, invalidateAll;
};

}
