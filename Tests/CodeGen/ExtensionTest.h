#pragma once

#include "CodeGen/WordTranslator.h"

#include <gtest/gtest.h>

#include <array>
#include <cstring>
#include <random>
#include <string>

// Puts the numbers of its vector registers into an A64 instruction.
constexpr std::uint32_t v(std::uint32_t word, std::uint32_t d, std::uint32_t n, std::uint32_t m = 0)
{
    return word | d | n << 5 | m << 16;
}

struct ExtensionParameter {
    InstructionSet set;
    bool onHost = true; // whether host instructions for vectors may be used; else translated code calls routines for them
};

// Compares instructions on the extension registers of AArch32 (floating point and vectors) with A64 instructions that do the same. The A64
// instructions find the old destination in V0 and the sources in V1 and V2. They leave the result in V0. V2 is copied back to the second
// source, too, for instructions that change both registers.
class Extensions : public testing::TestWithParam<ExtensionParameter> {
protected:
    using U32 = std::uint32_t;
    using U64 = std::uint64_t;
    using Words = std::vector<U32>;

    // A register that an instruction names: 'h' and 's' are 32-bit registers (S0...), 'd' has 64 bits, 'q' 128.
    struct Operand {
        char kind;
        unsigned number;

        unsigned bytes() const { return kind == 'q' ? 16 : kind == 'd' ? 8 : 4; }
        unsigned offset() const { return number * (kind == 'q' || kind == 'd' ? 8 : 4); } // a Q register has the number of its first D register
        // Encodes the number: four bits of it at "field", and the fifth at "apart".
        U32 encode(unsigned field, unsigned apart) const
        {
            const bool isWord = kind == 's' || kind == 'h';
            return (isWord ? number >> 1 : number & 15) << field | (isWord ? number & 1 : number >> 4) << apart;
        }
    };

    static constexpr U32 defaultNaN = 1u << 25, flushToZero = 1u << 24, inexact = 1u << 4;

    Extensions()
        : guest(adjust, set)
    {
        guest.machine.compiler.usesVectorInstructions &= GetParam().onHost;
        guest.machine.core.state.fpAccessTrapWord = reference.machine.core.state.fpAccessTrapWord = 0;
    }

    static void adjust(CoreFeatures &features)
    {
        WordTranslator::withVectors(features);
        WordTranslator::withAArch32(features);
        features.mvfr0 = 0x10110222;
        features.mvfr1 = 0x13211111;
        features.hasHalfDoubleConversion = features.hasSimdDirectedRounding = features.hasSimdMaxMinNumber = true;
        features.hasAArch32Bf16 = features.hasAArch32I8mm = features.hasJavascriptConversion = true;
    }

    // Turns an A32 word into the T32 word of the same instruction, which differs in the highest byte.
    static U32 inSet(InstructionSet set, U32 word)
    {
        if (set == InstructionSet::A32)
            return word;
        if (word >> 25 == 0xF2 >> 1)
            return 0xEF000000 | (word >> 24 & 1) << 28 | (word & 0xFFFFFF);
        return word >> 24 == 0xF4 ? 0xF9000000 | (word & 0xFFFFFF) : word;
    }
    static U32 encode(U32 word, Operand d, Operand n, Operand m)
    {
        return word | d.encode(12, 22) | n.encode(16, 7) | m.encode(0, 5);
    }

    // Writes a random number: often a special one (zero, infinity, NaN, denormal, extreme), or one that is close to 1, so that sums round
    // and cancel.
    void randomize(std::byte *to, unsigned bytes)
    {
        const unsigned fraction = bytes == 2 ? 10 : bytes == 4 ? 23 : 52, width = 8 * bytes;
        const U64 ones = ~U64{0} >> (64 - width), exponents = (ones >> (fraction + 1)) << fraction, bias = exponents >> 1 & exponents;
        const U64 any = random() | U64{random()} << 32;
        const U64 specials[] = {0, exponents, exponents | U64{1} << (fraction - 1), exponents | 1, U64{1} << fraction, exponents - 1,
            any % (U64{1} << fraction), bias, bias + 1, ones >> 1, 1, ones >> 1 ^ 1};
        // an exponent close to that of 1
        const U64 close = bias + ((any >> 60) << fraction) - (U64{8} << fraction) + (any & ((U64{1} << fraction) - 1));
        U64 value = random() % 4 == 0 ? specials[random() % std::size(specials)] : random() % 4 ? close : any;
        value = (value & ones) | (U64{random() % 2} << (width - 1));
        std::memcpy(to, &value, bytes);
    }

