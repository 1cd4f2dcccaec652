#include "Translator/DelayedOpEmitter.h"

// Passes the operations of a conditional instruction to the code generator, in the order that the core needs.

void *DecoderArena::allocateElsewhere(std::size_t size)
{
    return overflow.emplace_back(std::make_unique<std::byte[]>(size)).get();
}

void DecoderArena::releaseOverflow()
{
    overflow.clear();
}

void OpGroup::emitOperations(OpEmitter &emitter)
{
    forEach([&](DelayedOpEmission &emission) { emission.emit(emitter); });
}

void DelayedOpEmitter::emitConditionalInstruction(OpEmitter &emitter, std::uint32_t order)
{
    // The lowest bit of the order tells whether the checks come first.
    if (checksBeforeCondition)
        order |= 1;
    else if (conditionBeforeChecks)
        order &= ~1u;

    const bool trapsWhenSkipped = order >= ConditionFirstTrapsReported && !check.empty();
    if (!skip.empty() || trapsWhenSkipped)
        main.add<&OpEmitter::jumpToLabel>(epilogue.entryLabel());

    if ((order & 1) && !trapsWhenSkipped) {
        check.emit(emitter);
        condition.emit(emitter);
    } else {
        condition.emit(emitter);
        check.emit(emitter);
    }
    main.emit(emitter);
    skip.emit(emitter);
    if (trapsWhenSkipped) {
        emitter.trapMode = order;
        check.emit(emitter);
        emitter.trapMode = OpEmitter::TakeTrap;
    }
    epilogue.emit(emitter);
}
