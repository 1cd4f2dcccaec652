// The decoders that translate instructions, the codec and the disassembler library each have tables of their own. This test compares on
// which words they say "undefined instruction".

#include "Codec/Categories.h"
#include "Codec/Codec.h"
#include "Disassembler/velin.h"
#include "Translator/DecoderFixture.h"

#include <gtest/gtest.h>

#include <string_view>

namespace {

constexpr unsigned cryptography = 16, dotProduct = 20; // extensions of the architecture, as the codec numbers them

bool isUndefined(DecoderFixture &translator, std::uint32_t word)
{
    return translator.decode(word).find("undefinedInstruction") != std::string::npos;
}

// A core with many extensions, but without memory tags
struct FullyFeatured : DecoderFixture {
    FullyFeatured()
    {
        features.floatingPointVersion = features.advancedSimdVersion = 4;
        for (bool CoreFeatures::*feature :
            {&CoreFeatures::hasAes, &CoreFeatures::hasPmull, &CoreFeatures::hasSha1, &CoreFeatures::hasSha256, &CoreFeatures::hasV87FpEnhancements,
                &CoreFeatures::hasFp16, &CoreFeatures::hasFp16Fmlal, &CoreFeatures::hasBf16, &CoreFeatures::hasInt8MatrixMultiply,
                &CoreFeatures::hasDotProduct, &CoreFeatures::hasComplexNumber, &CoreFeatures::hasRoundingDoublingMultiplyAccumulate,
                &CoreFeatures::hasFrint, &CoreFeatures::hasJavascriptConversion, &CoreFeatures::hasPointerAuthentication,
                &CoreFeatures::hasGenericAuthentication, &CoreFeatures::hasCrc32,
                &CoreFeatures::hasAtomics, &CoreFeatures::hasLrcpc, &CoreFeatures::hasLdapurStlur, &CoreFeatures::hasLimitedOrdering,
                &CoreFeatures::hasAxflagXaflag, &CoreFeatures::hasCfinvRmifSetf, &CoreFeatures::hasBc, &CoreFeatures::hasWfetAndWfit})
            features.*feature = true;
        for (unsigned index = 0; index < RuvelCrypto::CryptoFeatures2::Count; ++index)
            features.cryptoFeatures.set(index, true);
        features.mopsOption = features.tmeImplementationType = 1;
        features.acceleratorSupportLevel = 3;
    }
};

// Coprocessor instructions, which version 8 no longer has.
bool isKnownToTheCodecOnly(const Icodec::GenericInstruction &record)
{
    using enum Icodec::Category;
    return record.category == CoproDp || record.category == CoproMove1Reg || record.category == CoproMove2Reg || record.category == LdcStc;
}

// Compares the translator with the codec, for A32 or T32.
void expectAgreementOnUndefinedWords(InstructionSet instructionSet)
{
    const bool isT32 = instructionSet == InstructionSet::T32;
    DecoderFixture translator(instructionSet);
    CoreFeatures &features = translator.features;
    features.floatingPointVersion = 5;
    features.advancedSimdVersion = 1;
    features.mvfr0 = 0x10110222;
    features.mvfr1 = 0x13211111;
    for (bool CoreFeatures::*feature :
        {&CoreFeatures::hasCrc32, &CoreFeatures::hasHalt, &CoreFeatures::hasPstatePan, &CoreFeatures::hasEL2, &CoreFeatures::hasHalfDoubleConversion,
            &CoreFeatures::hasSimdDirectedRounding, &CoreFeatures::hasSimdMaxMinNumber, &CoreFeatures::hasFp16, &CoreFeatures::hasDotProduct,
            &CoreFeatures::hasRoundingDoublingMultiplyAccumulate, &CoreFeatures::hasAes, &CoreFeatures::hasPmull, &CoreFeatures::hasSha1, &CoreFeatures::hasSha256})
        features.*feature = true;
    Icodec::CodecContext codec(30, 28);
    for (unsigned extension : {cryptography, dotProduct})
        codec.addExtension(extension);
    ASSERT_TRUE(codec.selectIsa(isT32 ? Icodec::IsaMode::T32 : Icodec::IsaMode::A32));
    unsigned failures = 0;
    for (std::uint32_t index = 0; index < 1'000'000 && failures < 20; index++) {
        std::uint32_t word = index * 0x9e3779b1u;
        if (index % 2)
            word |= 0xe0000000; // half of the words are unconditional instructions, or have two halfwords
        const bool isNarrow = isT32 && word >> 27 < 0x1d;
        Icodec::GenericInstruction record;
        decode(codec, record, word);
        codec.itState = 0;
        if (record.status & Icodec::IsUnpredictable || isKnownToTheCodecOnly(record))
            continue;
        if (isUndefined(translator, isNarrow ? word >> 16 : word) != (record.category == Icodec::Undefined)) {
            failures++;
            ADD_FAILURE() << std::hex << word << ": " << Icodec::categoryName(record.category);
        }
    }
}

// Instructions that the library prints, but the core of this test has not: it has no memory tags, and isn't in debug state, which DCPS
// needs.
bool isNotForTheTranslator(std::string_view text)
{
    for (std::string_view mnemonic : {"ADDG", "SUBG", "SUBP", "IRG", "GMI", "STG", "STZG", "ST2G", "STZ2G", "LDG", "SETG", "DCPS"})
        if (text.starts_with(mnemonic))
            return true;
    return false;
}

} // namespace

