#pragma once

#include "Bus/TransactionAttributes.h"

#include <cstdint>

namespace qx {

class MemoryMapping;

// How an access to a page ended.
enum PageAccessStatus : std::uint32_t {
    PageAccessOk = 0,
    PageAccessAborted = 1,          // its fault has been raised
    PageAccessExclusiveFailed = 2,  // a store-exclusive wasn't performed
    PageAccessRefresh = 3,          // the page is to be resolved again; the mapped bus master does that itself
};

// What stands behind a page entry once its page was used: it serves the accesses that can't go straight to host memory.
// A is the width of addresses, Access AccessRead or AccessWrite. An operation that answers PageAccessRefresh may have
// ended the page state.
template <class A, class Access>
class PageHandler {
public:
    // Count elements of 2^log2Size bytes, all in this page, at an address aligned to their size. With null data and
    // count 0 the page only finds out whether it can be accessed directly.
    virtual PageAccessStatus access(A address, void *data, std::uint32_t log2Size, std::uint32_t count, std::uint32_t flags) = 0;
    // Count bytes: this page's part of an access that isn't aligned or that crosses pages.
    virtual PageAccessStatus accessUnaligned(A address, void *data, std::uint32_t count, std::uint32_t flags) = 0;
    // The mapping that governs the address; an invalid one when the page didn't translate.
    virtual MemoryMapping *getMapping(A address) = 0;
    // The page entry goes, or is to be resolved afresh.
    virtual void leaveEntry() = 0;

protected:
    ~PageHandler() = default;
};

// One 4 KiB page of a mapped bus master's address space. Translated code finds the entry in the page table and reads
// hostPage and costPerByte, so the layout is fixed. An entry without a handler is unresolved.
template <class A, class Access>
struct PageEntry {
    PageHandler<A, Access> *handler = nullptr;
    std::uint8_t *hostPage = nullptr;  // byte 0 of the page, while all of it may be accessed directly
    enum : std::uint32_t { Unknown, Allowed, Refused } unalignedDirect = Unknown; // see allowsUnaligned
    std::uint32_t costPerByte = 0;     // ticks of a direct access
    std::uint64_t unused = 0;          // makes the size a power of two

    void reset() { *this = {}; }
};

static_assert(sizeof(PageEntry<std::uint64_t, AccessRead>) == 32);

} // namespace qx
