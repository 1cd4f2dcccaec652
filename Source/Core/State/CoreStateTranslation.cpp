#include "Core/State/CoreState.h"

#include "Core/State/CoreTraceSources.h"
#include "Features/CoreFeatures.h"
#include "HostCode/CoreCodeBlockAllocator.h"
#include "Memory/CoreMemory.h"
#include "Memory/InstructionSide/InstructionSide.h"
#include "Translator/CoreStateContext.h"

#include "Core/Component/CoreScheduler.h"

// How the core state keeps and runs translated code.

CoreStateContext *CoreState::addInstructionSetContext(InstructionSet instructionSet)
{
    return contexts.emplace_back(std::make_unique<CoreStateContext>(instructionSet, *this)).get();
}

void CoreState::selectExecutionContext(CoreStateContext *context)
{
    runFlags &= ~RunFlag::ContextChanged;
    executionContext = context;
}

CoreCodeBlockAllocator &CoreState::codeBlocks()
{
    if (!blocks) {
        InstructionSide &code = *memory->getInstructionSide();
        blocks = std::make_shared<CoreCodeBlockAllocator>(features.maxCodeCacheMb,
            [this, &code] {
                for (const auto &context : contexts)
                    context->releaseKeptInstructions();
                code.invalidate(CodeInvalidation::OutOfSpace);
                constexpr std::uint32_t flushPartially = 2;
                traces->fire(CoreTrace::CodeCacheMaint, flushPartially, 0, 0, false);
            });
        code.setBlockAllocator(blocks);
    }
    return *blocks;
}

void CoreState::execute()
{
    getTranslationContext()->run();
}

std::int64_t CoreState::checkTurn()
{
    isWithinBlock = false;
    if (scheduler)
        return scheduler->checkTurn();
    runFlags |= RunFlag::Stop;
    return turn.remaining;
}

void CoreState::flushTranslations()
{
    runFlags &= ~RunFlag::FlushCodeCache;
    memory->getInstructionSide()->invalidate(CodeInvalidation::Everything);
    for (const auto &context : contexts)
        context->refreshRuntimeStubs();
    constexpr std::uint32_t flushAll = 1;
    traces->fire(CoreTrace::CodeCacheMaint, flushAll, 0, 0, false);
}
