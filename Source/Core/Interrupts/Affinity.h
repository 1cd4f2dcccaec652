#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Which core is meant, as four levels: "3.2.1.0" as text, the lowest level in the lowest byte as a number.
namespace GICv3 {

std::string affinityText(std::uint32_t affinity);

// "0.0.0.0, 0.0.0.1"; nothing when one of them isn't an affinity.
std::optional<std::vector<std::uint32_t>> parseAffinities(std::string text);

// As the controller numbers their frames and ports: cores of a cluster together, each once, otherwise as they are.
std::vector<std::uint32_t> groupByCluster(const std::vector<std::uint32_t> &affinities);

// "0.0.0.0 = 0x2c020000, 0.0.0.1 = 0x2c040000". Lower levels can be left out when they are 0. Returns where the first
// definition begins that can't be read.
std::optional<std::size_t> parseAddressesOfCores(std::string_view text, std::map<std::uint32_t, std::uint64_t> &addresses);
// "0.0.0.0=0, 0.0.0.1=1"; throws when a number isn't one, or is there twice.
void parseProcessorNumbers(std::string_view text, std::map<std::uint32_t, std::uint64_t> &numbers);

}
