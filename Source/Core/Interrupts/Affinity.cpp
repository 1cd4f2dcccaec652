#include "Core/Interrupts/Affinity.h"

#include "Framework/TextScanner.h"

#include <algorithm>
#include <cctype>
#include <charconv>
#include <stdexcept>

namespace GICv3 {

namespace {

constexpr unsigned levels = 4;

// Parses "3.2.1.0". If fewestLevels is less than 4, the lowest levels can be left out, or "*" can stand for them: they are 0 then.
std::optional<std::uint32_t> parseAffinity(std::string_view text, unsigned fewestLevels)
{
    const std::vector<std::string> parts = splitString(text, ".", false);
    if (parts.size() < fewestLevels || parts.size() > levels)
        return std::nullopt;
    std::uint32_t affinity = 0;
    for (unsigned lsb = 24; const std::string &part : parts) {
        if (part == "*" && &part == &parts.back() && fewestLevels < levels)
            return affinity;
        std::uint8_t level;
        const char *const end = part.data() + part.size();
        if (const auto result = std::from_chars(part.data(), end, level); result.ec != std::errc() || result.ptr != end)
            return std::nullopt;
        affinity |= std::uint32_t{level} << lsb;
        lsb -= 8;
    }
    return affinity;
}

}

std::string affinityText(std::uint32_t affinity)
{
    std::string text;
    for (unsigned lsb : {24, 16, 8, 0})
        text += std::to_string(affinity >> lsb & 0xFF) + (lsb ? "." : "");
    return text;
}

std::optional<std::vector<std::uint32_t>> parseAffinities(std::string text)
{
    std::erase_if(text, [](unsigned char character) { return std::isspace(character); });
    if (text.empty())
        return std::nullopt;
    std::vector<std::uint32_t> affinities;
    for (const std::string &item : splitString(text, ",", false)) {
        const auto affinity = parseAffinity(item, levels);
        if (!affinity)
            return std::nullopt;
        affinities.push_back(*affinity);
    }
    return affinities;
}

std::vector<std::uint32_t> groupByCluster(const std::vector<std::uint32_t> &affinities)
{
    std::vector<std::uint32_t> grouped;
    for (const std::uint32_t affinity : affinities) {
        if (std::ranges::find(grouped, affinity) != grouped.end())
            continue;
        // Put it after the last core of the same cluster. If there is none, put it after the last core with the same levels 3 and 2, or at
        // least the same level 3.
        auto place = grouped.end();
        for (unsigned lsb = 8; lsb < 32 && place == grouped.end(); lsb += 8) {
            const auto isNear = [=](std::uint32_t other) { return other >> lsb == affinity >> lsb; };
            place = std::find_if(grouped.rbegin(), grouped.rend(), isNear).base();
            if (place == grouped.begin())
                place = grouped.end();
        }
        grouped.insert(place, affinity);
    }
    return grouped;
}

std::optional<std::size_t> parseRedistributorAddresses(std::string_view text, std::map<std::uint32_t, std::uint64_t> &addresses)
{
    TextScanner scanner(text);
    do {
        const std::size_t start = scanner.position();
        const auto item = scanner.parseKeyValue(",");
        const auto affinity = parseAffinity(item.key, 1);
        const auto address = TextScanner(item.value).parseNumberToken();
        if (!affinity || !address || (!item.separator && !scanner.atEnd()))
            return start;
        addresses[*affinity] = *address;
    } while (!scanner.atEnd());
    return std::nullopt;
}

void parseProcessorNumbers(std::string_view text, std::map<std::uint32_t, std::uint64_t> &numbers)
{
    TextScanner scanner(text);
    while (!scanner.atEnd()) {
        const std::string place = std::to_string(scanner.position());
        const auto item = scanner.parseKeyValue(",");
        const auto affinity = parseAffinity(item.key, 1);
        const auto number = TextScanner(item.value).parseNumberToken();
        if (!affinity || !number || *number >> 32 || (!item.separator && !scanner.atEnd()))
            throw std::runtime_error("cannot parse processor-numbers parameter for definition at character " + place);
        if (numbers.contains(*affinity))
            throw std::runtime_error("duplicate processor number definiton for " + affinityText(*affinity) + " for definition at character " + place);
        if (std::ranges::any_of(numbers, [&](const auto &known) { return known.second == *number; }))
            throw std::runtime_error("processor number " + std::to_string(*number) + " used twice; second definition for " + affinityText(*affinity) + " at character " + place);
        numbers[*affinity] = *number;
    }
}

}
