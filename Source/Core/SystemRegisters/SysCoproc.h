#pragma once

#include "Core/SystemRegisters/Cp15Registers.h"
#include "Core/SystemRegisters/SystemRegister.h"
#include "Platform/HostCall.h"

#include <map>
#include <memory>

class CGLabel;
class CodeGen;
class CoreState;
struct HostRegister;
namespace kq {
class ComponentTrace;
}

// What the code generator has done for a system-register access.
enum class AccessEmission : std::uint32_t {
    Emitted = 0xFFE,
    EmittedContextChanging = 0x80000FFE, // translated code depends on the register: the block must end
    NotHandled = 0x10000,                // there is no such register
};

// The system registers of one core, found by encoding: those of AArch64 here, those of AArch32 in the base. The register
// tables of the core's model fill it.
class SysCoproc : public Cp15Registers {
public:
    SysCoproc();
    ~SysCoproc() override;

    void attachCore(CoreState &core);
    // Called once the register tables are complete, so that trace sources know the registers' names.
    void publishTraceSources(kq::ComponentTrace &registry);
    // Called again when registers have been added since.
    void nameRegisters();
    void setPhysicalNames(RegisterAccessTraces::PhysicalNames which) { traces.physicalNames = which; }

    // Rules for registers that inputs of the core (CP15SDISABLE) forbid Secure software to write.
    std::unique_ptr<SystemRegisterAccessControl> secureLock, secureLock2;

    // --- Registers, by the key of SysRegEncoding
    // The first definition of a key wins: returns the register that the key has afterwards.
    RuvelSystemRegister &addRuvelRegister(std::string name, std::string description, std::uint32_t key,
                                          std::shared_ptr<RuvelSystemRegister> reg);
    // Answers for the IMPLEMENTATION DEFINED encodings (CRn 11 and 15) that have no register.
    void setImplementationDefinedRegister(std::shared_ptr<RuvelSystemRegister> reg) { implementationDefined = std::move(reg); }
    // The same for encodings that are reserved for identification registers.
    void setReservedIdentification(std::shared_ptr<RuvelSystemRegister> reg) { reservedIdentification = std::move(reg); }
    // Null when there is no such register.
    RuvelSystemRegister *findRuvelRegister(std::uint32_t key) const;
    // The new register takes over the old one's name, description and fields, and the old one is returned. The key must have a register.
    std::shared_ptr<RuvelSystemRegister> replaceRuvelRegister(std::uint32_t key, std::shared_ptr<RuvelSystemRegister> reg);
    template <class Visit> // void(std::uint32_t key, RuvelSystemRegister &), in the order of the keys
    void forEachRuvelRegister(Visit visit) const
    {
        for (auto &[key, reg] : registers)
            visit(key, *reg);
    }

    std::size_t countRegisters() const { return registers.size() + countAArch32Registers(); }

    // Saves the registers that keep their values themselves.
    void serialize(cp::SerializationInterface &serializer);

    // --- Accesses at run time. Without a register, an access has no effect, and a check gives Undefined.
    AccessOutcome readRuvelRegister(std::uint32_t key, std::uint64_t &value);
    AccessOutcome writeRuvelRegister(std::uint32_t key, std::uint64_t value);
    AccessOutcome checkSystemRegisterAccess(std::uint32_t key, bool isRead);
    AccessOutcome checkSystemRegisterAccess(std::uint32_t key, bool isRead, bool nonSecure, unsigned level);
    // Accesses by debuggers, which no rule checks.
    bool debugReadRegister(std::uint32_t key, std::uint64_t &value);
    bool debugWriteRegister(std::uint32_t key, std::uint64_t value);

    // --- Code for accesses. It leaves the outcome in ecx: 0 when the access is allowed.
    AccessEmission emitSystemRegisterCheck(CodeGen &, bool isRead, std::uint32_t key);
    // The same without a call, for registers whose rules only depend on bits of the core's state. The code tests these, and jumps to the
    // label if one may forbid the access: the check above then decides. False for other registers.
    bool emitQuickCheck(CodeGen &, bool isRead, std::uint32_t key, CGLabel &objected) const;
    AccessEmission emitSystemRegisterRead(CodeGen &, HostRegister to, std::uint32_t key);
    // A read without a call, for registers that only keep a value. The code jumps to the label while a trace tool or debugger watches
    // reads. False for other registers.
    bool emitQuietRead(CodeGen &, HostRegister to, std::uint32_t key, CGLabel &heard);
    AccessEmission emitSystemRegisterWrite(CodeGen &, HostRegister from, std::uint32_t key);
    std::optional<MemoryEffect> getMemoryEffect(std::uint32_t key) const;
    // Generates a jump to the label that is taken while a trace tool or debugger watches such accesses.
    void emitListenerCheck(CodeGen &, bool isRead, CGLabel &heard) const;
    bool isContextChanging(std::uint32_t key) const;
    // Report accesses to registers that translated code reads and writes in the core's state itself. It only calls them while one of the
    // flags below is set.
    void reportSpecialRead(std::uint32_t key, std::uint64_t value);
    void reportSpecialWrite(std::uint32_t key, std::uint64_t value);
    std::uint8_t areReadsTraced = 0, areWritesTraced = 0;

private:
    // The register that answers an access, including those that stand for many encodings.
    RuvelSystemRegister *registerFor(std::uint32_t key) const;
    static std::uint32_t QUORIN_HOST_CALL readByCode(SysCoproc *, RuvelSystemRegister *, std::uint64_t *value, std::uint32_t key);
    static std::uint32_t QUORIN_HOST_CALL writeByCode(SysCoproc *, RuvelSystemRegister *, std::uint64_t value, std::uint32_t key);

    CoreState *core = nullptr;
    std::map<std::uint32_t, std::shared_ptr<RuvelSystemRegister>> registers;
    std::vector<std::shared_ptr<RuvelSystemRegister>> defined; // for checkpoints, which also save those that have been replaced
    std::shared_ptr<RuvelSystemRegister> implementationDefined, reservedIdentification;
};
