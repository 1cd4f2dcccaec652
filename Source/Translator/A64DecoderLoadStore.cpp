#include "Translator/A64Decoder.h"

#include "Framework/EnvironmentVariables.h"
#include "Translator/UnpredictableDecodeModifier.h"

// Decodes the loads and stores of A64, including atomic instructions, prefetches and accesses to allocation tags.

using Op = OpEmitter;
using Overlap = UnpredictableDecodeModifier;

namespace {

constexpr std::uint32_t vectorAccess = 0x1FFE1; // reasons to trap accesses to vectors, see FloatingPointState::fpAccessTrapWord

std::int32_t signExtend(std::uint32_t value, unsigned width)
{
    return extractSigned(value, width - 1, 0);
}

// A floating-point register of 2^size bytes.
Reg scalar(std::uint32_t number, std::uint32_t size)
{
    return {(size == 3 ? guest::d0 : guest::s0) + number};
}

Reg quad(std::uint32_t number)
{
    return {guest::v0 + number};
}

}

// One register and how it is accessed.
struct A64Decoder::Access {
    Reg rt, rn;
    std::uint32_t size; // log2 of the bytes, plus 4 to extend the sign
    bool isLoad;
    bool wide;          // a 64-bit register
};

void A64Decoder::reportOverlap(std::uint32_t field1, std::uint32_t field2)
{
    if (modifier)
        modifier->recordCase(Overlap::RegisterOverlap, field1, field2);
}

bool A64Decoder::decodeFloatingPointAccess()
{
    if (!features.hasFloatingPointVersion()) {
        replaceWithUndefined();
        return false;
    }
    emitCheck<&Op::checkFloatingPointAccess>(vectorAccess, trappedVectorAccess);
    return true;
}

void A64Decoder::queuePrefetch(std::int32_t offset, Reg base)
{
    const std::uint32_t operation = bits(4, 0);
    loads = extractBits(operation, 4, 3) != 3 && extractBits(operation, 2, 1) != 3;
    emit<&Op::prefetchImmediate>(operation, base, offset);
}

void A64Decoder::decodeLoadLiteral()
{
    constexpr Reg pc{guest::pc32};
    constexpr auto unordered = AcquireReleaseSemantic_t::None;
    const std::uint32_t opc = bits(31, 30), number = bits(4, 0);
    const std::int32_t offset = signedBits(23, 5) * 4;
    if (bit(26)) {
        if (opc == 3)
            return replaceWithUndefined();
        if (!decodeFloatingPointAccess())
            return;
        loads = true;
        switch (opc) {
        case 0: return emit<&Op::loadImmediateOffset>(2u, scalar(number, 2), pc, true, offset, false, false, false);
        case 1: return emit<&Op::loadImmediateOffset64>(3u, scalar(number, 3), pc, Reg{}, true, offset, false, unordered);
        default: return emit<&Op::loadQImmediate>(quad(number), pc, true, offset, false);
        }
    }
    if (opc == 3)
        return queuePrefetch(offset, pc);
    loads = true;
    if (opc == 0)
        emit<&Op::loadImmediateOffset>(2u, rt(), pc, true, offset, false, false, false);
    else
        emit<&Op::loadImmediateOffset64>(opc == 1 ? 3u : 6u, rt(), pc, Reg{}, true, offset, false, unordered);
}

void A64Decoder::decodeLoadStoreUnscaledAndIndexed()
{
    const std::uint32_t form = bits(11, 10); // unscaled, post-indexed, unprivileged, pre-indexed
    decodeLoadStoreImmediate(signedBits(20, 12), form != 1, form & 1, form == 2);
}

void A64Decoder::decodeLoadStoreUnsignedImmediate()
{
    const bool isQuad = bit(26) && bit(23) && bits(31, 30) == 0;
    decodeLoadStoreImmediate(static_cast<std::int32_t>(bits(21, 10) << (isQuad ? 4 : bits(31, 30))), true, false, false);
}

