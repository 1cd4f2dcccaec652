#include "Guest/MProfileProgram.h"

#include <gtest/gtest.h>

#include <array>
#include <random>

namespace {

constexpr const char *model = "QOR_Pravo-Plovo";
constexpr std::uint32_t coprocessorAccess = MProfileProgram::systemControl + 0xD88, source = 0x9000, other = 0x9400, target = 0x9800;

class VectorProgram : public MProfileProgram {
public:
    VectorProgram() { write(coprocessorAccess, 0xF << 20); }

    void word(std::uint32_t instruction) { code({static_cast<std::uint16_t>(instruction >> 16), static_cast<std::uint16_t>(instruction)}); }
    // Loads and stores of 16 bytes at a register
    void loadVector(unsigned q, unsigned rn) { word(0xED901F00 | rn << 16 | q << 13); }
    void storeVector(unsigned q, unsigned rn) { word(0xED801F00 | rn << 16 | q << 13); }
};

}

TEST(MProfileVectors, AddsArraysOfAnyLength)
{
    for (unsigned size = 0; size < 3; ++size) {
        for (unsigned length = 0; length <= 40; ++length) {
            VectorProgram program;
            const unsigned bytes = length << size;
            for (unsigned i = 0; i < 160; i += 4) {
                program.data(source + i, 0x01020304 * (i + 1));
                program.data(other + i, 0x10203040 + i);
                program.data(target + i, 0x55555555);
            }
            program.mov(0, source);
            program.mov(1, other);
            program.mov(2, target);
            program.mov(3, length);
            const std::uint32_t start = program.here();
            program.word(0xF000C001 | size << 20 | 3 << 16); // wlstp, patched below
            const std::uint32_t loop = program.here();
            const std::uint32_t element = size << 7 | 16 >> size;
            program.word(0xECB01E00 | element | 0 << 13);                // vldr q0, [r0], #16
            program.word(0xECB11E00 | element | 1 << 13);                // vldr q1, [r1], #16
            program.word(0xEF000842 | size << 20 | 2 << 13);             // vadd q2, q0, q1
            program.word(0xECA21E00 | element | 2 << 13);                // vstr q2, [r2], #16
            const std::uint32_t distance = program.here() + 4 - loop;
            program.word(0xF01FC001 | (distance >> 2 & 0x3FF) << 1 | (distance >> 1 & 1) << 11); // letp
            const std::uint32_t skip = program.here() - start - 4, end = program.here();
            program.at(start);
            program.word(0xF000C001 | size << 20 | 3 << 16 | (skip >> 2 & 0x3FF) << 1 | (skip >> 1 & 1) << 11);
            program.at(end);
            program.mov(0, 7);
            program.exit(0);

            host::Machine machine(model, {});
            program.loadInto(machine);
            ASSERT_EQ(MProfileProgram::outcome(machine.run(100'000)), "7") << size << " " << length;
            std::array<std::uint8_t, 160> a, b, result;
            machine.read(source, a.data(), a.size());
            machine.read(other, b.data(), b.size());
            machine.read(target, result.data(), result.size());
            for (unsigned i = 0; i < result.size(); i += 1u << size) {
                std::uint32_t x = 0, y = 0, sum = 0;
                std::memcpy(&x, &a[i], 1u << size);
                std::memcpy(&y, &b[i], 1u << size);
                std::memcpy(&sum, &result[i], 1u << size);
                const std::uint32_t mask = size == 2 ? ~0u : (1u << (8 << size)) - 1;
                ASSERT_EQ(sum, i < bytes ? (x + y) & mask : 0x55555555 & mask) << size << " " << length << " " << i;
            }
        }
    }
}
