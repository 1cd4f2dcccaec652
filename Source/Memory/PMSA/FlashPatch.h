#pragma once

#include "Bus/RemapTransactionIntermediary.h"

#include <cstdint>
#include <utility>
#include <vector>

class CoreMemory;

// Words of code or of constants that an M-profile core finds elsewhere: how firmware in ROM is corrected.
class FlashPatch final : public qx::RemapTransactionIntermediary {
public:
    struct Word {
        std::uint32_t address, replacement; // where it lies
        bool operator==(const Word &) const = default;
    };

    explicit FlashPatch(CoreMemory &memory)
        : memory(memory)
    {
    }

    // Whether that changes anything
    bool setWords(std::vector<Word> newWords) { return std::exchange(words, std::move(newWords)) != words; }
    bool touchesPage(std::uint64_t address) const;

    qx::Tx_Result interceptRead(std::uint64_t address, qx::TransactionRecord &record, Continuation &next) override;
    qx::Tx_Result interceptWrite(std::uint64_t address, qx::TransactionRecord &record, Continuation &next) override { return next.forward(address, record); }

private:
    CoreMemory &memory;
    std::vector<Word> words;
};
