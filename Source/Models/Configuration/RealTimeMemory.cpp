#include "Models/Configuration/RealTimeMemory.h"

#include "Features/CoreCacheConfiguration.h"
#include "Framework/ParameterMap.h"

#include <algorithm>
#include <bit>

void configureRealTimeMemory(const kq::ParameterMap &core, CoreCacheConfiguration &caches)
{
    constexpr std::uint32_t pageSize = 0x1000;
    if (!core.getBool("tcm-present"))
        return;
    for (const std::string name : {"tcm.a", "tcm.b", "tcm.c"}) {
        const std::uint32_t size = core.getUint32(name + ".size");
        const bool isEnabled = name == "tcm.a" && core.getBool("tcm.a.enable");
        caches.memories.push_back({size ? std::bit_floor(std::max(size, pageSize)) : 0, core.getUint32(name + ".base"), isEnabled});
    }
}
