#include "Bus/PartitionLabels.h"

#include "Framework/BitFieldAssignments.h"

#include <algorithm>
#include <array>
#include <sstream>
#include <stdexcept>
#include <string>

namespace qx {

namespace {

struct Symbol {
    const char *name;
    unsigned width;
};
enum Target : unsigned { ExtendedId, MasterId, UserFlags };
constexpr Symbol targets[] = {{"ExtendedID", 64}, {"MasterID", 32}, {"UserFlags", 32}};
enum Source : unsigned { PartitionId, Group, Space, NonSecure, Zeros, Ones, Sources };
constexpr Symbol sources[] = {{"MPAM_PARTID", 16}, {"MPAM_PMG", 8}, {"MPAM_SP", 2}, {"MPAM_NS", 1}};

constexpr std::uint64_t ones(unsigned width) { return ~std::uint64_t{0} >> (64 - width); }

struct Bits {
    unsigned symbol, lsb, width;
};

template <std::size_t count>
Bits resolve(const BitFieldRef &field, const Symbol (&symbols)[count])
{
    std::ostringstream text;
    text << field;
    const auto symbol = std::ranges::find(symbols, field.name.text, &Symbol::name);
    if (symbol == std::end(symbols))
        throw std::runtime_error("'" + text.str() + "' can't stand on this side of an assignment");
    const auto index = static_cast<unsigned>(symbol - symbols);
    if (!field.msb)
        return {index, 0, symbol->width};
    const auto msb = field.msb->number, lsb = field.lsb ? field.lsb->number : msb;
    if (!msb || !lsb || *msb < *lsb || *msb >= symbol->width)
        throw std::runtime_error("'" + text.str() + "' has no such bits");
    return {index, static_cast<unsigned>(*lsb), static_cast<unsigned>(*msb - *lsb + 1)};
}

}

MemoryPartition MemoryPartition::fromRegister(std::uint32_t value, std::uint16_t maxId, std::uint8_t maxGroup)
{
    const auto id = static_cast<std::uint16_t>(value);
    const auto group = static_cast<std::uint8_t>(value >> 16);
    if (id > maxId)
        return {};
    return {.id = id, .group = group > maxGroup ? std::uint8_t{0} : group};
}

PartitionLabels::PartitionLabels(std::string_view text)
{
    if (text.find_first_not_of(" \t\n") == std::string_view::npos)
        return;
    std::ostringstream mistakes;
    std::vector<BitFieldAssignment> assignments;
    const BitFieldParse parse = parseBitFieldAssignments(mistakes, text, assignments);
    if (!parse.ok)
        throw std::runtime_error(mistakes.str());
    if (text.find_first_not_of(" \t\n", parse.position) != std::string_view::npos)
        throw std::runtime_error("unexpected text behind an assignment: '" + std::string(text.substr(parse.position)) + "'");
    std::array<std::uint64_t, std::size(targets)> used{};
    for (const BitFieldAssignment &assignment : assignments) {
        const Bits target = resolve(assignment.left, targets);
        const auto constant = assignment.right.name.number;
        const Bits source = constant ? Bits{Zeros, 0, *constant > ones(target.width) ? 64 : target.width} : resolve(assignment.right, sources);
        std::ostringstream assigned;
        assigned << assignment;
        if (target.width != source.width)
            throw std::runtime_error("'" + assigned.str() + "' joins fields of different widths");
        const std::uint64_t bits = ones(target.width) << target.lsb;
        if (used[target.symbol] & bits)
            throw std::runtime_error("'" + assigned.str() + "' assigns bits that have a value already");
        used[target.symbol] |= bits;
        if (!constant)
            labels.push_back({target.symbol, target.lsb, source.symbol, source.lsb, target.width});
        for (unsigned bit = 0; constant && bit < target.width; ++bit)
            labels.push_back({target.symbol, target.lsb + bit, *constant >> bit & 1 ? Ones : Zeros, 0, 1});
    }
}

void PartitionLabels::apply(MemoryAttributes &attributes, const MemoryPartition &partition) const
{
    const std::uint64_t values[] = {partition.id, partition.group, partition.space, partition.space & 1u, 0, ~std::uint64_t{0}};
    for (const auto &[target, targetLsb, source, sourceLsb, width] : labels) {
        const std::uint64_t mask = ones(width) << targetLsb, value = (values[source] >> sourceLsb & ones(width)) << targetLsb;
        const auto label = [&](auto &word) { word = static_cast<std::remove_reference_t<decltype(word)>>((word & ~mask) | value); };
        if (target == ExtendedId)
            label(attributes.extendedId);
        else if (target == MasterId)
            label(attributes.masterId);
        else
            label(attributes.userWord);
    }
}

MemoryPartition PartitionLabels::read(const MemoryAttributes &attributes) const
{
    const std::uint64_t words[] = {attributes.extendedId, attributes.masterId, attributes.userWord};
    std::uint64_t values[Sources] = {};
    for (const auto &[target, targetLsb, source, sourceLsb, width] : labels)
        values[source] |= (words[target] >> targetLsb & ones(width)) << sourceLsb;
    return {.id = static_cast<std::uint16_t>(values[PartitionId]), .group = static_cast<std::uint8_t>(values[Group]),
            .space = static_cast<std::uint8_t>(values[Space] | values[NonSecure])};
}

}
