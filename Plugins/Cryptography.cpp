#include "Core/StateRuvel/RuvelCryptoInterface.h"
#include "Features/CoreFeatures.h"
#include "Framework/ComponentRegistry.h"
#include "Framework/SimulationContext.h"

#include <array>
#include <bit>
#include <cstdint>
#include <cstring>
#include <immintrin.h>
#include <utility>

// Computes the cryptographic instructions of 64-bit cores: AES, SHA-1, SHA-2, SHA-3, SM3 and SM4. Cores that have them announce them in
// their identification registers as soon as this plugin is loaded.

namespace {

using std::rotl, std::rotr;
using Bytes = std::array<std::uint8_t, 16>;
using Words = std::array<std::uint32_t, 4>;
using Pair = std::array<std::uint64_t, 2>;

template <class Vector>
Vector read(const void *source)
{
    Vector value;
    std::memcpy(&value, source, sizeof value);
    return value;
}

template <class Vector>
void write(void *destination, const Vector &value)
{
    static_assert(sizeof value == 16);
    std::memcpy(destination, &value, sizeof value);
}

// --- Fields of 256 elements

constexpr std::uint8_t multiply(unsigned a, unsigned b, unsigned polynomial)
{
    unsigned product = 0;
    for (; b; b >>= 1) {
        product ^= b & 1 ? a : 0;
        a = a << 1 ^ (a & 0x80 ? polynomial : 0);
    }
    return static_cast<std::uint8_t>(product);
}

constexpr std::uint8_t invert(std::uint8_t value, unsigned polynomial)
{
    std::uint8_t result = 1; // value to the power of 254; 0 stays 0
    for (unsigned bit = 128; bit; bit >>= 1) {
        result = multiply(result, result, polynomial);
        if (254 & bit)
            result = multiply(result, value, polynomial);
    }
    return result;
}

using Box = std::array<std::uint8_t, 256>;

constexpr Box makeAesBox()
{
    Box box{};
    for (unsigned i = 0; i < box.size(); ++i) {
        const std::uint8_t x = invert(static_cast<std::uint8_t>(i), 0x11B);
        box[i] = x ^ rotl(x, 1) ^ rotl(x, 2) ^ rotl(x, 3) ^ rotl(x, 4) ^ 0x63;
    }
    return box;
}

constexpr Box makeInverse(const Box &box)
{
    Box inverse{};
    for (unsigned i = 0; i < box.size(); ++i)
        inverse[box[i]] = static_cast<std::uint8_t>(i);
    return inverse;
}

constexpr Box makeSm4Box()
{
    const auto transform = [](std::uint8_t x) {
        std::uint8_t result = 0xD3;
        for (unsigned bit = 0; bit < 8; ++bit)
            result ^= static_cast<std::uint8_t>((std::popcount(static_cast<std::uint8_t>(x & rotl(std::uint8_t{0xA7}, static_cast<int>(bit)))) & 1) << bit);
        return result;
    };
    Box box{};
    for (unsigned i = 0; i < box.size(); ++i)
        box[i] = transform(invert(transform(static_cast<std::uint8_t>(i)), 0x1F5));
    return box;
}

constexpr Box aesBox = makeAesBox(), inverseAesBox = makeInverse(aesBox), sm4Box = makeSm4Box();

// --- AES

template <unsigned factor>
constexpr Box products = [] {
    Box box{};
    for (unsigned i = 0; i < box.size(); ++i)
        box[i] = multiply(i, factor, 0x11B);
    return box;
}();

// MixColumns of AES: each byte becomes the sum of the products of its column's four bytes and the factors. The first factor is for the byte
// itself, the next one for the byte below it, and so on.
template <unsigned... factors>
Bytes mixColumns(const Bytes &state)
{
    constexpr const Box *tables[] = {&products<factors>...};
    Bytes result{};
    for (unsigned i = 0; i < 16; ++i)
        for (unsigned row = 0; row < 4; ++row)
            result[i] ^= (*tables[row])[state[i / 4 * 4 + (i + row) % 4]];
    return result;
}

enum AesInstruction { Encrypt = 4, Decrypt, Mix, Unmix };

void QUORIN_HOST_CALL computeAes(void *d, const void *n, std::uint32_t instruction)
{
    const Bytes source = read<Bytes>(n);
    if (instruction >= Mix)
        return write(d, instruction == Mix ? mixColumns<2, 3, 1, 1>(source) : mixColumns<14, 11, 13, 9>(source));
    const Bytes state = read<Bytes>(d);
    Bytes result;
    for (unsigned i = 0; i < 16; ++i) {
        const unsigned row = i % 4, column = instruction == Encrypt ? i / 4 + row : i / 4 - row, from = column % 4 * 4 + row;
        result[i] = (instruction == Encrypt ? aesBox : inverseAesBox)[state[from] ^ source[from]];
    }
    write(d, result);
}

void QUORIN_HOST_CALL multiplyPolynomials(void *d, const void *n, const void *m)
{
    const auto a = read<std::uint64_t>(n), b = read<std::uint64_t>(m);
    Pair product{};
    for (unsigned bit = 0; bit < 64; ++bit)
        if (b >> bit & 1) {
            product[0] ^= a << bit;
            product[1] ^= bit ? a >> (64 - bit) : 0;
        }
    write(d, product);
}

// --- AES and products of polynomials by instructions of the host. Those for AES do a whole round each.

__m128i load(const void *source) { return _mm_loadu_si128(static_cast<const __m128i *>(source)); }
void store(void *destination, __m128i value) { _mm_storeu_si128(static_cast<__m128i *>(destination), value); }

[[gnu::target("aes")]] void QUORIN_HOST_CALL computeAesByHost(void *d, const void *n, std::uint32_t instruction)
{
    const __m128i noKey = _mm_setzero_si128(), source = load(n);
    switch (instruction) {
    case Encrypt:
        return store(d, _mm_aesenclast_si128(_mm_xor_si128(load(d), source), noKey));
    case Decrypt:
        return store(d, _mm_aesdeclast_si128(_mm_xor_si128(load(d), source), noKey));
    case Mix: // first undoes the substitution and the shift of rows, which the host's round does before it mixes columns
        return store(d, _mm_aesenc_si128(_mm_aesdeclast_si128(source, noKey), noKey));
    case Unmix:
        return store(d, _mm_aesimc_si128(source));
    }
}

[[gnu::target("pclmul")]] void QUORIN_HOST_CALL multiplyPolynomialsByHost(void *d, const void *n, const void *m)
{
    store(d, _mm_clmulepi64_si128(_mm_loadl_epi64(static_cast<const __m128i *>(n)), _mm_loadl_epi64(static_cast<const __m128i *>(m)), 0));
}

// --- Hashes of 32-bit words

std::uint32_t choose(std::uint32_t x, std::uint32_t y, std::uint32_t z) { return ((y ^ z) & x) ^ z; }
std::uint32_t majority(std::uint32_t x, std::uint32_t y, std::uint32_t z) { return (x & y) | ((x | y) & z); }
std::uint32_t parity(std::uint32_t x, std::uint32_t y, std::uint32_t z) { return x ^ y ^ z; }

Words hashSha1(Words x, std::uint32_t y, const Words &w, std::uint32_t (*function)(std::uint32_t, std::uint32_t, std::uint32_t))
{
    for (const std::uint32_t word : w) {
        const std::uint32_t next = y + rotl(x[0], 5) + function(x[1], x[2], x[3]) + word;
        y = x[3];
        x = {next, x[0], rotl(x[1], 30), x[2]};
    }
    return x;
}

Words hashSha256(Words x, Words y, const Words &w, bool wantsFirst)
{
    for (const std::uint32_t word : w) {
        const std::uint32_t t = y[3] + (rotr(y[0], 6) ^ rotr(y[0], 11) ^ rotr(y[0], 25)) + choose(y[0], y[1], y[2]) + word;
        const std::uint32_t next = t + (rotr(x[0], 2) ^ rotr(x[0], 13) ^ rotr(x[0], 22)) + majority(x[0], x[1], x[2]);
        y = {x[3] + t, y[0], y[1], y[2]};
        x = {next, x[0], x[1], x[2]};
    }
    return wantsFirst ? x : y;
}

std::uint32_t permute(std::uint32_t x) { return x ^ rotl(x, 15) ^ rotl(x, 23); } // of SM3

Words expandSm3(const Words &d, const Words &n, const Words &m)
{
    Words result;
    for (unsigned i = 0; i < 4; ++i)
        result[i] = permute(d[i] ^ n[i] ^ rotl(i < 3 ? m[i + 1] : result[0], 15));
    return result;
}

std::uint32_t substitute(std::uint32_t word) // of SM4
{
    return sm4Box[word & 0xFF] | sm4Box[word >> 8 & 0xFF] << 8 | sm4Box[word >> 16 & 0xFF] << 16 | std::uint32_t{sm4Box[word >> 24]} << 24;
}

Words encryptSm4(Words x, const Words &keys)
{
    for (const std::uint32_t key : keys) {
        const std::uint32_t t = substitute(x[1] ^ x[2] ^ x[3] ^ key);
        x = {x[1], x[2], x[3], x[0] ^ t ^ rotl(t, 2) ^ rotl(t, 10) ^ rotl(t, 18) ^ rotl(t, 24)};
    }
    return x;
}

Words expandSm4(Words x, const Words &constants)
{
    for (const std::uint32_t constant : constants) {
        const std::uint32_t t = substitute(x[1] ^ x[2] ^ x[3] ^ constant);
        x = {x[1], x[2], x[3], x[0] ^ t ^ rotl(t, 13) ^ rotl(t, 23)};
    }
    return x;
}

// --- Hashes of 64-bit words

std::uint64_t mixLarge(std::uint64_t x, int first, int second, int third) { return rotr(x, first) ^ rotr(x, second) ^ rotr(x, third); }
std::uint64_t mixSmall(std::uint64_t x, int first, int second, int shift) { return rotr(x, first) ^ rotr(x, second) ^ x >> shift; }

Pair hashSha512(const Pair &w, const Pair &x, const Pair &y)
{
    Pair result;
    result[1] = ((y[1] & x[0]) ^ (~y[1] & x[1])) + mixLarge(y[1], 14, 18, 41) + w[1];
    const std::uint64_t next = result[1] + y[0];
    result[0] = ((next & y[1]) ^ (~next & x[0])) + mixLarge(next, 14, 18, 41) + w[0];
    return result;
}

Pair hashSha512Again(const Pair &w, const Pair &x, const Pair &y)
{
    const auto common = [](std::uint64_t a, std::uint64_t b, std::uint64_t c) { return (a & b) ^ (a & c) ^ (b & c); };
    Pair result;
    result[1] = common(x[0], y[1], y[0]) + mixLarge(y[0], 28, 34, 39) + w[1];
    result[0] = common(result[1], y[0], y[1]) + mixLarge(result[1], 28, 34, 39) + w[0];
    return result;
}

// --- The groups of instructions

void QUORIN_HOST_CALL computeWithOneSource(void *destination, const void *source, std::uint32_t instruction)
{
    enum { Sha1H, Sha1Su1, Sha256Su0, Sha512Su0 = 8, Sm4E };
    const Words d = read<Words>(destination), n = read<Words>(source);
    switch (instruction) {
    case Sha1H:
        return write(destination, Words{rotl(n[0], 30)});
    case Sha1Su1: {
        const Words t = {d[0] ^ n[1], d[1] ^ n[2], d[2] ^ n[3], d[3]};
        return write(destination, Words{rotl(t[0], 1), rotl(t[1], 1), rotl(t[2], 1), rotl(t[3], 1) ^ rotl(t[0], 2)});
    }
    case Sha256Su0: {
        Words result;
        for (unsigned i = 0; i < 4; ++i) {
            const std::uint32_t next = i < 3 ? d[i + 1] : n[0];
            result[i] = d[i] + (rotr(next, 7) ^ rotr(next, 18) ^ next >> 3);
        }
        return write(destination, result);
    }
    case Sha512Su0: {
        const Pair w = read<Pair>(destination);
        return write(destination, Pair{w[0] + mixSmall(w[1], 1, 8, 7), w[1] + mixSmall(read<Pair>(source)[0], 1, 8, 7)});
    }
    case Sm4E:
        return write(destination, encryptSm4(d, n));
    }
}

void QUORIN_HOST_CALL computeWithTwoSources(void *destination, const void *first, const void *second, std::uint32_t instruction)
{
    enum { Sha1C, Sha1P, Sha1M, Sha1Su0, Sha256H, Sha256H2, Sha256Su1, Sha512H = 8, Sha512H2, Sha512Su1, Rax1, Sm3PartW1, Sm3PartW2, Sm4EKey };
    const Words d = read<Words>(destination), n = read<Words>(first), m = read<Words>(second);
    const Pair wideD = read<Pair>(destination), wideN = read<Pair>(first), wideM = read<Pair>(second);
    switch (instruction) {
    case Sha1C:
        return write(destination, hashSha1(d, n[0], m, choose));
    case Sha1P:
        return write(destination, hashSha1(d, n[0], m, parity));
    case Sha1M:
        return write(destination, hashSha1(d, n[0], m, majority));
    case Sha1Su0:
        return write(destination, Pair{wideD[1] ^ wideD[0] ^ wideM[0], wideN[0] ^ wideD[1] ^ wideM[1]});
    case Sha256H:
        return write(destination, hashSha256(d, n, m, true));
    case Sha256H2:
        return write(destination, hashSha256(n, d, m, false));
    case Sha256Su1: {
        Words result;
        for (unsigned i = 0; i < 4; ++i) {
            const std::uint32_t last = i < 2 ? m[i + 2] : result[i - 2];
            result[i] = d[i] + (i < 3 ? n[i + 1] : m[0]) + (rotr(last, 17) ^ rotr(last, 19) ^ last >> 10);
        }
        return write(destination, result);
    }
    case Sha512H:
        return write(destination, hashSha512(wideD, wideN, wideM));
    case Sha512H2:
        return write(destination, hashSha512Again(wideD, wideN, wideM));
    case Sha512Su1:
        return write(destination, Pair{wideD[0] + wideM[0] + mixSmall(wideN[0], 19, 61, 6), wideD[1] + wideM[1] + mixSmall(wideN[1], 19, 61, 6)});
    case Rax1:
        return write(destination, Pair{wideN[0] ^ rotl(wideM[0], 1), wideN[1] ^ rotl(wideM[1], 1)});
    case Sm3PartW1:
        return write(destination, expandSm3(d, n, m));
    case Sm3PartW2: {
        Words result;
        for (unsigned i = 0; i < 4; ++i)
            result[i] = d[i] ^ n[i] ^ rotl(m[i], 7);
        result[3] ^= permute(rotl(n[0] ^ rotl(m[0], 7), 15));
        return write(destination, result);
    }
    case Sm4EKey:
        return write(destination, expandSm4(n, m));
    }
}

void QUORIN_HOST_CALL computeWithThreeSources(void *d, const void *first, const void *second, const void *third, std::uint32_t instruction)
{
    enum { Eor3, Bcax, Sm3Ss1 };
    if (instruction == Sm3Ss1)
        return write(d, Words{0, 0, 0, rotl(rotl(read<Words>(first)[3], 12) + read<Words>(second)[3] + read<Words>(third)[3], 7)});
    const Pair n = read<Pair>(first), m = read<Pair>(second), a = read<Pair>(third);
    write(d, instruction == Eor3 ? Pair{n[0] ^ m[0] ^ a[0], n[1] ^ m[1] ^ a[1]} : Pair{n[0] ^ (m[0] & ~a[0]), n[1] ^ (m[1] & ~a[1])});
}

void QUORIN_HOST_CALL computeWithImmediate(void *destination, const void *first, const void *second, std::uint32_t instruction, std::uint32_t immediate)
{
    enum { Xar, Sm3Tt1A = 8, Sm3Tt1B, Sm3Tt2A, Sm3Tt2B };
    if (instruction == Xar) {
        const Pair n = read<Pair>(first), m = read<Pair>(second);
        const int distance = static_cast<int>(immediate);
        return write(destination, Pair{rotr(n[0] ^ m[0], distance), rotr(n[1] ^ m[1], distance)});
    }
    const Words d = read<Words>(destination);
    const std::uint32_t n = read<Words>(first)[3], word = read<Words>(second)[immediate];
    const bool isFirst = instruction <= Sm3Tt1B, isPlain = instruction == Sm3Tt1A || instruction == Sm3Tt2A;
    std::uint32_t sum = isPlain ? parity(d[3], d[2], d[1]) : isFirst ? majority(d[3], d[2], d[1]) : choose(d[3], d[2], d[1]);
    sum += d[0] + word + (isFirst ? n ^ rotl(d[3], 12) : n);
    write(destination, Words{d[1], rotl(d[2], isFirst ? 9 : 19), d[3], isFirst ? sum : sum ^ rotl(sum, 9) ^ rotl(sum, 17)});
}

}

extern "C" void quorinPluginLoaded(kq::SimulationContext &context)
{
    using namespace RuvelCrypto;
    auto *const components = static_cast<kq::ComponentRegistry *>(context.getInterfaceRegistry()->ObtainInterface(kq::ComponentRegistry::interfaceName, 0, nullptr));
    zorvane::CAInterface *const registry = components ? components->findComponent(RuvelCryptoInterface2::registryName) : nullptr;
    zorvane::CAInterface *const manager = registry ? registry->ObtainInterface(RuvelCryptoInterface2::interfaceName, RuvelCryptoInterface2::interfaceRevision, nullptr) : nullptr;
    if (manager)
        static_cast<RuvelCryptoInterface2 *>(manager)->setCryptoFeatureSlotCallback([](std::uint64_t slot) {
            *reinterpret_cast<CryptoRoutines *>(slot) = {__builtin_cpu_supports("aes") ? computeAesByHost : computeAes, computeWithTwoSources, computeWithOneSource,
                                                         __builtin_cpu_supports("pclmul") ? multiplyPolynomialsByHost : multiplyPolynomials, computeWithThreeSources, computeWithImmediate};
        });
}
