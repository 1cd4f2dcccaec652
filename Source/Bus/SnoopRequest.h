#pragma once

#include "Bus/TransactionAttributes.h"

#include <cstdint>

namespace ACE {

// What caches tell each other about a line, in SnoopRequest::response and TransactionRecord::coherence.
enum Response : std::uint8_t {
    DataTransfer = 1, // the data come with the answer
    Error = 2,
    PassDirty = 4,    // memory is out of date: the cache that asked has to write the line back some time
    IsShared = 8,     // another cache keeps a copy
    WasUnique = 16,   // no other cache had a copy

    Monitored = 32, // in requests to memory: the master has a monitor of its own for this exclusive access, and needs no other
    Preload = 64,     // in requests to memory: a prefetch, together with WasUnique for a write. Without data: a question that caches pass on
    FromCache = 128,  // in requests to memory: it comes from a cache, and has the turn already (see cache::Turn)
};

// A question that travels from memory towards the cores: a cache gives up or shows a line that another one wants.
class SnoopRequest {
public:
    qx::TransactionKind kind;
    std::uint64_t address; // of the line
    std::uint32_t size;
    qx::MemoryAttributes attributes; // those of the access that has caused it: their shareability and address space count
    std::uint8_t *data;    // where to put the line, or for a DebugWrite what to write
    qx::TransactionKind cause = kind; // the request for which the cache asks
    std::uint8_t response = 0;
    std::uint64_t elapsedTicks = 0;
};

}
