#pragma once

#include "Bus/ChangeLog.h"
#include "Bus/Channel.h"
#include "Memory/InstructionSide/CodeTraceSources.h"
#include "Memory/InstructionSide/DecodeContext.h"
#include "Memory/InstructionSide/ObsolescenceTest.h"

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

class BlockAllocator;
class CoreMemory;
enum class InstructionSet : std::uint32_t;

namespace qx {
class Bus;
class ChannelBusMaster;
}

// Why translated code may be invalid
enum class CodeInvalidation {
    Everything,  // all code is given up; not allowed while translated code runs
    OutOfSpace,  // no host memory is left for translations: code is given up, that of recent pages only if nothing else helps
    AllMemory,   // guest memory may have changed anywhere
    Breakpoints, // breakpoints were set or cleared between two virtual addresses, both included
};

// The instruction side of a core's memory system: fetches code, and keeps what was translated from it for as long as guest memory holds the
// same instructions.
//
// Memory may change at any time, even by the translated code itself. That never frees code at once: when the core next looks for code in
// the page, the page is compared with memory, and outdated code is given up.
class InstructionSide final : private qx::BusMasterObserver {
public:
    struct Surroundings {
        bool seesOwnStores;  // the core can run code that it has just written without any maintenance
        bool isBehindCaches; // caches have lines of their own: code is read from them, not from host memory
    };
    InstructionSide(CoreMemory &memory, qx::Bus &port, const Surroundings &surroundings);
    ~InstructionSide();

    // Sets where translated code is stored. To be called before the first translation.
    void setBlockAllocator(std::shared_ptr<BlockAllocator> allocator) { blocks = std::move(allocator); }

    // The translated code of an instruction set, which is made at the first call. "other" is the one to which branches can change.
    DecodeContext &getDecodeContext(InstructionSet instructionSet, std::optional<InstructionSet> other = {}, JumpTargets **placeOfTargets = nullptr);
    void selectAddressSpace(std::uint64_t id);
    void noteEmptied(std::uint64_t id); // see MemoryAccess::noteEmptied
    // The key stands for everything in how the core now sees memory for which code must be translated separately.
    void selectView(std::uint64_t key);
    void expectAddressSpace(std::uint64_t id) { addressSpace = id; } // takes effect with selectView(), which follows

    void invalidate(CodeInvalidation kind, std::uint64_t first = 0, std::uint64_t last = ~std::uint64_t{0});
    // Caches with lines of their own have been added between this and memory.
    void expectCaches()
    {
        isBehindCaches = true;
        changes = nullptr;
        changesHeard = 0; // the next log is that of another cache
    }
    // The core has synchronised its context: it must see all earlier changes of code.
    void synchronize();
    // Makes code suspect that may have changed without a report. Besides synchronize(), this is called whenever the core goes on after
    // others have run: it executes their new code without a barrier of its own.
    void hearOfChanges();
    // Code is translated separately for when the host's arithmetic is used, and for when the core may stop after any instruction.
    void selectTranslations(bool hostArithmetic, bool stopsAnywhere);
    // Whether the address lies in a page whose translated code is known to fit memory.
    bool hasValidCode(std::uint64_t address) const;

    CodeTraceSources traces;
    // If each instruction runs alone: the page of the last one. The next ones are read from there without a look-up, as they would be in a
    // block.
    TranslationHolder *steppedPage = nullptr;

private:
    friend class CompileContext;
    friend class DecodeContext;
    friend class CodePage;

    std::uint64_t contextKey() { return view | std::uint64_t{hostArithmetic} << 63 | std::uint64_t{stopsAnywhere} << 62; }
    void selectContexts();
    void invalidate(const qx::AddressRange &physical) override;
    void routeChanged(bool, bool, bool) override {}

    template <class Visit> void forEachCompileContext(Visit &&visit);
    template <class Visit> void forEachPage(std::uint64_t first, std::uint64_t last, Visit &&visit);
    void noteBreakpoints(std::uint64_t firstPage, std::uint64_t lastPage);
    bool hasBreakpoints(std::uint64_t address) const; // whether its page has, or has had, breakpoints
    template <class Visit> void forEachPhysicalPage(const qx::AddressRange &range, Visit &&visit);

    // Reads memory. isFollowed, if given, is set to whether the cache notes later changes of what was read.
    qx::Tx_Result access(std::uint64_t physicalAddress, qx::TransactionRecord &record, const qx::MemoryAttributes &attributes, bool *isFollowed = nullptr);
    bool fetchOverBus(FetchRequest &request);
    void warnOfSlowCode();

    CoreMemory &memory;
    const bool seesOwnStores;
    bool isBehindCaches;
    bool hostArithmetic = false, stopsAnywhere = false;
    std::uint64_t view = 0, addressSpace = 0;
    ObsolescenceTest obsolescence; // for tests of the simulator: has code translated again at random
    std::unique_ptr<qx::ChannelBusMaster> busMaster;
    std::shared_ptr<BlockAllocator> blocks;
    // All pages, by physical address / page size.
    std::unordered_multimap<std::uint64_t, CodePage *> pagesByPhysicalNumber;
    std::vector<std::pair<std::uint64_t, std::uint64_t>> pagesWithBreakpoints; // first and last page of each range where breakpoints were set
    // The warning that code can't be read directly. It only comes once that code could be fetched in another way: if not, memory is missing
    // there, and the bus says so.
    struct {
        std::string text;
        std::atomic<bool> *hasWarned = nullptr; // null: there is nothing to say
    } slowCode;
    std::vector<CodePage *> unwatchedPages; // nobody reports their changes: a synchronisation makes them suspect
    const qx::ChangeLog *changes = nullptr;  // the log of the first cache from which code was read; code in other caches isn't followed
    std::uint64_t changesHeard = 0;          // length of the log at the last synchronisation
    std::uint64_t renewals = 0; // counts changes that the core has to see at once. A debugger can make some while the core waits for a page
    std::vector<std::pair<InstructionSet, std::unique_ptr<DecodeContext>>> decodeContexts;
};
