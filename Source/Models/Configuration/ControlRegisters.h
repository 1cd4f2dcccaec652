#pragma once

class CoreFeatures;
class UnknownBits;
struct CoreCacheConfiguration;
struct CoreMemoryConfiguration;

namespace kq {
class ParameterMap;
}

// Adds to a core's control registers what its features bring: bits that software can write, and bits that are fixed because there is
// no choice. To be called when the core's features, memory and caches have been configured.
void configureControlRegisters(const kq::ParameterMap &parameters, const CoreMemoryConfiguration &memory, const CoreCacheConfiguration &caches, CoreFeatures &features);

// Marks the bits that are UNKNOWN after a reset. Users can choose their values: see UnknownBits.
void markUnknownAtReset(UnknownBits &unknownBits, CoreFeatures &features);
