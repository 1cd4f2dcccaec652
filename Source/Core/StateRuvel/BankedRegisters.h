#pragma once

#include <array>
#include <cstdint>
#include <functional>

// AArch32 processor modes, as in CPSR.M.
enum ProcessorMode : std::uint32_t {
    UserMode = 0x10,
    FiqMode = 0x11,
    IrqMode = 0x12,
    SupervisorMode = 0x13,
    MonitorMode = 0x16,
    AbortMode = 0x17,
    HypMode = 0x1A,
    UndefinedMode = 0x1B,
    SystemMode = 0x1F,
};

// The private registers of one mode while another mode runs, by architectural number.
struct ModeRegisterBlock {
    std::array<std::uint32_t, 17> words{};  // R0 to R14, nothing, SPSR
};

// The modes that share registers, and with them an SPSR.
enum class RegisterBank : std::uint32_t { User, Supervisor, Irq, Fiq, Abort, Undefined, Monitor, Hyp, None = 9 };

// One architecturally named register (R8_fiq, SP_svc, SPSR_und ...) and where its value is now.
struct RegisterRecord {
    static constexpr std::uint32_t noRegister = 62;

    const char *name = "";
    std::uint32_t identifier = noRegister;  // 20 to 61
    std::uint32_t number = 0;               // 0 to 14, 16 an SPSR, 18 ELR_hyp
    RegisterBank bank = RegisterBank::None;
    std::uint32_t *storage = nullptr;
    bool isWritten = false;                 // by AArch32 code that runs now, where that counts
};

// The AArch32 registers that modes keep copies of. The registers of the current mode live in the core
// state's own file, where translated code reads them; the copies of all other modes are parked here.
class BankedRegisters {
public:
    static constexpr std::uint32_t spsrNumber = 16;
    static constexpr std::uint32_t elrHypNumber = 18;

    // `live` is R0 to R14 of the current mode.
    explicit BankedRegisters(std::uint32_t *live);

    // Lays out the modes that the core has, with everything in User mode. `substitute` says as which
    // mode an encoding without one behaves; an answer that is no mode leaves it invalid.
    void configure(bool hasMonitor, bool hasHyp, const std::function<std::uint32_t(std::uint32_t)> &substitute = {});

    // Parks the old mode's registers and brings in the new one's.
    void switchMode(std::uint32_t oldMode, std::uint32_t newMode);

    bool isModeValid(std::uint32_t mode) const { return mode < 32 && modes[mode].valid; }
    RegisterBank bankOf(std::uint32_t mode) const { return modes[mode & 31].bank; }
    static std::uint32_t modeOf(RegisterBank bank);

    // The record of a mode's register: 0 to 14, 16 or 18; fresh when there is none.
    RegisterRecord &record(std::uint32_t mode, std::uint32_t number);
    // By identifier, 20 to 61.
    RegisterRecord &record(std::uint32_t identifier);
    // The record that an MRS or MSR (banked register) names.
    static std::uint32_t identifierOf(bool isSpsr, std::uint32_t sysm);

    std::uint32_t read(std::uint32_t mode, std::uint32_t number) { return *record(mode, number).storage; }

    std::uint32_t spsr = 0;         // of the current mode
    std::uint32_t elrHyp = 0;

    // Whether it counts for AArch64, later on, which registers AArch32 code has written. Whoever writes one of the current mode
    // marks it here; the marks go into the records when another mode comes.
    bool countsWrites = false;
    std::uint8_t written[15] = {};
    void collectWrites(std::uint32_t mode);
    void forgetWrites();

private:
    struct Mode {
        RegisterBank bank = RegisterBank::None;
        bool valid = false;
    };

    std::uint32_t &liveWord(std::uint32_t number) { return number == spsrNumber ? spsr : live[number]; }
    ModeRegisterBlock &blockOf(RegisterBank bank) { return blocks[static_cast<std::uint32_t>(bank)]; }
    RegisterRecord *&entry(RegisterBank bank, std::uint32_t number);
    void exchange(RegisterRecord &leaving, RegisterRecord &coming);

    std::uint32_t *live;
    std::array<ModeRegisterBlock, 8> blocks;
    std::array<Mode, 32> modes;
    std::array<RegisterRecord, 42> records;
    std::array<std::array<RegisterRecord *, 17>, 8> rows{};
    RegisterRecord none;
    std::uint32_t nowhere = 0;      // what accesses to a register that the core lacks read and write
};
