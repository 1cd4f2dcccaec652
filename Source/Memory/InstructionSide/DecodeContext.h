#pragma once

#include "HostCode/HostAliasing.h"
#include "Memory/InstructionSide/CompileContext.h"
#include "Translator/OpTranslator.h"

#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

// The translated code of one instruction set of a core. In each translation context (exception level, security state and so on), a guest
// address can have other code, so there is a CompileContext for each.
class DecodeContext final : public JumpTargetLookup {
public:
    // other: for the instruction set to which branches can change, or null. placeOfTargets: where translated code loads the pointer to its
    // jump targets; null if it has no place of its own for that.
    DecodeContext(InstructionSide &cache, DecodeContext *other, JumpTargets **placeOfTargets);

    // Whether translated code can run at any virtual address of its page, so that processes share it.
    void setSharesPages(bool newValue);
    // The context for the core's current state.
    CompileContext &current();

    void emitLookup(CodeGen &code, CGLabel &notFound, const HostMemory *place = nullptr) override;
    void emitJumpToOtherSet(CodeGen &code, CGLabel &notFound) override;

    // Selects the context for the state to which the core has changed.
    void select(std::uint64_t contextKey)
    {
        if (!compileContexts.empty())
            selectAmongKnown(contextKey);
    }
    template <class Visit> void forEachCompileContext(Visit &&visit)
    {
        for (auto &[key, context] : compileContexts)
            visit(*context);
    }
    void clear();

private:
    void selectAmongKnown(std::uint64_t contextKey);

    InstructionSide &cache;
    DecodeContext *other;
    bool sharesPages = false;
    std::vector<std::pair<std::uint64_t, std::unique_ptr<CompileContext>>> compileContexts; // by InstructionSide::contextKey(); there are few
    CompileContext *selected = nullptr; // null until code is looked for in the current state
    // The recent pages of the selected context, for translated code
    const CompileContext::RecentPages *recentPages;
    JumpTargets *const *jumpTargets = nullptr; // null while there are no recent pages

    // Translated code loads this right after it has stored registers. Hosts delay a load whose address has the same lowest bits as an
    // earlier store's: so it is aligned like the first word of the core's state, which code doesn't store.
    alignas(hostAliasing) JumpTargets *usualPlace = nullptr;
    JumpTargets *&targetsInUse;
};
