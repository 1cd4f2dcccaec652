// Tests the order in which an instruction's queued operations reach the code generator.

#include "Translator/DelayedOpEmitter.h"
#include "Translator/RecordingEmitter.h"

#include <gtest/gtest.h>

// Queues up to four kinds of operations, emits them as one instruction, and compares the whole
// text, so that a wrong order shows as well as a missing operation.
TEST(DelayedOpEmitter, OrdersChecksAndConditionAsTheCoreDoes)
{
    // In these cases, breakpointInstruction stands for the instruction's checks, waitForEvent for its condition, and sendEvent for its
    // work.
    const struct {
        const char *rule;
        // 0 puts the condition before the checks and 1 puts it after them. 2 repeats the checks on
        // the path where the condition has failed. 3 is tried without a condition, where nothing
        // is repeated.
        std::uint32_t order;
        // skipCode queues clearExclusive for the path of a failed condition. The work jumps over
        // it to the label, and without a condition it is left out.
        bool conditional, skipCode;
        const char *operations;
    } cases[] = {
        {"condition first", 0, true, false, "waitForEvent(0); breakpointInstruction(0); sendEvent()"},
        {"checks first", 1, true, false, "breakpointInstruction(0); waitForEvent(0); sendEvent()"},
        {"code for failed conditions is jumped over", 0, true, true,
            "waitForEvent(0); breakpointInstruction(0); sendEvent(); jumpToLabel(label); clearExclusive(); placeLabel(label)"},
        {"there is none without a condition", 0, false, true, "breakpointInstruction(0); sendEvent()"},
        {"traps are checked again when the condition fails", 2, true, false,
            "waitForEvent(0); breakpointInstruction(0); sendEvent(); jumpToLabel(label); breakpointInstruction(0); placeLabel(label)"},
        {"only with a condition", 3, false, false, "breakpointInstruction(0); sendEvent()"},
    };
    for (const auto &c : cases) {
        DelayedOpEmitter ops;
        RecordingEmitter emitter;
        ops.check.add<&OpEmitter::breakpointInstruction>(0u);
        if (c.conditional)
            ops.condition.add<&OpEmitter::waitForEvent>(0u);
        ops.main.add<&OpEmitter::sendEvent>();
        if (c.skipCode)
            ops.skip.add<&OpEmitter::clearExclusive>();
        ops.emitInstruction(emitter, c.order);
        EXPECT_EQ(emitter.take(), c.operations) << c.rule;
        // The emitter must be back in this mode afterwards, also when the checks were emitted
        // twice.
        EXPECT_EQ(emitter.trapMode, OpEmitter::TakeTrap) << c.rule;
    }
}

TEST(DelayedOpEmitter, LetsModifiersChangeArguments)
{
    DelayedOpEmitter ops;
    RecordingEmitter emitter;
    ops.main.add<&OpEmitter::bitfieldMove32>(Reg{guest::x0}, Reg{guest::x0 + 1}, 20u, 31u);
    ops.main.add<&OpEmitter::sendEvent>();
    ops.forEach([](DelayedOpEmission &emission) {
        // argumentsOf gives null for an emission of another operation, so sendEvent is passed
        // over. Index 2 is the third argument, which turns the 20 into the 12 that is expected
        // below.
        if (auto *arguments = emission.argumentsOf<&OpEmitter::bitfieldMove32>())
            std::get<2>(*arguments) = 12;
    });
    ops.emitInstruction(emitter, 0);
    EXPECT_EQ(emitter.take(), "bitfieldMove32(x0, x1, 12, 31); sendEvent()");
}
