#pragma once

#include "Framework/EventSource.h"
#include "Memory/VMSA/TranslationRegime.h"

#include <cstdint>
#include <functional>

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
    bool isWatched() const { return source.isActive(); }
    void compare(const TLBEntry &known, const Use &use);

    struct Source : kq::EventSourceBase {
        using EventSourceBase::EventSourceBase;
        void activationChanged(bool) override { onActivation(); }
        std::function<void()> onActivation = [] {};
    } source;
};
