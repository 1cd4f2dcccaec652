#include "Features/ForcedEvents.h"

#include "Framework/SerializationInterface.h"

#include <utility>

void ForcedEvents::serialize(cp::SerializationInterface &serializer)
{
    serializer.start_object("forced_events");
    serializer.field("prevented", &prevented);
    serializer.field("raised", &raised);
    serializer.field("traps_next", &trapsNext);
    for (const auto &[name, given] : {std::pair("opcode", &opcode), {"next_opcode", &nextOpcode}}) {
        serializer.start_object(name);
        serializer.field("word", &given->word);
        serializer.field("is_given", &given->isGiven);
        serializer.field("is_whole", &given->isWhole);
        serializer.end_object(name);
    }
    serializer.field("gives_opcode_in_debug_state", &givesOpcodeInDebugState);
    serializer.field("holds_interrupts", &holdsInterrupts);
    serializer.field("interrupt_to_take", &interruptToTake);
    if (serializer.has("recent_interrupts")) {
        serializer.field("recent_interrupts", &recentInterrupts);
        serializer.field("revived_interrupts", &revivedInterrupts);
    }
    serializer.field("wait_is_active", &wait.isActive);
    serializer.field("wait_counts_masked", &wait.countsMasked);
    serializer.field("wait_state", &wait.state);
    serializer.field("wait_begun_at", &wait.begunAt);
    serializer.field("has_no_error_barrier", &hasNoErrorBarrier);
    serializer.field("synchronizes_errors_first", &synchronizesErrorsFirst);
    serializer.field("keeps_reset_pending", &keepsResetPending);
    serializer.field("has_pending_reset", &hasPendingReset);
    serializer.field("gives_tags", &givesTags);
    serializer.field("given_tags", &givenTags);
    laterField(serializer, "tags_taken", tagsTaken);
    serializer.field("discards_samples", &discardsSamples);
    serializer.end_object("forced_events");
}
