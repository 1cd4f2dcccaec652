/*
 * Defines and runs the system registers that are particular to each 32-bit product, from a table
 * of rows that give a register's products, encoding, access rules and behaviour. The constructor
 * turns the rows into cells with their writable bits and reset values; defineRegisters() then
 * removes encodings that the product lacks and adds a StoredRegister for each of its rows.
 * Accesses go from there through read() and write(), and apply() carries written values to TLBs,
 * caches and waits, also after a reset or a restore. Registers of the whole cluster live in the
 * first core's object, which the other cores reach through "first". defineRegisters() must run
 * before reset(), because it sets the pointers that apply() uses.
 */
#include "Models/Pravo32/Pravo32Registers.h"

#include "Cache/Cache.h"
#include "Core/Debug/V8DebugBackend.h"
#include "Core/Performance/PerformanceMonitors.h"
#include "Core/StateRuvel/DovoriaUnit.h"
#include "Core/SystemRegisters/Table/AArch32Row.h"
#include "Framework/ParameterMap.h"
#include "Memory/PMSA/ProtectionUnitR.h"
#include "Memory/PMSA/TightlyCoupledMemories.h"
#include "Memory/VMSA/MaintenanceOperations.h"
#include "Memory/VMSA/TLBEntry.h"
#include "Memory/VMSA/VMSA.h"
#include "Memory/VMSA/VMSATLB.h"
#include "Models/Configuration/Caches.h"
#include "Models/Pravo32/AddressFilter.h"
#include "Models/Pravo32/CoprocessorDebugRegisters.h"

#include <algorithm>
#include <bit>
#include <cstdio>

using namespace registerTable;

// A register of some products. It keeps what is written, unless it has operations of its own.
struct Pravo32Registers::Row {
    // What a core's reset does to the value. Reset puts the reset value back and SurvivesReset
    // leaves it alone. OfCluster also leaves it alone, and keeps the one value in the first core's
    // cells, so that the cores share it.
    enum Keep : std::uint8_t { Reset, SurvivesReset, OfCluster };

    Products models;
    const char *name;
    Cp15Encoding encoding;
    std::array<Rule *, 3> secure, nonSecure; // who may access the copy of each security state
    // The defaults describe a register that reads as 0 and ignores writes: no bit is writable and
    // the reset value is 0. A row only names what differs from that.
    struct Value {
        std::uint32_t writable = 0;
        std::uint32_t reset = 0;
        std::uint32_t (*resetValue)(const Context &) = nullptr; // in place of "reset"
        std::uint32_t (*writableBits)(const Context &) = nullptr; // in place of "writable"
        Keep keep = Reset;
        // resetLevel2() restores the reset value, apart from what "keep" says about resets of the
        // core.
        bool resetsWithLevel2 = false;
        // Each security state has a copy: values[0] for Secure and values[1] for Non-secure.
        // Otherwise both use values[0].
        bool isBanked = false;
        bool isSecure = false; // Non-secure software can only write the bits of the following fields
        struct Opened {
            std::uint8_t bit;
            std::uint32_t writable;
        };
        Opened opened[2] = {};        // bits that it can write while a bit of NSACR is set
        std::uint32_t alwaysOpen = 0; // bits that it can always write
        std::uint32_t ownBits = 0;    // each security state has its own copy of these bits, and can write it; the other bits are common
        std::uint32_t neededAccess = 0; // bits of NSACR without which the register is undefined for Non-secure software
        bool drivesCoherency = false; // bit 6: the core takes part in coherency
        std::uint8_t holdsEvent = 0;  // the bit that keeps the event line set, if any
        std::uint8_t endsWaits = 0;   // the bit with which WFI doesn't wait, if any
        bool choosesCleaning = false; // by bit 0: data caches lose lines that software cleans
        enum Tlb : std::uint8_t { None, OfData, OfInstructions };
        Tlb lockedTlb = None; // bit 0 locks entries of this TLB; other bits say which entry is filled next
        bool locksWays = false; // each bit keeps a way of the level 2 cache from being filled
        bool switchesLevel2 = false; // bit 1 enables the level 2 cache, for the memory of each security state
        bool choosesTypes = false; // bit 16: the level 2 cache heeds inner memory types instead of outer ones
        bool recordsErrors = false; // bit 29: the level 2 cache has had an error
        bool onlyClears = false;    // software can't set bits
        std::uint32_t (Pravo32Registers::*ownRead)(std::uint32_t bank) const = nullptr;
        void (Pravo32Registers::*ownWrite)(std::uint32_t value, std::uint32_t bank) = nullptr;
    } value = {};
};

