#pragma once

#include "Core/CoreUnit.h"
#include "Core/State/CoreTraceSources.h"
#include "Memory/PointerLayout.h"

#include <array>
#include <cstdint>

class CoreStateRuvel;

// Computes and checks pointer authentication codes, which are kept in the upper bits of pointers (FEAT_PAuth). The algorithm is
// implementation-defined: a few operations on integers.
class PointerAuthentication final : public CoreUnit {
public:
    enum WhichKey : std::uint32_t { InstructionA, InstructionB, DataA, DataB, Generic };

    // The ID registers show these values plus one.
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

    // Called when a new plug-in may compute codes in another way.
    void forgetSignatures() { recent = {}; }

    // --- For translated code. While a key is disabled, its instructions return the pointer unchanged. outcome says whether the instruction
    // raises an exception: 0 for none, 1 for a wrong code, else the exception level to which it is trapped.
    std::uint64_t sign(std::uint64_t pointer, std::uint64_t modifier, WhichKey key);
    // Returns an unusable pointer if the code is wrong. Combined instructions also branch to the pointer or load from it.
    std::uint64_t authenticate(std::uint64_t pointer, std::uint64_t modifier, WhichKey key, bool isCombined);
    bool isTraced() const { return checks.isActive(); } // whether authentications are traced
    std::uint64_t strip(std::uint64_t pointer, bool isData);
    std::uint64_t genericCode(std::uint64_t value, std::uint64_t modifier);
    void raiseException(std::uint32_t failureSyndrome);
    std::uint32_t outcome = 0;

private:
    struct Keys {
        std::uint64_t low[5] = {}, high[5] = {};
    } written, keys; // keys are in effect: what was written before the last synchronisation point
    void write(std::uint64_t &half, std::uint64_t value);
    // Whether the key is enabled and nothing traps its use.
    bool mayUse(WhichKey key);
    std::uint64_t code(std::uint64_t value, std::uint64_t modifier, WhichKey key) const;
    // Signed pointers, remembered because a function soon authenticates what it has signed, and often signs the same again at the next
    // call. The modifier is mostly the stack pointer, so that nested calls have entries of their own.
    struct SignedPointer {
        std::uint64_t pointer, result;
        std::uint64_t modifier, keyLow, keyHigh;
        WhichKey key;
        PointerLayouts layouts{{{.addressBits = 0}, {.addressBits = 0}}}; // no translation regime has this layout, so that an empty entry never matches
    };
    std::array<SignedPointer, 32> recent{};
    // The only entry that can hold a pointer with this modifier; isKnown() compares the rest.
    SignedPointer &placeFor(std::uint64_t modifier) { return recent[modifier / 16 % recent.size()]; }
    bool isKnown(const SignedPointer &known, std::uint64_t modifier, WhichKey key, const PointerLayouts &layouts) const
    {
        return known.modifier == modifier && known.key == key && known.keyLow == keys.low[key] && known.keyHigh == keys.high[key] && known.layouts == layouts;
    }
    // The pointer without its code, or an unusable one if the code is wrong.
    std::uint64_t checked(std::uint64_t pointer, std::uint64_t modifier, WhichKey key);
    // Whether an exception follows an authentication with this result.
    bool faults(std::uint64_t result, WhichKey key, bool isCombined) const;

    CoreStateRuvel &core;
    const std::uint32_t level;
    TranslatedTraceSource checks;
};
