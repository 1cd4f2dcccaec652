#pragma once

#include "Bus/TransactionGenerator.h"

#include <optional>

namespace GICv3 {

// Reads the tables that software keeps in memory for the interrupt controller.
class QXBusMaster {
public:
    QXBusMaster()
        : generator(port)
    {
    }

    qx::Bus port;

    // Nothing where there is no memory.
    template <class Value>
    std::optional<Value> read(std::uint64_t address)
    {
        Value value = 0;
        const bool done = generator.read(attributes, address, {.data = &value, .log2Size = log2Size<Value>}) == qx::Tx_Result::Ok;
        return done ? std::optional(value) : std::nullopt;
    }

private:
    template <class Value>
    static constexpr int log2Size = sizeof(Value) == 8 ? 3 : sizeof(Value) == 4 ? 2 : sizeof(Value) == 2 ? 1 : 0;

    qx::MemoryAttributes attributes{.attributes = qx::MemoryAttributes::NonSecure | qx::MemoryAttributes::Modifiable | qx::MemoryAttributes::OuterShareable};
    qx::TransactionGenerator generator;
};

}
