#pragma once

class CoreFeatures;
class UnknownBits;
struct CoreCacheConfiguration;
struct CoreMemoryConfiguration;

namespace kq {
class ParameterMap;
}

// Adds to a core's control registers what its features bring: bits that software can write, and bits
// that are fixed because there is no choice. The records are finished by then.
void configureControlRegisters(const kq::ParameterMap &parameters, const CoreMemoryConfiguration &memory, const CoreCacheConfiguration &caches, CoreFeatures &features);

// Gives the bits that are UNKNOWN after a reset a value.
void markUnknownAtReset(UnknownBits &unknownBits, CoreFeatures &features);
