#pragma once

#include "Bus/RegisterFrame.h"
#include "Core/CoreUnit.h"
#include "Debug/OskiBase.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

// Memory-mapped registers of units beside a core, such as its timers: debuggers see them among the core's own.
class PeripheralView final : public CoreUnit {
public:
    // Functions that add a unit's registers to the core's, called when a debugger first wants to see them.
    std::vector<std::function<void(kq::OskiBase &core)>> units;

    // Adds a unit's registers, which are accessed as by the core's Secure software. The frame must outlive the core's use.
    template <class Unit>
    void add(const char *name, qx::RegisterFrame<Unit> &frame, std::uint32_t firstId, std::uint32_t core)
    {
        units.push_back([=, &frame](kq::OskiBase &view) {
            const auto functions = std::make_shared<kq::OskiBase::RegisterFunctions>();
            functions->read = [=, &frame](std::uint32_t id, std::uint64_t *words) {
                *words = 0;
                frame.read(id - firstId, 4, *words, {.requester = core});
                return zorvane::OskiStatusOk;
            };
            functions->write = [=, &frame](std::uint32_t id, const std::uint64_t *words) {
                frame.write(id - firstId, 4, static_cast<std::uint32_t>(*words), {.requester = core});
                return zorvane::OskiStatusOk;
            };
            frame.forEachRegister([&](const char *, const qx::FrameRegister &reg) {
                const auto access = !reg.canWrite ? zorvane::OskiAccess::ReadOnly : !reg.canRead ? zorvane::OskiAccess::WriteOnly : zorvane::OskiAccess::ReadWrite;
                view.AddRegister({.name = reg.name(), .description = reg.description(), .groups = name, .id = firstId + reg.offset, .access = access, .functions = functions});
            });
        });
    }
};
