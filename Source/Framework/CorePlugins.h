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
// which hands over a plug-in of one of the kinds below with kq::registerPlugin(). Each core asks that for a model of its own.
namespace kq {

// The numbers of instruction sets
enum : std::uint8_t { A32Set, T32Set, A64Set = 4 };

// What a core offers to models of its time. That only passes differently for cores that have a time of their own
// (KORVEX_DISABLE_TA=0); models hear of all events anyway.
class TimedCore {
public:
    virtual const char *getName() = 0;
    virtual std::uint32_t getNumber() = 0; // in its cluster
    // Time that passes besides that of the instructions themselves, in cycles of the core's clock.
    virtual void spend(double cycles) = 0;
    // The same since a branch went another way than predicted, which trace tools and performance monitors learn, too.
    virtual void mispredicted(std::uint64_t pc, double cycles) = 0;
    // Brings the line with this address into caches, where their state is modelled.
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

// --- Models of time

// Says how long each instruction takes, whatever happens around it. It is asked once, when the instruction is translated.
class CycleModel {
public:
    static constexpr const char *interfaceName = "CPIPluginInterface";
    using Core = TimedCore;

    virtual ~CycleModel() = default;
    virtual double getCycles(std::uint32_t instructionSet, std::uint64_t opcode) = 0;
};

// Takes the place of a CycleModel: each instruction takes the minimum, and what the model spends when it is executed.
class PipelineModel {
public:
    static constexpr const char *interfaceName = "PipelineModelPluginInterface";
    using Core = TimedCore;