namespace {

using Registers = Pravo32Registers;
using Row = Pravo32Registers::Row;
using namespace product;

constexpr Rule *el0WriteEL3 = levels<0, 3>, *el1WriteEL3 = levels<1, 3>, *noAccess = levels<never>;

SystemRegisterAccessControl *forUser(const RegisterUnits &units)
{
    return unitOf<PerformanceMonitors>(units).userAccess.get();
}

// The number of cores less one, from bit 24 on: four cores give 0x03000000. Except on Bofra, the
// options for the slices and "internal_vgic" are added below that field.
std::uint32_t level2Control(const Registers::Context &context)
{
    if (context.model == Bofra)
        return (context.cores - 1) << 24;
    return (context.cores - 1) << 24 | context.parameters.getUint32("l2-tag-slice") << 12 | context.parameters.getUint32("l2-data-slice") << 10
        | context.parameters.getBool("internal_vgic") << 23;
}

// All bits if there is a level 2 cache, none if its size is 0.
std::uint32_t waysOfLevel2(const Registers::Context &context)
{
    return context.parameters.getUint32("l2cache-size") ? ~0u : 0;
}

// The number of cores (0 stands for four), and from bit 16 on four bits for each core: two of them are set for cores that don't exist.
std::uint32_t snoopControl(const Registers::Context &context)
{
    // Two cores give 2 | 3 << 24 | 3 << 28 = 0x33000002. With four cores the mask leaves 0 and the
    // loop doesn't run, so the value is 0.
    std::uint32_t value = context.cores & 3;
    for (std::uint32_t core = context.cores; core < 4; ++core)
        value |= 3u << (16 + 4 * core);
    return value;
}

std::uint32_t coherencyOfCores(const Registers::Context &context)
{
    // Uses the same four-bit fields as snoopControl(), but sets bit 2 of the field for each core
    // that exists: two cores give 0x00440000.
    std::uint32_t bits = 0;
    for (std::uint32_t core = 0; core < context.cores; ++core)
        bits |= 4u << (16 + 4 * core);
    return bits;
}

// Options of the hardware that a platform can claim for an R-profile product. They have no effect but in the register fields that show
// them.
struct BuildOptionField {
    std::string_view name;
    // "highest" is the largest value and also gives the width of the field, "word" is the index in
    // buildOptions, and "shift" is the lowest bit of the field.
    std::uint32_t highest, word, shift;
    // The bit is set while the option is off. setBuildOption() heeds this only for options of one
    // bit.
    bool isInverted = false;
};
constexpr BuildOptionField buildOptionFields[] = {
    {"ICACHE_ERR", 3, 1, 7},        {"DCACHE_ERR", 2, 1, 5},        {"TCM_BUS_PARITY", 1, 1, 10},  {"A_TCM_PORT", 1, 1, 13, true}, {"B0_TCM_PORT", 1, 1, 12, true},
    {"B1_TCM_PORT", 1, 1, 11, true}, {"ATCM_ES", 3, 1, 26},          {"BTCM_ES", 3, 1, 24},         {"HARD_ERR_CACHE", 1, 1, 4, true}, {"AXI_SLAVE", 1, 1, 9, true},
    {"AXI_BUS_ECC", 1, 1, 3},       {"AHB_PP", 1, 1, 1},            {"PP_BUS_ECC", 1, 0, 0},
};

// Bit 0 enables broadcasts of maintenance, which a single core doesn't have.
std::uint32_t auxiliaryControlOfDabro(const Registers::Context &context)
{
    return context.cores > 1 ? 0x1CF : 0x1CE;
}

std::uint32_t powerControl(const Registers::Context &context)
{
    return context.model == DabroMP ? 0x200 : 0;
}

constexpr std::uint32_t hasNoDoublePrecision = 2;

// The base of the instruction memory, and a flag of cores without double precision
std::uint32_t buildOptions1(const Registers::Context &context)
{
    // Dropping the low 12 bits of the base leaves room for the flag in bit 1: a base of 0x00010000
    // without double precision gives 0x00010002.
    const std::uint32_t base = context.core.getUint32("itcm_base") & 0xFFFFF000;
    return base | (context.core.getBool("dovo-dp-present") ? 0 : hasNoDoublePrecision);
}

bool isOnTestBench(const Registers::Context &context)
{
    return context.parameters.isOn("IS_VALIDATION");
}

std::uint32_t buildOptionsOfLambro(const Registers::Context &context)
{
    const auto lacks = [&](const char *size) { return context.core.getUint32(size) == 0; };
    const std::uint32_t regions = context.parameters.getUint32("NUM_MPU_REGION");
    // Eight regions are the normal case and set neither bit for regions; more set bit 20, and
    // fewer, even none, set bit 21. Bit 22 and bits 29 and 28 tell of things that are missing, so
    // they are set when the option is off or the size is 0.
    return (isOnTestBench(context) ? 0x050FC0B0 : 0x810) | (regions > 8 ? 0x00100000 : regions < 8 ? 0x00200000 : 0) | (context.core.getBool("dovo-present") ? 0 : 0x00400000)
        | lacks("icache-size") << 29 | lacks("dcache-size") << 28;
}

std::uint32_t buildOptionsOfLefto(const Registers::Context &context)
{
    const kq::ParameterMap &cluster = context.parameters;
    constexpr std::uint32_t lockStep = 1, splitLock = 3;
    // A single core ignores LOCK_STEP. Its mode is then 0, and as bit 31 also asks for more than
    // one core, none of the three bits for the mode is set.
    const std::uint32_t mode = context.cores > 1 ? cluster.getUint32("LOCK_STEP") : 0, regions = cluster.getUint32("NUM_MPU_REGION");
    // At most one of bits 31, 30 and 2 is set, according to the mode. Bit 2 matters to
    // readBuildOptions2(), which fills in bit 31 or 30 itself when it finds it. Breakpoints and
    // watchpoints are stored less one: 8 breakpoints put 7 into the field at bit 17.
    return (mode == 0 && context.cores > 1) << 31 | (mode == lockStep) << 30 | !cluster.getBool("INST_ENDIAN") << 23 | !context.core.getBool("dovo-present") << 22
        | (regions > 12 ? 3u : regions == 12 ? 2u : 0u) << 20 | (cluster.getUint32("NUM_BREAKPOINTS") - 1) << 17 | (cluster.getUint32("NUM_WATCHPOINTS") - 1) << 14
        | 1u << 4 | (mode == splitLock) << 2 | cluster.getBool("MICRO_SCU");
}

std::uint32_t cacheLevelsOfLidvo(const Registers::Context &context)
{
    // One cache of either kind is enough; the value is 0 only if both sizes are 0.
    return context.core.getUint32("dcache-size") || context.core.getUint32("icache-size") ? 0x09200003 : 0;
}

std::uint32_t coupledMemoryType(const Registers::Context &context)
{
    return context.core.getBool("tcm-present") ? 0x80010001 : 0;
}

std::uint32_t auxiliaryControlOfLidvo(const Registers::Context &context)
{
    const bool hasMemories = context.core.getBool("tcm-present"), hasCaches = context.core.getUint32("dcache-size") || context.core.getUint32("icache-size");
    // With "ecc_on", a core that has only caches gets 0x200, one with coupled memories gets 0x600,
    // and one with neither gets 0.
    const std::uint32_t ofErrors = !context.parameters.getBool("ecc_on") ? 0 : (hasMemories || hasCaches ? 0x200 : 0) | (hasMemories ? 0x400 : 0);
    // The two constants differ in bit 3, which a test bench starts without. It is the same bit
    // that setMrp() makes writable or not. Bit 0 is set if there is more than one core.
    return (isOnTestBench(context) ? 0x940 : 0x948) | ofErrors | (context.cores > 1);
}

std::uint32_t powerControlOfLidvo(const Registers::Context &context)
{
    return isOnTestBench(context) ? 1 : ~0u;
}

// Who may access an encoding. Bits 7 to 4 are for reads and 3 to 0 for writes: 4 minus the lowest exception level that may, or 0 for
// nobody. With bit 8, an input of the core can forbid Secure writes. With bit 9, only Monitor mode writes in Secure state.
using AccessWord = std::uint16_t;

// Two registers with the same output read the same set. "isAdding" only reaches the write
// function, so it is what tells the two apart.
template <OverflowOutputs::Output output, bool isAdding>
constexpr Row::Value overflowSet{.ownRead = &Registers::readOverflowSet<output>, .ownWrite = &Registers::changeOverflowSet<output, isAdding>};

#include "Models/Pravo32/Pravo32Registers.inc"
#include "Models/Pravo32/TracedNames.inc"

// Returns the first row of the table that fits, or null. Where rows overlap, one with exact
// numbers therefore has to stand before one that uses "any". The coprocessor has no such wildcard
// and must be equal.
const char *findTracedName(Products model, const Cp15Encoding &encoding)
{
    const auto fits = [](unsigned wanted, unsigned number) { return wanted == any || wanted == number; };
    for (const auto &[models, place, name] : tracedNames)
        if (models & model && place.coprocessor == encoding.coprocessor && fits(place.crn, encoding.crn) && fits(place.opc1, encoding.opc1)
            && fits(place.crm, encoding.crm) && fits(place.opc2, encoding.opc2))
            return name;
    return nullptr;
}

// Each read by software gives the next word of the saved state. Debuggers read 0.
class SavedStateRegister final : public SystemRegister<std::uint32_t> {
public:
    SavedStateRegister(const SystemRegisterAccessList &access, DebugStateSaver &saver) : SystemRegister(access, access), saver(saver) {}

