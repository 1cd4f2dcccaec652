#include "Core/Performance/PerformanceEvents.h"

#include "Core/State/CoreState.h"
#include "Features/CoreFeatures.h"
#include "Framework/Bits.h"
#include "Memory/VMSA/VMSA.h"

#include <algorithm>

namespace {

using E = CountedEvent;

constexpr EventSet only(E event) { return EventSet{0} | event; }

bool hasStalls(const CoreFeatures &features) { return features.pmuVersion >= 4; }
bool hasOperations(const CoreFeatures &features) { return features.pmuVersion >= 5; }
bool hasRemoteAccesses(const CoreFeatures &features) { return features.architectureVersion >= ArchitectureVersion::V8_2; }
bool hasBranchKinds(const CoreFeatures &features) { return features.hasBranchEvents; }
bool hasAccesses(const CoreFeatures &features) { return features.hasAccessEvents; }
bool hasCalls(const CoreFeatures &features) { return features.hasCallEvents; }
bool hasInterrupts(const CoreFeatures &features) { return features.hasInterruptEvents; }
bool hasSamples(const CoreFeatures &features) { return features.hasStatisticalProfiling(); }
bool hasTraceBuffer(const CoreFeatures &features) { return features.hasTraceBufferExtension; }
bool hasChain(const CoreFeatures &features) { return features.hasChainEvent; }
bool checksTags(const CoreFeatures &features) { return features.memoryTaggingSupportLevel >= 2; }
bool hasTransactions(const CoreFeatures &features) { return features.tmeImplementationType != 0; }
bool hasBranchRecords(const CoreFeatures &features) { return features.branchRecordBufferLevel != 0; }

constexpr EventSet skipped = E::SkippedDirectBranch | E::SkippedIndirectBranch | E::SkippedReturn;

// Number and name of each event, what the core counts for it (a sum, and what is subtracted from that), and on which cores it exists.
// Sorted by number. Events that can't happen in the model are announced all the same. Refills of caches only happen where the state of
// caches is modelled.
constexpr PerformanceEvent events[] = {
    {0x00, "SW_INCR", 0}, // counted by writes of PMSWINC
    {0x01, "L1I_CACHE_REFILL", only(E::InstructionCacheRefill)},
    {0x02, "L1I_TLB_REFILL", only(E::InstructionTlbRefill)},
    {0x03, "L1D_CACHE_REFILL", only(E::DataCacheRefill)},
    {0x04, "L1D_CACHE", E::Load | E::Store},
    {0x05, "L1D_TLB_REFILL", only(E::DataTlbRefill)},
    {0x06, "LD_RETIRED", only(E::Load)},
    {0x07, "ST_RETIRED", only(E::Store)},
    {0x08, "INST_RETIRED", only(E::Instruction)},
    {0x09, "EXC_TAKEN", only(E::ExceptionTaken)},
    {0x0A, "EXC_RETURN", only(E::ExceptionReturn)},
    {0x0B, "CID_WRITE_RETIRED", only(E::ContextIdWrite)},
    {0x0C, "PC_WRITE_RETIRED", E::DirectBranch | E::IndirectBranch},
    {0x0D, "BR_IMMED_RETIRED", E::DirectBranch | E::SkippedDirectBranch},
    {0x0E, "BR_RETURN_RETIRED", only(E::Return)},
    {0x0F, "UNALIGNED_LDST_RETIRED", only(E::UnalignedAccess)},
    {0x10, "BR_MIS_PRED", only(E::MispredictedBranch)},
    {0x11, "CPU_CYCLES", only(E::Instruction)}, // each instruction takes one cycle
    {0x13, "MEM_ACCESS", E::Load | E::Store},
    {0x14, "L1I_CACHE", only(E::Instruction)},
    {0x16, "L2D_CACHE", only(E::Level2CacheAccess)},
    {0x17, "L2D_CACHE_REFILL", only(E::Level2CacheRefill)},
    {0x19, "BUS_ACCESS", E::Load | E::Store},
    {0x1C, "TTBR_WRITE_RETIRED", only(E::TranslationTableWrite)},
    {0x1D, "BUS_CYCLES", only(E::Instruction)},
    {0x1E, "CHAIN", 0, 0, hasChain}, // overflows of the counter below
    {0x21, "BR_RETIRED", E::DirectBranch | E::SkippedDirectBranch | E::IndirectBranch},
    {0x23, "STALL_FRONTEND", 0, 0, hasStalls},
    {0x24, "STALL_BACKEND", 0, 0, hasStalls},
    {0x31, "REMOTE_ACCESS", 0, 0, hasRemoteAccesses},
    {0x32, "LL_CACHE", 0, 0, hasRemoteAccesses},
    {0x33, "LL_CACHE_MISS", 0, 0, hasRemoteAccesses},
    {0x34, "DTLB_WALK", 0, 0, hasRemoteAccesses},
    {0x35, "ITLB_WALK", 0, 0, hasRemoteAccesses},
    {0x36, "LL_CACHE_RD", 0, 0, hasRemoteAccesses},
    {0x37, "LL_CACHE_MISS_RD", 0, 0, hasRemoteAccesses},
    {0x39, "L1D_CACHE_LMISS_RD", only(E::Level2CacheRefill), 0, hasOperations},
    {0x3A, "OP_RETIRED", only(E::Instruction), 0, hasOperations},
    {0x3B, "OP_SPEC", only(E::Instruction), 0, hasOperations},
    {0x3C, "STALL", 0, 0, hasOperations},
    {0x3D, "STALL_SLOT_BACKEND", 0, 0, hasOperations},
    {0x3E, "STALL_SLOT_FRONTEND", 0, 0, hasOperations},
    {0x3F, "STALL_SLOT", 0, 0, hasOperations},
    {0x46, "CACHE_LINE_EVICTION", only(E::DataCacheEviction), 0, hasAccesses},
    {0x47, "CACHE_LINE_CLEAN", only(E::DataCacheCleaning), 0, hasAccesses},
    {0x48, "CACHE_LINE_INVALIDATE", only(E::DataCacheInvalidation), 0, hasAccesses},
    {0x60, "CORE_LOADS", only(E::Load), 0, hasAccesses},
    {0x61, "CORE_STORES", only(E::Store), 0, hasAccesses},
    {0x77, "CRYPTO_SPEC", only(E::CryptographicInstruction)},
    {0x86, "EXC_IRQ", only(E::IrqTaken), 0, hasInterrupts},
    {0x87, "EXC_FIQ", only(E::FiqTaken), 0, hasInterrupts},
    {0x4000, "SAMPLE_POP", only(E::SamplePopulation), 0, hasSamples},
    {0x4001, "SAMPLE_FEED", only(E::SampleStarted), 0, hasSamples},
    {0x4002, "SAMPLE_FILTRATE", only(E::SampleTaken), 0, hasSamples},
    {0x4003, "SAMPLE_COLLISION", 0, 0, hasSamples}, // never happens: each sample is written before the next one begins
    {0x400C, "TRB_WRAP", only(E::TraceBufferWrapped), 0, hasTraceBuffer},
    {0x400E, "TRB_TRIG", only(E::TraceBufferTriggered), 0, hasTraceBuffer},
    {0x4024, "MEM_ACCESS_CHECKED", E::CheckedLoad | E::CheckedStore, 0, checksTags},
    {0x4025, "MEM_ACCESS_CHECKED_RD", only(E::CheckedLoad), 0, checksTags},
    {0x4026, "MEM_ACCESS_CHECKED_WR", only(E::CheckedStore), 0, checksTags},
    {0x4030, "TSTART_RETIRED", only(E::TransactionStarted), 0, hasTransactions},
    {0x4031, "TCOMMIT_RETIRED", only(E::TransactionCommitted), 0, hasTransactions},
    {0x4032, "TME_TRANSACTION_FAILED", only(E::TransactionFailed), 0, hasTransactions},
    {0x4034, "TME_INST_RETIRED", only(E::InstructionInTransaction), 0, hasTransactions},
    {0x4035, "TME_CPU_CYCLES", only(E::InstructionInTransaction), 0, hasTransactions},
    {0x4038, "TME_FAILURE_CNCL", only(E::TransactionCancelled), 0, hasTransactions},
    {0x4039, "TME_FAILURE_NEST", only(E::TransactionTooDeep), 0, hasTransactions},
    {0x403A, "TME_FAILURE_ERR", only(E::TransactionMetError), 0, hasTransactions},
    {0x403B, "TME_FAILURE_IMP", only(E::TransactionMetImplementation), 0, hasTransactions},
    {0x403C, "TME_FAILURE_MEM", only(E::TransactionMetOthers), 0, hasTransactions},
    {0x403D, "TME_FAILURE_SIZE", only(E::TransactionTooLarge), 0, hasTransactions},
    {0x403E, "TME_FAILURE_TLBI", only(E::TransactionMetTlbMaintenance), 0, hasTransactions},
    {0x403F, "TME_FAILURE_WSET", only(E::TransactionStoredTooMuch), 0, hasTransactions},
    {0x8107, "BR_SKIP_RETIRED", skipped, 0, hasBranchKinds},
    {0x8108, "BR_IMMED_TAKEN_RETIRED", only(E::DirectBranch), 0, hasBranchKinds},
    {0x8109, "BR_IMMED_SKIP_RETIRED", only(E::SkippedDirectBranch), 0, hasBranchKinds},
    {0x810A, "BR_IND_TAKEN_RETIRED", only(E::IndirectBranch), 0, hasBranchKinds},
    {0x810B, "BR_IND_SKIP_RETIRED", E::SkippedIndirectBranch | E::SkippedReturn, 0, hasBranchKinds},
    {0x810C, "BR_INDNR_TAKEN_RETIRED", only(E::IndirectBranch), only(E::Return), hasBranchKinds},
    {0x810D, "BR_INDNR_SKIP_RETIRED", only(E::SkippedIndirectBranch), 0, hasBranchKinds},
    {0x810E, "BR_RETURN_ANY_RETIRED", E::Return | E::SkippedReturn, 0, hasBranchKinds},
    {0x810F, "BR_RETURN_SKIP_RETIRED", only(E::SkippedReturn), 0, hasBranchKinds},
    {0x811D, "BR_IND_RETIRED", E::IndirectBranch | E::SkippedIndirectBranch, 0, hasBranchKinds},
    {0x811E, "BR_INDNR_RETIRED", E::IndirectBranch | E::SkippedIndirectBranch, only(E::Return), hasBranchKinds},
    {0x811F, "BRB_FILTRATE", only(E::BranchRecorded), 0, hasBranchRecords},
    {0x812A, "SAMPLE_FEED_BR", only(E::SampledBranch), 0, hasSamples},
    {0x812B, "SAMPLE_FEED_LD", only(E::SampledLoad), 0, hasSamples},
    {0x812C, "SAMPLE_FEED_ST", only(E::SampledStore), 0, hasSamples},
    {0x812D, "SAMPLE_FEED_OP", only(E::SampleOfOperation), 0, hasSamples},
    {0x812E, "SAMPLE_FEED_EVENT", only(E::SampleOfEvent), 0, hasSamples},
    {0x812F, "SAMPLE_FEED_LAT", only(E::SampleOfLatency), 0, hasSamples},
    {0x8140, "L1D_CACHE_RW", E::Load | E::Store},
    {0x8141, "L1I_CACHE_RD", only(E::Instruction)},
    {0x8144, "L1D_CACHE_MISS", only(E::DataCacheRefill)},
    {0x8148, "L2D_CACHE_RW", only(E::Level2CacheAccess)},
    {0x814C, "L2D_CACHE_MISS", only(E::Level2CacheRefill)},
    {0x8179, "BR_INDNL_INDNR_TAKEN_RETIRED", only(E::IndirectBranch), E::IndirectCall | E::Return, hasCalls},
    {0x817B, "BR_IMMEDNL_TAKEN_RETIRED", only(E::DirectBranch), only(E::DirectCall), hasCalls},
    {0x817D, "BR_INDNL_TAKEN_RETIRED", only(E::IndirectBranch), only(E::IndirectCall), hasCalls},
    {0x817F, "BR_IMMEDNL_TAKEN", only(E::DirectBranch), only(E::DirectCall), hasCalls},
};

static_assert(std::ranges::is_sorted(events, {}, &PerformanceEvent::number));

bool isPresent(const PerformanceEvent &event, const CoreFeatures &features)
{
    // Products announce fewer of the common events.
    const bool isCommon = event.number < 64;
    if (isCommon && !(features.commonEvents[event.number / 32] >> event.number % 32 & 1) && event.number != 0 && event.number != 0x11)
        return false;
    // Some products only know the first 32 events and those of interrupts, whatever they announce.
    if (features.hasInterruptEvents && event.number >= 32 && event.isPresent != hasInterrupts)
        return false;
    if (event.number >= 0x8100 && event.number < 0x8120 && hasBit(features.missingBranchEvents, event.number - 0x8100u))
        return false;
    return !event.isPresent || event.isPresent(features);
}

}

