#pragma once

#include "Core/CoreUnit.h"
#include "Core/Performance/RegisterUpdates.h"
#include "Core/SystemRegisters/AccessControl.h"

#include <array>
#include <cstdint>
#include <memory>

class CoreStateRuvel;
class PerformanceMonitors;

// Records the last branches of a 64-bit core, for profilers in its guest. Translated code reports branches only while they are recorded
// (CoreState::recordsBranches); exceptions and their returns are always reported.
class BranchRecords final : public CoreUnit {
public:
    explicit BranchRecords(CoreStateRuvel &core);

    void reset(bool powerOn) override;
    void contextChanged() override;
    void defineRegisters(const RegisterUnits &units) override;
    void serialize(cp::SerializationInterface &serializer) override;

    // The kind consists of flags of CoreState::BranchKind.
    void branchTaken(std::uint64_t source, std::uint64_t target, std::uint32_t kind);
    // Called before the core changes its state for an exception, and after that.
    void exceptionBegins();
    void exceptionTaken(std::uint64_t source, std::uint64_t target, std::uint32_t vector);
    void exceptionReturned(std::uint64_t source, std::uint64_t target);
    // An external debugger has halted the core at an address, or restarts it there.
    void halted(std::uint64_t address);
    void restarted(std::uint64_t address);
    // Whether recording pauses when an event counter of the guest, or of its hypervisor, overflows.
    bool stopsAtOverflow(bool isHypervisor) const;
    // The core has left a transaction without committing it.
    void transactionFailed();

    // --- Registers
    std::uint64_t identification() const { return 0x5000 | size; }
    std::uint64_t getControl(std::uint32_t level) const { return written.controls[level]; }
    void setControl(std::uint64_t value, std::uint32_t level);
    std::uint64_t getFunction() const { return written.function; }
    void setFunction(std::uint64_t value);
    std::uint64_t timestamp = 0;
    std::uint64_t getInjectedInformation() const { return injectedInformation; }
    void setInjectedInformation(std::uint64_t value);
    std::uint64_t injectedSource = 0, injectedTarget = 0;
    // Records of the selected bank, the newest first.
    std::uint64_t information(std::uint32_t index) const;
    std::uint64_t source(std::uint32_t index) const;
    std::uint64_t target(std::uint32_t index) const;
    void inject();
    void invalidate() { records = {}; }

    // MDCR_EL3 decides who may use the registers.
    const std::unique_ptr<SystemRegisterAccessControl> access;

private:
    enum Type : std::uint32_t {
        Direct = 0, Indirect = 1, DirectCall = 2, IndirectCall = 3, Return = 5, ExceptionReturn = 7, Conditional = 8,
        Halt = 33, Call = 34, Trap = 35, SError = 36, InstructionDebug = 38, DataDebug = 39, Alignment = 42, InstructionFault = 43,
        DataFault = 44, Irq = 46, Fiq = 47, Restart = 57,
    };
    enum Valid : std::uint32_t { TargetOnly = 1, SourceOnly = 2, Both = 3 };

    struct Record {
        std::uint64_t information = 0, source = 0, target = 0;
    };

    static Type typeOf(std::uint64_t syndrome);
    bool isRecordable(Type type) const;
    bool isExceptionRecordable(Type type) const;
    void add(Type type, Valid valid, std::uint64_t source, std::uint64_t target);
    void insert(const Record &record);
    std::uint64_t takeCycleCount();
    const Record *find(std::uint32_t index) const;
    void pause();
    void changeFunction(std::uint64_t flag, bool isSet); // a change of BRBFCR_EL1 by the unit itself

    CoreStateRuvel &core;
    PerformanceMonitors *monitor = nullptr;
    const std::uint32_t size;
    const RegisterUpdates updates;
    std::array<Record, 64> records;
    std::uint32_t next = 0; // index of the record that is written next
    struct Settings {
        std::array<std::uint64_t, 3> controls{}; // BRBCR_EL1 and BRBCR_EL2, by level
        std::uint64_t function = 0;              // BRBFCR_EL1
    };
    Settings settings, written; // written: software's last values, which may not have taken effect yet
    std::uint64_t injectedInformation = 0;
    std::uint64_t cyclesSeen = 0;
    bool countsCycles = false, cyclesUnknown = true;
    bool isProhibited = true, wasProhibited = true;
    bool recordsReturn = false; // whether an exception return is recorded, as decided at the exception level that it leaves
};
