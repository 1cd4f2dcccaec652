#pragma once

#include "Bus/RemapTransactionIntermediary.h"

#include <cstdint>
#include <utility>
#include <vector>

class CoreMemory;

// Has an M-profile core read some words of code or constants from other addresses. So firmware in ROM can be corrected.
class FlashPatch final : public qx::RemapTransactionIntermediary {
public:
    struct Word {
        std::uint32_t address, replacement; // the address from which the word is read instead
        bool operator==(const Word &) const = default;
    };

    explicit FlashPatch(CoreMemory &memory)
        : memory(memory)
    {
    }

    // Returns whether this changes anything.
    bool setWords(std::vector<Word> newWords) { return std::exchange(words, std::move(newWords)) != words; }
    bool touchesPage(std::uint64_t address) const;

    qx::Tx_Result interceptRead(std::uint64_t address, qx::TransactionRecord &record, Continuation &next) override;
    qx::Tx_Result interceptWrite(std::uint64_t address, qx::TransactionRecord &record, Continuation &next) override { return next.forward(address, record); }

private:
    CoreMemory &memory;
    std::vector<Word> words;
};
