#include "Disassembler/velin.h"
#include "Translator/DecoderFixture.h"

#include <gtest/gtest.h>

#include <string_view>

namespace {

struct FullyFeatured : DecoderFixture {
    FullyFeatured()
    {
        features.floatingPointVersion = features.advancedSimdVersion = 4;
        for (bool CoreFeatures::*feature :
            {&CoreFeatures::hasAes, &CoreFeatures::hasSha1, &CoreFeatures::hasSha256, &CoreFeatures::hasV87FpEnhancements,
                &CoreFeatures::hasFp16, &CoreFeatures::hasFp16Fmlal, &CoreFeatures::hasBf16, &CoreFeatures::hasInt8MatrixMultiply,
                &CoreFeatures::hasDotProduct, &CoreFeatures::hasComplexNumber, &CoreFeatures::hasRoundingDoublingMultiplyAccumulate,
                &CoreFeatures::hasFrint, &CoreFeatures::hasJavascriptConversion, &CoreFeatures::hasPointerAuthentication,
                &CoreFeatures::hasGenericAuthentication, &CoreFeatures::hasPointerAuthenticationKeys, &CoreFeatures::hasCrc32,
                &CoreFeatures::hasAtomics, &CoreFeatures::hasLrcpc, &CoreFeatures::hasLdapurStlur, &CoreFeatures::hasLimitedOrdering,
                &CoreFeatures::hasAxflagXaflag, &CoreFeatures::hasCfinvRmifSetf, &CoreFeatures::hasBc, &CoreFeatures::hasWfetAndWfit})
            features.*feature = true;
    }
};

// Memory tags aren't translated yet, and DCPS is for cores in debug state.
bool isNotForTheTranslator(std::string_view text)
{
    for (std::string_view mnemonic : {"ADDG", "SUBG", "SUBP", "IRG", "GMI", "STG", "STZG", "ST2G", "STZ2G", "LDG", "DCPS"})
        if (text.starts_with(mnemonic))
            return true;
    return false;
}

} // namespace

// Both have tables of their own of the A64 instructions, which check each other.
TEST(Agreement, OnUndefinedA64Words)
{
    FullyFeatured translator;
    velin_handle *handle = velin_new(2);
    unsigned failures = 0;
    for (std::uint32_t index = 0; index < 1'000'000 && failures < 20; index++) {
        std::uint32_t word = index * 0x9e3779b1u;
        if (index % 4 == 0)
            word |= 0x0e000000; // as many vector and floating-point instructions
        if ((word >> 25 & 15) < 4)
            continue; // reserved, or for scalable vectors
        char text[200];
        std::uint32_t isDecoded;
        velin_disass_32(handle, 1, 0x1000, word, &isDecoded, text, sizeof text, nullptr);
        const bool isUndefined = translator.decode(word).find("undefinedInstruction") != std::string::npos;
        if (isUndefined == (isDecoded != 0) && !isNotForTheTranslator(text)) {
            failures++;
            ADD_FAILURE() << std::hex << word << ": " << text;
        }
    }
    velin_free(handle);
}
