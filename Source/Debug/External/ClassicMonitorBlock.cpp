/*
 * Gives a debug bus access to a core's performance monitors through a table of register rows. Each
 * access first opens a PerformanceMonitors::View, then the frame picks the row by offset and calls
 * the functions named there, which belong to the monitor or to this block. Identification and
 * configuration registers have no write function and exist from the second PMU version on.
 */
#include "Debug/External/ClassicMonitorBlock.h"

#include "Core/Performance/PerformanceMonitors.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Features/CoreFeatures.h"

namespace {

using Block = ClassicMonitorBlock;
using Monitor = PerformanceMonitors;
using qx::constant, qx::get, qx::set, qx::Merging;

// The number by which the row of PMCCNTR names the cycle counter to readCounter() and
// writeCounter().
constexpr std::uint32_t cycles = 31;

bool isOfSecondVersion(const Block &block, unsigned) { return block.core.features.pmuVersion >= 2; }

// The number of counters goes into the low bits and must stay below 256 to leave the other fields
// intact. With 6 counters the result is 0x1F00 | 0x4000 | 0x8000 | 0x80000 | 6 = 0x8DF06.
constexpr auto configuration = [](Block &block, const qx::RegisterAccess &) -> std::uint64_t {
    constexpr std::uint32_t counterBits = 0x1F00, cycleCounter = 1 << 14, divider = 1 << 15, hasUserPermissions = 1 << 19;
    return counterBits | cycleCounter | divider | hasUserPermissions | block.core.features.eventCounterCount;
};

// Goes from the lowest byte up: index 0 gives 0x0D and index 3 gives 0xB1.
constexpr auto componentByte = [](Block &, const qx::RegisterAccess &access) -> std::uint64_t { return 0xB105900D >> 8 * access.index & 0xFF; };

// Rows in which written ones act on single bits use Merging::Zero: a set or clear register reads
// as the present state, and filling up a narrow write from that would act on bits that nobody
// wrote. PMPID# needs two rows because numbers 4 to 7 lie below 0 to 3 in the address space.
constexpr qx::FrameRow<Block> rows[] = {
    {0x07C, "PMCCNTR", get<&Monitor::readCounter>, set<&Monitor::writeCounter>, {.first = cycles}},
    {0xC00, "PMCNTENSET", get<&Monitor::readCountEnable>, set<&Monitor::writeCountEnableSet>, {.merging = Merging::Zero}},
    {0xC20, "PMCNTENCLR", get<&Monitor::readCountEnable>, set<&Monitor::writeCountEnableClear>, {.merging = Merging::Zero}},
    {0xC40, "PMINTENSET", get<&Monitor::readInterruptEnable>, set<&Monitor::writeInterruptEnableSet>, {.merging = Merging::Zero}},
    {0xC60, "PMINTENCLR", get<&Monitor::readInterruptEnable>, set<&Monitor::writeInterruptEnableClear>, {.merging = Merging::Zero}},
    {0xC80, "PMOVSR", get<&Monitor::readOverflowStatus>, set<&Monitor::writeOverflowClear>, {.merging = Merging::Zero}},
    {0xCA0, "PMSWINC", constant<0>, set<&Monitor::writeSoftwareIncrement>, {.merging = Merging::Zero}},
    {0xE00, "PMCFGR", configuration, nullptr, {.exists = isOfSecondVersion}},
    {0xE04, "PMCR", get<&Monitor::readPMCR>, set<&Monitor::writePMCR>},
    {0xE08, "PMUSERENR", get<&Monitor::readUserPermissions>, set<&Monitor::writeUserPermissions>},
    {0xFCC, "PMDEVTYPE", constant<0x16>, nullptr, {.exists = isOfSecondVersion}},
    {0xFD0, "PMPID#", get<&Block::readPeripheralId>, nullptr, {.count = 4, .first = 4, .exists = isOfSecondVersion}},
    {0xFE0, "PMPID#", get<&Block::readPeripheralId>, nullptr, {.count = 4, .exists = isOfSecondVersion}},
    {0xFF0, "PMCID#", componentByte, nullptr, {.count = 4, .exists = isOfSecondVersion}},
};

}

ClassicMonitorBlock::ClassicMonitorBlock(CoreStateRuvel &core, PerformanceMonitors &monitor, std::uint64_t peripheralId)
    : core(core)
    , monitor(monitor)
    , peripheralId(peripheralId)
    , frame(*this, rows)
{
}

bool ClassicMonitorBlock::read(std::uint32_t offset, unsigned bytes, std::uint64_t &value, const qx::RegisterAccess &access)
{
    // Has to be a named object, so that it lives until the frame is done with the monitor.
    const PerformanceMonitors::View view(monitor);
    return frame.read(offset, bytes, value, access);
}

bool ClassicMonitorBlock::write(std::uint32_t offset, unsigned bytes, std::uint64_t value, const qx::RegisterAccess &access)
{
    const PerformanceMonitors::View view(monitor);
    return frame.write(offset, bytes, value, access);
}
