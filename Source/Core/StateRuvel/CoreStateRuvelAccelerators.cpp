/*
 * Decides whether a 64 byte access may run, carries it out between eight consecutive registers and
 * memory, and raises its abort. The data pass through an array of words, where the byte order is
 * settled in both directions. A failed access returns before any register is written, so the
 * instruction can run again after the abort.
 */
#include "Core/StateRuvel/CoreStateRuvel.h"

#include "Core/State/AcceleratorAccess.h"
#include "Features/CoreFeatures.h"
#include "Memory/CoreDebugMemoryInterface.h"
#include "Memory/MemoryInterface.h"

#include <array>
#include <bit>
#include <cstring>

// Loads and stores of 64 bytes at once, which accelerators take (FEAT_LS64).

std::uint32_t CoreStateRuvel::check64ByteAccessEnabled(std::uint32_t control, std::uint32_t hypervisorControl, std::uint32_t needsEL3)
{
    // The result is the level that takes the trap, or 0 if the access may go on. The order of the
    // tests matters: at EL0 outside the host regime with both control bits clear, EL1 takes it,
    // not EL2.
    constexpr unsigned enabledByEL3 = 36; // SCR_EL3.EnAS0
    if (currentLevelByte == 0 && !hasBit(currentSctlr, control))
        return hostRegime ? 2 : 1;
    if (isBelowEnabledEL2() && !hostRegime && !hasBit(hcrx, hypervisorControl))
        return 2;
    return needsEL3 && features.hasEL3 && currentLevelByte < 3 && !hasBit(scr, enabledByEL3) ? 3 : 0;
}

std::uint32_t CoreStateRuvel::transfer64Bytes(std::uint32_t instruction, std::uint64_t address)
{
    using Payload = qx::AcceleratorAtomicPayload;
    constexpr std::uint32_t acceleratorAccess = 14, elementSize = 8, none = 31; // the first as trace tools number it
    const auto access = std::bit_cast<AcceleratorAccess>(instruction);
    const bool isLoad = access.operation == Payload::Load;
    Payload payload{.operation = access.operation};
    std::array<std::uint64_t, sizeof payload.data / elementSize> words{};
    const auto orderBytes = [&] {
        for (std::uint64_t &word : words)
            word = memory->isBigEndian() ? __builtin_bswap64(word) : word;
    };

    if (!isLoad) {
        for (std::uint32_t i = 0; i < words.size(); ++i)
            words[i] = readRegisterByIndex(access.data + i);
        // This must come before the bytes are ordered: a swap would move the low 32 bits to the
        // other end of the word.
        if (access.withAcceleratorData)
            words[0] = mergeBits(words[0], accData.applied, 0xFFFFFFFF);
        orderBytes();
        std::memcpy(payload.data, words.data(), sizeof payload.data);
    }
    const bool succeeds = memory->access64Bytes(address, payload);
    constexpr std::uint8_t refused = 3; // by what lies there, which the program learns from the result
    // A refused store still counts as done, so its result register receives the all ones.
    const bool isRefused = access.operation == Payload::StoreWithResult && payload.result == ~std::uint64_t{0};
    reportAccess(isLoad ? CoreTrace::CoreLoads : CoreTrace::CoreStores,
                 {.address = address, .data = payload.data, .size = sizeof payload.data, .elementSize = elementSize, .kind = acceleratorAccess,
                  .response = succeeds && isRefused ? refused : std::uint8_t{succeeds}});
    if (!succeeds)
        return false;
    if (isLoad) {
        std::memcpy(words.data(), payload.data, sizeof payload.data);
        orderBytes();
        for (std::uint32_t i = 0; i < words.size(); ++i)
            writeRegisterByIndex(access.data + i, words[i]);
    } else if (access.result != none)
        writeRegisterByIndex(access.result, payload.result);
    return true;
}

// The syndrome says more than that of other accesses, whoever takes the abort.
void CoreStateRuvel::raise64ByteAbort(std::uint64_t syndrome)
{
    constexpr std::uint32_t size = 4, longInstruction = 1u << 25;
    // Set only around the call, so that a later abort doesn't carry this syndrome.
    accessSyndrome = syndrome;
    raiseDataAbort(size, longInstruction);
    accessSyndrome = 0;
}
