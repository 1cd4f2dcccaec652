#pragma once

#include "Bus/ChangeLog.h"
#include "Bus/Channel.h"
#include "Memory/InstructionSide/CodeTraceSources.h"
#include "Memory/InstructionSide/DecodeContext.h"
#include "Memory/InstructionSide/ObsolescenceTest.h"

#include <cstdint>
#include <memory>
#include <optional>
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

// What became of translated code, or of what it was translated from. Numbers as the memory system sends them.
enum class CodeInvalidation : std::uint32_t {
    Everything = 1,    // all code is given up; never while it runs
    OutOfSpace = 2,    // the same for all but the code that was looked up lately
    AllMemory = 3,     // guest memory may have changed anywhere
    VirtualRange = 4,  // ... between two virtual addresses, both included
    PhysicalRange = 5, // ... between two physical ones
    Breakpoints = 6,   // breakpoints were set or cleared between two virtual addresses
};

// The instruction side of a core's memory system: fetches code, and keeps what was translated from it for as long as
// guest memory holds the same instructions.
//
// Memory may change at any time, also by what translated code itself does. That never frees code: it is compared, and
// given up if need be, when the core next looks for code in that page.
class InstructionSide final : private qx::BusMasterObserver {
public:
    struct Surroundings {
        bool seesOwnStores;  // code that the core has just written runs without any maintenance
        bool isBehindCaches; // that keep lines: code is what they say
    };
    InstructionSide(CoreMemory &memory, qx::Bus &port, const Surroundings &surroundings);
    ~InstructionSide();

    // Where translations go; before the first one.
    void setBlockAllocator(std::shared_ptr<BlockAllocator> allocator) { blocks = std::move(allocator); }

    // Of an instruction set, and maybe of another one to which branches change; made when it is first asked for.
    DecodeContext &getDecodeContext(InstructionSet instructionSet, std::optional<InstructionSet> other = {}, JumpTargets **placeOfTargets = nullptr);
    void selectAddressSpace(std::uint64_t id);
    void noteEmptied(std::uint64_t id); // see MemoryAccess
    // Code is translated anew for whatever the key tells apart in how the core now sees memory.
    void selectView(std::uint64_t key);
    void expectAddressSpace(std::uint64_t id) { addressSpace = id; } // of the context that is selected next

    void invalidate(CodeInvalidation kind, std::uint64_t first = 0, std::uint64_t last = ~std::uint64_t{0},
                    bool nonSecure = false);
    // Caches that keep lines have come between the code and memory.
    void expectCaches()
    {
        isBehindCaches = true;
        changes = nullptr;
        changesHeard = 0; // the next log is that of another cache
    }
    // The core's context was synchronised: it sees all changes of code that came before.
    void synchronize();
    // The same for code in caches alone
    void hearOfChanges();
    // Whether the only cache has noted changes of the page that nobody has heard of yet.
    bool hasUnheardChanges(std::uint64_t physicalBase) const;
    // Code is translated apart for cores that calculate as the host does, and for those that may stop behind any instruction.
    void selectTranslations(bool hostArithmetic, bool stopsAnywhere);
    // Whether translated code for the address could run now.
    bool hasValidCode(std::uint64_t address) const;

    CodeTraceSources traces;
    // Of the last instruction, where each runs alone. Those behind it come from there, as they would in a block: nobody looks them up.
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
    bool hasBreakpoints(std::uint64_t address) const; // on its page, now or before
    template <class Visit> void forEachPhysicalPage(const qx::AddressRange &range, Visit &&visit);

    // Says whether changes of what has been read are noted from now on, if somebody wants to know.
    qx::Tx_Result access(std::uint64_t physicalAddress, qx::TransactionRecord &record, const qx::MemoryAttributes &attributes, bool *isFollowed = nullptr);
    bool fetchOverBus(FetchRequest &request);

    CoreMemory &memory;
    const bool seesOwnStores;
    bool isBehindCaches;
    bool hostArithmetic = false, stopsAnywhere = false;
    std::uint64_t view = 0, addressSpace = 0;
    ObsolescenceTest obsolescence;
    std::unique_ptr<qx::ChannelBusMaster> busMaster;
    std::shared_ptr<BlockAllocator> blocks;
    // All pages by physical address / page size.
    std::unordered_multimap<std::uint64_t, CodePage *> pagesByPhysicalNumber;
    std::vector<std::pair<std::uint64_t, std::uint64_t>> pagesWithBreakpoints; // the first and the last one of each range where some were set
    std::vector<CodePage *> unwatchedPages; // looked at since the last synchronisation
    const qx::ChangeLog *changes = nullptr;  // in caches: one for all code
    std::uint64_t changesHeard = 0;          // as of the last synchronisation
    std::vector<std::pair<InstructionSet, std::unique_ptr<DecodeContext>>> decodeContexts;
};
