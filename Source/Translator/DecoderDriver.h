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
namespace qx {
class MemoryMapping;
}

// Translates guest code and runs it: fetches instructions, passes them to the decoder, and tells the code generator where blocks begin and
// end.
class DecoderDriver : private Decoder::Driver {
public:
    DecoderDriver(CoreState &coreState, Decoder &decoder, DecodeContext &pages, std::unique_ptr<OpTranslator> translator);
    ~DecoderDriver();

    // Runs from the PC until translated code has to be left. False when the code there can't be translated.
    bool runAtCurrentPc();
    // Fetches and executes the single instruction at the PC. False if it can't be fetched. keepsCode: its translation is kept for the next
    // time.
    bool runSingleInstruction(bool keepsCode = false);
    // Fetches the first unit of the instruction at the PC, a halfword in T32 code, without executing it. False if that fails: then the
    // memory system has noted the fault.
    bool canFetch();
    // Executes an instruction that isn't in memory.
    void runGivenInstruction(std::uint32_t word);
    bool skippedTimeCheck(); // whether a single instruction has just run that wouldn't be followed by a check of the time if it ran in a block.

    // The most instructions that translated code can execute from the address on before it checks the time. All ones if that isn't known.
    std::uint64_t findLongestWayFrom(std::uint64_t address);

    // Looks up the page of the address, which can change the state of the memory system.
    void findPage(std::uint64_t address);

    // To be called after each flush of the code cache.
    void generateRuntimeStubs();
    // Gives up the translations of single instructions that were kept for the next time. Not allowed while one of them runs.
    void releaseKeptInstructions() { kept = {}; }

    // The state that decoding depends on, without what only matters for translations
    static TranslationState contextOf(CoreState &coreState);

private:
    // Translates the code that can be reached from the address without leaving its page, but no targets of conditional forward branches.
    void translate(std::uint64_t start, TranslationHolder &holder);
    void translateBlock(std::uint64_t address, TranslationHolder &holder);
    bool isEnteredBehindBranch(std::uint64_t address, const TranslationHolder &holder);
    void translateLoop(std::uint64_t begin, std::uint64_t end); // translates a loop that runs often once more, as a whole
    bool hasPlainCode(const TranslationHolder &holder) const;
    void choosePage(TranslationHolder &holder);
    void noteTimedInstructions(TranslationHolder &holder) const;
    void noteContinuation(TranslationHolder &holder);
    // Stores within this many bytes of code after a load-exclusive check whether they end its reservation.
    static constexpr std::uint64_t reachOfLoadExclusive = 64;
    std::optional<std::uint64_t> findLoadExclusive(std::uint64_t address);
    void translateAlone(TranslationHolder &code); // translates only the current instruction
    void runAlone(const TranslationHolder &code);
    TranslationHolder &findKept(bool isGuarded);
    bool fetch(std::uint64_t address);
    bool takeForcedOpcode(std::uint64_t address); // takes a test bench's instruction in place of fetching one
    void fetchHalfwords(std::uint64_t address);
    bool fetchParts(); // reads the instruction in units of the fetch size
    bool isJoinedWithNext(std::uint64_t unit) const; // whether an IT instruction and the next one count as one
    std::uint64_t inMemoryOrder(std::uint64_t value, std::uint32_t bytes) const;
    bool hasHalfwordsFromAbove() const; // whether the halfwords of each word are exchanged, as in big-endian memory before version 7
    bool read(FetchRequest &request); // reads from the copy of the page that is being translated, if it can
    void measureInstruction();
    TranslationState captureState(bool singleInstruction) const;
    // The number of bytes of code without branches between two checks of the time
    std::uint64_t checkInterval() const;
    bool looksAtTimeAt(std::uint64_t address);

    // What trace tools are told at the end of a translation
    struct Statistics {
        std::uint32_t instructions, fetchFailures, pageEnds, straddles, ends;
    };
    void traceInstruction();
    bool isTraced = false; // trace tools follow each translated instruction

    void noteBranchTarget(std::uint64_t address) override;
    void forEachBreakpointAt(std::uint64_t address, const std::function<void(std::uint32_t id)> &visit) override;
    bool isForPlugin(const DecodedInst &instruction, bool isUndefined) override;
    const std::vector<DecodeCaseReport> *noteCases(std::span<const DecodeCaseReport> cases) override;

    CoreState &coreState;
    const CoreStateRuvel *const ruvel; // coreState as that type; null if it is another one
    Decoder &decoder;
    DecodeContext &pages;
    std::unique_ptr<OpTranslator> translator;
    BusyLoopTranslator *const busyLoops;

    // The code of a single instruction, with everything that it depends on
    struct KeptInstruction {
        struct Conditions {
            std::uint64_t address, opcode;
            const CompileContext *context;
            const void *observer; // the current observer of traces
            TranslationState state;
            bool isGuarded, followsLoadExclusive, firstPartNonSecure;

            bool operator==(const Conditions &) const = default;
        } conditions;
        TranslationHolder code;
    };

    StreamAllocator stubs;
    TranslationHolder singleCode;
    std::array<std::unique_ptr<KeptInstruction>, 1024> kept; // indexed by the instruction's address
    TranslationHolder *current = nullptr;     // the page that is being translated
    TranslationHolder::GuestCode *words = nullptr; // that page's copy of guest memory, if its words are the instructions as they are
    TranslationHolder::GuestCode *halfwords = nullptr; // the same for T32 code
    std::vector<std::uint64_t> pendingBlocks; // addresses in the same page where blocks still have to be translated
    DecodedInst &instruction;                 // belongs to the decoder
    InstructionPatches *const patches;        // null for most products
    Statistics statistics{};                  // of the current translation
    qx::MemoryMapping *refusal = nullptr;     // the failed translation of the PC's address, until its fetch faults
};
