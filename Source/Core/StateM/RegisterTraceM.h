#pragma once

#include "Bus/RegisterFrame.h"
#include "Framework/EventSource.h"

#include <cstdint>
#include <deque>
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

// What trace tools hear of the registers of an M-profile core. Those in memory are known by their offsets from 0xE0000000, those
// that instructions name by number x 4 + 1.
class RegisterTraceM final : public qx::FrameObserver {
public:
    explicit RegisterTraceM(CoreStateM &core);
    void registerTraceSources(kq::ComponentTrace &registry);
    // Once all registers are there.
    void nameRegisters();

    static constexpr std::uint32_t predicates = 0xF0000010; // VPR, which the vector unit tells of itself

    // How a write ends
    enum Answer : std::uint32_t { Done, Unprivileged, OtherState, ReadOnly, NotAllowed, Ignored, Absent };

    // --- Registers in memory. Those of the Non-secure state follow those of the Secure one.
    void onAccess(const qx::FrameEvent &event) override;
    bool comparesValues() const override { return isWriteTraced; }
    // What has never reached the register
    void refused(std::uint32_t offset, std::uint32_t value, std::uint8_t security, Answer answer);
    void busAccessed(bool isWrite, std::uint64_t address, const qx::TransactionRecord &record, const qx::MemoryAttributes *attributes, bool isDone);

    // --- Those that MRS, MSR and CPS name, with bit 7 for one of the Non-secure state
    void specialRead(std::uint32_t number, std::uint32_t value);
    std::uint8_t isReadTraced = false;
    void specialWritten(std::uint32_t number, std::uint32_t value, std::uint32_t newValue, Answer answer);
    bool hearsWrites() const; // else nobody needs to be told

    // Reports registers whose values have changed since the last look, whatever changed them.
    void lookForChanges();
    // The same where instructions may have begun or ended the use of floating point: CONTROL has bits for that.
    void lookAtFloatingPoint();
    void rememberValues();
    // As one of the registers that every instruction may change
    void stackPointerTold(std::uint32_t state, bool isOfProcess, std::uint32_t value);

private:
    struct Known {
        std::uint32_t id, value;
    };
    std::uint32_t valueOf(std::uint32_t id) const;
    void addName(std::uint32_t id, std::string name, bool isWatched);

    CoreStateM &core;
    kq::EventSourceBase reads, writes, busReads, busWrites;
    std::uint8_t isWriteTraced = 0;
    std::deque<std::string> names; // the sources refer to them
    std::vector<Known> watched;
    std::uint32_t floatingPointUse = 0; // when they were last looked at
};
