#pragma once

struct CoreCacheConfiguration;
namespace kq {
class ParameterMap;
}

// The coupled memories of a real-time core of version 8. The parameters are its own.
void configureRealTimeMemory(const kq::ParameterMap &core, CoreCacheConfiguration &caches);
