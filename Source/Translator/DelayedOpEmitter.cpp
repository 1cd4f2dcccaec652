#include "Translator/DelayedOpEmitter.h"

void OpGroup::append(DelayedOpEmission *emission)
{
    (last ? last->next : first) = emission;
    last = emission;
}

void OpGroup::emit(OpEmitter &emitter)
{
    if (label && !label->isBound())
        emitter.placeLabel(*label);
    forEach([&](DelayedOpEmission &emission) { emission.emit(emitter); });
}

void DelayedOpEmitter::reset()
{
    for (OpGroup *group : {&prologue, &check, &condition, &main, &skip, &epilogue})
        group->reset();
    checksBeforeCondition = conditionBeforeChecks = false;
    arena.clear();
}

void DelayedOpEmitter::emitInstruction(const DecodedInst &instruction, OpEmitter &emitter, std::uint32_t order)
{
    // The two orders without and the two with traps on the failed path differ in the lowest bit.
    if (checksBeforeCondition)
        order |= 1;
    else if (conditionBeforeChecks)
        order &= ~1u;

    const bool conditional = !condition.empty();
    const bool trapsWhenSkipped = conditional && order >= ConditionFirstTrapsReported;
    if (!conditional)
        skip.clearOperations();
    if (!skip.empty() || trapsWhenSkipped)
        main.add<&OpEmitter::jumpToLabel>(epilogue.entryLabel());

    emitter.currentRecord = &instruction;
    prologue.emit(emitter);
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
    emitter.currentRecord = nullptr;
}
