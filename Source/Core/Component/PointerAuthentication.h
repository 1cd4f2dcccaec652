#pragma once

#include "Core/CoreUnit.h"
#include "Core/State/CoreTraceSources.h"
#include "Memory/PointerLayout.h"

#include <array>
#include <cstdint>

class CoreStateRuvel;

// Computes and checks the codes in the upper bits of pointers by which a program knows its own (FEAT_PAuth). The algorithm
// is implementation-defined: a few operations on integers.
class PointerAuthentication final : public CoreUnit {
public:
    enum WhichKey : std::uint32_t { InstructionA, InstructionB, DataA, DataB, Generic };

    // What ID_AA64ISAR1_EL1 tells, one higher there.
    enum Level : std::uint32_t { Basic, Enhanced, SecondVersion, Faulting, FaultingWhenCombined };

    explicit PointerAuthentication(CoreStateRuvel &core);

    // The algorithm; a key has 128 bits. Cores of the M profile use it too.
    static std::uint64_t compute(std::uint64_t value, std::uint64_t modifier, std::uint64_t keyLow, std::uint64_t keyHigh, WhichKey key);

    void serialize(cp::SerializationInterface &serializer) override;
    void publishTraceSources(kq::ComponentTrace &registry) override;

    // Halves of the keys, as software has written them
    std::uint64_t readLow(std::uint32_t key) const { return written.low[key]; }
    std::uint64_t readHigh(std::uint32_t key) const { return written.high[key]; }
    void writeLow(std::uint64_t half, std::uint32_t key) { write(written.low[key], half); }
    void writeHigh(std::uint64_t half, std::uint32_t key) { write(written.high[key], half); }

    // Somebody may sign otherwise from now on.
    void forgetSignatures() { recent = {}; }

    // --- For translated code. Without the key's enable a pointer comes back as it is. An instruction that raises an
    // exception leaves what it is in outcome: 1 for a wrong code, else the level that traps it.
    std::uint64_t sign(std::uint64_t pointer, std::uint64_t modifier, WhichKey key);
    // A pointer whose code is wrong comes back unusable. Combined instructions use the pointer themselves.
    std::uint64_t authenticate(std::uint64_t pointer, std::uint64_t modifier, WhichKey key, bool isCombined);
    bool isTraced() const { return checks.isActive(); } // when it authenticates
    std::uint64_t strip(std::uint64_t pointer, bool isData);
    std::uint64_t genericCode(std::uint64_t value, std::uint64_t modifier);
    void raiseException(std::uint32_t failureSyndrome);
    std::uint32_t outcome = 0;

private:
    struct Keys {
        std::uint64_t low[5] = {}, high[5] = {};
    } written, keys; // the latter count, since the last synchronisation point
    void write(std::uint64_t &half, std::uint64_t value);
    // Whether the key is enabled and nothing traps its use.
    bool mayUse(WhichKey key);
    std::uint64_t code(std::uint64_t value, std::uint64_t modifier, WhichKey key) const;
    // Functions authenticate what they have signed, and sign it again when they are called from the same place: neither needs to
    // be computed twice. The modifier is mostly the stack pointer, which tells calls apart that wait for each other.
    struct SignedPointer {
        std::uint64_t pointer, result;
        std::uint64_t modifier, keyLow, keyHigh;
        WhichKey key;
        PointerLayouts layouts{{{.addressBits = 0}, {.addressBits = 0}}}; // which no regime has
    };
    std::array<SignedPointer, 32> recent{};
    // Where it may be remembered; isKnown() says whether the rest of it fits.
    SignedPointer &placeFor(std::uint64_t modifier) { return recent[modifier / 16 % recent.size()]; }
    bool isKnown(const SignedPointer &known, std::uint64_t modifier, WhichKey key, const PointerLayouts &layouts) const
    {
        return known.modifier == modifier && known.key == key && known.keyLow == keys.low[key] && known.keyHigh == keys.high[key] && known.layouts == layouts;
    }
    // The pointer, usable or not.
    std::uint64_t checked(std::uint64_t pointer, std::uint64_t modifier, WhichKey key);
    // Whether an exception follows an authentication with this result.
    bool faults(std::uint64_t result, WhichKey key, bool isCombined) const;

    CoreStateRuvel &core;
    const std::uint32_t level;
    TranslatedTraceSource checks;
};
