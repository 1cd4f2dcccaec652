/*
 * Narrows a word down by its bit fields: decodeInstruction() tests bits 28 to 25, and the
 * functions after it test further bits until one encoding class is left, whose decoder takes over.
 * Encodings of a feature that the core lacks fall through to a more general class or end in
 * replaceWithUndefined(). In debug state, isUndefinedInDebugState() is asked before any of this.
 * The small functions near the end serve the class decoders with checks of fixed bits and with
 * failing transactions.
 */
#include "Translator/A64Decoder.h"

#include "Translator/UnpredictableDecodeModifier.h"

#include <algorithm>

// Finds out to which class of encodings an A64 instruction belongs, and calls the function that decodes it.

void A64Decoder::decodeInstruction()
{
    if (state.debugState && isUndefinedInDebugState()) {
        // The case is recorded before hasChoice() is asked. If the modifier has a choice, decoding
        // goes on as usual; otherwise the instruction is UNDEFINED.
        if (modifier)
            modifier->recordCase(UnpredictableDecodeModifier::DebugState);
        if (!modifier || !modifier->hasChoice())
            return replaceWithUndefined();
    }
    if (isForPlugin)
        return replaceWithUndefined();
    switch (bits(28, 25)) {
    case 0b1000: case 0b1001:
        return decodeDataProcessingImmediate();
    case 0b1010: case 0b1011:
        return decodeBranchesAndSystem();
    case 0b0100: case 0b0110: case 0b1100: case 0b1110:
        return decodeLoadsAndStores();
    case 0b0101: case 0b1101:
        return decodeDataProcessingRegister();
    case 0b1111:
        // Scalar floating point has bit 30 clear. With the bit set, the word is a scalar form of a
        // vector instruction and belongs with the next case.
        if (!bit(30))
            return decodeFloatingPoint();
        [[fallthrough]];
    case 0b0111:
        return decodeVector();
    }
    replaceWithUndefined();
}

void A64Decoder::decodeDataProcessingImmediate()
{
    switch (bits(25, 23)) {
    case 0b000: case 0b001: return decodePcRelativeAddress();
    case 0b011:
        // ADDG and SUBG took over part of the add and subtract space. Without memory tagging, such
        // a word goes to decodeAddSubtractImmediate(), which must therefore cope with bit 23 being
        // set.
        if (features.memoryTaggingSupportLevel != 0)
            return decodeAddSubtractWithTags();
        [[fallthrough]];
    case 0b010: return decodeAddSubtractImmediate();
    case 0b100: return decodeLogicalImmediate();
    case 0b101: return decodeMoveWide();
    case 0b110: return decodeBitfield();
    default: return decodeExtract();
    }
}

void A64Decoder::decodeBranchesAndSystem()
{
    switch (bits(30, 29)) {
    case 0b00:
        return decodeBranchImmediate();
    case 0b01:
        return bit(25) ? decodeTestAndBranch() : decodeCompareAndBranch();
    case 0b10:
        // Any other top byte leaves both switches and ends as UNDEFINED.
        switch (bits(31, 24)) {
        case 0x54: return decodeConditionalBranch();
        case 0xD4: return decodeExceptionGeneration();
        case 0xD5: return decodeSystem();
        case 0xD6: case 0xD7: return decodeBranchToRegister();
        }
    }
    replaceWithUndefined();
}

void A64Decoder::decodeLoadsAndStores()
{
    const bool vector = bit(26);
    // Bit 27 is set in all classes that decodeInstruction() sends here, so these four odd values
    // are the only ones possible.
    switch (bits(29, 27)) {
    case 0b001:
        if (vector)
            return decodeVectorStructures();
        if (!bit(24))
            return decodeLoadStoreExclusive();
        break;
    case 0b011:
        if (!bit(24))
            return decodeLoadLiteral();
        // The tests form one chain: a word that fits a branch but lacks its feature isn't tried
        // against the later ones and becomes UNDEFINED.
        if (!vector && bits(31, 30) == 3 && bit(21)) {
            if (features.memoryTaggingSupportLevel != 0 && features.useMteEac02Encoding)
                return decodeLoadStoreMemoryTags();
        } else if (!bit(21) && bits(11, 10) == 0) {
            if (!vector && features.hasLdapurStlur)
                return decodeLoadStoreRcpcUnscaled();
        } else if (bits(31, 30) == 0) {
            // With the older tag encodings in use, a word with bit 26 clear never gets to the copy
            // and set instructions below.
            if (!vector && features.memoryTaggingSupportLevel != 0 && !features.useMteEac02Encoding)
                return decodeLegacyMemoryTags();
            // The configuration decides which value bit 21 must have: 0 if mopsEncodingBit21IsZero
            // is set, otherwise 1. Bit 26 isn't tested because copy and set instructions use both
            // of its values.
            if (bits(11, 10) == 1 && bit(21) != features.mopsEncodingBit21IsZero && features.hasMemoryCopyAndSet())
                return decodeMemoryCopySet();
        }
        break;
    case 0b101:
        return decodeLoadStorePair();
    case 0b111:
        if (bit(24))
            return decodeLoadStoreUnsignedImmediate();
        if (!bit(21))
            return decodeLoadStoreUnscaledAndIndexed();
        if (bits(11, 10) == 2)
            return decodeLoadStoreRegisterOffset();
        if (vector)
            break;
        if (bit(10))
            return decodeLoadRegisterPac();
        // Bits 11 and 10 are both zero by now. Bit 15 separates SWP and loads such as LDAPR from
        // the operations that calculate, such as LDADD.
        return bit(15) ? decodeSwapAndSpecialLoads() : decodeAtomicMemoryOperation();
    }
    replaceWithUndefined();
}

