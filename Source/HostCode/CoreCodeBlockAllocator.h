#pragma once

#include "HostCode/BlockAllocator.h"

// A core's code cache, sized by its parameter "max_code_cache_mb": the more cores the process has, the smaller the
// share of each.
class CoreCodeBlockAllocator : public BlockAllocator {
public:
    // discardTranslations has to release the blocks of all the core's translations.
    CoreCodeBlockAllocator(std::uint64_t maxCodeCacheMb, std::function<void()> discardTranslations);

    static std::size_t regionBytes(std::uint64_t maxCodeCacheMb, unsigned coresMade);
};
