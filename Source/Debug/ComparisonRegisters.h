#pragma once

#include "Core/CoreUnit.h"
#include "Debug/OskiBase.h"
#include "Features/ForcedEvents.h"

#include <array>
#include <cstdint>
#include <span>

class Core;
class CoreState;

// For who compares the core with the design of a processor, instruction by instruction: the core follows the design in what happens
// at times that only the design knows.
class ComparisonRegisters final : public CoreUnit {
public:
    struct Row {
        const char *name;
        std::uint32_t width;
        zorvane::OskiAccess access;
        const char *description;
        std::uint64_t (*read)(Core &) = nullptr; // else what was written
        void (*write)(Core &, std::uint64_t) = nullptr; // else it is only kept: nothing here depends on it
        bool (*exists)(Core &) = nullptr;
    };
    static constexpr std::size_t mostRows = 64;
    static std::span<const Row> rows();

    // By their places in the table
    kq::OskiBase::RegisterFunctions functionsOf(Core &core);

    explicit ComparisonRegisters(CoreState &core);
    void serialize(cp::SerializationInterface &serializer) override;

private:
    ForcedEvents forced;
    std::array<std::uint64_t, mostRows> values{};
};
