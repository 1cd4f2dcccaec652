/*
 * Keeps the register copies of AArch32 modes that aren't running and swaps them with the live
 * words when the mode changes. A row for each bank leads from a register number to a record, whose
 * storage pointer says where the value is at the moment: in the live words, in the bank's own
 * block or in a dummy word. exchange moves pointers together with values, so lookups don't depend
 * on which mode runs. configure has to come first, since it fills the mode table and the row
 * entries that switchMode dereferences. The records point into the object itself.
 */
#include "Core/StateRuvel/BankedRegisters.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace {

// Indexed by RegisterBank, so the order has to be that of the enumeration: Fiq is 3 and finds
// FiqMode. None is 9 and has no entry here.
constexpr std::uint32_t bankModes[] = {
    UserMode, SupervisorMode, IrqMode, FiqMode, AbortMode, UndefinedMode, MonitorMode, HypMode,
};

struct NamedRegister {
    const char *name;
    RegisterBank bank;
    std::uint32_t number;
};

// In the order of their identifiers, which begin at 20
constexpr NamedRegister namedRegisters[] = {
    {"R0_usr", RegisterBank::User, 0},
    {"R1_usr", RegisterBank::User, 1},
    {"R2_usr", RegisterBank::User, 2},
    {"R3_usr", RegisterBank::User, 3},
    {"R4_usr", RegisterBank::User, 4},
    {"R5_usr", RegisterBank::User, 5},
    {"R6_usr", RegisterBank::User, 6},
    {"R7_usr", RegisterBank::User, 7},
    {"R8_usr", RegisterBank::User, 8},
    {"R9_usr", RegisterBank::User, 9},
    {"R10_usr", RegisterBank::User, 10},
    {"R11_usr", RegisterBank::User, 11},
    {"R12_usr", RegisterBank::User, 12},
    {"SP_usr", RegisterBank::User, 13},
    {"LR_usr", RegisterBank::User, 14},
    {"R8_fiq", RegisterBank::Fiq, 8},
    {"R9_fiq", RegisterBank::Fiq, 9},
    {"R10_fiq", RegisterBank::Fiq, 10},
    {"R11_fiq", RegisterBank::Fiq, 11},
    {"R12_fiq", RegisterBank::Fiq, 12},
    {"SP_fiq", RegisterBank::Fiq, 13},
    {"LR_fiq", RegisterBank::Fiq, 14},
    {"SP_irq", RegisterBank::Irq, 13},
    {"LR_irq", RegisterBank::Irq, 14},
    {"SP_svc", RegisterBank::Supervisor, 13},
    {"LR_svc", RegisterBank::Supervisor, 14},
    {"SP_abt", RegisterBank::Abort, 13},
    {"LR_abt", RegisterBank::Abort, 14},
    {"SP_und", RegisterBank::Undefined, 13},
    {"LR_und", RegisterBank::Undefined, 14},
    {"SP_hyp", RegisterBank::Hyp, 13},
    {"ELR_hyp", RegisterBank::Hyp, BankedRegisters::elrHypNumber},
    {"SP_mon", RegisterBank::Monitor, 13},
    {"LR_mon", RegisterBank::Monitor, 14},
    {"SPSR_fiq", RegisterBank::Fiq, BankedRegisters::spsrNumber},
    {"SPSR_irq", RegisterBank::Irq, BankedRegisters::spsrNumber},
    {"SPSR_svc", RegisterBank::Supervisor, BankedRegisters::spsrNumber},
    {"SPSR_und", RegisterBank::Undefined, BankedRegisters::spsrNumber},
    {"SPSR_abt", RegisterBank::Abort, BankedRegisters::spsrNumber},
    {"SPSR_hyp", RegisterBank::Hyp, BankedRegisters::spsrNumber},
    {"SPSR_mon", RegisterBank::Monitor, BankedRegisters::spsrNumber},
    // User and System mode have no SPSR. Accesses to it there reach the word that holds the current mode's SPSR.
    {"SPSR_usr", RegisterBank::User, BankedRegisters::spsrNumber},
};