    void randomizeRegisters()
    {
        const unsigned bytes = 2u << random() % 3;
        for (unsigned i = 0; i < sizeof registers; i += bytes)
            randomize(registers + i, bytes);
    }

    static std::string hex(const std::byte *bytes, unsigned count)
    {
        std::string text;
        for (unsigned i = count; i-- > 0;) {
            const char *digits = "0123456789abcdef";
            const auto byte = std::to_integer<unsigned>(bytes[i]);
            text += {digits[byte >> 4], digits[byte & 15]};
        }
        return text;
    }

    // What FPSCR decides: everything for scalar instructions. Vector instructions of AArch32 always flush denormal numbers to zero and
    // return the default NaN.
    enum Modes { ScalarModes, VectorModes };
    void compare(const std::string &name, const Words &words, const Words &a64, Operand d, Operand n, Operand m, unsigned rounds = 100,
                 Modes modes = ScalarModes)
    {
        Words inGuest;
        for (const U32 word : words)
            inGuest.push_back(inSet(set, word));
        auto &a = guest.machine.core.state;
        auto &b = reference.machine.core.state;
        guest.translate(inGuest);
        b.usesHostArithmetic = false; // the reference calculates in C++, not by host instructions
        reference.translate(a64);
        for (unsigned round = 0; round < rounds; ++round) {
            randomizeRegisters();
            for (unsigned i = 0; i < 16; ++i)
                std::memcpy(a.vectorRegister(i), registers + 16 * i, 16);
            const Operand operands[] = {d, n, m};
            for (unsigned i = 0; i < 3; ++i) {
                std::memset(b.vectorRegister(i), 0, 16);
                std::memcpy(b.vectorRegister(i), registers + operands[i].offset(), operands[i].bytes());
            }
            // In half of the rounds the control bits of FPSCR are 0, as most programs leave them, so that translated code can use the
            // host's own arithmetic. "ofHalves" are the control bits for half-precision numbers (AHP and FZ16). In most
            // rounds the inexact flag is set beforehand: some translated code only uses the host's arithmetic then.
            constexpr U32 ofHalves = 1u << 26 | 1u << 19;
            const U32 control = round % 2 ? random() & 0x07C80000 : 0, status = round % 4 ? inexact : 0;
            a.writeFpscr(control | status);
            b.writeFpcr(modes == ScalarModes ? control : (control & ofHalves) | defaultNaN | flushToZero);
            b.writeFpsr(status);
            a.setNZCV(0);
            b.setNZCV(0);
            guest.machine.run();
            reference.machine.run();
            ASSERT_EQ(a.pc, WordTranslator::start + 4 * words.size()) << name << " is UNDEFINED";
            ASSERT_EQ(b.pc, WordTranslator::start + 4 * a64.size()) << name << " has no counterpart";

            const std::string values = name + " of " + hex(registers + n.offset(), n.bytes()) + ", " + hex(registers + m.offset(), m.bytes())
                + ", destination " + hex(registers + d.offset(), d.bytes()) + " in mode " + std::to_string(control >> 19);
            std::memcpy(registers + m.offset(), b.vectorRegister(2), m.bytes());
            std::memcpy(registers + d.offset(), b.vectorRegister(0), d.bytes());
            for (unsigned i = 0; i < 16; ++i)
                ASSERT_EQ(hex(a.vectorRegister(i), 16), hex(registers + 16 * i, 16)) << values << " in q" << i;
            ASSERT_EQ(a.fpscrStatus & 0x0FFFFFFF, b.fpscrStatus & 0x0FFFFFFF) << values;
            ASSERT_EQ(a.getNZCV(), b.getNZCV()) << values;
        }
    }

    const InstructionSet set = GetParam().set;
    std::mt19937 random{11};
    WordTranslator guest, reference{adjust};
    std::byte registers[256] = {}; // D0 to D31
};
