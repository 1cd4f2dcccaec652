#include "Memory/PMSA/FlashPatch.h"

#include "Memory/CoreMemory.h"

#include <algorithm>

bool FlashPatch::touchesPage(std::uint64_t address) const
{
    constexpr unsigned pageShift = 12;
    return std::ranges::any_of(words, [=](const Word &word) { return word.address >> pageShift == address >> pageShift; });
}

// Reads memory as usual, then replaces the patched words.
qx::Tx_Result FlashPatch::interceptRead(std::uint64_t address, qx::TransactionRecord &record, Continuation &next)
{
    std::uint8_t *const data = record.data;
    const std::uint64_t size = record.beatSize() * record.count, end = address + size;
    const qx::Tx_Result result = next.forward(address, record);
    if (result != qx::Tx_Result::Ok)
        return result;
    for (const Word &word : words) {
        std::uint32_t value = 0;
        if (word.address >= end || word.address + sizeof value <= address)
            continue;
        qx::TransactionRecord replacement;
        replacement.data = reinterpret_cast<std::uint8_t *>(&value);
        replacement.setLog2Size(sizeof value);
        const qx::Tx_Result found = memory.accessPhysical<qx::AccessRead>(word.replacement, replacement, next.getAttributes());
        if (found != qx::Tx_Result::Ok)
            return found;
        for (std::uint64_t byte = 0; byte < sizeof value; ++byte)
            if (const std::uint64_t place = word.address + byte; place >= address && place < end)
                data[place - address] = static_cast<std::uint8_t>(value >> byte * 8);
    }
    return result;
}
