/*
 * Tests an instruction's fields and the core's features, then queues one operation or replaces the
 * instruction with UNDEFINED. The three decoding functions differ in how many source registers
 * they handle, and each of them queues checkVectorAccess() ahead of the operation. In
 * cryptoOneSourceAlt and cryptoTwoSourceImmediate, numbers from 8 up belong to the extensions
 * found through hasCryptography(), so they can't collide with the lower numbers of SHA-1 and
 * SHA-256.
 */
#include "Translator/A64Decoder.h"

// Decodes the cryptographic instructions of A64. Some of them share an operation, which gets the number of the instruction.

using Op = OpEmitter;
using RuvelCrypto::CryptoFeatures2;

bool A64Decoder::hasCryptography(std::uint32_t index) const
{
    // SHA-512 and SHA-3 count as present only if the core has SHA-1 and SHA-256 too.
    const bool needsOlderHashes = index == CryptoFeatures2::Sha512 || index == CryptoFeatures2::Sha3;
    return features.cryptoFeatures.get(index) && !state.cryptographyDisabled
        && (!needsOlderHashes || (features.hasSha1 && features.hasSha256));
}

void A64Decoder::decodeCryptographyWithOneSource()
{
    const std::uint32_t instruction = bits(16, 12);
    // Scalar numbers 0 and 1 are SHA-1 and 2 is SHA-256. The vector forms are AES, which needs all
    // 128 bits, hence bit 30.
    const bool exists = isScalar() ? instruction < 3 && (instruction == 2 ? features.hasSha256 : features.hasSha1)
        : bit(30) && bits(15, 14) == 1 && features.hasAes;
    if (!exists || bits(23, 22) != 0 || bit(29) || state.cryptographyDisabled)
        return replaceWithUndefined();
    checkVectorAccess();
    if (isScalar())
        emit<&Op::cryptoOneSourceAlt>(instruction, vd(), vn());
    else
        emit<&Op::cryptoOneSource>(instruction, vd(), vn());
}

void A64Decoder::decodeCryptographyWithTwoSources()
{
    const std::uint32_t instruction = bits(14, 12);
    // Numbers 0 to 3 are SHA-1, 4 to 6 SHA-256.
    if (bits(23, 22) != 0 || instruction == 7 || state.cryptographyDisabled
        || !(instruction < 4 ? features.hasSha1 : features.hasSha256))
        return replaceWithUndefined();
    checkVectorAccess();
    emit<&Op::cryptoTwoSourceImmediate>(instruction, vd(), vn(), vm());
}

void A64Decoder::decodeCryptographyWithThreeSources()
{
    const std::uint32_t group = bits(23, 21), kind = bits(11, 10);
    checkVectorAccess();
    switch (group) {
    case 0: case 1: case 2:
        if (!bit(15)) {
            if (hasCryptography(group == 2 ? CryptoFeatures2::Sm3 : CryptoFeatures2::Sha3))
                return emit<&Op::cryptoThreeSource>(group, vd(), vn(), vm(), Reg{guest::v0 + bits(14, 10)});
        } else if (group == 2 && !bit(14) && hasCryptography(CryptoFeatures2::Sm3)) {
            return emit<&Op::cryptoTwoSourceTwoImmediates>(8 + kind, vd(), vn(), vm(), bits(13, 12));
        }
        break;
    case 3: {
        constexpr CryptoFeatures2::Index extensions[] = {CryptoFeatures2::Sha512, CryptoFeatures2::Sha512,
            CryptoFeatures2::Sha512, CryptoFeatures2::Sha3, CryptoFeatures2::Sm3, CryptoFeatures2::Sm3, CryptoFeatures2::Sm4};
        // The number is also the index into the table, so it must be known to be below 7 before
        // the lookup. Bit 14 with kind 2 gives 6, which needs SM4 and is queued as 14.
        const std::uint32_t instruction = bits(14, 14) << 2 | kind;
        if (bit(15) && bits(13, 12) == 0 && instruction < 7 && hasCryptography(extensions[instruction]))
            return emit<&Op::cryptoTwoSourceImmediate>(8 + instruction, vd(), vn(), vm());
        break;
    }
    case 4:
        if (hasCryptography(CryptoFeatures2::Sha3))
            return emit<&Op::cryptoTwoSourceTwoImmediates>(0u, vd(), vn(), vm(), bits(15, 10));
        break;
    case 6:
        if (bits(20, 12) != 8 || kind > 1)
            break;
        if (hasCryptography(kind == 0 ? CryptoFeatures2::Sha512 : CryptoFeatures2::Sm4))
            return emit<&Op::cryptoOneSourceAlt>(8 + kind, vd(), vn());
        break;
    }
    replaceWithUndefined();
}