void A64Decoder::decodeLoadStoreImmediate(std::int32_t offset, bool index, bool writeback, bool unprivileged)
{
    const std::uint32_t size = bits(31, 30), opc = bits(23, 22), number = bits(4, 0);
    constexpr auto unordered = AcquireReleaseSemantic_t::None;
    if (bit(26)) {
        const bool isQuad = opc >= 2;
        if (unprivileged || (isQuad && size != 0))
            return replaceWithUndefined();
        if (!decodeFloatingPointAccess())
            return;
        if (!isQuad)
            return queueLoadStoreImmediate({scalar(number, size), baseRegister(), size, opc == 1, size == 3}, offset, index,
                writeback, false, unordered);
        loads = opc == 3;
        stores = !loads;
        if (loads)
            emit<&Op::loadQImmediate>(quad(number), baseRegister(), index, offset, writeback);
        else
            emit<&Op::storeQImmediate>(quad(number), baseRegister(), index, offset, writeback);
        return;
    }
    if (size == 3 && opc == 2) {
        if (writeback || unprivileged)
            return replaceWithUndefined();
        return queuePrefetch(offset, baseRegister());
    }
    queueLoadStoreImmediate({rt(), baseRegister(), size + (opc >= 2 ? 4 : 0), opc != 0, size == 3 || opc == 2}, offset, index,
        writeback, unprivileged, unordered);
}

void A64Decoder::decodeLoadStoreRcpcUnscaled()
{
    const std::uint32_t size = bits(31, 30), opc = bits(23, 22);
    if ((size == 3 && opc >= 2) || (size == 2 && opc == 3))
        return replaceWithUndefined();
    queueLoadStoreImmediate({rt(), baseRegister(), size + (opc >= 2 ? 4 : 0), opc != 0, size == 3 || opc == 2},
        signedBits(20, 12), true, false, false, AcquireReleaseSemantic_t::Ordered);
}

void A64Decoder::queueLoadStoreImmediate(const Access &access, std::int32_t offset, bool index, bool writeback,
                                           bool unprivileged, AcquireReleaseSemantic_t ordering)
{
    const auto &[reg, base, size, isLoad, wide] = access;
    if (size == 7 || (size == 6 && !wide))
        return replaceWithUndefined();
    loads = isLoad;
    stores = !isLoad;
    if (writeback && reg == base && modifier) {
        reportOverlap(Overlap::Rn, Overlap::Rt);
        if (isLoad)
            modifier->loadWritebackOverlap(reg, base, writeback);
        else
            modifier->storeWritebackOverlap();
    }
    if (wide) {
        const Reg written = writeback ? base : Reg{};
        if (isLoad)
            emit<&Op::loadImmediateOffset64>(size, reg, base, written, index, offset, unprivileged, ordering);
        else
            emit<&Op::storeImmediateOffset64>(size, reg, base, written, index, offset, unprivileged, ordering);
    } else {
        const bool ordered = ordering != AcquireReleaseSemantic_t::None;
        if (isLoad)
            emit<&Op::loadImmediateOffset>(size, reg, base, index, offset, writeback, unprivileged, ordered);
        else
            emit<&Op::storeImmediateOffset>(size, reg, base, index, offset, writeback, unprivileged, ordered);
    }
}

void A64Decoder::decodeLoadStoreRegisterOffset()
{
    const std::uint32_t size = bits(31, 30), opc = bits(23, 22), number = bits(4, 0);
    ShiftType extend;
    switch (bits(15, 13)) {
    case 2: extend = extendUxtw; break;
    case 3: case 7: extend = shiftLsl; break;
    case 6: extend = extendSxtw; break;
    default: return replaceWithUndefined();
    }
    const bool vector = bit(26), isQuad = vector && opc >= 2;
    if (isQuad && size != 0)
        return replaceWithUndefined();
    const std::uint32_t amount = bit(12) ? (isQuad ? 4 : size) : 0;
    if (vector && !decodeFloatingPointAccess())
        return;
    if (isQuad) {
        loads = opc == 3;
        stores = !loads;
        if (loads)
            return emit<&Op::loadQRegisterOffset>(quad(number), baseRegister(), rm(), extend, amount);
        return emit<&Op::storeQRegisterOffset>(quad(number), baseRegister(), rm(), extend, amount);
    }
    if (!vector && size == 3 && opc == 2) {
        loads = !testBit(number, 3) && extractBits(number, 2, 1) != 3;
        return emit<&Op::prefetchRegisterOffset>(number, baseRegister(), rm(), extend, amount);
    }

    const Reg reg = vector ? scalar(number, size) : rt();
    const std::uint32_t kind = size + (opc >= 2 ? 4 : 0);
    const bool wide = size == 3 || opc == 2;
    if (kind == 7 || (kind == 6 && !wide))
        return replaceWithUndefined();
    loads = opc != 0;
    stores = !loads;
    if (wide) {
        if (loads)
            emit<&Op::loadRegisterOffset64>(kind, reg, baseRegister(), rm(), extend, amount);
        else
            emit<&Op::storeRegisterOffset64>(kind, reg, baseRegister(), rm(), extend, amount);
    } else {
        if (loads)
            emit<&Op::loadRegisterOffset>(kind, reg, baseRegister(), true, true, rm(), extend, amount, false, false);
        else
            emit<&Op::storeRegisterOffset>(kind, reg, baseRegister(), true, true, rm(), extend, amount, false, false);
    }
}

