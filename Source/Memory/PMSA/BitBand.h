#pragma once

#include "Bus/RemapTransactionIntermediary.h"

#include <cstdint>

class CoreMemory;

// Two regions of an M-profile core in which each word stands for one bit of the megabyte 32 MiB below: 0x22000000 on for
// SRAM, 0x42000000 on for peripherals.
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
    // Accesses that one are as wide as the guest's, and so is the one that they lead to.
    struct Place {
        std::uint64_t address;
        std::uint32_t byte, bit; // of what lies there
    };
    static Place placeOf(std::uint64_t address, std::uint32_t size);
    std::uint32_t lastByte(std::uint32_t size) const;
    // Reads what the bit of each beat lies in, for use(place, value, data of the beat).
    template <class Use>
    qx::Tx_Result forEachBit(std::uint64_t address, const qx::TransactionRecord &record, const Continuation &next, const Use &use);

    CoreMemory &memory;
};
