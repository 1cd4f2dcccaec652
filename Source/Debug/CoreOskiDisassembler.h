#pragma once

#include "Debug/CoreDisassembler.h"
#include "Debug/Oski.h"

namespace kq {
class OskiBase;
}

// The disassembler of a core's component debug interface.
class CoreOskiDisassembler final : public zorvane::OskiDisassembler {
public:
    // If it is for debuggers, it only answers while the target is stopped. Otherwise it always answers, and must be called on the
    // simulation's thread: by tools that control the simulation by other means.
    CoreOskiDisassembler(Core &core, const CoreObjectLoader &objectLoader, kq::OskiBase &target, bool isForDebuggers)
        : disassembler(core, objectLoader)
        , target(target)
        , isForDebuggers(isForDebuggers)
    {
    }

    CoreDisassembler &getCoreDisassembler() { return disassembler; }

    CAInterface *ObtainInterface(const char *name, std::uint32_t revision, std::uint32_t *found) override;
    void EnumerateModes(Receiver &receiver) override;
    std::uint32_t CurrentModeNumber() override;
    zorvane::OskiReturn_t DisassembleRange(Receiver &receiver, const zorvane::OskiAddress_t &address, zorvane::OskiAddress_t *next,
                                           std::uint32_t mode, std::uint32_t count) override;

private:
    bool isStopped() const;
    template <class Work>
    zorvane::OskiReturn_t inContext(const Work &work);

    CoreDisassembler disassembler;
    kq::OskiBase &target;
    const bool isForDebuggers;
};
