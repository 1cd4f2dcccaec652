#include "Codec/Categories.h"
#include "Codec/Codec.h"
#include "Disassembler/velin.h"

#include <gtest/gtest.h>

#include <string_view>

using namespace Icodec;

namespace {

// Known differences. The codec calls UDF undefined, and accepts hints that have no name yet. The disassembler accepts instructions that
// this architecture lacks, and coprocessors 10 and 11.
bool isKnownDifference(const GenericInstruction &record, std::string_view text)
{
    for (std::string_view mnemonic : {"UDF", "LDC", "STC", "VCVT.BF16", "VCVTT.BF16", "VCVTB.BF16", "VDOT", "VFMAB", "VFMAT", "VFMAL", "VFMSL",
                                      "VMMLA", "VSMMLA", "VUMMLA", "VUSMMLA", "VUSDOT", "VSUDOT"})
        if (text.starts_with(mnemonic))
            return true;
    return record.category == Hint || record.category == MemoryHintImm || record.category == MemoryHintReg;
}

// Known differences in A64. The disassembler accepts instructions that came after version 8.3 of the architecture. The codec accepts any
// system register.
bool isKnownA64Difference(const GenericInstruction &record, std::string_view text)
{
    for (std::string_view mnemonic :
         {"UDF",  "BC.",   "BF",    "RMIF", "SETF",  "FMLAL",  "FMLSL", "FRINT32", "FRINT64", "SMMLA", "UMMLA", "USMMLA",
          "USDOT", "SUDOT", "LDAPUR", "STLUR", "ADDG", "SUBG", "SUBP", "IRG", "GMI", "LDG", "STG", "STZG", "ST2G", "STZ2G",
          "EOR3", "BCAX", "XAR", "RAX1", "SHA512", "SM3", "SM4", "CPY", "SET", "LD64B", "ST64B", "TSTART", "TTEST", "TCOMMIT", "TCANCEL", "LDAPR"})
        if (text.starts_with(mnemonic))
            return true;
    return record.category == MoveSystemReg;
}

void expectAgreement(IsaMode isa)
{
    CodecContext context(30, 21);
    // Adds features that the disassembler also has: coprocessors, SWP, and the latest vector instructions.
    context.idWords[2] = (context.idWords[2] & ~0xf000fu) | 0x40001;
    context.idWords[7] |= 0x10000000;
    context.idWords[8] |= 0x11;
    ASSERT_TRUE(context.selectIsa(isa));
    velin_handle *handle = velin_new(0);
    unsigned failures = 0;
    for (std::uint32_t index = 0; index < 500'000 && failures < 20; index++) {
        std::uint32_t word = index * 0x9e3779b1u;
        if (isa == IsaMode::T32 && index % 2)
            word |= 0xe8000000;
        GenericInstruction record;
        decode(context, record, word);
        context.itState = 0;
        if (record.status & IsUnpredictable)
            continue;
        char text[200];
        std::uint32_t isDecoded;
        if (isa == IsaMode::A32)
            velin_disass_32(handle, 0, 2, word, &isDecoded, text, sizeof text, nullptr);
        else
            velin_disass_kesto(handle, 0, 2, word >> 16, word, nullptr, nullptr, &isDecoded, text, sizeof text, nullptr);
        if ((record.category == Undefined) == (isDecoded != 0) && !isKnownDifference(record, text)) {
            failures++;
            ADD_FAILURE() << std::hex << word << ": " << categoryName(record.category) << ", but " << text;
        }
    }
    velin_free(handle);
}

} // namespace

// The codec and the disassembler library have tables of their own. They must agree on which words are undefined.
TEST(CodecAgreement, OnUndefinedA32Words) { expectAgreement(IsaMode::A32); }
TEST(CodecAgreement, OnUndefinedT32Words) { expectAgreement(IsaMode::T32); }

TEST(CodecAgreement, OnUndefinedA64Words)
{
    CodecContext context(32, 30);
    for (unsigned extension : {16, 17, 20})
        context.addExtension(extension);
    ASSERT_TRUE(context.selectIsa(IsaMode::A64));
    velin_handle *handle = velin_new(2);
    unsigned failures = 0;
    for (std::uint32_t index = 0; index < 1'000'000 && failures < 20; index++) {
        const std::uint32_t word = index * 0x9e3779b1u | (index % 2 ? 0x0e000000 : 0);
        GenericInstruction record;
        decode(context, record, word);
        char text[200];
        std::uint32_t isDecoded;
        velin_disass_32(handle, 1, 0, word, &isDecoded, text, sizeof text, nullptr);
        if ((record.category == Undefined) == (isDecoded != 0) && !isKnownA64Difference(record, text)) {
            failures++;
            ADD_FAILURE() << std::hex << word << ": " << categoryName(record.category) << ", but " << text;
        }
    }
    velin_free(handle);
}
