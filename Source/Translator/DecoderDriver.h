#pragma once

#include "Translator/Decoder.h"
#include "Translator/TranslationHolder.h"

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

class CompileContext;
class BusyLoopTranslator;
class CoreState;
class CoreStateRuvel;
class DecodeContext;
class InstructionPatches;
class OpTranslator;

// Translates guest code and runs it: gets instructions from the instruction side, hands them to the decoder, and tells
// the code generator where blocks begin and end.
class DecoderDriver : private Decoder::Driver {
public:
    DecoderDriver(CoreState &coreState, Decoder &decoder, DecodeContext &pages, std::unique_ptr<OpTranslator> translator);
    ~DecoderDriver();

    // Runs from the PC until translated code has to be left. False when the code there can't be translated.
    bool runAtCurrentPc();
    // Fetches and runs the instruction at the PC alone. False when it can't be fetched. The code of one that is run so again and
    // again can be kept.
    bool runSingleInstruction(bool keepsCode = false);
    // The same for one that isn't in memory.
    void runGivenInstruction(std::uint32_t word);
    bool wentStraight(); // see OpTranslator

    // See there; all ones where the page isn't at hand.
    std::uint64_t findLongestWayFrom(std::uint64_t address);

    // Looks for the page of the address, which may change what the memory system remembers.
    void findPage(std::uint64_t address);

    // Whenever the code cache was flushed.
    void generateRuntimeStubs();

    // What decoding depends on, without what only matters to translations
    static TranslationState contextOf(CoreState &coreState);

private:
    // Code that is reached from the address without leaving its page, but for what conditions skip to.
    void translate(std::uint64_t start, TranslationHolder &holder);
    void translateBlock(std::uint64_t address, TranslationHolder &holder);
    bool isEnteredBehindBranch(std::uint64_t address, const TranslationHolder &holder);
    void translateLoop(std::uint64_t begin, std::uint64_t end);
    bool hasPlainCode(const TranslationHolder &holder) const;
    void choosePage(TranslationHolder &holder);
    void noteTimedInstructions(TranslationHolder &holder) const;
    void noteContinuation(TranslationHolder &holder);
    static constexpr std::uint64_t reachOfLoadExclusive = 64; // in bytes of code
    std::optional<std::uint64_t> findLoadExclusive(std::uint64_t address);
    void translateAlone(TranslationHolder &code); // the instruction
    void runAlone(const TranslationHolder &code);
    TranslationHolder &findKept(bool isGuarded);
    bool fetch(std::uint64_t address);
    bool takeForcedOpcode(std::uint64_t address); // in place of fetching
    void fetchHalfwords(std::uint64_t address);
    bool fetchParts(); // of the instruction, as the instruction set has them
    bool isJoinedWithNext(std::uint64_t unit) const; // an IT instruction
    std::uint64_t inMemoryOrder(std::uint64_t value, std::uint32_t bytes) const;
    bool hasHalfwordsFromAbove() const; // as before version 7 with big-endian memory
    bool read(FetchRequest &request); // mostly from the page that is being translated
    void measureInstruction();
    TranslationState captureState(bool singleInstruction) const;
    // Bytes of straight code between two looks at the time
    std::uint64_t checkInterval() const;
    bool looksAtTimeAt(std::uint64_t address);

    // For trace tools
    struct Statistics {
        std::uint32_t instructions, fetchFailures, pageEnds, straddles, ends;
    };
    void traceInstruction();
    bool isTraced = false; // each instruction

    void noteBranchTarget(std::uint64_t address) override;
    void forEachBreakpointAt(std::uint64_t address, const std::function<void(std::uint32_t id)> &visit) override;
    bool isForPlugin(const DecodedInst &instruction, bool isUndefined) override;
    const std::vector<DecodeCaseReport> *noteCases(std::span<const DecodeCaseReport> cases) override;

    CoreState &coreState;
    const CoreStateRuvel *const ruvel; // the same, or null
    Decoder &decoder;
    DecodeContext &pages;
    std::unique_ptr<OpTranslator> translator;
    BusyLoopTranslator *const busyLoops;

    // An instruction's code with everything that it depends on
    struct KeptInstruction {
        struct Conditions {
            std::uint64_t address, opcode;
            const CompileContext *context;
            const void *observer; // of traces
            TranslationState state;
            bool isGuarded, followsLoadExclusive, firstPartNonSecure;

            bool operator==(const Conditions &) const = default;
        } conditions;
        TranslationHolder code;
    };

    StreamAllocator stubs;
    TranslationHolder singleCode;
    std::array<std::unique_ptr<KeptInstruction>, 64> kept; // in places that their addresses choose
    TranslationHolder *current = nullptr;     // gets the code that is being translated
    TranslationHolder::GuestCode *words = nullptr; // of that page, if each is an instruction just as it stands there
    TranslationHolder::GuestCode *halfwords = nullptr; // the same for T32 code
    std::vector<std::uint64_t> pendingBlocks; // begin in the same page
    DecodedInst &instruction;                 // the decoder's
    InstructionPatches *const patches;        // null for most products
    Statistics statistics{};                  // of the current translation
};