void A64Decoder::decodeLoadStorePair()
{
    const std::uint32_t opc = bits(31, 30), form = bits(24, 23); // no-allocate, post-indexed, offset, pre-indexed
    const std::uint32_t number = bits(4, 0), number2 = bits(14, 10);
    const bool index = form != 1, nonTemporal = form == 0;
    bool writeback = bit(23);
    const std::int32_t immediate = signedBits(21, 15);
    const Reg base = baseRegister();
    if (opc == 3)
        return replaceWithUndefined();
    loads = bit(22);
    stores = !loads;

    if (bit(26)) {
        if (!decodeFloatingPointAccess())
            return;
        if (loads && number == number2)
            reportOverlap(Overlap::Rt, Overlap::Rt2);
        const std::int32_t offset = immediate * (4 << opc);
        if (opc == 2) {
            if (loads)
                return emit<&Op::loadQPair>(quad(number), quad(number2), base, index, offset, writeback);
            return emit<&Op::storeQPair>(quad(number), quad(number2), base, index, offset, writeback);
        }
        const std::uint32_t size = opc + 2;
        const Reg first = scalar(number, size), second = scalar(number2, size);
        if (loads)
            return emit<&Op::loadPair64>(size, first, second, base, index, offset, writeback, nonTemporal);
        return emit<&Op::storePair64>(size, first, second, base, index, offset, writeback, nonTemporal);
    }

    const Reg first = general(number), second = general(number2);
    if (opc == 1 && !loads) {
        if (features.memoryTaggingSupportLevel == 0 || form == 0)
            return replaceWithUndefined();
        return emit<&Op::memoryTagStore>(mte::MemoryTagAccessExtent::GranuleAndPair, writeback, !bit(24), false, first, second, base,
            immediate * 16);
    }
    if (opc == 1 && form == 0)
        return replaceWithUndefined();
    const std::uint32_t size = opc == 0 ? 2 : opc == 1 ? 6 : 3;
    const std::int32_t offset = immediate * (opc == 2 ? 8 : 4);
    if (modifier) {
        for (const auto &[reg, field] : {std::pair{first, Overlap::Rt}, std::pair{second, Overlap::Rt2}}) {
            if (!writeback || reg != base)
                continue;
            reportOverlap(Overlap::Rn, field);
            if (loads)
                modifier->loadWritebackOverlap(reg, base, writeback);
            else
                modifier->storeWritebackOverlap();
        }
        if (loads && first == second)
            reportOverlap(Overlap::Rt, Overlap::Rt2);
    }
    if (loads)
        emit<&Op::loadPair64>(size, first, second, base, index, offset, writeback, nonTemporal);
    else
        emit<&Op::storePair64>(size, first, second, base, index, offset, writeback, nonTemporal);
}

void A64Decoder::decodeLoadStoreExclusive()
{
    const std::uint32_t size = bits(31, 30), rsField = bits(20, 16), rt2Field = bits(14, 10);
    const bool isLoad = bit(22), o1 = bit(21), o0 = bit(15);
    const Reg base = baseRegister();

    if (bit(23) && !o1) {
        if (!o0 && !features.hasLimitedOrdering)
            return replaceWithUndefined();
        expectOnes(20, 16);
        expectOnes(14, 10);
        const auto ordering = o0 ? AcquireReleaseSemantic_t::Ordered : AcquireReleaseSemantic_t::LimitedOrdering;
        return queueLoadStoreImmediate({rt(), base, size, isLoad, size == 3}, 0, true, false, false, ordering);
    }
    if (o1 && (bit(23) || size < 2)) {
        const bool pair = !bit(23);
        if (!features.hasAtomics || rt2Field != 31 || (pair && (testBit(rsField, 0) || testBit(word, 0))))
            return replaceWithUndefined();
        loads = stores = true;
        if (pair)
            return emit<&Op::compareAndSwapPair>(size + 2, rt(), rm(), base, isLoad, o0);
        return emit<&Op::compareAndSwap>(size, rt(), rm(), base, isLoad, o0);
    }
    decodeExclusive();
}

