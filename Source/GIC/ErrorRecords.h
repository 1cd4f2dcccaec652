#pragma once

#include "Bus/RegisterFrame.h"
#include "GIC/RegisterBlock.h"
#include "GIC/UnitMonitor.h"
#include "RAS/ErrorRecord.h"

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace cp {
class SerializationInterface;
}
namespace kq {
class ParameterMap;
}

namespace GICv3 {

// Errors of software, by their number in a record (IERR). Messages are those of devices (LPIs).
enum class SoftwareError : std::uint8_t {
    AccessWhilePoweredDown = 1,
    PowerDownWhileAwake = 2,
    AccessWithOtherRouting = 3,
    PropertiesInUse = 4,
    PendingTableInUse = 5,
    MessagesStayOn = 6,
    ChangeWhileFallingAsleep = 7,
    SleepBeforeProcessor = 8,
    SleepWithGroupsOn = 9,
    ControlInUse = 10,
    SGIWithoutTarget = 16,
    InterruptOfNobody = 24,
    WrongSharedInterrupt = 25,
    NoDestination = 26,
    NobodyTakesPart = 27,
    EndOfInactive = 29,
    ChipIsOffline = 30,
    SetWrongMessage = 40,
    ClearWrongMessage = 41,
    InvalidateWrongMessage = 42,
    SetWhileOff = 43,
    ClearWhileOff = 44,
    InvalidateWhileOff = 45,
    PropertiesUnreadable = 64, // these three: memory has refused an access
    PendingTableUnreadable = 68,
    PendingTableUnwritable = 69,
};

// The interrupt controller's error records. A record keeps the first error until software clears it.
class ErrorRecords {
public:
    static constexpr std::uint64_t frameSize = 0x10000;

    explicit ErrorRecords(const kq::ParameterMap &parameters);

    void reset();
    void serialize(cp::SerializationInterface &serializer);
    // Enters an error of software in the first record, with the information in MISC0.
    void report(SoftwareError error, std::optional<std::uint64_t> information);
    // An access to a register that doesn't exist or doesn't allow it
    void reportRefusal(std::uint32_t offset, unsigned bytes, bool isWrite);
    // Enters a failed command of any translation service in the first service's record. "error" holds the command's number and the cause.
    // hasOwnCode: the command is unreadable or unknown, or names a core that is missing or has messages off. IERR is 1 then, otherwise 0.
    void reportCommand(bool hasOwnCode, std::uint32_t error);
    // Whether Non-secure software may access the records (GICD_SAC).
    void setOpen(bool toNonSecure) { isOpenToNonSecure = toNonSecure; }
    bool isOpen() const { return isOpenToNonSecure; }

    qx::RegisterFrame<ErrorRecords> &getRegisters() { return frame; }
    UnitMonitor &getMonitor() { return monitor; }

private:
    static std::span<const qx::FrameRow<ErrorRecords>> registerRows();
    std::uint64_t readStates() const;
    void writeStatus(std::uint64_t value, const qx::RegisterAccess &access);
    void enter(ras::Record &record, unsigned code, std::optional<std::uint64_t> information, std::optional<std::uint64_t> address = {});

    const std::uint64_t features; // of all records
    const unsigned shownCount;    // the number of records in ERRDEVID, which can be lower than the real one
    std::uint64_t control = 0;
    std::vector<ras::Record> records;
    const bool startsOpen;
    bool isOpenToNonSecure = startsOpen;

    Identification identification;
    UnitMonitor monitor;
    qx::RegisterFrame<ErrorRecords> frame;
};

}