// Positions in namedRegisters, and so in records: identifiers 51 and 61 less 20. A new row before
// them would shift both, and also the identifiers that identifierOf returns.
constexpr std::uint32_t elrHypIndex = 31;
constexpr std::uint32_t spsrUserIndex = 41;

}

BankedRegisters::BankedRegisters(std::uint32_t *live)
    : live(live)
{
    none.storage = &nowhere;
    for (RegisterRecord &record : records)
        record.storage = &nowhere;
    // Each bank starts with User's records for R0 to R14, and configure replaces those that a bank
    // has of its own. R3 in IRQ mode is therefore found as R3_usr. Entry 15 stays null for good.
    for (auto &row : rows)
        for (std::uint32_t number = 0; number < 15; ++number)
            row[number] = &records[number];
}

void BankedRegisters::configure(bool hasMonitor, bool hasHyp, const std::function<std::uint32_t(std::uint32_t)> &substituteMode)
{
    const auto isPresent = [&](RegisterBank bank) {
        return bank == RegisterBank::Monitor ? hasMonitor : bank == RegisterBank::Hyp ? hasHyp : true;
    };

    for (std::uint32_t index = 0; index < records.size(); ++index) {
        const NamedRegister &named = namedRegisters[index];
        if (!isPresent(named.bank))
            continue;
        RegisterRecord &record = records[index];
        record.name = named.name;
        record.identifier = index + 20;
        record.number = named.number;
        record.bank = named.bank;
        // ELR_hyp isn't exchanged at a mode change, and its number 18 is beyond the 17 entries of
        // a row. So it gets fixed storage and no entry.
        if (index == elrHypIndex) {
            record.storage = &elrHyp;
            continue;
        }
        record.storage = named.bank == RegisterBank::User ? &liveWord(named.number) : &blockOf(named.bank).words[named.number];
        entry(named.bank, named.number) = &record;
    }

    modes = {};
    for (std::uint32_t bank = 0; bank < 8; ++bank)
        if (isPresent(static_cast<RegisterBank>(bank)))
            modes[bankModes[bank]] = {static_cast<RegisterBank>(bank), true};
    modes[SystemMode] = modes[UserMode];
    // Substitutes are looked up in a copy from before the loop, so that an encoding can only take
    // over a real mode, not one that was itself substituted. Encodings left without a mode get the
    // User bank, which keeps bankOf usable as an index into the rows.
    const std::array<Mode, 32> canonical = modes;
    for (std::uint32_t encoding = 0; encoding < 32; ++encoding) {
        if (modes[encoding].valid)
            continue;
        const std::uint32_t mode = substituteMode ? substituteMode(encoding) : encoding;
        modes[encoding] = mode < 32 && canonical[mode].valid ? canonical[mode] : Mode{RegisterBank::User, false};
    }
}

std::uint32_t BankedRegisters::modeOf(RegisterBank bank)
{
    return bankModes[static_cast<std::uint32_t>(bank)];
}

RegisterRecord *&BankedRegisters::entry(RegisterBank bank, std::uint32_t number)
{
    return rows[static_cast<std::uint32_t>(bank)][number];
}

RegisterRecord &BankedRegisters::record(std::uint32_t mode, std::uint32_t number)
{
    if (number == elrHypNumber)
        return records[elrHypIndex];
    // Number 15 finds a null entry and 17 is past the SPSR. Both end at the empty record, whose
    // storage is still a valid word.
    RegisterRecord *found = number <= spsrNumber ? entry(bankOf(mode), number) : nullptr;
    return found ? *found : none;
}

RegisterRecord &BankedRegisters::record(std::uint32_t identifier)
{
    // Identifiers below 20 wrap to large unsigned values and fail the same comparison: 19 becomes
    // 0xFFFFFFFF.
    return identifier - 20 < records.size() ? records[identifier - 20] : none;
}

