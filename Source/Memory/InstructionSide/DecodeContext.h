#pragma once

#include "HostCode/HostAliasing.h"
#include "Memory/InstructionSide/CompileContext.h"
#include "Translator/OpTranslator.h"

#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

// The translated code of one instruction set of a core. A guest address can hold other code in each translation context
// (exception level, security state and so on), so there is a CompileContext for each.
class DecodeContext final : public JumpTargetLookup {
public:
    // The other one is that of the instruction set to which branches can change, or null. Translated code finds its jump targets at a place of its
    // own, if there is one.
    DecodeContext(InstructionSide &cache, DecodeContext *other, JumpTargets **placeOfTargets);

    // Whether translated code can run at any address of its page: processes that have it at different ones share it then.
    void setSharesPages(bool newValue);
    // The one for the core's present state.
    CompileContext &current();

    void emitLookup(CodeGen &code, CGLabel &notFound, const HostMemory *place = nullptr) override;
    void emitExchange(CodeGen &code, CGLabel &notFound) override;

    // The core changed to this state.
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
    std::vector<std::pair<std::uint64_t, std::unique_ptr<CompileContext>>> compileContexts; // with the cache's key; there are few
    CompileContext *selected = nullptr; // null until code is looked for in the present state
    // Of the selected one, for translated code
    const CompileContext::RecentPages *recentPages;
    JumpTargets *const *jumpTargets = nullptr; // where there are recent pages

    // Translated code loads this right behind stores of registers: it lies as the first word of the core's state does, which nobody stores.
    alignas(hostAliasing) JumpTargets *usualPlace = nullptr;
    JumpTargets *&targetsInUse;
};
