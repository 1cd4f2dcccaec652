#pragma once

namespace kq {
class ParameterMap;
}
class UnknownBits;
struct ArchitectureOptions;
struct CoreMemoryConfiguration;

// Works out which bits of the translation registers software can write and how they come out of a
// reset, from the translation features that the configuration already has.
void configureTranslationRegisters(const kq::ParameterMap &parameters, const ArchitectureOptions &options, UnknownBits &unknownBits,
                                   CoreMemoryConfiguration &memory);
