#pragma once

#include "Bus/Bus.h"
#include "Bus/BusSlave.h"
#include "Framework/Component.h"
#include "Framework/ComponentTrace.h"
#include "Framework/Signal.h"
#include "Framework/TraceSource.h"

#include <array>
#include <cstdint>
#include <optional>
#include <string>

namespace cp {
class SerializationInterface;
}

namespace GICv3 {

// Reports hardware faults in the blocks of an interrupt controller, for systems with functional safety. Safety mechanisms in the
// blocks detect errors, which software reads here, in one record for each block. Software can switch mechanisms off, and inject
// errors to test them. Before each write it has to write the key, even if the last write was refused; debuggers needn't. Ports:
//     APB_port                       registers
//     reset, cold_reset_in           act when set and again when cleared. Both lock the registers and stop pings; the second also clears all errors.
//     fmu_fault_int                  set while a record has an error, if software has enabled this interrupt for the record
//     fmu_error_int                  the same for errors that weren't corrected
class FaultManagementUnit final : public kq::Component {
public:
    static constexpr unsigned blockCount = 44; // 4 for the controller itself, 8 translation services and 32 cores
    static constexpr std::uint8_t key = 0xBE;

    FaultManagementUnit(const std::string &instanceName, kq::SimulationContext *context, unsigned services, unsigned cores);

    void serialize(cp::SerializationInterface &serializer);

private:
    enum class Reason : std::uint32_t { // numbers that trace tools know; BlockIsOff is never used, as blocks are always on
        NonSecure, NotAWord, SeveralBeats, Locked, Reserved, NoSuchRecord, ReadOnly, NoSuchBlock, NoSuchMechanism, WriteOnly, MechanismIsOff, BlockIsOff, MechanismIsFixed,
    };
    enum class Lock : std::uint32_t { Locked, OtherHalfOnly, Unlocked };
    using Refusal = std::optional<Reason>;
    struct Register;
    struct Request {
        std::uint32_t offset;
        unsigned bytes;
        std::uint8_t *data;
        bool isRead, isNonSecure, isDebugger;
    };
    struct Record {
        std::uint32_t features = 0, control = 0, status = 0, block = 0; // block: which one hasn't answered a ping; always 0, as all answer
    };
    // An output that is set while any record requests it.
    struct Interrupt {
        Interrupt(const char *source, const char *description);

        std::uint64_t records = 0;
        kq::Signal output;
        trace_source_t<std::uint32_t, bool, bool, bool, std::uint64_t> change;
    };

    static const Register *findRegister(std::uint32_t offset);
    static std::string describe(const Register &reg, std::uint32_t value);

    void restart(kq::Signal::State);
    void restartCold(kq::Signal::State);
    template <class Transaction, bool isDebugger>
    qx::Tx_Result access(Transaction transaction);
    void readWord(const Request &request, std::uint32_t offset, std::uint8_t *data);
    void writeWord(const Request &request, std::uint32_t offset, std::uint8_t *data);
    void refuse(const Request &request, Reason reason);
    Refusal read(std::uint32_t offset, std::uint32_t &value);
    Refusal write(std::uint32_t offset, std::uint32_t value);
    void logRead(const Register &reg, std::uint32_t offset, std::uint32_t value);
    void logWrite(const Register &reg, std::uint32_t offset, std::uint32_t written, std::uint32_t after, const std::string &warnings = {});

    bool isPresent(unsigned block) const { return block < blockCount && presentBlocks >> block & 1; }
    std::uint32_t readStates() const; // which of the first 32 records have an error, a bit for each
    // Clears an error if software writes ones to all of its status bits that are set; otherwise nothing changes.
    void writeStatus(const Register &reg, std::uint32_t offset, std::uint32_t ones);
    // Has one block answer, if it exists. Returns warnings for the trace source of writes.
    std::string ping(std::uint32_t value);
    Refusal enableMechanism(std::uint32_t value);
    Refusal injectError(std::uint32_t value);
    void raise(unsigned record, unsigned mechanism, bool isCorrected);
    void updateInterrupts(unsigned record);
    static void request(Interrupt &interrupt, unsigned record, bool wanted);

    qx::BusSlave slave;
    qx::Device device;
    kq::Signal reset, coldReset;
    kq::ComponentTrace traces;

    const std::uint64_t presentBlocks;
    std::array<Record, blockCount> records;
    std::array<std::uint32_t, blockCount> enabled; // safety mechanisms of each block, a bit for each
    Interrupt faults, errors;
    Lock lock = Lock::Locked;
    std::uint32_t otherHalf = 0; // offset of the word that belongs to the one that was written last
    std::uint32_t pingControl = 0, pingNow = 0; // regular pings are only switched on and off: all blocks would answer
    std::uint64_t pingMask = 0;

    trace_source_t<bool, std::uint64_t, std::uint32_t> wordRead;
    trace_source_t<bool, std::uint64_t, std::uint32_t, Lock, Lock> wordWritten;
    trace_source_t<bool, bool, bool, std::uint64_t, std::uint32_t, std::uint32_t, Reason, kq::size_and_pointer<4096>> refused;
    trace_source_t<std::uint8_t, std::uint32_t, trace_fixed_length_string<1200>> registerRead;
    trace_source_t<std::uint8_t, std::uint32_t, std::uint32_t, trace_fixed_length_string<2200>> registerWritten;
    trace_source_t<std::uint32_t, bool, bool, bool, std::uint32_t, std::uint32_t, bool, bool, std::uint32_t, std::uint32_t> errorRaised;
    trace_source_t<std::uint32_t, std::uint32_t, bool, std::uint32_t> mechanismSwitched;
    trace_source_t<std::uint32_t, bool> blockPower; // never fired: blocks are always on
    trace_source_t<std::uint32_t, std::uint32_t, std::uint32_t, bool, bool, bool, bool> injectionRefused;
};

}
