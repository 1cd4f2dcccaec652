#include "HostCode/CoreCodeBlockAllocator.h"

#include <algorithm>
#include <atomic>
#include <utility>

namespace {

std::atomic<unsigned> coresMade; // in this process; it never falls

} // namespace

CoreCodeBlockAllocator::CoreCodeBlockAllocator(std::uint64_t maxCodeCacheMb, std::function<void()> discardTranslations)
    : BlockAllocator([=] { return regionBytes(maxCodeCacheMb, coresMade); }, std::move(discardTranslations))
{
    ++coresMade;
}

std::size_t CoreCodeBlockAllocator::regionBytes(std::uint64_t maxCodeCacheMb, unsigned coresMade)
{
    const std::uint64_t divisor = std::clamp(coresMade / 2, 1u, 8u);
    return std::clamp<std::uint64_t>(maxCodeCacheMb / divisor, 1, 2048) << 20;
}
