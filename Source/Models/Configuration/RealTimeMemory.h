#pragma once

#include <memory>

class DefaultMemoryMap;
struct CoreCacheConfiguration;
namespace kq {
class Component;
class ParameterMap;
}

// Configures the tightly coupled memories of a version 8-R core. The parameters are the core's own.
void configureRealTimeMemory(const kq::ParameterMap &core, CoreCacheConfiguration &caches);
// For cores in AArch64. The reporter gets a message for each mistake in the parameter.
std::shared_ptr<const DefaultMemoryMap> readDefaultMemoryMap(const kq::ParameterMap &parameters, kq::Component &reporter);