    std::uint32_t getValue(std::uint32_t) override { return saver.read(); }
    // Going to the saver here would use up a word that software, in the middle of saving its
    // state, still has to read.
    std::uint32_t peekValue(std::uint32_t) override { return 0; }
    AccessOutcome setValue(std::uint32_t value, std::uint32_t) override
    {
        saver.write(value);
        return AccessOutcome::Allowed;
    }

private:
    DebugStateSaver &saver;
};

// Stands at encodings that must be accessible but do nothing: it reads as 0, or as the last value
// written if "keepsValue" is set. Access is decided by two AccessWords instead of rule lists,
// which is why the base class gets empty lists and both checks are overridden.
class EmptyRegister final : public SystemRegister<std::uint32_t> {
public:
    EmptyRegister(const SysCoproc &registers, const CoreStateRuvel &core, AccessWord secure, AccessWord nonSecure, bool keepsValue)
        : SystemRegister({}, {}), registers(registers), core(core), secure(secure), nonSecure(nonSecure), keepsValue(keepsValue)
    {
        view.isHidden = true;
    }

    std::uint32_t getValue(std::uint32_t) override { return value; }
    AccessOutcome setValue(std::uint32_t newValue, std::uint32_t) override
    {
        // Without "keepsValue" one object can serve many encodings, see defineEmptyEncodings(), so
        // a write must leave nothing behind.
        value = keepsValue ? newValue : 0;
        return AccessOutcome::Allowed;
    }
    AccessOutcome checkRead(std::uint32_t, bool isNonSecure, unsigned level) override { return check((isNonSecure ? nonSecure : secure) >> 4 & 15, level); }
    AccessOutcome checkWrite(std::uint32_t bank, bool isNonSecure, unsigned level) override
    {
        // The input locks only bank 0. The test goes by the bank and not by the security state of
        // the access.
        if (secure & 0x100 && bank == 0 && registers.cp15sDisable)
            return AccessOutcome::Undefined;
        if (secure & 0x200 && !isNonSecure && core.getCurrentMode() != MonitorMode)
            return AccessOutcome::Undefined;
        return check((isNonSecure ? nonSecure : secure) & 15, level);
    }

private:
    // The code is 4 minus the lowest level allowed. Code 3 with level 1 makes 4 and passes, while
    // with level 0 it makes 3 and is refused. Code 0 would need level 4, which doesn't exist, so
    // nobody passes.
    static AccessOutcome check(unsigned code, unsigned level) { return code + level >= 4 ? AccessOutcome::Allowed : AccessOutcome::Undefined; }

    const SysCoproc &registers;
    const CoreStateRuvel &core;
    const AccessWord secure, nonSecure;
    const bool keepsValue;
    std::uint32_t value = 0;
};

// What the core sees of a row. It holds no value itself: the owner finds the cell, so that masks,
// banks and side effects are handled in one place. Owner and row are kept by reference and must
// outlive it.
class StoredRegister final : public SystemRegister<std::uint32_t> {
public:
    StoredRegister(const RegisterUnits &units, Registers &owner, const Row &row)
        : SystemRegister(accessList(units, row.secure), accessList(units, row.nonSecure)), owner(owner), row(row)
    {
    }

    std::uint32_t getValue(std::uint32_t bank) override { return owner.read(row, bank); }
    AccessOutcome setValue(std::uint32_t value, std::uint32_t bank) override
    {
        owner.write(row, value, bank);
        return AccessOutcome::Allowed;
    }
    AccessOutcome checkRead(std::uint32_t bank, bool isNonSecure, unsigned level) override
    {
        // NSACR can close the register to Non-secure software whatever the rules of the row allow,
        // so this comes before the check of the base class.
        return isNonSecure && !owner.isOpen(row) ? AccessOutcome::Undefined : SystemRegister::checkRead(bank, isNonSecure, level);
    }
    AccessOutcome checkWrite(std::uint32_t bank, bool isNonSecure, unsigned level) override
    {
        return isNonSecure && !owner.isOpen(row) ? AccessOutcome::Undefined : SystemRegister::checkWrite(bank, isNonSecure, level);
    }
    bool isBanked() const override { return row.value.isBanked; }

private:
    Registers &owner;
    const Row &row;
};

}

// CRn, opc1, CRm and a mask of the opc2 numbers that stay: {7, 0, 1, 0x41} keeps numbers 0 and 6.
// removeAllBut() uses the first row that fits, so a second row with the same CRn, opc1 and CRm
// would have no effect; extend the mask instead.
const Pravo32Registers::KeptNumbers Pravo32Registers::keptWithoutTranslation[] = {
    {0, 0, 0, 0xFF}, {0, 0, 1, 0xFF}, {0, 0, 2, 0xFF}, {0, 1, 0, 0x83}, {0, 2, 0, 0x01},   // identification
    {1, 0, 0, 0x07}, {5, 0, 0, 0x03}, {5, 0, 1, 0x03}, {6, 0, 0, 0x05}, {13, 0, 0, 0x1F},  // control, faults and threads
    {7, 0, 1, 0x41}, {7, 0, 5, 0xD3}, {7, 0, 6, 0x06}, {7, 0, 10, 0x36}, {7, 0, 11, 0x02}, {7, 0, 14, 0x06}, // caches and barriers
    {9, 0, 12, 0x2F}, {9, 0, 13, 0x07}, {9, 0, 14, 0x07}, // performance monitors
};

// Laid out like the list above. Unlike that one, it keeps registers for translation tables,
// domains and TLB maintenance (CRn 2, 3, 8 and 10), and has no performance monitors.
const Pravo32Registers::KeptNumbers Pravo32Registers::keptBeforeVersion7[] = {
    {0, 0, 0, 0xFF}, {0, 0, 1, 0xFF}, {0, 0, 2, 0xFF}, {1, 0, 0, 0x07}, {2, 0, 0, 0x07}, {3, 0, 0, 0x01}, {5, 0, 0, 0x03}, {6, 0, 0, 0x01},
    {7, 0, 5, 0xD3}, {7, 0, 6, 0x06}, {7, 0, 10, 0x36}, {7, 0, 14, 0x06}, // caches and barriers
    {8, 0, 5, 0x07}, {8, 0, 6, 0x07}, {8, 0, 7, 0x07}, {10, 0, 2, 0x03}, {13, 0, 0, 0x1F},
};

