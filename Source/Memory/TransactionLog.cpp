#include "Memory/TransactionLog.h"

#include "Features/CoreFeatures.h"
#include "Framework/Random.h"

void TransactionLog::begin()
{
    stores.clear();
    tags.clear();
    read.clear();
    written.clear();
    failure = NoFailure;
}

bool TransactionLog::noteAccess(std::uint64_t physical, std::uint32_t size, bool isStore, bool isGuaranteed)
{
    constexpr std::uint64_t granule = 64;
    const auto fail = [this](Failure cause, const char *why) {
        failure = cause;
        reason = why;
    };
    if (features.needsGuaranteedMemory && !isGuaranteed)
        fail(Implementation, "Normal memory(non cacheable or non shareable) access");
    else if (random() % 100 < features.failingAccesses)
        fail(Implementation, "Random failure");
    const std::uint32_t limit = isStore ? features.writeSetSize : features.readSetSize;
    if (limit) {
        std::set<std::uint64_t> &granules = isStore ? written : read;
        for (std::uint64_t number = physical / granule; number <= (physical + size - 1) / granule; ++number)
            granules.insert(number);
        if (granules.size() > (limit + granule - 1) / granule)
            fail(SetsAreFull, isStore ? "WSET" : "RSET");
    }
    return failure == NoFailure;
}

void TransactionLog::serialize(cp::SerializationInterface &serializer)
{
    if (features.failingAccesses)
        kq::generatorField(serializer, "failing_accesses", random);
}
