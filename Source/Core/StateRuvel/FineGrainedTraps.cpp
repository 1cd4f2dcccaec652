#include "Core/StateRuvel/FineGrainedTraps.h"

#include "Core/State/CoreTraceSources.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Features/CoreFeatures.h"

// Names in traces of register updates, in the order of FineGrainedTraps::Register, and the number of the first one there
static constexpr const char *names[] = {"HFGRTR_EL2", "HFGWTR_EL2", "HFGITR_EL2", "HDFGRTR_EL2", "HDFGWTR_EL2", "HAFGRTR_EL2"};
static constexpr std::uint32_t firstNumber = 0x160;

FineGrainedTraps::FineGrainedTraps(const CoreStateRuvel &core)
    : core(core)
{
    // Software can set these bits whether or not the core has the register that they trap. makeRule() adds the bits of other features.
    implemented[Reads] = 0x3FD7F3FFFFFFF;
    implemented[Writes] = 0x3B87F29DB39FB;
    implemented[Instructions] = 0x7FFFFFFFFFFFFF;
    implemented[DebugReads] = 0x6FF;
    implemented[DebugWrites] = 0x5BF;
    // These bits trap while they are clear: those for ACCDATA_EL1, and for SMPRI_EL1 and TPIDR2_EL0, which only plug-ins add.
    inverted[Reads] = inverted[Writes] = std::uint64_t{3} << 54 | std::uint64_t{1} << 50;
}

bool FineGrainedTraps::isPresent(std::uint32_t reg) const
{
    return reg != ActivityReads || core.features.hasActivityMonitors;
}

void FineGrainedTraps::nameRegisters()
{
    for (std::uint32_t reg = 0; reg < RegisterCount; ++reg)
        if (isPresent(reg))
            (*core.traces)[CoreTrace::SysregUpdate64]->addFieldEnumValue(0, firstNumber + reg, names[reg]);
}

void FineGrainedTraps::reset()
{
    // Without EL3, all bits are 0 after a reset. With it, they are UNKNOWN, and get the value that users can choose for such bits, or 0.
    const std::uint64_t unknown = core.features.hasEL3 ? ~std::uint64_t{0} : 0;
    for (std::uint32_t reg = 0; reg < RegisterCount; ++reg) {
        if (!isPresent(reg))
            continue;
        set(core.features.scrambleUnknownsAtReset ? core.features.registerResetData & unknown : 0, reg);
        core.traces->fire(CoreTrace::SysregUpdate64, firstNumber + reg, values[reg], unknown, core.nonSecure != 0);
    }
}

void FineGrainedTraps::implement(Register reg, unsigned bit, bool trapsWhenClear)
{
    if (reg == None)
        return;
    implemented[reg] |= 1ull << bit;
    inverted[reg] |= std::uint64_t{trapsWhenClear} << bit;
}

bool FineGrainedTraps::isTrapped(Register reg, unsigned bit, bool nonSecure, unsigned level) const
{
    const bool isGuest = level < 2 && core.isEL2EnabledIn(nonSecure) && !(core.hasHostExtension() && core.isTgeSet());
    if (!hasBit(values[reg] ^ inverted[reg], bit) || !isGuest || !core.isEL1AArch64())
        return false;
    return !core.features.hasEL3 || hasBit(core.scr, Scr::FGTEn);
}

class FineGrainedTraps::Rule final : public SystemRegisterAccessControl {
public:
    Rule(const FineGrainedTraps &traps, Register reads, Register writes, unsigned bit, bool isExempt = false)
        : traps(traps)
        , reads(reads)
        , writes(writes)
        , bit(bit)
        , isExempt(isExempt)
    {
    }
    AccessOutcome checkRead(bool nonSecure, unsigned level) override { return check(reads, nonSecure, level); }
    AccessOutcome checkWrite(bool nonSecure, unsigned level) override { return check(writes, nonSecure, level); }
    bool allowsReadsUnless(std::vector<ObjectingBits> &unless, unsigned level) const override { return allowsUnless(unless, reads, level); }
    bool allowsWritesUnless(std::vector<ObjectingBits> &unless, unsigned level) const override { return allowsUnless(unless, writes, level); }

private:
    // Translated code tests the trap's bit itself, and asks check() only if it is set. If the bit traps while it is clear, it always asks.
    bool allowsUnless(std::vector<ObjectingBits> &unless, Register reg, unsigned level) const
    {
        if (reg == None || level > 1)
            return true;
        const auto *const words = reinterpret_cast<const std::uint32_t *>(&traps.values[reg]);
        unless.push_back({words + bit / 32, 1u << bit % 32});
        return !hasBit(traps.inverted[reg], bit);
    }
    AccessOutcome check(Register reg, bool nonSecure, unsigned level) const
    {
        const bool isFree = reg == None || (isExempt && hasBit(traps.core.getHcrxInEffect(), Hcrx::FGTnXS));
        return !isFree && traps.isTrapped(reg, bit, nonSecure, level) ? AccessOutcome::TrapToEl2 : AccessOutcome::Allowed;
    }

    const FineGrainedTraps &traps;
    const Register reads, writes;
    const unsigned bit;
    const bool isExempt;
};

SystemRegisterAccessControl &FineGrainedTraps::makeRule(Register reads, Register writes, unsigned bit, bool trapsWhenClear)
{
    implement(reads, bit, trapsWhenClear);
    implement(writes, bit, trapsWhenClear);
    rules.push_back(std::make_unique<Rule>(*this, reads, writes, bit));
    return *rules.back();
}

SystemRegisterAccessControl &FineGrainedTraps::makeRuleForNXS(unsigned bit)
{
    rules.push_back(std::make_unique<Rule>(*this, None, Instructions, bit, true));
    return *rules.back();
}