// The first core passes null for "first" and then refers to itself. The other cores need a pointer
// to the first core's object, which must outlive them.
Pravo32Registers::Pravo32Registers(const Pravo32Traits &traits, const kq::ParameterMap &parameters, const kq::ParameterMap &core, std::uint32_t cores, Pravo32Registers *first)
    : traits(traits)
    , first(first ? *first : *this)
    , hasLongLines(parameters.getBool("IMINLN"))
    , isOnTestBench(::isOnTestBench(Context{parameters, core, cores, traits.bit}))
{
    const Context context{parameters, core, cores, traits.bit};
    // Rows of other products get a cell too, because cellOf() uses a row's index in the table as
    // the index of its cell.
    for (const Row &row : rows) {
        const bool exists = row.models & traits.bit;
        // The functions of a row are called only if the product has the row, as they can ask for
        // parameters that other products may lack.
        const std::uint32_t reset = exists && row.value.resetValue ? row.value.resetValue(context) : row.value.reset;
        cells.push_back({&row, exists && row.value.writableBits ? row.value.writableBits(context) : row.value.writable, reset, {reset, reset}});
    }
    // Here "first" is the parameter, which hides the member: only the first core makes an engine,
    // and the other cores use that one.
    if (!first && traits.bit & (Bluvo | dabros))
        preloadEngine = std::make_unique<PreloadEngine>(traits.bit, nonSecureAccess);
    setPeripheralBase(parameters.getUint64("PERIPHBASE"));
    losesDataAtReset = traits.bit == Bofra && modelsDataCaches(parameters);
    showsTlb = traits.bit & bexils && parameters.getBool("device-accurate-tlb");
    if (traits.bit & lambros)
        buildOptions[0] = buildOptions1(context);
    // Each core writes its flag into the first core's word as it is made, so the last one decides.
    // For the first core this changes nothing, as the word is its own.
    if (traits.bit == Lefto) {
        // Both cores show whether the last one has double precision.
        this->first.buildOptions[0] = (this->first.buildOptions[0] & ~hasNoDoublePrecision) | (buildOptions[0] & hasNoDoublePrecision);
        buildOptions[1] = buildOptionsOfLefto(context);
        isSplit = parameters.getBool("SLSPLIT");
    }
}

// The order matters. Removals come first, so that rows can take over encodings of general
// registers. Empty encodings come after the rows, because they only fill places that are still
// free. The pointers to the units are set at the start, since the methods behind the registers use
// them without a check.
void Pravo32Registers::defineRegisters(const RegisterUnits &units, const kq::ParameterMap &core)
{
    class ResetWithCore final : public CoreUnit {
    public:
        explicit ResetWithCore(Pravo32Registers &registers) : registers(registers) {}
        void reset(bool) override
        {
            // Has to come before the reset, which puts registers back to their reset values and
            // would hide that the core was still coherent.
            registers.reportLostData();
            registers.reset();
        }

    private:
        Pravo32Registers &registers;
    };
    state = &units.state;
    coprocessor = &units.registers;
    mmu = &units.mmu;
    monitor = state->find<PerformanceMonitors>();
    // Remembers the setting from before any register could change it, so that apply() can restore
    // it when software clears its own bit.
    neverWaits = state->treatsWfiAsNop;
    if (traits.bit & (Bluvo | Lambro | Lefto))
        overflowOutputs = std::make_unique<OverflowOutputs>(*monitor);
    static constexpr std::uint32_t ticksOfLambro[] = {0x0B, 0x7F, 0xFF};
    if (traits.bit == Lambro)
        monitor->tickEvents = ticksOfLambro;
    state->addUnit<ResetWithCore>(*this);
    // Captures the product by value, so the function doesn't need this object.
    coprocessor->findTracedName = [model = traits.bit](const Cp15Encoding &encoding) { return findTracedName(model, encoding); };

    if (!traits.hasVirtualization())
        removeVirtualization(units.registers);
    if (auto *const monitorVectors = units.registers.findRegister32({12, 0, 0, 1}); monitorVectors && !traits.hasVirtualization())
        monitorVectors->removeAccessRule(*units.registers.secureLock, 1); // only Secure writes can be locked, as for registers with two copies
    if (traits.isRProfile())
        removeAllBut(units.registers, keptWithoutTranslation);
    if (traits.bit == Qualdo)
        removeAllBut(units.registers, keptBeforeVersion7);
    // "opc2" is a mask: 0x05 removes numbers 0 and 2 for each CRm from firstCrm to lastCrm. For
    // other products the condition of the loop over CRm fails at once.
    for (const auto &[models, crn, opc1, firstCrm, lastCrm, opc2] : missing)
        for (unsigned crm = firstCrm; crm <= lastCrm && models & traits.bit; ++crm)
            for (unsigned number = 0; number < 8; ++number)
                if (opc2 >> number & 1)
                    units.registers.removeRegister32({crn, opc1, crm, number});
    for (const Cp15Encoding64 encoding : wideOfVersion8)
        units.registers.removeRegister64(encoding);

    for (const Row &row : rows)
        if (row.models & traits.bit)
            units.registers.addRegister32(row.name, row.encoding, std::make_shared<StoredRegister>(units, *this, row));

    // The engine belongs to the first core, but each core needs the registers to reach it.
    if (first.preloadEngine)
        first.preloadEngine->defineRegisters(units.registers, *state);
    defineEmptyEncodings(units.registers);
    // 0x33 lets Secure software read and write from level 1 on, and 0 shuts out Non-secure
    // software. As one of the keepers, the register has its value saved by serialize().
    if (traits.bit & bexils && isOnTestBench) // would change cache sizes, but does nothing
        units.registers.addRegister32("CCSR", {15, 0, 14, 0}, keepers.emplace_back(std::make_shared<EmptyRegister>(units.registers, *state, AccessWord{0x33}, AccessWord{0}, true)));
    if (traits.bit == Qualdo) // maintenance of address ranges, for caches that aren't there
        for (const auto &[opc1, crm] : {std::pair(0u, 5u), {0u, 6u}, {0u, 12u}, {0u, 14u}, {1u, 12u}, {2u, 12u}})
            units.registers.addRegister64("MCRR", {opc1, crm}, fixed<0, std::uint64_t>(accessList(units, std::array{el1Write}), units));
    if (traits.bit == Dimor)
        for (const auto &[name, opc1] : {std::pair("CPUMERRSR", 0u), std::pair("L2MERRSR", 1u)}) // memory has no errors
            units.registers.addRegister64(name, {opc1, 15}, fixed<0, std::uint64_t>(accessList(units, std::array{el1}), units));

    // Qualdo has debug registers of an older kind and leaves the function here, so that none of
    // the definitions below replace or add to them.
    if (traits.bit == Qualdo) {
        if (state->features.floatingPointVersion)
            state->addUnit<DovoriaUnit>(*state);
        const auto added = defineOldDebugRegisters(units);
        keepers.insert(keepers.end(), added.begin(), added.end());
        return;
    }
    defineMainConfiguration(units, "RUVU", !(traits.bit & (dabros | lidvos)));
    // Without virtualization, software can save and restore the debug state word by word through
    // the saver. With it, the same encoding reads as 0 and ignores writes.
    if (!traits.hasVirtualization()) {
        units.registers.addRegister32("DBGOSSRR", {1, 0, 2, 4, 14},
                                      std::make_shared<SavedStateRegister>(accessList(units, std::array{el1}), state->debugBackend->saver));
        const auto added = defineDebugRegistersWithoutHyp(units);
        keepers.insert(keepers.end(), added.begin(), added.end());
    } else {
        units.registers.addRegister32("DBGOSSRR", {1, 0, 2, 4, 14}, fixed<0, std::uint32_t>(accessList(units, std::array{el1, tde, tda}), units));
    }
    // The addresses at which software on the core finds its debug registers
    constexpr std::uint32_t isValid = 3;
    const auto addDebugAddress = [&](const char *name, unsigned number, std::uint32_t address) {
        const SystemRegisterAccessList access = accessList(units, std::array{el0Read, tdccEl1, tdra, tde});
        units.registers.addRegister32(name, {number, 0, 0, 0, 14}, std::make_shared<SystemRegisterStored<std::uint32_t>>(access, access, address, true));
        // On products without virtualization, removeVirtualization() has taken away the 64-bit
        // registers; without this test, one would come back.
        if (traits.hasVirtualization())
            units.registers.addRegister64(name, {0, number, 14}, std::make_shared<SystemRegisterStored<std::uint64_t>>(access, access, address, true));
    };
    // The two lowest bits are set together if the platform declares the address valid: 0x80000000
    // becomes 0x80000003. Otherwise the address is shown with both bits as the parameter has them.
    addDebugAddress("DBGDRAR", 1, core.getUint32("DBGROMADDR") | (core.getBool("DBGROMADDRV") ? isValid : 0));
    addDebugAddress("DBGDSAR", 2, core.getUint32("DBGSELFADDR") | (core.getBool("DBGSELFADDRV") ? isValid : 0));
    restrictDebugRegisters(units);
}

