#pragma once

#include "Bus/RemapTransactionIntermediary.h"

#include <cstdint>

class CoreMemory;

// Two regions of an M-profile core in which each word stands for one bit of memory: words from 0x22000000 on for the megabyte of SRAM at
// 0x20000000, and words from 0x42000000 on for that of peripherals at 0x40000000.
class BitBand final : public qx::RemapTransactionIntermediary {
public:
    explicit BitBand(CoreMemory &memory)
        : memory(memory)
    {
    }

    static bool contains(std::uint64_t address)
    {
        constexpr std::uint64_t sram = 0x22000000 >> 25, peripherals = 0x42000000 >> 25;
        return address >> 25 == sram || address >> 25 == peripherals;
    }

    qx::Tx_Result interceptRead(std::uint64_t address, qx::TransactionRecord &record, Continuation &next) override;
    qx::Tx_Result interceptWrite(std::uint64_t address, qx::TransactionRecord &record, Continuation &next) override;

private:
    // The memory that has a word's bit. It is accessed with the same size as the guest accesses the word.
    struct Place {
        std::uint64_t address;
        std::uint32_t byte, bit; // place of the bit in that access
    };
    static Place placeOf(std::uint64_t address, std::uint32_t size);
    std::uint32_t lastByte(std::uint32_t size) const;
    // For each beat, reads the memory that has its bit, and calls use(place, value, data of the beat).
    template <class Use>
    qx::Tx_Result forEachBit(std::uint64_t address, const qx::TransactionRecord &record, const Continuation &next, const Use &use);

    CoreMemory &memory;
};