void A64Decoder::decodeDataProcessingRegister()
{
    switch (bits(28, 24)) {
    case 0b01010: return decodeLogicalShiftedRegister();
    case 0b01011: return bit(21) ? decodeAddSubtractExtendedRegister() : decodeAddSubtractShiftedRegister();
    case 0b11011: return decodeDataProcessingThreeSource();
    }
    // Only words with 11010 in bits 28 to 24 get this far, so bit 24 is zero and the next three
    // bits select the class.
    switch (bits(24, 21)) {
    case 0b0000:
        if (bits(15, 10) == 0)
            return decodeAddSubtractWithCarry();
        if (!features.hasCfinvRmifSetf)
            break;
        // RMIF has bit 10 set, SETF8 and SETF16 have it clear.
        if (bit(10))
            return decodeRotateRightIntoFlags();
        return decodeSetFlags();
    case 0b0010: return decodeConditionalCompare();
    case 0b0100: return decodeConditionalSelect();
    case 0b0110: return bit(30) ? decodeDataProcessingOneSource() : decodeDataProcessingTwoSource();
    }
    replaceWithUndefined();
}

// What kind of target for indirect branches the instruction is (FEAT_BTI).
BranchTargetValidity A64Decoder::branchTargetValidity() const
{
    if (!features.branchTargetChecks)
        return BranchTargetValidity::NotChecked;
    const auto opcode = static_cast<std::uint32_t>(current.opcode);
    // The mask leaves out bits 7 and 6, which say what kind of branch may land here and index the
    // table: 0xD503245F has 01 there and is BTI C.
    if ((opcode & 0xFFFFFF3F) == 0xD503241F) {
        constexpr BranchTargetValidity kinds[] = {BranchTargetValidity::Bti, BranchTargetValidity::BtiC,
            BranchTargetValidity::BtiJ, BranchTargetValidity::BtiJC};
        return kinds[extractBits(opcode, 7, 6)];
    }
    // Bit 6 is ignored because it only selects the key: PACIASP and PACIBSP are both valid targets
    // for some branches.
    if (features.hasPointerAuthentication && (opcode & 0xFFFFFFBF) == 0xD503233F)
        return BranchTargetValidity::SignsReturnAddress;
    // The mask drops the 16-bit immediate in bits 20 to 5, so HLT and BRK are found whatever their
    // number.
    switch (opcode & 0xFFE0001F) {
    case 0xD4400000: return BranchTargetValidity::Halt;
    case 0xD4200000: return BranchTargetValidity::Breakpoint;
    default: return BranchTargetValidity::Other;
    }
}

void A64Decoder::expectZero(unsigned high, unsigned low)
{
    // Shifting 2 instead of 1 keeps the shift below 32 even for all 32 bits, where the result
    // wraps to 0 and less one gives all ones. For bits 15 to 10, 2 << 5 is 64, less one is 63, and
    // the mask is 0xFC00. high must not be less than low.
    checkFixedBits(((2u << (high - low)) - 1) << low, 0);
}

void A64Decoder::expectOnes(unsigned high, unsigned low)
{
    const std::uint32_t mask = ((2u << (high - low)) - 1) << low;
    checkFixedBits(mask, mask);
}

void A64Decoder::failTransaction(std::uint64_t cause, const char *instruction)
{
    // The check is emitted instead of decided here because a transaction may or may not be active
    // when the code runs. Cores without transactions get no extra code.
    if (features.tmeImplementationType != 0)
        emitCheck<&OpEmitter::failTransactionIfActive>(cause, instruction);
}