// An aid for debugging: with this setting, exclusive accesses are plain loads and stores, and always succeed. For A32 and T32, another bit
// of the environment variable does the same.
static bool exclusivesArePlain()
{
    return EnvironmentVariables::getNumber("KORVEX_JX_EXCLUSIVES") & 1 << 6;
}

void A64Decoder::decodeExclusive()
{
    constexpr auto unordered = AcquireReleaseSemantic_t::None;
    const std::uint32_t size = bits(31, 30);
    const bool pair = bit(21), ordered = bit(15);
    const Reg base = baseRegister(), status = rm(), second = ra();
    if (!pair)
        expectOnes(14, 10);

    if (bit(22)) {
        expectOnes(20, 16);
        loads = true;
        result.instructionClass = DecodeResult::LoadExclusive;
        if (exclusivesArePlain())
            return pair ? emit<&Op::loadPair64>(size, rt(), second, base, true, 0, false, false)
                        : emit<&Op::loadImmediateOffset64>(size, rt(), base, Reg{}, true, 0, false, unordered);
        if (!pair)
            return emit<&Op::loadExclusive64>(size, rt(), base, ordered);
        if (rt() == second)
            reportOverlap(Overlap::Rt, Overlap::Rt2);
        return emit<&Op::loadExclusivePair64>(size, rt(), second, base, ordered);
    }

    stores = true;
    result.instructionClass = DecodeResult::StoreExclusive;
    if (modifier) {
        const std::pair<bool, Overlap::Field> overlaps[] = {
            {status == rt(), Overlap::Rt},
            {pair && status == second, Overlap::Rt2},
            {status == base, Overlap::Rn},
        };
        for (const auto &[overlap, field] : overlaps) {
            if (!overlap)
                continue;
            reportOverlap(Overlap::Rs, field);
            modifier->storeExclusiveOverlap();
        }
    }
    if (exclusivesArePlain()) {
        if (pair)
            emit<&Op::storePair64>(size, rt(), second, base, true, 0, false, false);
        else
            emit<&Op::storeImmediateOffset64>(size, rt(), base, Reg{}, true, 0, false, unordered);
        return emit<&Op::moveImmediate64>(status, 0u);
    }
    if (pair)
        emit<&Op::storeExclusivePair64>(size, status, rt(), second, base, ordered);
    else
        emit<&Op::storeExclusive64>(size, status, rt(), base, ordered);
}

void A64Decoder::decodeAtomicMemoryOperation()
{
    if (!features.hasAtomics)
        return replaceWithUndefined();
    loads = stores = true;
    const bool discardsResult = rt().id == guest::zero;
    emit<&Op::atomicMemoryOperation>(bits(31, 30), rt(), rm(), baseRegister(), bits(14, 12), bit(23) && !discardsResult, bit(22));
}

void A64Decoder::decodeSwapAndSpecialLoads()
{
    const std::uint32_t size = bits(31, 30);
    switch (bits(14, 12)) {
    case 0:
        if (!features.hasAtomics)
            break;
        loads = stores = true;
        return emit<&Op::swapMemory>(size, rt(), rm(), baseRegister(), bit(23) && rt().id != guest::zero, bit(22));
    case 1: case 2: case 3: case 5:
        return decode64ByteAccess();
    case 4:
        if (!features.hasLrcpc || !bit(23) || bit(22))
            break;
        expectOnes(20, 16);
        return queueLoadStoreImmediate({rt(), baseRegister(), size, true, size == 3}, 0, true, false, false,
            AcquireReleaseSemantic_t::Ordered);
    }
    replaceWithUndefined();
}

