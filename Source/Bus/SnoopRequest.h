#pragma once

#include "Bus/TransactionAttributes.h"

#include <cstdint>

namespace ACE {

// What caches tell each other about a line, in SnoopRequest::response and TransactionRecord::coherence.
enum Response : std::uint8_t {
    DataTransfer = 1, // the data come with the answer
    Error = 2,
    PassDirty = 4,    // memory is out of date, which is the asker's business from now on
    IsShared = 8,     // somebody keeps a copy
    WasUnique = 16,   // nobody else had one

    Monitored = 32, // on the way to memory: for this exclusive access the master has a monitor, and needs no other
    Preload = 64,     // on the way to memory: nobody waits for the data, which stay in the cache, with WasUnique to be written soon
    FromCache = 128,  // on the way to memory: who asks is a cache, and all caches above wait for it
};

// A question that travels from memory towards the cores: a cache gives up or shows a line that another one wants.
class SnoopRequest {
public:
    qx::TransactionKind kind;
    std::uint64_t address; // of the line
    std::uint32_t size;
    qx::MemoryAttributes attributes; // of the access that asks, whose shareability and address space count
    std::uint8_t *data;    // where the line goes, or for a DebugWrite comes from
    qx::TransactionKind cause = kind; // what was asked of the cache that asks
    std::uint8_t response = 0;
    std::uint64_t elapsedTicks = 0;
};

}