// Removes the registers of Hyp mode and of the generic timer, and all 64-bit ones.
void Pravo32Registers::removeVirtualization(SysCoproc &registers)
{
    constexpr unsigned ofHyp = 4, ofTimer = 14, debug = 14;
    for (unsigned crn = 0; crn < 16; ++crn)
        for (unsigned crm = 0; crm < 16; ++crm) {
            // A 64-bit encoding begins with opc1 and not CRn, so the outer loop serves as a loop
            // over opc1 here. The second call does the same for coprocessor 14.
            registers.removeRegister64({crn, crm});
            registers.removeRegister64({crn, crm, debug});
            for (unsigned opc2 = 0; opc2 < 8; ++opc2) {
                registers.removeRegister32({crn, ofHyp, crm, opc2});
                // CRn is fixed here, so the outer loop asks for the same removals again and again.
                // removeRegister32() has to put up with encodings that are already gone.
                registers.removeRegister32({ofTimer, 0, crm, opc2});
            }
        }
}

// Removes all 32-bit registers but those of the list: the oldest products and those without translation have few.
void Pravo32Registers::removeAllBut(SysCoproc &registers, std::span<const KeptNumbers> list)
{
    for (unsigned crn = 0; crn < 16; ++crn)
        for (unsigned opc1 = 0; opc1 < 8; ++opc1)
            for (unsigned crm = 0; crm < 16; ++crm) {
                const auto kept = std::ranges::find_if(list, [=](const auto &row) { return row.crn == crn && row.opc1 == opc1 && row.crm == crm; });
                // An encoding without a row in the list gets the mask 0, and all eight numbers are
                // removed.
                const unsigned numbers = kept == list.end() ? 0 : kept->opc2;
                for (unsigned opc2 = 0; opc2 < 8; ++opc2)
                    if (!(numbers >> opc2 & 1))
                        registers.removeRegister32({crn, opc1, crm, opc2});
            }
}

void Pravo32Registers::defineEmptyEncodings(SysCoproc &registers)
{
    for (const auto &[models, crn, opc1, crms, opc2s, secure, nonSecure, keepsValue] : emptyEncodings) {
        if (!(models & traits.bit))
            continue;
        const auto make = [&] { return std::make_shared<EmptyRegister>(registers, *state, secure, nonSecure, keepsValue); };
        // Encodings that read as 0 have no state and can share one object. Those that keep a value
        // need one each, or a write to one would show in the others.
        const auto shared = make();
        // "crms" and "opc2s" are masks, and an encoding is filled only if its bit is set in both.
        // Those that already have a register by now are left alone.
        for (unsigned crm = 0; crm < 16; ++crm)
            for (unsigned opc2 = 0; opc2 < 8; ++opc2)
                if (crms >> crm & opc2s >> opc2 & 1 && !registers.findRegister32({crn, opc1, crm, opc2}))
                    registers.addRegister32(keepsValue ? "Reserved" : "RAZ/WI", {crn, opc1, crm, opc2}, keepsValue ? keepers.emplace_back(make()) : shared);
    }
}

void Pravo32Registers::reset()
{
    // Must be 0 before apply() runs below, because apply() copies one of its bits into the lock of
    // a TLB.
    nonSecureAccess = 0;
    // Only the first core owns the engine, so it is that core's reset that resets it.
    if (preloadEngine)
        preloadEngine->reset();
    // Goes through the write function rather than setting the member, so that onAdmission hears of
    // the change.
    writeSlavePortControl(0, 0);
    // On these products an address given to setPeripheralBase() takes effect only now.
    if (traits.bit & lidvos)
        peripheralBase = peripheralBaseAtReset;
    if (traits.bit == BexilMP)
        std::ranges::fill(tlbWords, 0u);
    for (Cell &cell : cells)
        if (cell.row->value.keep == Row::Reset) {
            // Compares the old value with the reset value, so it must run before the old one is
            // overwritten. If the bit was set and resets to 0, the core lets go of the event line.
            applyEventHold(*cell.row, cell.values[0], cell.reset);
            cell.values[0] = cell.values[1] = cell.reset;
        }
    // Only after the loop, when the cells of this core hold their reset values again: this hands
    // them on to TLBs, caches and waits.
    apply();
    tellOfCoherency();
}

void Pravo32Registers::recordLevel2Error()
{
    constexpr std::uint32_t hasFailed = 1 << 29;
    // Works on the first core's cells, so it can be called on the object of any core. The bit is
    // set directly in the cell, past the checks and masks of write().
    for (Cell &cell : first.cells)
        if (cell.row->value.recordsErrors && cell.row->models & traits.bit)
            cell.values[0] |= hasFailed;
}

void Pravo32Registers::resetLevel2()
{
    // Rows marked OfCluster have their value in the first core's cells, and reset() leaves those
    // alone.
    for (Cell &cell : first.cells)
        if (cell.row->value.resetsWithLevel2)
            cell.values[0] = cell.reset;
}

Pravo32Registers::Cell &Pravo32Registers::cellOf(const Row &row)
{
    // The cells stand in the order of the table, so the distance of the row from the table's start
    // is the index. This only works for a reference into the table itself, not for a copy of a
    // row.
    return (row.value.keep == Row::OfCluster ? first : *this).cells[&row - rows];
}

bool Pravo32Registers::isOpen(const Row &row) const
{
    // All needed bits must be set in NSACR: if 0xC00 is needed and 0x400 is set, 0x800 remains and
    // the register is closed. A row that needs none is open.
    return (row.value.neededAccess & ~nonSecureAccess) == 0;
}

// --- What registers decide for TLBs, caches and waits

struct LockFields {
    unsigned shift; // lowest bit of the field with the entry that is filled next
    // How many entries the field can name. It must be a power of two, since readLock() uses one
    // less as a mask.
    std::uint32_t places;
};
static constexpr LockFields lockFieldsOf(Products model)
{
    return model & dabros ? LockFields{28, 4} : model == Qualdo ? LockFields{26, 8} : LockFields{22, 32};
}

