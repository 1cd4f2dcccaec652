#pragma once

#include "Framework/ComponentRegistry.h"
#include "Framework/FactoryPluginLoader.h"
#include "Framework/SimulationContext.h"

#include <cstdint>

// What a plug-in needs to give cores more instructions and registers, or to tell them how long their programs take. It is a shared
// library that includes this header alone, links nothing, and has a function
//
//     extern "C" void quorinPluginLoaded(kq::SimulationContext &context)
//
// which registers a plug-in of one of the kinds below with kq::registerPlugin(). Each core then has it create an object of its own.
namespace kq {

// The numbers of instruction sets
enum : std::uint8_t { A32Set, T32Set, A64Set = 4 };

// What a core offers to timing models. They only change the time of cores with annotated time (KORVEX_DISABLE_TA=0), but hear of events in
// any case.
class TimedCore {
public:
    virtual const char *getName() = 0;
    virtual std::uint32_t getNumber() = 0; // in its cluster
    // Lets time pass in addition to that of the instructions, in cycles of the core's clock.
    virtual void spend(double cycles) = 0;
    // The same for a branch that was predicted wrongly, which trace tools and performance monitors are told of.
    virtual void mispredicted(std::uint64_t pc, double cycles) = 0;
    // Loads the cache line with this address, if the state of caches is modelled.
    virtual void prefetch(std::uint64_t address) = 0;

protected:
    ~TimedCore() = default;
};

struct Branch {
    std::uint64_t pc, target;
    std::uint8_t instructionSet, targetInstructionSet;
    bool isTaken, isConditional;
};

struct DataAccess {
    std::uint64_t address;
    std::uint32_t size;
    bool isStore;
};

struct Instruction {
    std::uint64_t address;
    std::uint32_t opcode;
    std::uint8_t size, instructionSet;
};

// --- Timing models

// Gives each instruction a fixed number of cycles. It is asked once, when the instruction is translated.
class CycleModel {
public:
    static constexpr const char *interfaceName = "CPIPluginInterface";
    using Core = TimedCore;

    virtual ~CycleModel() = default;
    virtual double getCycles(std::uint32_t instructionSet, std::uint64_t opcode) = 0;
};

// Used in place of a CycleModel: an instruction takes the minimum, and the cycles that the model spends when it is executed.
class PipelineModel {
public:
    static constexpr const char *interfaceName = "PipelineModelPluginInterface";
    using Core = TimedCore;

    virtual ~PipelineModel() = default;
    virtual double getMinimumCycles() = 0; // greater than 0
    virtual void execute(const Instruction &instruction) = 0;
};

class BranchPredictor {
public:
    static constexpr const char *interfaceName = "BranchPredictionPluginInterface";
    using Core = TimedCore;

    virtual ~BranchPredictor() = default;
    virtual void branched(const Branch &branch) = 0;
};

class InstructionPrefetcher {
public:
    static constexpr const char *interfaceName = "InstPrefetchPluginInterface";
    using Core = TimedCore;

    virtual ~InstructionPrefetcher() = default;
    virtual void branched(const Branch &branch) = 0;
};

class DataPrefetcher {
public:
    static constexpr const char *interfaceName = "DataPrefetchPluginInterface";
    using Core = TimedCore;

