#include "CodeGen/VectorRegisters.h"

#include <array>
#include <immintrin.h>
#include <utility>

// Loads and stores structures of one to four members by instructions that shuffle bytes. In memory the members of a structure follow each
// other; each member has a vector register of its own.

#pragma GCC target("ssse3")

namespace {

// Shuffles for each vector of the result: where its bytes are in each vector of the source. 0x80: in another one.
template <unsigned members>
struct Selectors {
    alignas(bytesOfRegister) std::uint8_t of[members][members][bytesOfRegister];
};

template <unsigned members, unsigned size, bool isLoad>
constexpr auto selectors = [] {
    Selectors<members> selectors{};
    for (unsigned byte = 0; byte < members * bytesOfRegister; ++byte) { // number of the byte in memory
        const unsigned element = byte >> size, inRegister = (element / members << size) + byte % (1u << size), member = element % members;
        for (unsigned source = 0; source < members; ++source) {
            const unsigned vector = byte / bytesOfRegister, inVector = byte % bytesOfRegister;
            if (isLoad)
                selectors.of[member][source][inRegister] = static_cast<std::uint8_t>(source == vector ? inVector : 0x80);
            else
                selectors.of[vector][source][inVector] = static_cast<std::uint8_t>(source == member ? inRegister : 0x80);
        }
    }
    return selectors;
}();

template <unsigned members, unsigned size, bool isLoad>
[[gnu::flatten]] void QUORIN_HOST_CALL move(CoreState *core, VectorOperands operands, std::byte *memory)
{
    const auto place = [&](unsigned vector, bool inMemory) {
        return inMemory ? memory + vector * bytesOfRegister : core->vectorRegister(0) + (operands.d / 4 + vector) % 32 * bytesOfRegister;
    };
    __m128i sources[members];
    for (unsigned i = 0; i < members; ++i)
        sources[i] = loadAs<__m128i>(place(i, isLoad));
    for (unsigned i = 0; i < members; ++i) {
        __m128i result = _mm_setzero_si128();
        for (unsigned j = 0; j < members; ++j)
            result = _mm_or_si128(result, _mm_shuffle_epi8(sources[j], *reinterpret_cast<const __m128i *>(selectors<members, size, isLoad>.of[i][j])));
        if (isLoad && operands.clearsRest)
            result = _mm_move_epi64(result);
        std::memcpy(place(i, !isLoad), &result, sizeof result);
    }
}

}

vector::StructureRoutine vector::findStructureRoutine(bool isLoad, unsigned members, unsigned size)
{
    static const bool canShuffle = __builtin_cpu_supports("ssse3");
    constexpr unsigned most = 4, sizes = 4;
    static constexpr auto routines = []<std::size_t... i>(std::index_sequence<i...>) {
        return std::array<std::array<StructureRoutine, 2>, most * sizes>{{{move<i / sizes + 1, i % sizes, false>, move<i / sizes + 1, i % sizes, true>}...}};
    }(std::make_index_sequence<most * sizes>{});
    return canShuffle ? routines[(members - 1) * sizes + size][isLoad] : isLoad ? loadStructures : storeStructures;
}