// Brings everything in line with the registers again, for when many values have changed at once or
// NSACR has.
void Pravo32Registers::apply()
{
    for (const Cell &cell : cells)
        if (cell.row->models & traits.bit)
            apply(*cell.row);
}

void Pravo32Registers::apply(const Row &row)
{
    constexpr unsigned opensToNonSecure = 17; // a bit of NSACR
    const auto [shift, places] = lockFieldsOf(traits.bit);
    // This is the Secure copy, or the only one. Of the settings below, just the switch of the
    // level 2 cache looks at both copies.
    const std::uint32_t value = cellOf(row).values[0];
    // The cache is looked up only for rows that steer it. If there is none, the value is kept in
    // the cell but has no effect.
    if (cache::Cache *const level2 = row.value.locksWays || row.value.choosesTypes || row.value.switchesLevel2 ? findLevel2() : nullptr) {
        // Only one of the three settings is applied, so a row must not have more than one of these
        // flags.
        if (row.value.locksWays)
            level2->getLines().lockWays(value);
        else if (row.value.switchesLevel2)
            for (const bool isNonSecure : {false, true})
                level2->switchOn(cellOf(row).values[isNonSecure] >> 1 & 1, isNonSecure);
        else
            level2->heedInnerTypes(value >> 16 & 1);
    }
    if (row.value.choosesCleaning)
        state->losesCleanedLines = value & 1;
    // The register can only add to the setting from the start: if WFI didn't wait then, clearing
    // the bit doesn't make it wait. 0 means that the row has no such bit, so bit 0 itself can't be
    // used.
    if (row.value.endsWaits)
        state->treatsWfiAsNop = neverWaits || value >> row.value.endsWaits & 1;
    if (!row.value.lockedTlb)
        return;
    // Only Bluvo also has a first entry, in bits 31 to 27. There 0x10C00001 gives first = 2, next
    // = (value >> 22) % 32 = 3, and the lock is on.
    mmu->tlbLock(row.value.lockedTlb == Row::Value::OfData)
        = {.places = places, .next = (value >> shift) % places, .first = traits.bit == product::Bluvo ? value >> 27 : 0, .isOn = (value & 1) != 0,
           .ofNonSecure = (nonSecureAccess >> opensToNonSecure & 1) != 0, .countsAll = traits.bit == product::Bluvo};
}

// The value of a TLB lockdown register, with the number of the entry that the TLB fills next.
std::uint32_t Pravo32Registers::readLock(const Row &row)
{
    const auto [shift, places] = lockFieldsOf(traits.bit);
    // The TLB moves on to another entry as it fills, without telling the cell, so this field comes
    // from the TLB and the rest from the cell. On Qualdo the field that is replaced is 7 << 26 =
    // 0x1C000000.
    const std::uint32_t next = mmu->tlbLock(row.value.lockedTlb == Row::Value::OfData).next;
    return (cellOf(row).values[0] & ~((places - 1) << shift)) | next << shift;
}

// --- Reads, writes and what they do

std::uint32_t Pravo32Registers::read(const Row &row, std::uint32_t bank)
{
    if (row.value.lockedTlb)
        return readLock(row);
    return row.value.ownRead ? (this->*row.value.ownRead)(bank) : cellOf(row).values[row.value.isBanked ? bank : 0];
}

void Pravo32Registers::write(const Row &row, std::uint32_t value, std::uint32_t bank)
{
    // A write function of its own replaces everything below: masks, apply(), coherency and the
    // event line are then its own business.
    if (row.value.ownWrite)
        return (this->*row.value.ownWrite)(value, bank);
    Cell &cell = cellOf(row);
    std::uint32_t writable = cell.writable;
    // Non-secure software gets a mask of its own, put together from the bits it owns, those that
    // are always open and those that NSACR opens. Accesses by a debugger keep the full mask,
    // whatever the state of the core.
    if (row.value.isSecure && state->nonSecure && !state->isInDebugAccess()) {
        writable = row.value.ownBits | row.value.alwaysOpen;
        // An unused entry has no writable bits, so it adds nothing, even though its bit number 0
        // may be set in NSACR.
        for (const auto &[bit, opened] : row.value.opened)
            writable |= nonSecureAccess >> bit & 1 ? cell.writable & opened : 0;
    }
    std::uint32_t &stored = cell.values[row.value.isBanked ? bank : 0];
    const std::uint32_t before = stored;
    // A 1 counts only where the register already has one: with 6 stored, writing 3 leaves 2.
    if (row.value.onlyClears)
        value &= stored;
    stored = (stored & ~writable) | (value & writable);
    // The common bits go into the other copy too, while that copy's own bits stay. With own bits
    // 0x02, 0x43 stored here and 0 there, the other copy becomes 0x41. The row must be banked, or
    // the copy at 1 - bank could be the one just written.
    if (const std::uint32_t own = row.value.ownBits) {
        std::uint32_t &other = cell.values[1 - bank];
        other = (other & own) | (stored & ~own);
    }
    apply(row);
    if (row.value.drivesCoherency && onCoherency)
        onCoherency(stored >> 6 & 1);
    applyEventHold(row, before, stored);
}

// All cores share the event line: a core that doesn't keep it set leaves it alone.
void Pravo32Registers::applyEventHold(const Row &row, std::uint32_t before, std::uint32_t now)
{
    const std::uint32_t hold = row.value.holdsEvent ? 1u << row.value.holdsEvent : 0;
    // Only a change of the bit drives the line. Driving it on each write would release a line that
    // another core holds set.
    if ((before ^ now) & hold)
        state->ports.event.drive((now & hold) != 0);
}

// The register with the bit by which the core takes part in coherency, on products that have one
Pravo32Registers::Cell &Pravo32Registers::auxiliaryControlCell()
{
    // The result of the search isn't checked, so this may only be called for products whose rows
    // include one with drivesCoherency.
    return *std::ranges::find_if(cells, [this](const Cell &cell) { return cell.row->models & traits.bit && cell.row->value.drivesCoherency; });
}

void Pravo32Registers::setMrp(bool exists)
{
    constexpr std::uint32_t itsBit = 8;
    std::uint32_t &writable = auxiliaryControlCell().writable;
    // Only on a test bench does the caller decide; elsewhere the bit is writable in any case. The
    // value itself isn't touched.
    writable = exists || !isOnTestBench ? writable | itsBit : writable & ~itsBit;
}

// After a reset, these products tell the unit that joins the cores whether this one is coherent. On others, only software's writes do.
void Pravo32Registers::tellOfCoherency()
{
    // There is no check that onCoherency is set, unlike in write(): on these products it must be
    // in place before the first reset or restore.
    if (traits.bit & (BexilMP | lidvos))
        onCoherency(isCoherent());
}