std::uint32_t BankedRegisters::identifierOf(bool isSpsr, std::uint32_t sysm)
{
    constexpr std::uint32_t noRegister = RegisterRecord::noRegister;
    if (!isSpsr) {
        // R0 to R7 can't be named, so identifiers 20 to 27 are never returned. Sysm 7 isn't in the
        // table below either and gives noRegister.
        if (sysm < 7)
            return 28 + sysm;           // R8_usr to LR_usr
        if (sysm >= 8 && sysm < 15)
            return 35 + sysm - 8;       // R8_fiq to LR_fiq
    }
    struct Encoding {
        bool isSpsr;
        std::uint32_t sysm, identifier;
    };
    // LR comes before SP in the encoding but after it in the identifiers: sysm 16 is LR_irq, 43,
    // and 17 is SP_irq, 42.
    static constexpr Encoding encodings[] = {
        {false, 16, 43}, {false, 17, 42}, {false, 18, 45}, {false, 19, 44}, {false, 20, 47}, {false, 21, 46},
        {false, 22, 49}, {false, 23, 48}, {false, 28, 53}, {false, 29, 52}, {false, 30, 51}, {false, 31, 50},
        {true, 14, 54},  {true, 16, 55},  {true, 18, 56},  {true, 20, 58},  {true, 22, 57},  {true, 28, 60},
        {true, 30, 59},
    };
    for (const Encoding &encoding : encodings)
        if (encoding.isSpsr == isSpsr && encoding.sysm == sysm)
            return encoding.identifier;
    return noRegister;
}

// Moves a register of the old mode from the current registers to its mode's own block, and the new mode's register to its place.
void BankedRegisters::exchange(RegisterRecord &leaving, RegisterRecord &coming)
{
    // Banks without a copy of their own share User's record. Hyp mode does so for LR, so a change
    // from User to Hyp leaves number 14 alone.
    if (&leaving == &coming)
        return;
    const std::uint32_t number = leaving.number;
    std::uint32_t &word = liveWord(number);
    // SPSR_usr keeps pointing to the live word, so a value written to it isn't saved: the next
    // mode's SPSR replaces it. If SPSR_usr is the one coming, the word is copied to itself and
    // still has the SPSR of the mode that was left.
    if (&leaving != &records[spsrUserIndex]) {
        leaving.storage = &blockOf(leaving.bank).words[number];
        *leaving.storage = word;
    }
    word = *coming.storage;
    coming.storage = &word;
}

// On some cores, an exception to AArch64 clears the upper halves of registers that AArch32 code has written.
void BankedRegisters::collectWrites(std::uint32_t mode)
{
    // Has to run before the exchange and with the old mode, so that a mark reaches the register
    // that was live then: in IRQ mode, the mark for 13 goes to SP_irq and that for 3 to R3_usr.
    for (std::uint32_t number = 0; number < std::size(written); ++number)
        record(mode, number).isWritten |= std::exchange(written[number], std::uint8_t{0}) != 0;
}

void BankedRegisters::forgetWrites()
{
    if (!countsWrites)
        return;
    std::ranges::fill(written, std::uint8_t{0});
    for (RegisterRecord &record : records)
        record.isWritten = false;
}

void BankedRegisters::switchMode(std::uint32_t oldMode, std::uint32_t newMode)
{
    if (countsWrites)
        collectWrites(oldMode);
    const RegisterBank from = bankOf(oldMode);
    const RegisterBank to = bankOf(newMode);
    if (from == to)
        return;
    const bool concernsFiq = from == RegisterBank::Fiq || to == RegisterBank::Fiq; // other modes only have their own SP, LR and SPSR
    // From IRQ to Supervisor, 13, 14 and 16 are exchanged. From FIQ to IRQ, 8 to 12 are too, and
    // IRQ's row leads to User's registers there. Number 15 must be skipped because its entry is
    // null.
    for (std::uint32_t number = concernsFiq ? 8 : 13; number <= spsrNumber; ++number)
        if (number != 15)
            exchange(*entry(from, number), *entry(to, number));
}
