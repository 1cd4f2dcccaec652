#pragma once

namespace kq {
class Component;
class ParameterMap;
}
class UnknownBits;
struct ArchitectureOptions;
struct CoreIdentification;
struct CoreMemoryConfiguration;

// Fills what the memory system of a core is built from, and the core's identification. The options'
// physical address size becomes one that the translation controls can select.
void configureMemorySystem(const kq::ParameterMap &parameters, ArchitectureOptions &options, UnknownBits &unknownBits,
                           kq::Component &reporter, CoreMemoryConfiguration &memory, CoreIdentification &identification);