void Pravo32Registers::reportLostData()
{
    // This only prints a message; the reset goes ahead as usual.
    if (!losesDataAtReset || !isCoherent())
        return;
    // The message names the cluster, which is the part before the last dot: "a.b.cpu0" gives
    // "a.b". A name without a dot is printed whole.
    const std::string core = state->getInstanceName();
    std::fprintf(stderr, "*** ERROR: %s.l1_dcache[%u] has observed a reset but is currently enabled to receive snoop requests and DVM messages. "
                         "Before a core is put into reset then it should have its ACTLR.SMP cleared after clean-and-invalidating all its data "
                         "(and whilst preventing prefetching of shared data), to leave the coherency domain.\n",
                 core.substr(0, core.rfind('.')).c_str(), state->coreNumber);
}

std::uint32_t Pravo32Registers::readCacheType(std::uint32_t) const
{
    // The lowest field holds the length of instruction lines as a log2, so adding 1 doubles it.
    return traits.cacheType + (hasLongLines && traits.bit & (Dimor | delsos));
}

void Pravo32Registers::setPeripheralBase(std::uint64_t address)
{
    const std::uint32_t window = traits.hasVirtualization() ? 0x8000 : 0x2000;
    // Aligns the address down to the window and puts its bits 39 to 32 into bits 7 to 0, which the
    // alignment has cleared. With virtualization, 0x12C001234 becomes 0x2C000001.
    peripheralBaseAtReset = (address & ~std::uint64_t{window - 1} & 0xFFFFFFFF) | (address >> 32 & 0xFF);
    if (!(traits.bit & lidvos))
        peripheralBase = peripheralBaseAtReset;
}

std::uint32_t Pravo32Registers::readNonSecureAccess(std::uint32_t) const
{
    return static_cast<std::uint32_t>(state->readNsacr());
}

void Pravo32Registers::writeNonSecureAccess(std::uint32_t value, std::uint32_t)
{
    constexpr std::uint32_t locked = 7 << 16;
    // While the core's input locks Secure registers, bits 18 to 16 keep their old value and the
    // rest of the write goes through.
    if (traits.bit & delsos && coprocessor->cp15sDisable)
        value = (value & ~locked) | (nonSecureAccess & locked);
    nonSecureAccess = value;
    // The lock of a TLB depends on bit 17, so the registers have to be applied again. The value is
    // kept twice: here for the checks of this class, and in the core's state, from which software
    // reads it back.
    apply();
    state->writeNsacr(value);
}

std::uint32_t Pravo32Registers::readFilterStart(std::uint32_t bank) const { return filter->getWindow(bank).start; }
std::uint32_t Pravo32Registers::readFilterEnd(std::uint32_t bank) const { return filter->getWindow(bank).end; }

void Pravo32Registers::writeFilterStart(std::uint32_t value, std::uint32_t bank)
{
    // setWindow() takes both ends, so the other one is passed on unchanged. Besides the address in
    // units of 4 KB, the start keeps bit 0, which the end doesn't have.
    filter->setWindow(bank, {value & 0xFFFFF001, filter->getWindow(bank).end});
}

void Pravo32Registers::writeFilterEnd(std::uint32_t value, std::uint32_t bank)
{
    filter->setWindow(bank, {filter->getWindow(bank).start, value & 0xFFFFF000});
}

void Pravo32Registers::countSoftwareIncrement(std::uint32_t counters, std::uint32_t) { monitor->writeSoftwareIncrement(counters); }
std::uint32_t Pravo32Registers::readCounterSelection(std::uint32_t) const { return monitor->getSelection(); }
// The selection is cut to the bits that the product has: 5 stays 5 on the products named here and
// becomes 1 on others.
void Pravo32Registers::writeCounterSelection(std::uint32_t value, std::uint32_t) { monitor->setSelection(value & (traits.bit & (dabros | lidvos) ? 7 : 3)); }

std::uint32_t Pravo32Registers::readInstructionFaultAddress(std::uint32_t bank) const { return state->faultAddresses(bank).high; }
// Instructions are at least two bytes long and aligned, so bit 0 is dropped.
void Pravo32Registers::writeInstructionFaultAddress(std::uint32_t address, std::uint32_t bank) { state->faultAddresses(bank).high = address & ~1u; }

void Pravo32Registers::invalidateDataCaches(std::uint32_t, std::uint32_t)
{
    mmu->maintainLevels(CacheOperation::Invalidate, VMSA::Levels::Every);
}

void Pravo32Registers::invalidateAllCaches(std::uint32_t, std::uint32_t)
{
    mmu->maintainLevels(CacheOperation::Invalidate, VMSA::Levels::Every, CacheOperation::Both);
}

void Pravo32Registers::cleanDataCaches(std::uint32_t highestLevel, std::uint32_t)
{
    constexpr std::uint32_t levels = 2;
    // Bits 3 to 1 hold the level less one. A value of 2 means level 2 and is carried out; 4 would
    // mean level 3 and is ignored.
    if ((highestLevel >> 1 & 7) >= levels)
        return;
    mmu->maintainLevels(CacheOperation::CleanInvalidate, VMSA::upTo(highestLevel));
}

void Pravo32Registers::readTlbEntry(std::uint32_t selection, std::uint32_t)
{
    if (!showsTlb)
        return;
    // Cleared first, so that the words read as 0 if the chosen entry is empty, flat or of a size
    // that isn't in the list.
    std::fill(std::begin(tlbWords), std::end(tlbWords), 0u);
    constexpr std::uint32_t sets = 64;
    // For each size, by the log2 of its bytes: its code in the second word, and the address bits that the first word has
    struct Size {
        unsigned log2;
        std::uint32_t code, address, upperAddress;
    };
    constexpr Size sizes[] = {{12, 0x00, 0xFFC00000, 0x1F}, {16, 0x20, 0xFC000000, 0x1F}, {20, 0x40, 0xC0000000, 0x1F}, {24, 0x60, 0, 0x1C}};
    // Bits 5 to 0 choose the set and bit 31 one of its two entries: 0x80000005 is entry 5 * 2 + 1
    // = 11.
    const TLBEntry *const found = mmu->getDataTlb().entryAt(selection % sets * 2 + (selection >> 31));
    const Size *const size = found ? std::ranges::find(sizes, found->sizeLog2, &Size::log2) : std::end(sizes);
    // An empty entry also ends up here with no size, so "found" is never null from the second test
    // on.
    if (size == std::end(sizes) || found->isFlat)
        return;
    constexpr std::uint32_t isValid = 1, isSecure = 2;
    const auto address = static_cast<std::uint32_t>(found->vaBase);
    // Global entries show no ASID and leave bit 16 clear. Any other sets bit 16 and puts its ASID
    // into bits 15 to 8: ASID 0x12 gives 0x11200.
    const bool isGlobal = found->asid == TLBEntry::globalAsid;
    // The virtual address is spread over both words. For a 4 KB page at 0x12345000, this word gets
    // 0x46800000 from it, and the next one gets the top five bits, 2. The physical address goes
    // from bit 12 on to bit 2 on.
    tlbWords[0] = (address << 5 & size->address) | (static_cast<std::uint32_t>(found->paBase >> 10) & 0x3FFFFC) | (found->pas == PhysicalSpace::Secure ? isSecure : 0) | isValid;
    constexpr std::uint32_t type = 7, bufferable = 1, cacheable = 2; // TEX, B and C
    tlbWords[1] = found->domain << 28 | found->accessBits() << 25 | found->xn << 24 | (found->texcb >> 2 & type) << 19 | (found->texcb & bufferable) << 18
                  | (found->texcb & cacheable) << 16 | (isGlobal ? 0u : 1u << 16 | (found->asid & 0xFF) << 8) | size->code | (address >> 27 & size->upperAddress);
}

