#pragma once

#include "Bus/PartialPage.h"
#include "Bus/TransactionAttributes.h"

#include <cstdint>

namespace qx {

// How an access to a page ended.
enum PageAccessStatus : std::uint32_t {
    PageAccessOk = 0,
    PageAccessAborted = 1,          // its fault has been raised
    PageAccessExclusiveFailed = 2,  // a store-exclusive wasn't performed
    PageAccessTooLate = 3,          // while an atomic instruction waited to store, others may have changed what it has loaded
    PageAccessRefresh = 4,          // the page's state is out of date: MappedPages makes a new one and repeats the access
};

template <class A, class Access> class PageState;

// One 4 KiB page of an address space, for reads or for writes. Translated code finds the entry in the page table and reads it: the layout
// is fixed. An entry without a page state hasn't been used.
template <class A, class Access>
struct PageEntry {
    PageState<A, Access> *page = nullptr; // owned
    std::uint8_t *hostPage = nullptr;     // byte 0 of the page, while all of it may be accessed directly
    // Which accesses may go to host memory besides plain aligned ones. When direct access ends, the old answers stay.
    std::uint8_t allowsUnaligned = 0;  // not for Device memory
    std::uint8_t allowsAtomics = 0;    // not where memory performs atomic operations itself, or refuses them
    std::uint8_t allowsExclusives = 0; // not where a monitor watches exclusive accesses
    std::uint32_t costPerByte = 0;        // ticks of a direct access
    const TaggedPage *taggedPage = nullptr; // instead of hostPage where tags are checked; without a hostPage of its own, part of a PartialPage or BufferedPage
};

static_assert(sizeof(PageEntry<std::uint64_t, AccessRead>) == 32);

} // namespace qx
