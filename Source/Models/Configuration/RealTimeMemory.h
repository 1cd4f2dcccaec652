#pragma once

#include <memory>

class DefaultMemoryMap;
struct CoreCacheConfiguration;
namespace kq {
class Component;
class ParameterMap;
}

// The coupled memories of a real-time core of version 8. The parameters are its own.
void configureRealTimeMemory(const kq::ParameterMap &core, CoreCacheConfiguration &caches);
// For cores in AArch64. The reporter hears what is wrong with it.
std::shared_ptr<const DefaultMemoryMap> readDefaultMemoryMap(const kq::ParameterMap &parameters, kq::Component &reporter);
