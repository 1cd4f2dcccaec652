#pragma once

#include "Core/Debug/V8DebugBackend.h"
#include "Debug/External/SoftwareLock.h"

class CoreStateRuvel;
class SysCoproc;

// What an external debugger sees of the debug logic of a core: registers by which it halts the core, has it execute instructions that read
// and write its registers, and loads its memory.
class DebugRegisterBlock final : public DebugWindow, private qx::FrameObserver {
public:
    DebugRegisterBlock(CoreStateRuvel &core, SysCoproc &systemRegisters, std::uint64_t peripheralId, bool hasSoftwareLock = false);

    bool read(std::uint32_t offset, unsigned bytes, std::uint64_t &value, const qx::RegisterAccess &access) override;
    bool write(std::uint32_t offset, unsigned bytes, std::uint64_t value, const qx::RegisterAccess &access) override;
    void forEachRegister(const std::function<void(const qx::FrameRegister &reg)> &visit) const override
    {
        frame.forEachRegister([&](const char *, const qx::FrameRegister &reg) { visit(reg); });
    }

    void serialize(cp::SerializationInterface &serializer); // saves what the core doesn't save itself

    V8DebugBackend &debug;
    CoreStateRuvel &core;

    // --- For the table of registers
    using Access = qx::RegisterAccess;
    template <class Part>
    auto &part(const Access &)
    {
        if constexpr (std::is_same_v<Part, SoftwareLock>)
            return lock;
        else
            return debug;
    }
    std::uint64_t takeSentWord(const Access &access) { return onlyLooks(access) ? debug.sent : debug.takeSentWord(); }
    std::uint64_t readStatus(const Access &access) { return onlyLooks(access) ? debug.getEDPRSR() : debug.readEDPRSR(); }
    std::uint64_t readPowerControl(const Access &access) const { return debug.getEDPRCR(isExternalDebugger(access)); }
    void writePowerControl(std::uint64_t value, const Access &access) { debug.setEDPRCR(value, isExternalDebugger(access)); }
    // Samples the program counter. Reading it also keeps the context and virtual machine of that moment.
    std::uint64_t sample(const Access &access);
    std::uint64_t readSystemRegister(std::uint32_t key) const;
    std::uint64_t readIdentification(unsigned byte) const { return peripheralId >> 8 * byte & 0xFF; }
    std::uint32_t sampledHigh = 0, sampledContext = 0, sampledMachine = 0;

private:
    class Viewer;
    void sampleState();
    void onAccess(const qx::FrameEvent &event) override;
    bool wasOpen();
    void warnDuringReset(bool isWrite, std::uint32_t offset) const;
    bool warnIfTooWide(bool isAccepted) const;
    bool onlyLooks(const Access &access) const { return access.isDebugger || !lock.isOpenTo(access); }

    SysCoproc &systemRegisters;
    const std::uint64_t peripheralId;
    SoftwareLock lock;
    bool metClosedRegister = false;
    qx::RegisterFrame<DebugRegisterBlock> frame;
};
