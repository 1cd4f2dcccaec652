#pragma once

#include "Bus/RegisterFrame.h"
#include "Framework/EventSource.h"

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

class CoreStateM;
namespace kq {
class ComponentTrace;
}
namespace qx {
struct MemoryAttributes;
struct TransactionRecord;
}

// Tells trace tools of accesses to the registers of an M-profile core, and of changes (SYSREG_UPDATE32). Registers in memory are identified
// by their offset from 0xE0000000, those that instructions name by 4 times their number, plus 1.
class RegisterTraceM final : public qx::FrameObserver {
public:
    explicit RegisterTraceM(CoreStateM &core);
    void registerTraceSources(kq::ComponentTrace &registry);
    // Called once all registers are defined.
    void nameRegisters();

    static constexpr std::uint32_t predicates = 0xF0000010; // stands for VPR, whose changes the vector unit reports itself

    // The outcome of a write
    enum Answer : std::uint32_t { Done, Unprivileged, OtherState, ReadOnly, NotAllowed, Ignored, Absent };

    // --- Registers in memory. A Non-secure copy is identified by the offset at which Secure code finds it.
    void onAccess(const qx::FrameEvent &event) override;
    bool comparesValues() const override { return isWriteTraced; }
    // A write that was refused before it reached the register, and a read that found zero instead of the register
    void refused(std::uint32_t offset, std::uint32_t value, std::uint8_t security, Answer answer);
    void hidden(std::uint32_t offset, std::uint8_t security);
    void busAccessed(bool isWrite, std::uint64_t address, const qx::TransactionRecord &record, const qx::MemoryAttributes *attributes, bool isDone);

    // --- Registers that MRS, MSR and CPS name. Bit 7 marks a Non-secure one.
    void specialRead(std::uint32_t number, std::uint32_t value);
    std::uint8_t isReadTraced = false; // translated code reads some registers without a call while this is 0
    void specialWritten(std::uint32_t number, std::uint32_t value, std::uint32_t newValue, Answer answer);
    bool hearsWrites() const; // whether a tool wants to know of writes or of changes

    // Reports all registers whose values have changed since the last call.
    void lookForChanges();
    // The same if a floating-point instruction has changed how CONTROL and FPCCR show the use of its unit.
    void lookAtFloatingPointUse();
    void rememberValues();
    // The stack pointer has been reported like the general registers: its new value isn't reported again. "state": 0 Secure, 1 Non-secure.
    void stackPointerTold(std::uint32_t state, bool isOfProcess, std::uint32_t value);

private:
    struct Known {
        std::uint32_t id, value;
    };
    std::uint32_t valueOf(std::uint32_t id) const;
    std::uint32_t currentFloatingPointUse() const;
    // The register that a security state has at an offset; none if there is no register
    std::optional<std::uint32_t> registerAt(std::uint32_t offset, std::uint8_t security) const;
    void addName(std::uint32_t id, std::string name, bool isWatched);

    CoreStateM &core;
    kq::EventSourceBase reads, writes, busReads, busWrites;
    std::uint8_t isWriteTraced = 0;
    std::map<std::uint32_t, std::string> names; // the sources refer to them
    std::vector<Known> watched;
    std::uint32_t floatingPointUse = 0; // at the last call
};
