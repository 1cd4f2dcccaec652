#pragma once

#include "Core/CoreUnit.h"
#include "Framework/CorePlugins.h"

#include <span>
#include <vector>

class CoprocessorsAR;
class CoreState;
enum class InstructionSet : std::uint32_t;
class SysCoproc;
class SystemRegisterAccessControl;

// What plug-ins add to the instructions and registers of one core.
class CoreExtensions final : public CoreUnit,
                             private FactoryPluginLoader<kq::CorePlugin<kq::CoreExtension>>::Client,
                             private kq::ExtensibleCore {
public:
    // Registers are only for cores with AArch64; null for others.
    CoreExtensions(CoreState &core, SysCoproc *registers, kq::SimulationContext *context);
    ~CoreExtensions() override;

    bool areAny() const { return !extensions.empty(); }
    // The instruction at the PC, which the core doesn't know. False when no plug-in and no coprocessor does.
    bool execute(std::uint32_t size);
    // One that a debugger gives the halted core. False: it is for the core.
    bool executeInDebugState(std::uint32_t opcode);
    CoprocessorsAR *coprocessors = nullptr; // of the platform, where the core has a port for them
    // Whether a plug-in wants to execute the instruction, which the core may know, or does know one that is undefined. The opcode has
    // the first of two halfwords on top.
    bool isFor(InstructionSet set, std::uint64_t address, std::uint32_t opcode, std::uint8_t size, bool isUndefined) const;
    // As text; the opcode has the first of two halfwords on top.
    bool print(InstructionSet set, std::uint64_t address, std::uint32_t opcode, std::span<char> text) const;
    bool sign(const kq::Signature &signature, std::uint64_t &code) const;
    void throttle() const;
    // What a DSB waits for has been done.
    bool isBarrierComplete() const;

private:
    using Plugin = kq::CorePlugin<kq::CoreExtension>;

    void factoryAvailable(Plugin *plugin) override;

    // kq::ExtensibleCore
    const char *getName() override;
    std::uint32_t getNumber() override;
    unsigned getExceptionLevel() override;
    bool allowsScalableVectors() override;
    std::uint64_t readRegister(unsigned number) override;
    void writeRegister(unsigned number, std::uint64_t value) override;
    std::uint64_t readVector(unsigned half) override;
    void writeVector(unsigned half, std::uint64_t value) override;
    std::uint32_t readFlags() override;
    void writeFlags(std::uint32_t flags) override;
    std::uint32_t readProgram(std::uint64_t address) override;
    bool addRegister(const kq::ExtensionRegisterName &name, kq::ExtensionRegister &reg) override;
    bool addCoprocessorRegister(const kq::CoprocessorRegisterName &name, kq::ExtensionRegister &reg) override;
    bool interceptRegister(const kq::ExtensionRegisterName &name, kq::RegisterInterceptor &interceptor) override;
    bool interceptCoprocessorRegister(const kq::CoprocessorRegisterName &name, kq::RegisterInterceptor &interceptor) override;
    SystemRegisterAccessControl *fromLevel(unsigned level) const;
    bool accept();
    kq::RegisterAccess ask(const char *rule, bool isWrite, bool nonSecure, unsigned level) override;
    void wake() override;
    void synchronize() override;

    CoreState &core;
    SysCoproc *const registers;
    struct Extension {
        Plugin *plugin;
        kq::CoreExtension *extension;
    };
    std::vector<Extension> extensions;
};