const PerformanceEvent *findPerformanceEvent(std::uint32_t number, const CoreFeatures &features)
{
    const auto event = std::ranges::lower_bound(events, number, {}, &PerformanceEvent::number);
    return event != std::end(events) && event->number == number && isPresent(*event, features) ? event : nullptr;
}

void askFor(const PerformanceEvent &event, CoreState &core)
{
    const EventSet before = core.events.asked;
    core.events.asked |= (event.plus | event.minus) & ((EventSet{0} | CountedEvent::Count) - 1);
    if (core.events.asked == before)
        return;
    core.requestCodeCacheFlush();
    if (core.mmu && core.mmu->onAsk)
        core.mmu->onAsk();
}

bool isTlbRefill(const PerformanceEvent &event)
{
    return event.plus & (E::InstructionTlbRefill | E::DataTlbRefill);
}

std::uint64_t countOf(const PerformanceEvent &event, const CoreState &core)
{
    const auto sum = [&](EventSet set) {
        std::uint64_t total = 0;
        for (const unsigned first : {0, 64})
            for (auto events = static_cast<std::uint64_t>(set >> first); events; events &= events - 1) {
                const auto counted = static_cast<CountedEvent>(first + static_cast<unsigned>(std::countr_zero(events)));
                total += counted == CountedEvent::Instruction ? core.instructionCount : core.events.words[static_cast<std::size_t>(counted)];
            }
        return total;
    };
    return sum(event.plus) - sum(event.minus);
}

std::uint64_t presentPerformanceEvents(std::uint32_t first, const CoreFeatures &features)
{
    constexpr std::uint32_t branchesRetired = 0x21; // can be counted, but isn't announced
    std::uint64_t present = 0;
    for (const PerformanceEvent &event : events)
        if (event.number >= first && event.number < first + 64 && event.number != branchesRetired && isPresent(event, features))
            present |= bit(event.number - first);
    return present;
}
