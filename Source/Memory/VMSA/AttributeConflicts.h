#pragma once

#include "Framework/EventSource.h"
#include "Memory/VMSA/TranslationRegime.h"

#include <cstdint>

class TLBEntry;
struct MemoryAttributes;

// Warns of memory that guests use in different ways at the same time: caches may disagree about it then.
class AttributeConflicts {
public:
    // One way to use memory, as a page or as a table of pages
    struct Use {
        PhysicalSpace space;
        std::uint64_t physicalBase, lastByte, virtualBase;
        const MemoryAttributes &attributes;
        const char *component = "";
        bool isWalk = false;
    };

    AttributeConflicts();
    bool isWatched() { return source.isActive(); }
    void compare(const TLBEntry &known, const Use &use);

    kq::EventSourceBase source;
};
