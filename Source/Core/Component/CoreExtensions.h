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
    // registers is null for cores of the M profile, to which plug-ins can't add any.
    CoreExtensions(CoreState &core, SysCoproc *registers, kq::SimulationContext *context);
    ~CoreExtensions() override;

    bool areAny() const { return !extensions.empty(); }
    // Executes the instruction at the PC, which the core itself doesn't know. False when no plug-in and no coprocessor knows it.
    bool execute(std::uint32_t size);
    // Executes an instruction that a debugger gives the halted core. False if the core has to execute it itself.
    bool executeInDebugState(std::uint32_t opcode);
    CoprocessorsAR *coprocessors = nullptr; // of the platform, where the core has a port for them
    // Whether a plug-in executes the instruction: with isUndefined, one that the core doesn't know, else in place of the core. Of two
    // halfwords, the opcode has the first one on top.
    bool isFor(InstructionSet set, std::uint64_t address, std::uint32_t opcode, std::uint8_t size, bool isUndefined) const;
    // Disassembles an instruction; the opcode has the first of two halfwords on top.
    bool print(InstructionSet set, std::uint64_t address, std::uint32_t opcode, std::span<char> text) const;
    bool sign(const kq::Signature &signature, std::uint64_t &code) const;
    void throttle() const;
    // Whether plug-ins have completed all that a DSB waits for.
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
