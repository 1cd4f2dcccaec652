#include "Core/Component/StoresInProgress.h"

#include "Core/Component/Core.h"
#include "Framework/Scheduler.h"

#include <algorithm>

StoresInProgress::StoresInProgress() = default;
StoresInProgress::~StoresInProgress() = default;

void StoresInProgress::begin(Core &core, kq::SchedulerInterfaceForComponents &host, const qx::AddressRange &bytes, bool isUpdate)
{
    const auto own = std::ranges::find(stores, &core, &Store::core);
    if (own != stores.end() && own->isUpdate && own->bytes == bytes)
        return;
    end(core);
    stores.push_back({&core, bytes, isUpdate});
    while (stores.size() > 1 && mustWait(core)) {
        const qx::MayWait forOthers(&core);
        if (!ended)
            ended.reset(host.createThreadSignal("store"));
        const std::uint64_t before = endCount;
        host.wait(ended.get());
        if (endCount == before) // no store has ended: the thread is to end
            break;
    }
}

bool StoresInProgress::mustWait(const Core &core) const
{
    const auto own = std::ranges::find(stores, &core, &Store::core);
    return std::any_of(stores.begin(), own, [&](const Store &earlier) { return (earlier.isUpdate || own->isUpdate) && earlier.bytes.overlaps(own->bytes); });
}

void StoresInProgress::end(const Core &core)
{
    if (stores.empty() || !std::erase_if(stores, [&](const Store &store) { return store.core == &core; }))
        return;
    ++endCount;
    if (ended)
        ended->notify();
}
