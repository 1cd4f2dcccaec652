/*
 * Answers bus reads of a core's activity monitors from a table that maps offsets to small
 * functions. read() checks size and alignment, then the frame finds the row and calls its function
 * with this block and the register's index. The rows have no write functions, and write() doesn't
 * consult the frame at all, so a write through this block changes no counter.
 */
#include "Debug/External/ActivityRegisterBlock.h"

#include "Core/Performance/ActivityMonitors.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Features/CoreFeatures.h"

namespace {

using Block = ActivityRegisterBlock;
using Monitor = ActivityMonitors;
using qx::constant;

// The index in the access picks the counter within the group.
template <std::uint32_t group>
constexpr auto count = [](Block &block, const qx::RegisterAccess &access) { return block.monitor.valueOf(group, access.index); };
template <std::uint32_t group>
constexpr auto event = [](Block &block, const qx::RegisterAccess &access) -> std::uint64_t { return block.monitor.readEvent(group, access.index); };
template <std::uint32_t group>
constexpr auto enabled = [](Block &block, const qx::RegisterAccess &) -> std::uint64_t { return block.monitor.readCountEnable(group); };

// Takes one byte of the peripheral ID: with first = 0, index 2 gives bits 16 to 23; with first =
// 4, index 0 gives bits 32 to 39.
template <unsigned first>
constexpr auto identification = [](Block &block, const qx::RegisterAccess &access) { return block.peripheralId >> 8 * (first + access.index) & 0xFF; };

// With 2 auxiliary counters, numbers 0 and 1 exist and the rest of the range up to mostAuxiliary
// doesn't.
bool hasAuxiliary(const Block &block, unsigned number) { return number < block.core.features.activityMonitors.auxiliaryCounters; }

// The set and the clear register of a group both read as its present enable bits.
constexpr qx::FrameRow<Block> rows[] = {
    {0x000, "AMEVCNTR0#", count<Monitor::Architected>, nullptr, {.count = Monitor::counterCount, .bytes = 8}},
    {0x100, "AMEVCNTR1#", count<Monitor::Auxiliary>, nullptr, {.count = Monitor::mostAuxiliary, .bytes = 8, .exists = hasAuxiliary}},
    {0x400, "AMEVTYPER0#", event<Monitor::Architected>, nullptr, {.count = Monitor::counterCount}},
    {0x480, "AMEVTYPER1#", event<Monitor::Auxiliary>, nullptr, {.count = Monitor::mostAuxiliary, .exists = hasAuxiliary}},
    {0xC00, "AMCNTENSET0", enabled<Monitor::Architected>, nullptr},
    {0xC04, "AMCNTENSET1", enabled<Monitor::Auxiliary>, nullptr},
    {0xC20, "AMCNTENCLR0", enabled<Monitor::Architected>, nullptr},
    {0xC24, "AMCNTENCLR1", enabled<Monitor::Auxiliary>, nullptr},
    {0xCE0, "AMCGCR", [](Block &block, const qx::RegisterAccess &) -> std::uint64_t { return block.monitor.readGroups(); }, nullptr},
    {0xE00, "AMCFGR", [](Block &block, const qx::RegisterAccess &) -> std::uint64_t { return block.monitor.readConfiguration(); }, nullptr},
    {0xE08, "AMIIDR", [](Block &block, const qx::RegisterAccess &) -> std::uint64_t { return block.implementation; }, nullptr},
    {0xFA8, "AMDEVAFF", [](Block &block, const qx::RegisterAccess &) { return block.core.mpidr; }, nullptr, {.bytes = 8}},
    {0xFBC, "AMDEVARCH", constant<0x47700A66>, nullptr},
    {0xFCC, "AMDEVTYPE", constant<0x16>, nullptr},
    {0xFD0, "AMPIDR4", identification<4>, nullptr},
    {0xFE0, "AMPIDR#", identification<0>, nullptr, {.count = 4}},
    {0xFF0, "AMCIDR#", [](Block &, const qx::RegisterAccess &access) -> std::uint64_t { return 0xB105900D >> 8 * access.index & 0xFF; }, nullptr, {.count = 4}},
};

// The size is tested first, which also keeps 0 from being a divisor. An 8-byte access at 0x004 is
// refused, since 4 % 8 isn't 0, while one at 0x008 passes.
bool isWholeWord(std::uint32_t offset, unsigned bytes) { return (bytes == 4 || bytes == 8) && offset % bytes == 0; }

}

ActivityRegisterBlock::ActivityRegisterBlock(CoreStateRuvel &core, ActivityMonitors &monitor, std::uint64_t peripheralId, std::uint32_t implementation)
    : core(core)
    , monitor(monitor)
    , peripheralId(peripheralId)
    , implementation(implementation)
    , frame(*this, rows)
{
}

bool ActivityRegisterBlock::read(std::uint32_t offset, unsigned bytes, std::uint64_t &value, const qx::RegisterAccess &access)
{
    return isWholeWord(offset, bytes) && frame.read(offset, bytes, value, access);
}

bool ActivityRegisterBlock::write(std::uint32_t offset, unsigned bytes, std::uint64_t, const qx::RegisterAccess &)
{
    // A well-formed write succeeds although its value is dropped; one of a wrong size or alignment
    // fails.
    return isWholeWord(offset, bytes);
}
