#pragma once

#include "Memory/InstructionSide/CompileContext.h"
#include "Translator/DecodedInst.h"
#include "Translator/OpTranslator.h"

#include <cstdint>
#include <map>
#include <memory>

// The translated code of one instruction set of a core. A guest address can hold other code in each translation context
// (exception level, security state and so on), so there is a CompileContext for each.
class DecodeContext final : public JumpTargetLookup {
public:
    DecodeContext(CompilationCache &cache, InstructionSet instructionSet);
    ~DecodeContext() override;

    // The one for the core's present state.
    CompileContext &current();

    void emitLookup(CodeGen &code, CGLabel &notFound) override;

private:
    friend class CompilationCache;

    void select(std::uint64_t contextKey);
    void clear();

    CompilationCache &cache;
    const InstructionSet instructionSet;
    std::map<std::uint64_t, std::unique_ptr<CompileContext>> compileContexts; // by the memory system's key
    CompileContext *selected = nullptr; // null until code is looked for in the present state
    const CompileContext::RecentPage *recentPages; // of the selected one, for translated code
};
