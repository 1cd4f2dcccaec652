#pragma once

#include "Bus/TransactionGenerator.h"

#include <optional>

namespace GICv3 {

// Reads and writes the tables that software keeps in memory for the interrupt controller.
class ControllerTables {
public:
    ControllerTables()
        : generator(port)
    {
    }

    qx::Bus port;

    // The bus attributes for the shareability and cacheability fields of a table's base register. Outer cacheability 0 means the
    // same as the inner one.
    static qx::MemoryAttributes attributesOf(unsigned shareability, unsigned inner, unsigned outer);
    static constexpr qx::MemoryAttributes usual{.attributes = qx::MemoryAttributes::NonSecure | qx::MemoryAttributes::Modifiable | qx::MemoryAttributes::OuterShareable};

    // Nothing if the bus refuses the access.
    template <class Value>
    std::optional<Value> read(std::uint64_t address, const qx::MemoryAttributes &attributes = usual)
    {
        Value value = 0;
        const bool done = generator.read(attributes, address, {.data = &value, .log2Size = log2Size<Value>}) == qx::Tx_Result::Ok;
        return done ? std::optional(value) : std::nullopt;
    }
    template <class Value>
    bool write(std::uint64_t address, Value value, const qx::MemoryAttributes &attributes = usual)
    {
        return generator.write(attributes, address, {.data = &value, .log2Size = log2Size<Value>}) == qx::Tx_Result::Ok;
    }

    // Several values at once, of 2^log2Size bytes each
    bool writeBurst(std::uint64_t address, void *values, int log2Size, std::uint32_t count)
    {
        return generator.write(usual, address, {.data = values, .log2Size = log2Size, .count = count}) == qx::Tx_Result::Ok;
    }

private:
    template <class Value>
    static constexpr int log2Size = sizeof(Value) == 8 ? 3 : sizeof(Value) == 4 ? 2 : sizeof(Value) == 2 ? 1 : 0;

    qx::TransactionGenerator generator;
};

}
