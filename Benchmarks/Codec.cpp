/*
 * Times decoding, encoding and disassembly for the instruction sets A64, A32 and T32. A fixed set
 * of decodable words is drawn first, outside the timed loop. Decoding and both disassemblers pass
 * their work as a lambda to a common loop, which cycles through these words and reports how far
 * the global allocation counter has moved. Encoding has a loop of its own, because it starts from
 * decoded records instead of words, and reports no such counter.
 */
#include "Codec/BuiltinDisassembler.h"
#include "Codec/Categories.h"
#include "Codec/Codec.h"
#include "Disassembler/velin.h"

#include <benchmark/benchmark.h>

#include <cstdint>
#include <cstdlib>
#include <new>
#include <random>
#include <vector>

// How long the codec takes to decode, encode and disassemble an instruction (at most a microsecond). The counter "allocations" says how
// often decoding or disassembling has allocated memory during the whole run (never). "print" uses the built-in disassembler,
// "printByLibrary" the library for C programs. The words are random, but valid instructions.

static std::size_t allocations = 0;

// The program's own allocation functions, which count allocations. They aren't inlined, since compilers that inline only one of them warn
// that malloc and delete don't match.
[[gnu::noinline]] void *operator new(std::size_t size)
{
    allocations++;
    // A request for zero bytes becomes one byte: malloc(0) may return null, which would be taken
    // here for exhausted memory and end in bad_alloc.
    if (void *memory = std::malloc(size ? size : 1))
        return memory;
    throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void *memory) noexcept { std::free(memory); }
[[gnu::noinline]] void operator delete(void *memory, std::size_t) noexcept { std::free(memory); }

namespace {

using namespace Icodec;

CodecContext contextFor(IsaMode isa)
{
    CodecContext context(32, 30);
    if (isa != IsaMode::A64)
        context = CodecContext(21, 21);
    context.selectIsa(isa);
    return context;
}

// Draws words until 4096 of them decode to something other than Undefined. The context is a copy,
// so the changes made here don't reach the caller's. The constant seed yields the same words in
// each run, which keeps results comparable.
std::vector<std::uint32_t> meaningfulWords(CodecContext context)
{
    std::mt19937 random(1);
    std::vector<std::uint32_t> words;
    while (words.size() < 4096) {
        const auto word = static_cast<std::uint32_t>(random());
        GenericInstruction record;
        decode(context, record, word);
        // Each candidate is decoded with itState 0, so that whatever an earlier word left there
        // can't decide whether this one is kept.
        context.itState = 0;
        if (record.category != Undefined)
            words.push_back(word);
    }
    return words;
}

template <class Work> void measure(benchmark::State &state, IsaMode isa, Work work)
{
    const std::vector<std::uint32_t> words = meaningfulWords(contextFor(isa));
    std::size_t index = 0;
    // Read only after the words have been collected, since the growing vector allocates through
    // the same counter.
    const std::size_t before = allocations;
    for (auto _ : state)
        work(words[index++ % words.size()]);
    state.counters["allocations"] = static_cast<double>(allocations - before);
}

void decodeWord(benchmark::State &state, IsaMode isa)
{
    CodecContext context = contextFor(isa);
    measure(state, isa, [&](std::uint32_t word) {
        GenericInstruction record;
        decode(context, record, word);
        benchmark::DoNotOptimize(record);
    });
}

void encodeRecord(benchmark::State &state, IsaMode isa)
{
    CodecContext context = contextFor(isa);
    std::vector<GenericInstruction> records;
    for (std::uint32_t word : meaningfulWords(context))
        decode(context, records.emplace_back(), word);
    std::size_t index = 0;
    for (auto _ : state) {
        // Encoding works on a fresh copy, so the stored records stay as they were decoded when the
        // index wraps round. The copying is part of the measured time.
        GenericInstruction record = records[index++ % records.size()];
        std::uint32_t word;
        benchmark::DoNotOptimize(encode(context, record, word));
    }
}

void print(benchmark::State &state, IsaMode isa)
{
    BuiltinDisassembler disassembler(contextFor(isa));
    char text[200];
    measure(state, isa, [&](std::uint32_t word) {
        // For T32 the upper half of the word is passed first: 0xF3AF8000 gives 0xF3AF as the first
        // halfword.
        benchmark::DoNotOptimize(isa == IsaMode::A64   ? disassembler.disassembleA64(word, text, sizeof text)
                                 : isa == IsaMode::A32 ? disassembler.disassembleA32(word, text, sizeof text)
                                                       : disassembler.disassembleT32(word >> 16, word, text, sizeof text));
    });
}

void printByLibrary(benchmark::State &state, IsaMode isa)
{
    velin_handle *handle = velin_new(isa == IsaMode::A64 ? 2 : 0);
    char text[200];
    measure(state, isa, [&](std::uint32_t word) {
        benchmark::DoNotOptimize(
            isa == IsaMode::T32
                ? velin_disass_kesto(handle, 1, 0, word >> 16, word, nullptr, nullptr, nullptr, text, sizeof text, nullptr)
                : velin_disass_32(handle, isa == IsaMode::A64, 0, word, nullptr, text, sizeof text, nullptr));
    });
    // The lambda uses the handle until measure returns, so it can't be freed earlier.
    velin_free(handle);
}

BENCHMARK_CAPTURE(decodeWord, A64, IsaMode::A64);
BENCHMARK_CAPTURE(decodeWord, A32, IsaMode::A32);
BENCHMARK_CAPTURE(decodeWord, T32, IsaMode::T32);
BENCHMARK_CAPTURE(encodeRecord, A64, IsaMode::A64);
BENCHMARK_CAPTURE(encodeRecord, A32, IsaMode::A32);
BENCHMARK_CAPTURE(print, A64, IsaMode::A64);
BENCHMARK_CAPTURE(print, A32, IsaMode::A32);
BENCHMARK_CAPTURE(print, T32, IsaMode::T32);
BENCHMARK_CAPTURE(printByLibrary, A64, IsaMode::A64);
BENCHMARK_CAPTURE(printByLibrary, A32, IsaMode::A32);
BENCHMARK_CAPTURE(printByLibrary, T32, IsaMode::T32);

} // namespace
