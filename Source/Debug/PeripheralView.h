#pragma once

#include "Bus/RegisterFrame.h"
#include "Core/CoreUnit.h"

#include <cstdint>
#include <functional>
#include <vector>

// Registers that a core finds in memory, in units beside it: debuggers see them with the core's own.
class PeripheralView final : public CoreUnit {
public:
    struct Group {
        const char *name;
        std::uint32_t firstId; // of the registers, which follow by their offsets
        std::vector<qx::FrameRegister> registers;
        std::function<std::uint32_t(std::uint32_t offset)> read;
        std::function<void(std::uint32_t offset, std::uint32_t value)> write;
    };
    std::vector<Group> groups;

    // As the core's Secure software would access them. The frame outlives the core's use.
    template <class Unit>
    void add(const char *name, qx::RegisterFrame<Unit> &frame, std::uint32_t firstId, std::uint32_t core)
    {
        Group group{name, firstId, {}, {}, {}};
        frame.forEachRegister([&](const char *, const qx::FrameRegister &reg) { group.registers.push_back(reg); });
        group.read = [&frame, core](std::uint32_t offset) {
            std::uint64_t value = 0;
            frame.read(offset, 4, value, {.requester = core});
            return static_cast<std::uint32_t>(value);
        };
        group.write = [&frame, core](std::uint32_t offset, std::uint32_t value) { frame.write(offset, 4, value, {.requester = core}); };
        groups.push_back(std::move(group));
    }
};
