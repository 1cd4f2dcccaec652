#pragma once

#include "Core/Debug/V8DebugBackend.h"
#include "Debug/External/DebugWindow.h"

class CoreStateRuvel;
class SysCoproc;

// What an external debugger sees of the debug logic of a core: it halts the core, reads and writes its registers by instructions
// that it has the core execute, and loads its memory.
class DebugRegisterBlock final : public DebugWindow, private qx::FrameObserver {
public:
    DebugRegisterBlock(CoreStateRuvel &core, SysCoproc &systemRegisters, std::uint64_t peripheralId);

    bool read(std::uint32_t offset, unsigned bytes, std::uint64_t &value, const qx::RegisterAccess &access) override;
    bool write(std::uint32_t offset, unsigned bytes, std::uint64_t value, const qx::RegisterAccess &access) override;
    void forEachRegister(const std::function<void(const qx::FrameRegister &reg)> &visit) const override
    {
        frame.forEachRegister([&](const char *, const qx::FrameRegister &reg) { visit(reg); });
    }

    V8DebugBackend &debug;
    CoreStateRuvel &core;

    // --- For the rows of the table
    using Access = qx::RegisterAccess;
    template <class>
    V8DebugBackend &part(const Access &) { return debug; }
    std::uint64_t takeSentWord(const Access &access) { return access.isDebugger ? debug.sent : debug.takeSentWord(); }
    std::uint64_t readStatus(const Access &access) { return access.isDebugger ? debug.getEDPRSR() : debug.readEDPRSR(); }
    // The program counter now. Reading it also keeps what else is sampled with it.
    std::uint64_t sample(const Access &access);
    std::uint64_t readSystemRegister(std::uint32_t key) const;
    std::uint64_t readIdentification(unsigned byte) const { return peripheralId >> 8 * byte & 0xFF; }
    std::uint32_t sampledHigh = 0, sampledContext = 0, sampledMachine = 0;

private:
    void onAccess(const qx::FrameEvent &event) override { isRefused |= event.refusal == qx::FrameRefusal::NotOpen; }
    bool finish();

    SysCoproc &systemRegisters;
    const std::uint64_t peripheralId;
    bool isRefused = false;
    qx::RegisterFrame<DebugRegisterBlock> frame;
};
