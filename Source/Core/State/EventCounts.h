#pragma once

#include <array>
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
    CryptographicInstruction,
    ContextIdWrite,
    TranslationTableWrite,
    ExceptionTaken,
    ExceptionReturn,
    UnalignedAccess,
    InstructionTlbRefill,
    DataTlbRefill,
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
    Count,

    Instruction = Count, // the core counts them anyway
};

// A set of events.
constexpr std::uint32_t operator|(CountedEvent a, CountedEvent b) { return 1u << static_cast<unsigned>(a) | 1u << static_cast<unsigned>(b); }
constexpr std::uint32_t operator|(std::uint32_t set, CountedEvent event) { return set | 1u << static_cast<unsigned>(event); }

// What has happened on a core, for its monitors: they look at the difference between two moments. Translated code adds to
// the words itself, but only for events that somebody has asked for since the last reset; the first use of an event has all
// code translated again.
struct EventCounts {
    std::array<std::uint64_t, static_cast<std::size_t>(CountedEvent::Count)> words{};
    std::uint32_t asked = 0;

    bool isAsked(CountedEvent event) const { return asked >> static_cast<unsigned>(event) & 1; }
    std::uint64_t &operator[](CountedEvent event) { return words[static_cast<std::size_t>(event)]; }
    void add(CountedEvent event) { ++(*this)[event]; }
};
