#pragma once

#include "Core/CoreUnit.h"
#include "Debug/OskiBase.h"
#include "Features/ForcedEvents.h"

#include <array>
#include <cstdint>
#include <span>

class Core;
class CoreState;

// For tools that compare the core with the hardware design of a processor, instruction by instruction. By these registers they make the
// core follow the design in events whose time only the design knows, such as interrupts.
class ComparisonRegisters final : public CoreUnit {
public:
    struct Row {
        const char *name;
        std::uint32_t width;
        zorvane::OskiAccess access;
        const char *description;
        std::uint64_t (*read)(Core &) = nullptr; // null: reads as what was written
        void (*write)(Core &, std::uint64_t) = nullptr; // null: the value is only kept, without an effect
        bool (*exists)(Core &) = nullptr;
    };
    static constexpr std::size_t mostRows = 64;
    static std::span<const Row> rows();

    // Access the registers by their places in the table
    kq::OskiBase::RegisterFunctions functionsOf(Core &core);

    explicit ComparisonRegisters(CoreState &core);
    void serialize(cp::SerializationInterface &serializer) override;

private:
    ForcedEvents forced;
    std::array<std::uint64_t, mostRows> values{};
};
