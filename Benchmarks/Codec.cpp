#include "Codec/BuiltinDisassembler.h"
#include "Codec/Categories.h"
#include "Codec/Codec.h"

#include <benchmark/benchmark.h>

#include <cstdint>
#include <random>
#include <vector>

// Random words, all of them and those that mean something. To decode and print one takes at most a microsecond, and nothing
// is allocated.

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

std::vector<std::uint32_t> meaningfulWords(CodecContext context)
{
    std::mt19937 random(1);
    std::vector<std::uint32_t> words;
    while (words.size() < 4096) {
        const auto word = static_cast<std::uint32_t>(random());
        GenericInstruction record;
        decode(context, record, word);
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
    for (auto _ : state)
        work(words[index++ % words.size()]);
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
        benchmark::DoNotOptimize(isa == IsaMode::A64 ? disassembler.disassembleA64(word, text, sizeof text)
                                                     : disassembler.disassembleQor(word, text, sizeof text));
    });
}

BENCHMARK_CAPTURE(decodeWord, A64, IsaMode::A64);
BENCHMARK_CAPTURE(decodeWord, A32, IsaMode::A32);
BENCHMARK_CAPTURE(encodeRecord, A64, IsaMode::A64);
BENCHMARK_CAPTURE(encodeRecord, A32, IsaMode::A32);
BENCHMARK_CAPTURE(print, A64, IsaMode::A64);
BENCHMARK_CAPTURE(print, A32, IsaMode::A32);

} // namespace