    virtual ~DataPrefetcher() = default;
    virtual void accessed(const DataAccess &access) = 0;
};

// --- Instructions and registers

// What the core does with an access to a register.
enum class RegisterAccess : std::uint8_t { Allowed, Ignored, Undefined, TrappedToEL1, TrappedToEL2, TrappedToEL3 };

// Decides about accesses of software that the core's own rules for the register allow.
class RegisterRule {
public:
    virtual ~RegisterRule() = default;
    virtual RegisterAccess check(bool /*isWrite*/, bool /*nonSecure*/, unsigned /*level*/) { return RegisterAccess::Allowed; }
};

// A register that AArch64 software accesses with MRS and MSR, and AArch32 software as a coprocessor's register.
class ExtensionRegister : public RegisterRule {
public:
    virtual std::uint64_t read() = 0;
    // False when the value is refused: the instruction is UNDEFINED.
    virtual bool write(std::uint64_t value) = 0;
    // A debugger's accesses, without side effects
    virtual std::uint64_t debugRead() { return read(); }
    virtual bool debugWrite(std::uint64_t value) { return write(value); }
    // The syndrome of a trapped MSR or MRS, as the handler finds it in ESR_ELx. usual: that of the core's own registers
    virtual std::uint32_t trapSyndrome(unsigned /*transferRegister*/, bool /*isRead*/, std::uint32_t usual) { return usual; }
};

struct ExtensionRegisterName {
    const char *name;
    std::uint8_t op0, op1, crn, crm, op2;
    std::uint8_t lowestLevel; // the lowest exception level that can access the register
    // With nested virtualization (HCR_EL2.NV2), a guest hypervisor accesses memory in place of the register: at this offset from VNCR_EL2,
    // and only with this value of HCR_EL2.NV1.
    enum : std::int32_t { NotInMemory = -1 };
    std::int32_t memoryOffset = NotInMemory;
    enum class Nested : std::uint8_t { WithoutNV1, WithNV1, Always } nested = Nested::Always;
};

// A register of coprocessor 14 or 15, for MRC and MCR or, if it has 64 bits, for MRRC and MCRR, which have neither CRn nor opc2.
struct CoprocessorRegisterName {
    const char *name;
    std::uint8_t crn, opc1, crm, opc2;
    std::uint8_t lowestLevel;
    std::uint8_t coprocessor = 15;
    std::uint8_t bits = 32;
    enum class Copy : std::uint8_t { Both, Secure, NonSecure } copy = Copy::Both; // whose copy is meant; the other copy isn't changed
};

// Sees what software reads from a register that the core has, and what it writes, and can change both. Debuggers see the
// register as it is, unless the interceptor wants otherwise.
class RegisterInterceptor : public RegisterRule {
public:
    virtual std::uint64_t read(std::uint64_t value) { return value; }
    virtual std::uint64_t written(std::uint64_t value) { return value; }
    virtual std::uint64_t debugRead(std::uint64_t value) { return value; }
    virtual std::uint64_t debugWritten(std::uint64_t value) { return value; }
};

class ExtensibleCore {
public:
    virtual const char *getName() = 0;
    virtual std::uint32_t getNumber() = 0;
    virtual unsigned getExceptionLevel() = 0;
    // Whether a plug-in may add the Scalable Vector Extension to this core.
    virtual bool allowsScalableVectors() = 0;
    // X0 to X30, and 31 for the stack pointer; in AArch32 only R0 to R12.
    virtual std::uint64_t readRegister(unsigned number) = 0;
    virtual void writeRegister(unsigned number, std::uint64_t value) = 0;
    // The vector registers, by halves: in AArch32 these are D0 to D31.
    virtual std::uint64_t readVector(unsigned half) = 0;
    virtual void writeVector(unsigned half, std::uint64_t value) = 0;
    // N, Z, C and V in bits 31 to 28
    virtual std::uint32_t readFlags() = 0;
    virtual void writeFlags(std::uint32_t flags) = 0;
    // A word of the program; 0 if there is no memory at the address.
    virtual std::uint32_t readProgram(std::uint64_t address) = 0;
    // False if the register can't be added, with the reason on standard error. The register must live as long as the extension.
    virtual bool addRegister(const ExtensionRegisterName &name, ExtensionRegister &reg) = 0;
    virtual bool addCoprocessorRegister(const CoprocessorRegisterName &name, ExtensionRegister &reg) = 0;
    // False when the core has no such register, or it belongs to coprocessor 14.
    virtual bool interceptRegister(const ExtensionRegisterName &name, RegisterInterceptor &interceptor) = 0;
    virtual bool interceptCoprocessorRegister(const CoprocessorRegisterName &name, RegisterInterceptor &interceptor) = 0;
    // The answer of one of the core's own rules, for registers that have to follow it: "cp15sdisable" and "cp15sdisable2", which lock
    // Secure registers, and "HFGR_ICC_IGRPENn_EL1", "HFGR_nSMPRI_EL1" and "HFGR_nTPIDR2_EL0" of fine-grained traps.
    virtual RegisterAccess ask(const char *rule, bool isWrite, bool nonSecure, unsigned level) = 0;
    // Wakes a core that waits in a DSB, so that it calls completesBarrier() again.
    virtual void wake() = 0;
    // Lets other components reach the core's time before its next instruction. Before instructions and registers of the extension, this is
    // done already, so that others see their effects in time.
    virtual void synchronize() = 0;

protected:
    ~ExtensibleCore() = default;
};

// A value to be signed by pointer authentication: a pointer or, for PACGA, any value.
struct Signature {
    std::uint64_t value, modifier;
    std::uint64_t keyLow, keyHigh;
    unsigned key; // 0 to 4: IA, IB, DA, DB, GA
};

class CoreExtension {
public:
    static constexpr const char *interfaceName = "ISetExtensionInterface2";
    using Core = ExtensibleCore;

