#include "Core/Interrupts/Command.h"

#include <algorithm>
#include <cstring>

namespace GICv3 {

namespace {

struct Lengths {
    std::uint8_t shortest, longest;
};

constexpr unsigned kinds = 16;
constexpr Lengths lengths[2][kinds] = {
    // lengths of messages towards the top level
    {{}, {4, 6}, {}, {4, 6}, {2, 2}, {}, {4, 6}, {6, 8}, {3, 3}, {2, 2}, {}, {2, 2}},
    // lengths of messages towards the CPU
    {{}, {4, 6}, {}, {4, 6}, {2, 2}, {}, {4, 6}, {4, 6}, {3, 3}, {2, 2}, {2, 2}, {2, 2}, {2, 2}},
};

}

Command::Command(unsigned kind, bool towardsCPU)
    : bits(kind)
    , towardsCPU(towardsCPU)
{
    constexpr unsigned write = DownstreamWrite;
    if (kind == write)
        set(15, 12, 1); // a byte follows
}

std::optional<Command> Command::receive(bool towardsCPU, std::uint8_t length, const std::uint8_t *bytes)
{
    if (length == 0)
        return {};
    Command command(bytes[0] & 15, towardsCPU);
    const auto [shortest, longest] = lengths[towardsCPU][command.kind()];
    // Longer messages are valid if they are filled up with zeroes.
    const bool fits = length == shortest || (length >= longest && std::all_of(bytes + longest, bytes + length, [](std::uint8_t byte) { return byte == 0; }));
    if (longest == 0 || !fits)
        return {};
    command.bits = 0;
    std::memcpy(&command.bits, bytes, std::min(length, longest));
    return length >= command.length() ? std::optional(command) : std::nullopt;
}

bool Command::needsAcknowledgement() const
{
    return !towardsCPU && (kind() == Activate || kind() == Deactivate || kind() == GenerateSGI || kind() == UpstreamWrite);
}

std::uint8_t Command::shortestLength(bool towardsCPU, unsigned kind)
{
    return lengths[towardsCPU][kind].shortest;
}

std::uint8_t Command::length() const
{
    const auto [shortest, longest] = lengths[towardsCPU][kind()];
    const bool isSGI = !towardsCPU && kind() == GenerateSGI;
    const bool isLong = isSGI ? get(9, 8) != 0 : get(7, 6) != 0; // the command has Aff3 or a range selector; other messages have long interrupt numbers
    return isLong ? longest : shortest;
}

}