    virtual ~PipelineModel() = default;
    virtual double getMinimumCycles() = 0; // more than none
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

// What becomes of an access to a register.
enum class RegisterAccess : std::uint8_t { Allowed, Ignored, Undefined, TrappedToEL1, TrappedToEL2, TrappedToEL3 };

// Decides about each access of software, after the rules that the core has for the register.
class RegisterRule {
public:
    virtual ~RegisterRule() = default;
    virtual RegisterAccess check(bool /*isWrite*/, bool /*nonSecure*/, unsigned /*level*/) { return RegisterAccess::Allowed; }
};

// What AArch64 software reads with MRS and writes with MSR, and AArch32 software as a coprocessor's register.
class ExtensionRegister : public RegisterRule {
public:
    virtual std::uint64_t read() = 0;
    // False when the value is refused: the instruction is UNDEFINED.
    virtual bool write(std::uint64_t value) = 0;
    // A debugger's accesses, without side effects
    virtual std::uint64_t debugRead() { return read(); }
    virtual bool debugWrite(std::uint64_t value) { return write(value); }
    // What the handler of a trapped MSR or MRS finds in ESR_ELx; usually that it was one.
    virtual std::uint32_t trapSyndrome(unsigned /*transferRegister*/, bool /*isRead*/, std::uint32_t usual) { return usual; }
};

struct ExtensionRegisterName {
    const char *name;
    std::uint8_t op0, op1, crn, crm, op2;
    std::uint8_t lowestLevel; // that may use it
    // Where a guest hypervisor finds it instead (HCR_EL2.NV2): so far behind VNCR_EL2, and with which HCR_EL2.NV1.
    enum : std::int32_t { NotInMemory = -1 };
    std::int32_t memoryOffset = NotInMemory;
    enum class Nested : std::uint8_t { WithoutNV1, WithNV1, Always } nested = Nested::Always;
};

// MRC and MCR, or for 64 bits MRRC and MCRR, which have neither CRn nor opc2. Coprocessor 14 or 15.
struct CoprocessorRegisterName {
    const char *name;
    std::uint8_t crn, opc1, crm, opc2;
    std::uint8_t lowestLevel;
    std::uint8_t coprocessor = 15;
    std::uint8_t bits = 32;
    enum class Copy : std::uint8_t { Both, Secure, NonSecure } copy = Copy::Both; // the other one stays as it is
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
    // Some are to stay without the Scalable Vector Extension, whoever would add it.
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
    // A word of the program; 0 where there is none.
    virtual std::uint32_t readProgram(std::uint64_t address) = 0;
    // False when that can't be; standard error says why. The register must live as long as the extension.
    virtual bool addRegister(const ExtensionRegisterName &name, ExtensionRegister &reg) = 0;
    virtual bool addCoprocessorRegister(const CoprocessorRegisterName &name, ExtensionRegister &reg) = 0;
    // False when the core has no such register.
    virtual bool interceptRegister(const ExtensionRegisterName &name, RegisterInterceptor &interceptor) = 0;
    virtual bool interceptCoprocessorRegister(const CoprocessorRegisterName &name, RegisterInterceptor &interceptor) = 0;
    // What one of the core's own rules says, for registers that are to follow it: "cp15sdisable" and "cp15sdisable2", which lock
    // Secure registers, and "HFGR_ICC_IGRPENn_EL1", "HFGR_nSMPRI_EL1" and "HFGR_nTPIDR2_EL0" of fine-grained traps.
    virtual RegisterAccess ask(const char *rule, bool isWrite, bool nonSecure, unsigned level) = 0;
    // The core asks again whether a barrier is complete.
    virtual void wake() = 0;
    // Others come as far as the core is before its next instruction. They have done so before an instruction or a register of the extension, so that
    // they see in time what these do.
    virtual void synchronize() = 0;

protected:
    ~ExtensibleCore() = default;
};

// What is to be signed: a pointer, or for PACGA any value.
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
    // An instruction that the core would call undefined, or one of a coprocessor that an M-profile core doesn't have. False: it
    // remains one.
    virtual bool execute(const Instruction &) { return false; }
    // Whether execute() knows such an instruction. It is asked about those with a condition, once they are translated: what nobody
    // knows can be undefined even where it is skipped.
    virtual bool knows(const Instruction &) { return true; }
    // How many bytes it has. More than the core reads at once hold operands: the program goes on behind them.
    virtual std::uint32_t getSize(const Instruction &instruction) { return instruction.size; }
    // Whether the extension wants to execute an instruction that the core has. It is asked about each, once it is translated.
    virtual bool replaces(const Instruction &) { return false; }
    // Whether the extension wants to execute an A64 instruction that a debugger gives the halted core. It isn't in memory.
    virtual bool worksInDebugState(const Instruction &) { return false; }
    // The instruction as text, for debuggers and traces. It is asked about all that they show; false leaves it to the core.
    virtual bool disassemble(const Instruction &, char * /*text*/, std::size_t /*size*/) { return false; }
    // The code by which software knows its own pointers; false leaves it to the core's algorithm.
    virtual bool sign(const Signature &, std::uint64_t & /*code*/) { return false; }
    // Whether all has been done that a DSB waits for. Else the core sleeps until it is woken.
    virtual bool completesBarrier() { return true; }
    // The core has done more than its power allows, and is to become slower for a while.
    virtual void throttle() {}
};

// --- What the architecture leaves open

class ChoosingCore {
public:
    virtual const char *getName() = 0;
    virtual std::uint32_t getNumber() = 0;

protected:
    ~ChoosingCore() = default;
};

// The last plug-in of this kind counts also for cores that are made later.
class CoreChoices {
public:
    static constexpr const char *interfaceName = "UnpredictablePolicyInterface";
    using Core = ChoosingCore;

    virtual ~CoreChoices() = default;
    // Choices have the names and the values of the parameters that make them; each is asked for once.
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

// Records what a core does, as its registers say: a frame of 1024 words. How it learns what the core does is its own business;
// trace sources tell it.
class TraceUnit {
public:
    static constexpr const char *interfaceName = "ETMv4RegistryInterface";
    using Core = TracedCore;
    enum Requester : std::uint32_t { Software = 1, Bus, SecureDebugger, NonSecureDebugger, RootDebugger, RealmDebugger };

    virtual ~TraceUnit() = default;
    // False refuses the access, which is an error on the bus, and UNDEFINED for software. Of 4 or 8 bytes.
    virtual bool read(unsigned word, unsigned bytes, std::uint64_t &value, Requester who) = 0;
    virtual bool write(unsigned word, unsigned bytes, std::uint64_t value, Requester who) = 0;
    virtual void inputChanged(unsigned /*number*/, bool /*isOn*/) {}
    // The platform resets the unit, or only what takes its trace.
    virtual void reset(bool /*isExternal*/) {}
};

// --- Faults

class FaultyCore {
public:
    virtual const char *getName() = 0;
    virtual std::uint32_t getNumber() = 0;
    // As debuggers have it (Debug/Oski.h): by it faults get into registers and memory, at breakpoints or whenever it is time.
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

// Makes models of one kind. It must outlive the simulation.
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