// Compares the translator with the disassembler library.
TEST(Agreement, OnUndefinedA64Words)
{
    FullyFeatured translator;
    velin_handle *handle = velin_new(2);
    unsigned failures = 0;
    for (std::uint32_t index = 0; index < 1'000'000 && failures < 20; index++) {
        std::uint32_t word = index * 0x9e3779b1u;
        if (index % 4 == 0)
            word |= 0x0e000000; // more vector and floating-point instructions
        if ((word >> 25 & 15) < 4)
            continue; // reserved, or for scalable vectors
        char text[200];
        std::uint32_t isDecoded;
        velin_disass_32(handle, 1, 0x1000, word, &isDecoded, text, sizeof text, nullptr);
        if (isUndefined(translator, word) == (isDecoded != 0) && !isNotForTheTranslator(text)) {
            failures++;
            ADD_FAILURE() << std::hex << word << ": " << text;
        }
    }
    velin_free(handle);
}

// Compares the translator with the codec, which distinguishes the versions up to 8.3. Left out are system registers, of which the codec
// accepts any number, DCPS, which needs debug state, and LDAPR with a 0 among bits 20 to 16, which should be ones: cores execute it, but the
// codec doesn't accept it.
TEST(Agreement, OnUndefinedA64WordsOfEachVersion)
{
    using enum Icodec::Category;
    constexpr unsigned dcps1 = 10;
    const struct {
        unsigned minorVersion, variant, subVariant;
    } versions[] = {{0, 21, 24}, {1, 26, 24}, {2, 29, 28}, {3, 32, 30}};
    for (const auto &version : versions) {
        DecoderFixture translator;
        CoreFeatures &features = translator.features;
        features.floatingPointVersion = features.advancedSimdVersion = 4;
        features.hasCrc32 = features.hasAes = features.hasPmull = features.hasSha1 = features.hasSha256 = true;
        features.hasAtomics = features.hasLimitedOrdering = features.hasRoundingDoublingMultiplyAccumulate = features.hasPstatePan
            = version.minorVersion >= 1;
        features.hasFp16 = features.hasPstateUao = features.hasLrcpc = version.minorVersion >= 2;
        features.hasComplexNumber = features.hasJavascriptConversion = features.hasPointerAuthentication
            = features.hasGenericAuthentication = features.hasDotProduct
            = version.minorVersion >= 3;
        Icodec::CodecContext codec(version.variant, version.subVariant);
        codec.addExtension(cryptography);
        if (features.hasDotProduct)
            codec.addExtension(dotProduct);
        ASSERT_TRUE(codec.selectIsa(Icodec::IsaMode::A64));

        unsigned failures = 0;
        for (std::uint32_t index = 0; index < 500'000 && failures < 20; index++) {
            const std::uint32_t word = index * 0x9e3779b1u | (index % 4 ? 0 : 0x0e000000);
            Icodec::GenericInstruction record;
            decode(codec, record, word);
            constexpr std::uint32_t loadMask = 0x3FE0FC00, load = 0x38A0C000, ones = 0x001F0000;
            if ((word & loadMask) == load && (word & ones) != ones)
                continue;
            if (record.category == MoveSystemReg || (record.category == Trap && record.operation >= dcps1))
                continue;
            if (isUndefined(translator, word) != (record.category == Undefined)) {
                failures++;
                ADD_FAILURE() << std::hex << word << " of version 8." << version.minorVersion << ": " << Icodec::categoryName(record.category);
            }
        }
    }
}

TEST(Agreement, OnUndefinedA32Words) { expectAgreementOnUndefinedWords(InstructionSet::A32); }
TEST(Agreement, OnUndefinedT32Words) { expectAgreementOnUndefinedWords(InstructionSet::T32); }