// --- Of the R profile

std::uint32_t Pravo32Registers::readMainId(std::uint32_t) const
{
    return static_cast<std::uint32_t>(state->readMidr());
}

std::uint32_t Pravo32Registers::readProcessId(std::uint32_t bank) const
{
    return mmu->getProcessId(bank);
}

void Pravo32Registers::writeProcessId(std::uint32_t value, std::uint32_t bank)
{
    mmu->setProcessId(value, bank);
}

// The member is a template argument because the table can only point to functions that take a
// bank; so a row can show a member of the core's state without a function written for it.
template <auto member>
std::uint32_t Pravo32Registers::readState(std::uint32_t) const
{
    return state->*member;
}

template <auto set>
void Pravo32Registers::writeState(std::uint32_t value, std::uint32_t)
{
    (state->*set)(value);
}

template <auto get>
std::uint32_t Pravo32Registers::readProtection(std::uint32_t) const
{
    // The protection unit isn't checked for null, so only rows of products that have one may use
    // this. The same goes for writes.
    return (mmu->getProtectionUnit()->*get)();
}

template <auto set>
void Pravo32Registers::writeProtection(std::uint32_t value, std::uint32_t)
{
    (mmu->getProtectionUnit()->*set)(value);
}

// The register that shows a coupled memory's base, a code for its size, and whether it is enabled.
template <std::size_t coupledMemory>
std::uint32_t Pravo32Registers::readWindow(std::uint32_t) const
{
    const TightlyCoupledMemories &memories = *mmu->getCoupledMemories();
    const TightlyCoupledMemories::Window &window = memories.getWindow(coupledMemory);
    const std::uint32_t size = memories.getSize(coupledMemory);
    // The code is the log2 of the size less 9, from bit 2 on, so sizes must be powers of two. An
    // enabled memory of 64 KB at 0x00010000 gives 0x00010000 | 7 << 2 | 1 = 0x0001001D. A missing
    // memory has the code 0, as countr_zero(0) would give 32.
    return window.base | (size ? std::countr_zero(size) - 9 : 0) << 2 | window.isEnabled;
}

template <std::size_t coupledMemory>
void Pravo32Registers::writeWindow(std::uint32_t value, std::uint32_t)
{
    // Software sets the base and bit 0. The code for the size, which readWindow() shows, can't be
    // changed.
    mmu->getCoupledMemories()->setWindow(coupledMemory, {value & 0xFFFFF000, (value & 1) != 0});
}

std::uint32_t Pravo32Registers::readBuildOptions2(std::uint32_t) const
{
    // buildOptionsOfLefto() sets this bit only for the mode that can switch, and then leaves bits
    // 31 and 30 clear. One of them is added here to show the present state: 31 if split, 30 if
    // not.
    constexpr std::uint32_t canSwitch = 1 << 2;
    return buildOptions[1] & canSwitch ? buildOptions[1] | (isSplit ? 1u << 31 : 1u << 30) : buildOptions[1];
}

bool Pravo32Registers::setBuildOption(std::string_view name, std::uint32_t value)
{
    const auto option = std::ranges::find(buildOptionFields, name, &BuildOptionField::name);
    // False means that the name is unknown or the value too large. Options of one bit are never
    // refused, since for them anything but 0 counts as 1.
    if (option == std::end(buildOptionFields) || (option->highest > 1 && value > option->highest))
        return false;
    // The mask covers the whole field: with 2 as the highest value, bit_ceil(3) - 1 = 3. Inverted
    // options swap the bit, so A_TCM_PORT = 0 sets bit 13 of word 1.
    const std::uint32_t mask = std::bit_ceil(option->highest + 1) - 1, shown = option->highest > 1 ? value : (value != 0) != option->isInverted;
    std::uint32_t &word = buildOptions[option->word];
    word = (word & ~(mask << option->shift)) | shown << option->shift;
    return true;
}

// Bits 5 to 3 select the branch prediction. Values that a product lacks are changed to ones that it has.
void Pravo32Registers::writeAuxiliaryControl(std::uint32_t value, std::uint32_t)
{
    constexpr std::uint32_t prediction = 0x38, lowest = 0x08, lower = 0x18;
    // Lambro has no choice and loses the whole field. On the others, bits 4 and 3 can't both be
    // set, and bit 3 gives way: 0x18 becomes 0x10.
    auxiliaryControl = traits.bit == Lambro ? value & ~prediction : (value & lower) == lower ? value & ~lowest : value;
}

void Pravo32Registers::writeSlavePortControl(std::uint32_t value, std::uint32_t)
{
    // Stored before the call, so that whoever listens finds the new value.
    slavePortControl = value & 3;
    if (onAdmission)
        onAdmission();
}

void Pravo32Registers::serialize(const char *, cp::SerializationInterface *serializer)
{
    serializer->start_object("product_registers");
    for (Cell &cell : cells) {
        // Registers that the product lacks or that have no writable bits are left out. Names and
        // this condition shape the saved state, so changing them changes what older states can be
        // read into.
        if (!(cell.row->models & traits.bit) || cell.writable == 0)
            continue;
        // The TLB may have moved on since the last write, so the cell is brought up to date first.
        // After a restore, apply() gives the number back to the TLB.
        if (cell.row->value.lockedTlb && serializer->is_saving())
            cell.values[0] = readLock(*cell.row);
        arrayField(*serializer, cell.row->name, cell.values);
    }
    if (!keepers.empty()) {
        // The entries have no names and are matched by their order alone, so defineRegisters()
        // must add keepers in the same order when the state is restored.
        serializer->start_array("keepers", nullptr);
        for (const auto &keeper : keepers)
            fieldBy(*serializer, nullptr, keeper->peekValue(0), [&](std::uint32_t value) { keeper->pokeValue(value, 0); });
        serializer->end_array("keepers");
    }
    serializer->field("non_secure_access", &nonSecureAccess);
    serializer->field("peripheral_base", &peripheralBase);
    serializer->field("has_long_lines", &hasLongLines);
    // Restored values take effect only now. NSACR has to be read before this, because apply() uses
    // it for the lock of a TLB.
    if (!serializer->is_saving()) {
        apply();
        tellOfCoherency();
    }
    if (overflowOutputs)
        overflowOutputs->serialize(*serializer);
    if (preloadEngine)
        preloadEngine->serialize(*serializer);
    if (traits.bit & bexils)
        arrayField(*serializer, "tlb_words", tlbWords);
    if (traits.isRProfile()) {
        arrayField(*serializer, "build_options", buildOptions);
        serializer->field("auxiliary_control", &auxiliaryControl);
        serializer->field("slave_port_control", &slavePortControl);
        serializer->field("mutation", &mutation);
        laterField(*serializer, "shows_mutation", showsMutation);
    }
    serializer->end_object("product_registers");
}