// Whether a debugger can't let the halted core execute this instruction. The first table names exceptions from the second one.
bool A64Decoder::isUndefinedInDebugState() const
{
    struct Encoding {
        std::uint32_t mask, value;
        // A row whose condition is false never matches, as if it weren't in the table. Rows
        // without a condition always count.
        bool present = true;

        bool matches(std::uint32_t word) const { return present && (word & mask) == value; }
    };
    const auto matchesAny = [this](const auto &encodings) {
        return std::any_of(std::begin(encodings), std::end(encodings), [this](const Encoding &e) { return e.matches(word); });
    };

    // Bit 5, which tells WFE from WFI, is masked out. These two and the next pair follow
    // configuration settings instead of the tables.
    if ((word & 0xFFFFFFDF) == 0xD503205F) // WFE, WFI
        return features.wfeWfiUndefinedInDebugState;
    if ((word & 0xFFFFFFC0) == 0xD5031000) // WFET, WFIT
        return features.debugStateWfetWfitBehaviour == 0;

    const bool tags = features.memoryTaggingSupportLevel != 0, transactions = features.tmeImplementationType != 0;
    const Encoding allowed[] = {
        {0x1F800000, 0x12800000},                                      // move wide
        {0x3FE0FC00, 0x38A0C000, features.hasLrcpc},                   // LDAPR
        {0xFFFF8000, 0xDAC10000, features.hasPointerAuthentication},
        {0xFFE0FC00, 0x9AC03000, features.hasGenericAuthentication},   // PACGA
        {0x3F200C00, 0x19000000, features.hasLdapurStlur},
        {0xFDE00000, 0xD4A00000},                                      // DCPS, DRPS
        {0x3F208C00, 0x38200000, features.hasAtomics},
        {0x3F20FC00, 0x38208000, features.hasAtomics},                 // SWP
        {0xFF200400, 0xD9200000, tags},
        {0xFFC00000, 0x69000000, tags},                                // STGP
        {0xBFC00000, 0x91800000, tags},                                // ADDG, SUBG
        {0xFFE08C00, 0xF8208000, features.acceleratorSupportLevel != 0},
    };
    // This must come before the second table, whose wider patterns cover many of the same words.
    // The SWP 0xB8208000 also matches the row for atomic operations there; without hasAtomics its
    // row here is absent, and it becomes UNDEFINED.
    if (matchesAny(allowed))
        return false;

    // Some conditions test bits of the word instead of a feature, to express "not zero", which a
    // mask and a value can't. The tables are therefore built anew on each call.
    const Encoding undefined[] = {
        {0x18000000, 0x00000000},
        {0x1F000000, 0x10000000}, // ADR, ADRP
        {0x3F000000, 0x31000000}, // ADDS, SUBS (immediate)
        {0x1F800000, 0x12000000}, // logical (immediate)
        {0x1F000000, 0x13000000}, // bit fields
        {0x5C000000, 0x14000000}, // B, CBZ, TBZ
        {0xFC000000, 0x54000000}, // B.cond
        {0x7C000000, 0x74000000},
        {0xFF000000, 0xD4000000}, // exception generation
        {0xFFC00000, 0xD5400000},
        {0xFF800000, 0xD5800000},
        {0xFE000000, 0xD6000000}, // branches to registers
        {0x3F000000, 0x09000000},
        {0x3E000000, 0x0C000000}, // vector structures
        {0x3A000000, 0x18000000}, // load literal
        {0x3A000000, 0x28000000}, // pairs
        {0x3F200000, 0x38200000}, // register offset, atomic operations
        {0x3F000000, 0x3C000000}, // vector loads and stores
        {0x3B000000, 0x39000000}, // unsigned offset
        {0x1E000000, 0x0A000000}, // data processing (register)
        {0x1E000000, 0x1A000000},
        {0x9FE08400, 0x0E000000}, // vectors, all but moves to and from general registers
        {0x9FE08000, 0x0E008000},
        {0xFFE08400, 0x6E000400},
        {0x9E000000, 0x0E000000, bits(24, 21) != 0},
        {0x9E000000, 0x8E000000},
        {0x5F200000, 0x1E000000}, // floating point, likewise
        {0x5F200000, 0x1E200000, bits(14, 10) != 0},
        {0x5F20FC00, 0x1E208000},
        {0x5F000000, 0x1F000000},
        {0x5E000000, 0x5E000000},
        {0xFFFFF800, 0x1E7E0000},
        {0xBFE0FC00, 0x0E002C00},
        {0xFFFFFEE0, 0xD5233060, transactions},
        {0xFFE0001F, 0xD4600000, transactions},
        {0xFFFFFFFF, 0xD500403F, features.hasAxflagXaflag},
        {0xFFFFFFFF, 0xD500405F, features.hasAxflagXaflag},
        {0xFFBE7C00, 0x1E284000, features.hasFrint},
        {0xDFFFEC00, 0x4E61E800, features.hasFrint},
        {0x9FFFEC00, 0x0E21E800, features.hasFrint},
    };
    // A word in neither table counts as allowed and is decoded normally, so a new instruction that
    // must be refused in debug state needs a row above.
    return matchesAny(undefined);
}