void A64Decoder::decode64ByteAccess()
{
    enum Form : std::uint32_t { St64b = 1, St64bv0 = 2, St64bv = 3, Ld64b = 5 };
    const std::uint32_t form = bits(14, 12), rtField = bits(4, 0), rsField = bits(20, 16);
    const bool withStatus = form == St64bv0 || form == St64bv;
    const std::uint32_t level = form == St64bv0 ? 3 : form == St64bv ? 2 : 1;
    if (bits(23, 22) != 0 || bits(31, 30) != 3 || rtField > 22 || testBit(rtField, 0) || (!withStatus && rsField != 31)
        || features.acceleratorSupportLevel < level)
        return replaceWithUndefined();
    switch (form) {
    case St64bv: emitCheck<&Op::check64ByteStoreWithStatus>(); break;
    case St64bv0: emitCheck<&Op::check64ByteStoreWithAccData>(); break;
    default: emitCheck<&Op::check64ByteLoadStore>(); break;
    }
    loads = stores = true;
    const std::uint64_t kind = form == St64bv0 ? 0x1C09800 : withStatus ? 0x1C08800 : 0x1C09000;
    const std::uint64_t syndrome = kind | rtField << 16 | (withStatus ? std::uint64_t{rsField} << 32 : 0);
    emit<&Op::transfer64Bytes>(rt(), rm(), baseRegister(), !withStatus, form != Ld64b, form == St64bv0, syndrome);
}

void A64Decoder::decodeLoadRegisterPac()
{
    if (!features.hasPointerAuthentication || bits(31, 30) != 3)
        return replaceWithUndefined();
    const Reg base = baseRegister();
    const Reg authenticated{base.id == guest::sp ? guest::spTemporary : guest::temporary0};
    const auto key = bit(23) ? PointerAuthentication::DataB : PointerAuthentication::DataA;
    bool writeback = bit(11);
    if (writeback && rt() == base && modifier) {
        reportOverlap(Overlap::Rn, Overlap::Rt);
        modifier->loadWritebackOverlap(rt(), base, writeback);
    }
    loads = true;
    emit<&Op::authenticatePointer>(authenticated, base, Reg{}, key, true, 0x72000000 | key);
    emit<&Op::loadImmediateOffset64>(3u, rt(), authenticated, writeback ? authenticated : Reg{}, true,
        signExtend(bits(22, 22) << 9 | bits(20, 12), 10) * 8, false, AcquireReleaseSemantic_t::None);
    // If the base is also the loaded register, it keeps the loaded value.
    if (writeback && rt() != base)
        emit<&Op::addImmediate64>(false, base, authenticated, 0u);
}

void A64Decoder::decodeLoadStoreMemoryTags()
{
    using Extent = mte::MemoryTagAccessExtent;
    const std::uint32_t opc = bits(23, 22), form = bits(11, 10);
    const std::int32_t offset = signedBits(20, 12) * 16;
    const Reg base = baseRegister();
    if (form != 0) {
        stores = true;
        return emit<&Op::memoryTagStore>(bit(23) ? Extent::TwoGranules : Extent::OneGranule, bit(10), !bit(11), bit(22),
            generalOrSp(bits(4, 0)), Reg{}, base, offset);
    }
    if (opc == 1) {
        loads = true;
        return emit<&Op::memoryTagLoad>(Extent::OneGranule, rt(), base, offset);
    }
    if (offset != 0 || state.exceptionLevel == 0 || features.memoryTaggingSupportLevel < 2)
        return replaceWithUndefined();
    loads = opc == 3;
    stores = !loads;
    if (loads)
        emit<&Op::memoryTagLoad>(Extent::Block, rt(), base, 0);
    else
        emit<&Op::memoryTagStore>(Extent::Block, false, false, opc == 0, rt(), Reg{}, base, 0);
}

void A64Decoder::decodeLegacyMemoryTags()
{
    using Extent = mte::MemoryTagAccessExtent;
    const std::uint32_t form = bits(11, 10);
    const std::int32_t offset = signedBits(20, 12) * 16;
    const Reg source = generalOrSp(bits(4, 0));
    if (form == 0)
        return replaceWithUndefined();
    if (!bit(22)) {
        stores = true;
        return emit<&Op::memoryTagStore>(bit(21) ? Extent::TwoGranules : Extent::OneGranule, bit(10), !bit(11), bit(23), source,
            Reg{}, baseRegister(), offset);
    }
    if (bit(21) || form != 2 || bit(23))
        return replaceWithUndefined();
    loads = true;
    emit<&Op::memoryTagLoad>(Extent::OneGranule, source, baseRegister(), offset);
}

