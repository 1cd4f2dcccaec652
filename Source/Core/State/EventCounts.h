#pragma once

#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>

enum class CountedEvent : std::uint8_t {
    Load,
    Store,
    DirectBranch,   // branches count when they are taken
    IndirectBranch,
    Return,         // also counted as an indirect branch
    DirectCall,     // also counted as a direct branch
    IndirectCall,
    SkippedDirectBranch,
    SkippedIndirectBranch,
    SkippedReturn,
    MispredictedBranch, // only if a plug-in predicts branches
    CryptographicInstruction,
    ContextIdWrite,
    TranslationTableWrite,
    ExceptionTaken,
    IrqTaken,
    FiqTaken,
    ExceptionReturn,
    UnalignedAccess,
    CheckedLoad, // a load whose allocation tag is checked
    CheckedStore,
    InstructionTlbRefill,
    DataTlbRefill,
    InstructionCacheRefill, // events of caches are only counted if the cache's state is modelled
    DataCacheRefill,
    DataCacheEviction, // to make room for another line
    DataCacheCleaning, // this and the next by maintenance instructions
    DataCacheInvalidation,
    Level2CacheAccess, // by a level 1 cache, or by the core if that isn't modelled
    Level2CacheRefill,
    SamplePopulation, // instructions while the statistical profiling unit is on; the following are about its samples
    SampleStarted,
    SampleTaken,
    SampledBranch,
    SampledLoad,
    SampledStore,
    SampleOfOperation, // samples that have passed the filter by operation, event or latency
    SampleOfEvent,
    SampleOfLatency,
    TraceBufferWrapped,
    TraceBufferTriggered,
    BranchRecorded,
    TransactionStarted,
    TransactionCommitted,
    TransactionFailed, // for any reason, even before it has begun
    TransactionCancelled, // this and the following are reasons
    TransactionTooDeep,
    TransactionMetError,
    TransactionMetImplementation,
    TransactionTooLarge,
    InstructionInTransaction,
    VectorInstruction, // of the M profile; the following only count some of these
    FloatVectorInstruction,
    HalfVectorInstruction,
    FloatVectorProductSum, // multiplication and addition
    VectorProductSum,
    VectorLoad,
    VectorStore,
    VectorLoadOfStructures,
    VectorStoreOfStructures,
    VectorReduction, // with a general register as the result
    FloatVectorReduction,
    PredicatedVectorInstruction,
    LoopEnd,
    BranchFuture,
    SecureEntry, // through a gateway
    NonSecureCall,
    // Checkpoints refer to events by number, so new ones are added at the end.
    TransactionMetOthers, // failed because another core or device has accessed the memory
    TransactionStoredTooMuch,
    DataCacheReadMiss,     // always counted, as activity monitors can't be switched off
    LoopForgotten,         // this and the next: the branch cache of an M-profile core drops the end of a loop
    AnnouncementForgotten, // or an announced branch
    TransactionMetTlbMaintenance, // failed because another core has invalidated translations
    Count,

    Instruction = Count, // has no word here, because the core counts instructions anyway
};

// A set of events, with a bit for each.
using EventSet = unsigned __int128;
static_assert(static_cast<unsigned>(CountedEvent::Instruction) < 128);
constexpr EventSet operator|(EventSet set, CountedEvent event) { return set | EventSet{1} << static_cast<unsigned>(event); }
constexpr EventSet operator|(CountedEvent a, CountedEvent b) { return EventSet{0} | a | b; }
constexpr bool contains(EventSet set, CountedEvent event) { return set >> static_cast<unsigned>(event) & 1; }
constexpr unsigned sizeOf(EventSet set) { return std::popcount(static_cast<std::uint64_t>(set)) + std::popcount(static_cast<std::uint64_t>(set >> 64)); }

// How often events have happened on a core. Performance monitors compute differences between two readings. Translated code increments the
// words itself, but only for events that a monitor has used at least once, even before a reset. At the first use of an event, all code is
// translated again.
struct EventCounts {
    std::array<std::uint64_t, static_cast<std::size_t>(CountedEvent::Count)> words{};
    EventSet asked = 0;

    bool isAsked(CountedEvent event) const { return contains(asked, event); }
    std::uint64_t &operator[](CountedEvent event) { return words[static_cast<std::size_t>(event)]; }
    void add(CountedEvent event) { ++(*this)[event]; }
    // For events that are only counted while a monitor wants them. Otherwise such a count could depend on when the core was restored.
    void addIfAsked(CountedEvent event)
    {
        if (isAsked(event))
            add(event);
    }
};
