#include "Translator/DelayedOpEmitter.h"

void DelayedOpEmitter::reset()
{
    check.reset();
    condition.reset();
    main.reset();
    skip.reset();
    epilogue.reset();
    checksBeforeCondition = conditionBeforeChecks = false;
    arena.clear();
}

void DelayedOpEmitter::emitInstruction(OpEmitter &emitter, std::uint32_t order)
{
    if (condition.empty()) {
        check.emit(emitter);
        main.emit(emitter);
        skip.clearOperations(); // but branches may lead there
        skip.emit(emitter);
        epilogue.emit(emitter);
        return;
    }

    // The two orders without and the two with traps on the failed path differ in the lowest bit.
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
