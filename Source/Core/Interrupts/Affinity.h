#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// A core's affinity has four levels. As text it is written "3.2.1.0"; as a number, it has the lowest level in the lowest byte.
namespace GICv3 {

std::string affinityText(std::uint32_t affinity);

// The affinity in MPIDR_EL1
constexpr std::uint32_t affinityOf(std::uint64_t mpidr)
{
    return static_cast<std::uint32_t>((mpidr & 0xFFFFFF) | (mpidr >> 32 & 0xFF) << 24);
}

// "0.0.0.0, 0.0.0.1"; nothing when one of them isn't an affinity.
std::optional<std::vector<std::uint32_t>> parseAffinities(std::string text);

// The order in which the controller numbers the cores' frames and ports: without duplicates, and with cores of one cluster together.
std::vector<std::uint32_t> groupByCluster(const std::vector<std::uint32_t> &affinities);

// Parses the addresses of the cores' redistributors: "0.0.0.0 = 0x2c020000, 0.0.0.1 = 0x2c040000". Lower levels can be left out when they
// are 0: "1.2" is "1.2.0.0". Returns the position in the text of the first definition that isn't valid; the map has those before it.
std::optional<std::size_t> parseRedistributorAddresses(std::string_view text, std::map<std::uint32_t, std::uint64_t> &addresses);
// Parses the cores' processor numbers (GICR_TYPER): "0.0.0.0=0, 0.0.0.1=1". Lower levels can be left out, too. Throws for definitions that
// aren't valid, and for duplicates.
void parseProcessorNumbers(std::string_view text, std::map<std::uint32_t, std::uint64_t> &numbers);

}
