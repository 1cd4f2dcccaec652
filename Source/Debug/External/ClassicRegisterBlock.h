#pragma once

#include "Core/Debug/V8DebugBackend.h"
#include "Core/SystemRegisters/Cp15Register.h"
#include "Debug/External/DebugWindow.h"

class CoreStateRuvel;
class SysCoproc;

// What a debugger on the bus sees of the debug logic of a core from before version 8: registers by which it halts the core, and has it
// execute A32 instructions.
class ClassicRegisterBlock final : public DebugWindow, private qx::FrameObserver {
public:
    ClassicRegisterBlock(CoreStateRuvel &core, SysCoproc &systemRegisters, std::uint64_t peripheralId);

    bool read(std::uint32_t offset, unsigned bytes, std::uint64_t &value, const qx::RegisterAccess &access) override;
    bool write(std::uint32_t offset, unsigned bytes, std::uint64_t value, const qx::RegisterAccess &access) override;
    // The debugger has to repeat its last access, as it has chosen to wait for the core.
    bool isBusy() const { return hasToWait; }
    void serialize(cp::SerializationInterface &serializer);

    V8DebugBackend &debug;
    CoreStateRuvel &core;

    // --- For the table of registers
    using Access = qx::RegisterAccess;
    template <class Part>
    V8DebugBackend &part(const Access &)
    {
        return debug;
    }
    std::uint64_t readStatus(const Access &access);
    void writeStatus(std::uint64_t value);
    void writeInstruction(std::uint64_t instruction);
    void giveWord(std::uint64_t value);
    std::uint64_t takeWord(const Access &access);
    std::uint64_t samplePc(const Access &access);
    std::uint64_t readSystemRegister(unsigned crm, unsigned opc2, unsigned coprocessor = 15) const;
    SystemRegister<std::uint32_t> *findSystemRegister(Cp15Encoding encoding) const;
    std::uint64_t readPowerControl(const Access &access) const { return debug.getEDPRCR(isExternalDebugger(access)); }
    void writePowerControl(std::uint64_t value, const Access &access) { debug.setEDPRCR(value, isExternalDebugger(access)); }
    std::uint64_t readPeripheralId(unsigned byte) const { return peripheralId >> 8 * byte & 0xFF; }
    std::uint64_t readPowerStatus(const Access &access) { return (access.isDebugger ? debug.getEDPRSR() : debug.readEDPRSR()) & 0x7F; }
    std::uint32_t integrationMode = 0;
    std::uint32_t sampledContext = 0, sampledMachine = 0; // context and virtual machine when a debugger last sampled the PC

private:
    // What happens to words and instructions that come too early. Repeats also waits, and executes the instruction again with each word.
    enum Mode : std::uint32_t { Drops, Waits, Repeats };
    Mode mode() const { return static_cast<Mode>(debug.debuggersStatus >> 20 & 3); }
    void onAccess(const qx::FrameEvent &event) override;
    bool canTransfer(bool isPossible, bool hasSeenSo);

    SysCoproc &systemRegisters;
    const std::uint64_t peripheralId;
    std::uint32_t instruction = 0; // executed with each word
    bool hasToWait = false, metClosedRegister = false;
    qx::RegisterFrame<ClassicRegisterBlock> frame;
};
