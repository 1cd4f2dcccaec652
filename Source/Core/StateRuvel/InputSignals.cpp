#include "Core/StateRuvel/InputSignals.h"

#include "Core/State/CoreTraceSources.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Features/CoreFeatures.h"
#include "Framework/SerializationInterface.h"

#include <iterator>

// The levels of a core's input signals, as the platform drives them. Test benches can force a signal to a level, or keep it from changing.
// A signal that is no longer forced gets the level that the platform drives. One that is no longer ignored keeps its level until the
// platform drives it again.

using enum CoreSignal;

namespace {

template <class... Signals>
constexpr std::uint32_t bitsOf(Signals... signals)
{
    return ((1u << static_cast<std::uint32_t>(signals)) | ...);
}

void setBits(std::uint32_t &word, std::uint32_t bits, bool isOn) { word = isOn ? word | bits : word & ~bits; }

}

void InputSignals::drive(CoreSignal signal, bool level)
{
    setBits(driven, bitsOf(signal), level);
    if (!((forced[0] | forced[1] | ignored) & bitsOf(signal)))
        set(signal, level);
}

void InputSignals::force(CoreSignal signal, bool level, bool isForced)
{
    const std::uint32_t bit = bitsOf(signal);
    if (!isForced && !(forced[level] & bit))
        return;
    setBits(forced[level], bit, isForced);
    setBits(forced[!level], bit, false);
    set(signal, isForced ? level : (driven & bit) != 0);
}

void InputSignals::ignore(CoreSignal signal, bool isIgnored)
{
    setBits(ignored, bitsOf(signal), isIgnored);
}

void InputSignals::set(CoreSignal signal, bool level)
{
    constexpr std::uint32_t nonMaskable = bitsOf(NmiFiq, NmiIrq, NmiVirtualFiq, NmiVirtualIrq);
    constexpr std::uint32_t resets = bitsOf(Reset, PowerOnReset, SystemPowerOnReset, DebugReset, ResetHold);
    if (bitsOf(signal) & nonMaskable && !core.features.hasNmi)
        return;
    const bool changes = (*this)[signal] != level;
    setBits(levels, bitsOf(signal), level); // set first, as trace tools that hear of it may reset the core
    if (changes)
        core.traces->fire(CoreTrace::Signal, signal == RecordedError ? SystemError : signal, level);
    if (bitsOf(signal) & resets)
        core.enterReset();
    core.evaluateInterrupts();
    core.wakeScheduler();
}

// Like set(), this changes forced and ignored signals, too.
void InputSignals::setInterrupts(std::uint32_t mask, bool level)
{
    constexpr CoreSignal signals[] = {Fiq, VirtualFiq, Irq, VirtualIrq, SystemError, VirtualSystemError};
    for (std::uint32_t bit = 0; bit < std::size(signals); ++bit)
        if (mask >> bit & 1)
            set(signals[bit], level);
}

void InputSignals::serialize(cp::SerializationInterface &serializer)
{
    constexpr struct {
        const char *name;
        CoreSignal signal;
        bool isNumber = false;
    } fields[] = {
        {"external_irq", Irq, true},
        {"external_fiq", Fiq, true},
        {"virtual_irq", VirtualIrq, true},
        {"virtual_fiq", VirtualFiq, true},
        {"external_irq_nmi", NmiIrq},
        {"external_fiq_nmi", NmiFiq},
        {"virtual_irq_nmi", NmiVirtualIrq},
        {"virtual_fiq_nmi", NmiVirtualFiq},
        {"external_abort", Abort},
        {"system_error", SystemError},
        {"recorded_error", RecordedError},
        {"virtual_abort", VirtualSystemError},
        {"interrupt_mask", InterruptMask},
        {"warm_reset", Reset},
        {"corepo_reset", PowerOnReset},
        {"syspo_reset", SystemPowerOnReset},
        {"debug_reset", DebugReset},
        {"reset_hold", ResetHold},
    };
    for (const auto &field : fields) {
        if (field.signal == RecordedError && !serializer.has(field.name))
            continue;
        bool level = (*this)[field.signal];
        if (field.isNumber)
            cp::fieldAs<std::uint8_t>(serializer, field.name, level);
        else
            serializer.field(field.name, &level);
        setBits(levels, bitsOf(field.signal), level);
    }
}

void InputSignals::serializeChoices(cp::SerializationInterface &serializer)
{
    serializer.field("driven_signals", &driven);
    serializer.field("signals_forced_low", &forced[0]);
    serializer.field("signals_forced_high", &forced[1]);
    serializer.field("ignored_signals", &ignored);
}
