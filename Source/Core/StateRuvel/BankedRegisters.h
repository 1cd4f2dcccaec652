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

// The registers of one mode while another mode runs, by architectural number.
struct ModeRegisterBlock {
    std::array<std::uint32_t, 17> words{};  // R0 to R14, one that isn't used, SPSR
};

// Modes by the copies of registers that they use: User and System mode share theirs.
enum class RegisterBank : std::uint32_t { User, Supervisor, Irq, Fiq, Abort, Undefined, Monitor, Hyp, None = 9 };

// An AArch32 register with a name of its own (R8_fiq, SP_svc, SPSR_und ...) and where its value is now.
struct RegisterRecord {
    static constexpr std::uint32_t noRegister = 62;

    const char *name = "";
    std::uint32_t identifier = noRegister;  // 20 to 61
    std::uint32_t number = 0;               // 0 to 14; 16 for an SPSR, 18 for ELR_hyp
    RegisterBank bank = RegisterBank::None;
    std::uint32_t *storage = nullptr;
    bool isWritten = false;                 // AArch32 code has written it; only kept if BankedRegisters::countsWrites is set
};

// The copies of AArch32 registers that modes have. The current mode's registers are in the core state, where translated code uses them;
// those of all other modes are kept here.
class BankedRegisters {
public:
    static constexpr std::uint32_t spsrNumber = 16;
    static constexpr std::uint32_t elrHypNumber = 18;

    // "live" points to R0 to R14 of the current mode.
    explicit BankedRegisters(std::uint32_t *live);

    // Sets the modes that the core has, and begins in User mode. "substituteMode" returns the mode that an undefined encoding behaves like;
    // if it returns none that exists, the encoding is invalid.
    void configure(bool hasMonitor, bool hasHyp, const std::function<std::uint32_t(std::uint32_t)> &substituteMode = {});

    // Saves the old mode's registers here, and loads the new mode's.
    void switchMode(std::uint32_t oldMode, std::uint32_t newMode);

    bool isModeValid(std::uint32_t mode) const { return mode < 32 && modes[mode].valid; }
    RegisterBank bankOf(std::uint32_t mode) const { return modes[mode & 31].bank; }
    static std::uint32_t modeOf(RegisterBank bank);

    // The record of a mode's register: 0 to 14, 16 or 18. An empty record if the mode lacks it.
    RegisterRecord &record(std::uint32_t mode, std::uint32_t number);
    // By identifier, 20 to 61.
    RegisterRecord &record(std::uint32_t identifier);
    // The identifier of the register that an MRS or MSR (banked register) names.
    static std::uint32_t identifierOf(bool isSpsr, std::uint32_t sysm);

    std::uint32_t read(std::uint32_t mode, std::uint32_t number) { return *record(mode, number).storage; }

    std::uint32_t spsr = 0;         // of the current mode
    std::uint32_t elrHyp = 0;

    // Whether it matters to AArch64, after an exception, which registers AArch32 code has written. Writes to registers of the current mode
    // are then marked in "written"; the marks are moved to the records when the mode changes.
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
    std::uint32_t nowhere = 0;      // for accesses to a register that the core lacks
};
