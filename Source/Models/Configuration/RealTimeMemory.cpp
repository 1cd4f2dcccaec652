/*
 * Turns the parameters of a real-time core into its tightly coupled memories and its default
 * memory map.
 */
#include "Models/Configuration/RealTimeMemory.h"

#include "Features/CoreCacheConfiguration.h"
#include "Framework/Component.h"
#include "Framework/ParameterMap.h"
#include "Memory/PMSA/DefaultMemoryMap.h"

#include <algorithm>
#include <bit>
#include <fstream>
#include <iterator>

void configureRealTimeMemory(const kq::ParameterMap &core, CoreCacheConfiguration &caches)
{
    constexpr std::uint32_t pageSize = 0x1000;
    if (!core.getBool("tcm-present"))
        return;
    for (const std::string name : {"tcm.a", "tcm.b", "tcm.c"}) {
        const std::uint32_t size = core.getUint32(name + ".size");
        // No enable parameter is read for the other two banks, which start out disabled.
        const bool isEnabled = name == "tcm.a" && core.getBool("tcm.a.enable");
        // Any size but 0 becomes a power of two of at least one page: 0x3000 gives 0x2000 and
        // 0x800 gives 0x1000. Banks of size 0 are still added, so that the entries keep their
        // places a, b and c.
        caches.memories.push_back({size ? std::bit_floor(std::max(size, pageSize)) : 0, core.getUint32(name + ".base"), isEnabled});
    }
}

std::shared_ptr<const DefaultMemoryMap> readDefaultMemoryMap(const kq::ParameterMap &parameters, kq::Component &reporter)
{
    std::string text = parameters.getString("def_mem_map");
    if (const std::string path = parameters.getString("def_mem_map_file_path"); !path.empty()) {
        if (std::ifstream file(path); file) {
            reporter.message("Since def_mem_map_file_path points to a valid file, def_mem_map parameter will be ignored", kq::Component::Warning);
            text.assign(std::istreambuf_iterator(file), {});
        } else {
            reporter.message("Could not open " + path + ", using def_mem_map parameter instead", kq::Component::Warning);
        }
    }
    auto map = std::make_shared<DefaultMemoryMap>();
    if (const std::string error = map->load(text); !error.empty())
        reporter.message(error, kq::Component::Error);
    if (parameters.getBool("default_inner_shareable"))
        map->shareWithinInnerDomain();
    // The map is returned even when load() has reported an error, so callers get no null pointer.
    return map;
}
