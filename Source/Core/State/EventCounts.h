#pragma once

#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>

enum class CountedEvent : std::uint8_t {
    Load,
    Store,
    DirectBranch,   // taken, as the others
    IndirectBranch,
    Return,         // also an indirect branch
    DirectCall,     // also a direct branch
    IndirectCall,
    SkippedDirectBranch,
    SkippedIndirectBranch,
    SkippedReturn,
    MispredictedBranch, // where a plug-in predicts them
    CryptographicInstruction,
    ContextIdWrite,
    TranslationTableWrite,
    ExceptionTaken,
    IrqTaken,
    FiqTaken,
    ExceptionReturn,
    UnalignedAccess,
    CheckedLoad, // of an address with an allocation tag that is compared with that of the memory
    CheckedStore,
    InstructionTlbRefill,
    DataTlbRefill,
    InstructionCacheRefill, // of caches whose state is modelled, as the following
    DataCacheRefill,
    DataCacheEviction, // for another line
    DataCacheCleaning, // by maintenance, as the next
    DataCacheInvalidation,
    Level2CacheAccess, // by a cache of the core, or by the core where it has none
    Level2CacheRefill,
    SamplePopulation, // instructions while the statistical profiling unit samples them, then what becomes of samples
    SampleStarted,
    SampleTaken,
    SampledBranch,
    SampledLoad,
    SampledStore,
    SampleOfOperation, // that passed these filters
    SampleOfEvent,
    SampleOfLatency,
    TraceBufferWrapped,
    TraceBufferTriggered,
    BranchRecorded,
    TransactionStarted,
    TransactionCommitted,
    TransactionFailed, // for whatever reason, or it hasn't begun
    TransactionCancelled, // then some of the reasons
    TransactionTooDeep,
    TransactionMetError,
    TransactionMetImplementation,
    TransactionTooLarge,
    InstructionInTransaction,
    VectorInstruction, // of the M profile, then what is special about some
    FloatVectorInstruction,
    HalfVectorInstruction,
    FloatVectorProductSum, // multiplies and adds
    VectorProductSum,
    VectorLoad,
    VectorStore,
    VectorLoadOfStructures,
    VectorStoreOfStructures,
    VectorReduction, // to general registers
    FloatVectorReduction,
    PredicatedVectorInstruction,
    LoopEnd,
    BranchFuture,
    SecureEntry, // through a gateway
    NonSecureCall,
    // Checkpoints have them by number: new ones come last.
    TransactionMetOthers, // fails because of memory that others share
    TransactionStoredTooMuch,
    DataCacheReadMiss,     // whether or not somebody asks: activity monitors never rest
    LoopForgotten,         // the end of one that an M-profile core had in mind
    AnnouncementForgotten, // of a branch
    Count,

    Instruction = Count, // the core counts them anyway
};

// A set of events, a bit for each.
using EventSet = unsigned __int128;
static_assert(static_cast<unsigned>(CountedEvent::Instruction) < 128);
constexpr EventSet operator|(EventSet set, CountedEvent event) { return set | EventSet{1} << static_cast<unsigned>(event); }
constexpr EventSet operator|(CountedEvent a, CountedEvent b) { return EventSet{0} | a | b; }
constexpr bool contains(EventSet set, CountedEvent event) { return set >> static_cast<unsigned>(event) & 1; }
constexpr unsigned sizeOf(EventSet set) { return std::popcount(static_cast<std::uint64_t>(set)) + std::popcount(static_cast<std::uint64_t>(set >> 64)); }

// What has happened on a core, for its monitors: they look at the difference between two moments. Translated code adds to
// the words itself, but only for events that somebody has asked for since the last reset; the first use of an event has all
// code translated again.
struct EventCounts {
    std::array<std::uint64_t, static_cast<std::size_t>(CountedEvent::Count)> words{};
    EventSet asked = 0;

    bool isAsked(CountedEvent event) const { return contains(asked, event); }
    std::uint64_t &operator[](CountedEvent event) { return words[static_cast<std::size_t>(event)]; }
    void add(CountedEvent event) { ++(*this)[event]; }
    // Of what happens too rarely for translated code, but depends on where the core was restored.
    void addIfAsked(CountedEvent event)
    {
        if (isAsked(event))
            add(event);
    }
};