void A64Decoder::decodeMemoryCopySet()
{
    const std::uint32_t rdField = bits(4, 0), rnField = bits(9, 5), rsField = bits(20, 16), options = bits(15, 12);
    const bool isSet = bits(23, 22) == 3, special = bit(26); // "special" sets also write tags; "special" copies allow overlapping blocks
    const std::uint32_t part = isSet ? options >> 2 : bits(23, 22); // prologue, main, epilogue
    if (bits(31, 30) != 0 || rdField == 31 || rnField == 31 || rdField == rsField || rdField == rnField || rsField == rnField
        || part == 3 || (isSet ? special && features.memoryTaggingSupportLevel == 0 : rsField == 31))
        return replaceWithUndefined();

    const std::uint32_t syndromeOptions = isSet ? (options & 3) | (special ? 0x10 : 0) : options;
    const std::uint32_t syndrome = (isSet ? 0x9F000000 : 0x9E000000) | syndromeOptions << 19 | (part == 2 ? 0x40000 : 0)
        | (features.mopsOption == 1 ? 0x10000 : 0) | rdField << 10 | rsField << 5 | rnField;
    emitCheck<&Op::memoryCopySetCheck>();
    stores = true;
    loads = !isSet;
    const MemoryBlockInstruction instruction{
        .destination = static_cast<std::uint8_t>(rdField),
        .size = static_cast<std::uint8_t>(rnField),
        .source = static_cast<std::uint8_t>(rsField),
        .part = static_cast<MemoryBlockInstruction::Part>(part),
        .isExtended = special,
        .isCopy = !isSet,
        .options = static_cast<std::uint16_t>(isSet ? options & 3 : options),
    };
    emit<&Op::accessMemoryBlock>(instruction, syndrome);
}

// --- Vector structures: LD1 to LD4, ST1 to ST4, and their like

void A64Decoder::decodeVectorStructures()
{
    const bool single = bit(24), postIndex = bit(23);
    if (features.advancedSimdVersion == 0 || bit(31) || (!single && bit(21)) || (!postIndex && bits(20, 16) != 0))
        return replaceWithUndefined();
    loads = bit(22);
    stores = !loads;
    if (single)
        decodeVectorElementStructure();
    else
        decodeVectorStructure();
}

// Transfers whole registers. Afterwards the base can be incremented by a register or, if that is the zero register, by the size of the
// transfer.
void A64Decoder::decodeVectorStructure()
{
    constexpr struct {
        std::uint8_t members, repetitions;
    } rows[16] = {{4, 1}, {}, {1, 4}, {}, {3, 1}, {}, {1, 3}, {1, 1}, {2, 1}, {}, {1, 2}};
    const auto [members, repetitions] = rows[bits(15, 12)];
    const std::uint32_t size = bits(11, 10);
    const bool quad = bit(30);
    if (members == 0 || (size == 3 && !quad && members > 1))
        return replaceWithUndefined();
    checkVectorAccess();
    emit<&Op::vectorLoadStoreMultiple>(quad, vd(), baseRegister(), rm(), members, size, repetitions, bit(22), bit(23));
}

// Transfers one element of each register, or loads one element into all places of each register.
void A64Decoder::decodeVectorElementStructure()
{
    const std::uint32_t members = (bits(13, 13) << 1 | bits(21, 21)) + 1, position = bits(30, 30) << 3 | bits(12, 10);
    std::uint32_t size = bits(15, 14);
    const bool replicate = size == 3;
    if (replicate) {
        if (!bit(22) || bit(12))
            return replaceWithUndefined();
        size = bits(11, 10);
    } else if (size == 2 && bit(10)) {
        size = 3;
    }
    // Larger elements need fewer bits for their position. The others must be 0, except for the one that marks elements of 8 bytes.
    if (!replicate && size != 0 && (position & ((1u << size) - 1)) != (size == 3 ? 1u : 0u))
        return replaceWithUndefined();
    checkVectorAccess();
    emit<&Op::vectorLoadStoreSingle>(bit(30), vd(), baseRegister(), rm(), members, size, replicate ? 0u : position >> size,
        replicate, bit(22), bit(23));
}