    virtual ~CoreExtension() = default;
    // Executes an instruction that is undefined in the core, or belongs to a coprocessor that an M-profile core doesn't have. False if the
    // extension doesn't have it either.
    virtual bool execute(const Instruction &) { return false; }
    // Whether execute() knows such an instruction. It is asked about A32 and T32 instructions when they are translated: one that no
    // extension knows can be undefined even if its condition fails.
    virtual bool knows(const Instruction &) { return true; }
    // The instruction's size in bytes. It can be larger than what the core has read, if operands follow: the program continues after them.
    virtual std::uint32_t getSize(const Instruction &instruction) { return instruction.size; }
    // Whether the extension executes an instruction in place of the core. It is asked about each one when it is translated.
    virtual bool replaces(const Instruction &) { return false; }
    // Whether the extension executes an A64 instruction that a debugger gives to the halted core. It isn't in memory.
    virtual bool worksInDebugState(const Instruction &) { return false; }
    // Writes the instruction as text, for debuggers and traces. It is asked about all instructions that they show; false leaves the text to
    // the core.
    virtual bool disassemble(const Instruction &, char * /*text*/, std::size_t /*size*/) { return false; }
    // Calculates the authentication code of a pointer or value; false leaves that to the core's algorithm.
    virtual bool sign(const Signature &, std::uint64_t & /*code*/) { return false; }
    // Whether everything that a DSB waits for is complete. If not, the core sleeps until wake() is called.
    virtual bool completesBarrier() { return true; }
    // Called when the core's activity has exceeded the limit of its power mitigation, so that it should run slower for a while.
    virtual void throttle() {}
};

// --- Behaviour that the architecture leaves open

class ChoosingCore {
public:
    virtual const char *getName() = 0;
    virtual std::uint32_t getNumber() = 0;

protected:
    ~ChoosingCore() = default;
};

// Chooses the behaviour of cores where the architecture leaves it open. Of several such plug-ins, cores that are created later ask the one
// that was registered last.
class CoreChoices {
public:
    static constexpr const char *interfaceName = "UnpredictablePolicyInterface";
    using Core = ChoosingCore;

    virtual ~CoreChoices() = default;
    // Returns the value for a choice; "usual" is the core's own. Choices have the names and values of the parameters by which users can
    // make them; each is asked for once.
    virtual std::int64_t choose(const char *parameter, std::int64_t usual) = 0;
};

// --- Trace units

class TracedCore {
public:
    virtual const char *getName() = 0;
    virtual std::uint32_t getNumber() = 0;
    virtual std::uint64_t getTime() = 0; // the count of the generic timer
    virtual void setOutput(unsigned number, bool isOn) = 0; // one of four signals

protected:
    ~TracedCore() = default;
};

// Records what a core does, which it has to learn from the core's trace sources. It is controlled by a frame of 1024 registers.
class TraceUnit {
public:
    static constexpr const char *interfaceName = "ETMv4RegistryInterface";
    using Core = TracedCore;
    enum Requester : std::uint32_t { Software = 1, Bus, SecureDebugger, NonSecureDebugger, RootDebugger, RealmDebugger };

    virtual ~TraceUnit() = default;
    // Accesses have 4 or 8 bytes. False refuses one: it is an error on the bus, and UNDEFINED for software.
    virtual bool read(unsigned word, unsigned bytes, std::uint64_t &value, Requester who) = 0;
    virtual bool write(unsigned word, unsigned bytes, std::uint64_t value, Requester who) = 0;
    virtual void inputChanged(unsigned /*number*/, bool /*isOn*/) {}
    // The platform resets the unit or, if isExternal is set, only the components that receive its trace.
    virtual void reset(bool /*isExternal*/) {}
};

// --- Fault injection

class FaultyCore {
public:
    virtual const char *getName() = 0;
    virtual std::uint32_t getNumber() = 0;
    // The interface that debuggers use (Debug/Oski.h). It lets the plug-in put faults into registers and memory, at breakpoints or at any
    // time.
    virtual zorvane::CAInterface &getDebugInterface() = 0;

protected:
    ~FaultyCore() = default;
};

class FaultInjector {
public:
    static constexpr const char *interfaceName = "QuiboPluginInterface";
    using Core = FaultyCore;

    virtual ~FaultInjector() = default;
};

// A plug-in, which creates an object for each core. It must outlive the simulation.
template <class Model>
class CorePlugin {
public:
    virtual Model *create(typename Model::Core &core) = 0;
    virtual void destroy(Model *model) = 0;

protected:
    ~CorePlugin() = default;
};

// Hands the plug-in to all cores that exist. False when there are none, or the plug-in is for another version of the library.
template <class Model>
bool registerPlugin(SimulationContext &context, CorePlugin<Model> &plugin)
{
    auto *const components = static_cast<ComponentRegistry *>(context.getInterfaceRegistry()->ObtainInterface(ComponentRegistry::interfaceName, 0, nullptr));
    zorvane::CAInterface *const registry = components ? components->findComponent(Model::interfaceName) : nullptr;
    zorvane::CAInterface *const loader = registry ? registry->ObtainInterface(Model::interfaceName, 0, nullptr) : nullptr;
    return loader && static_cast<FactoryPluginInterface<CorePlugin<Model>> *>(loader)->registerFactory(&plugin, pluginInterfaceHash, 11, 16, 26);
}

} // namespace kq
