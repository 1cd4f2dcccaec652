#include "Core/StateM/CoreStateM.h"

#include "Core/Component/CoreExtensions.h"
#include "Core/Component/PointerAuthentication.h"

// Signatures by which a function checks its return address, which may have been on the stack in between.

std::uint32_t CoreStateM::signAddress(std::uint32_t address, std::uint32_t modifier, std::uint32_t old)
{
    const std::uint32_t level = isPrivileged() ? 0 : 1;
    if (!(control[securityState] & (level ? SignUnprivileged : SignPrivileged)))
        return old;
    const std::uint32_t(&key)[4] = signatureKeys[securityState][level];
    const auto half = [&](unsigned first) { return std::uint64_t{key[first + 1]} << 32 | key[first]; };
    const auto algorithm = static_cast<PointerAuthentication::WhichKey>(securityState * 2 + level);
    std::uint64_t code;
    if (!extensions || !extensions->sign({address, modifier, half(0), half(2), algorithm}, code)) {
        constexpr std::uint32_t ownAlgorithm = 2; // ID_ISAR5.PACBTI
        if ((features.mProfile.featureRegisters[13] >> 20 & 15) != ownAlgorithm)
            eventTrace.cipherMissing();
        code = PointerAuthentication::compute(address, modifier, half(0), half(2), algorithm);
    }
    return static_cast<std::uint32_t>(code);
}

std::uint32_t CoreStateM::isSignatureRight(std::uint32_t address, std::uint32_t modifier, std::uint32_t signature)
{
    return signAddress(address, modifier, signature) == signature;
}
