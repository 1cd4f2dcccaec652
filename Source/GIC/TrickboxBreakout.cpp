/*
 * Keeps two levels for every line: the wanted one, which the setters note, and the driven one,
 * last put on the signal. Lines are grouped in words of up to 32, so one request or one XOR covers
 * a whole word. setControl() and reset() hand these words to driveWanted(), which turns
 * differences into signal changes. Getters answer from the wanted levels, so they can run ahead of
 * the signals. Lines of cores are driven by force until the first reset has passed, shared lines
 * only when they change.
 */
#include "GIC/TrickboxBreakout.h"

#include "Core/Interrupts/Interrupt.h"

#include <algorithm>
#include <bit>
#include <utility>

// Sets interrupt inputs of a controller, and error lines of cores, as a test bench requests. setSPI() and the like only note the wanted
// levels, which getSPI() and the like return; setControl() then drives the lines of the kinds whose bits are set. A reset drives all lines
// low.

namespace GICv3 {

namespace {

constexpr std::uint32_t privateLines = firstShared - firstPrivate, extendedPrivateLines = endOfExtendedPrivate - firstExtendedPrivate,
                        extendedSharedLines = endOfExtendedShared - firstExtendedShared, errorLines = 2;

}

TrickboxStimulus::TrickboxStimulus()
{
    registerBehaviour("setREI", setREI);
    registerBehaviour("getREI", getREI);
    registerBehaviour("setSEI", setSEI);
    registerBehaviour("getSEI", getSEI);
    registerBehaviour("setSPI", setSPI);
    registerBehaviour("getSPI", getSPI);
    registerBehaviour("setPPI", setPPI);
    registerBehaviour("getPPI", getPPI);
    registerBehaviour("setControl", setControl);
    registerBehaviour("getControl", getControl);
}

// extendedWords rounds up to whole words of 32: a count of 0 gives 31 / 32 = 0, a count of 1 gives
// 32 / 32 = 1. signals gets its full size here and must not be resized later, because the Lines
// keep pointers to its elements; the size has to match the number of publish() calls below.
TrickboxBreakout::TrickboxBreakout(const std::string &instanceName, kq::SimulationContext *context, std::uint32_t extendedPrivateInterrupts)
    : Component(instanceName, context)
    , extendedWords(std::min(extendedPrivateInterrupts + 31, extendedPrivateLines) / 32)
    , signals(cores * (privateLines + extendedPrivateLines + errorLines) + endOfShared - firstShared + extendedSharedLines)
{
    auto next = signals.begin();
    const auto publish = [&](const std::string &name, std::uint32_t index, Lines &lines, std::uint32_t line) {
        lines.signals[line] = &*next;
        publishPeerPortIndexed(name, *next++, index);
    };
    for (std::uint32_t core = 0; core < cores; ++core) {
        const std::string number = std::to_string(core);
        for (std::uint32_t line = 0; line < privateLines; ++line)
            publish("ppi_" + number, line, ofCores[core].interrupts, line);
        // These ports exist whatever extendedPrivateInterrupts says, but only the first
        // extendedWords words can be set or driven.
        for (std::uint32_t line = 0; line < extendedPrivateLines; ++line)
            publish("extended_ppi_" + number, line, ofCores[core].extendedInterrupts[line / 32], line % 32);
        publish("rei", core, ofCores[core].errors[REI], 0);
        publish("sei", core, ofCores[core].errors[SEI], 0);
    }
    // The port index counts from the first shared interrupt, word and bit from interrupt 0:
    // interrupt 40 is port 8, but bit 8 of word 1. Word 0 therefore gets no signals.
    for (std::uint32_t id = firstShared; id < endOfShared; ++id)
        publish("spi", id - firstShared, shared[id / 32], id % 32);
    for (std::uint32_t line = 0; line < extendedSharedLines; ++line)
        publish("extended_spi", line, shared[wordsOfShared + line / 32], line % 32);

    publishPeerPort("trickbox", stimulus);
    stimulus.setREI.addBehaviour<&TrickboxBreakout::setError<REI>>(this);
    stimulus.getREI.addBehaviour<&TrickboxBreakout::getError<REI>>(this);
    stimulus.setSEI.addBehaviour<&TrickboxBreakout::setError<SEI>>(this);
    stimulus.getSEI.addBehaviour<&TrickboxBreakout::getError<SEI>>(this);
    stimulus.setSPI.addBehaviour<&TrickboxBreakout::setSPI>(this);
    stimulus.getSPI.addBehaviour<&TrickboxBreakout::getSPI>(this);
    stimulus.setPPI.addBehaviour<&TrickboxBreakout::setPPI>(this);
    stimulus.getPPI.addBehaviour<&TrickboxBreakout::getPPI>(this);
    stimulus.setControl.addBehaviour<&TrickboxBreakout::setControl>(this);
    stimulus.getControl.addBehaviour<[](TrickboxBreakout *) { return std::uint32_t{0}; }>(this);
    control.reset.addBehaviour<&TrickboxBreakout::reset>(this);
}

void TrickboxBreakout::Lines::driveWanted(bool isForced)
{
    const std::uint32_t changed = isForced ? ~0u : wanted ^ driven;
    driven = wanted;
    for (std::uint32_t bits = changed; bits; bits &= bits - 1)
        if (const int line = std::countr_zero(bits); signals[line])
            signals[line]->drive(wanted >> line & 1);
}

// Clears the wanted levels too, so that a later setControl() can't raise a line for a request made
// before the reset.
void TrickboxBreakout::reset(int)
{
    const auto clear = [](Lines &lines, bool isForced) {
        lines.wanted = 0;
        lines.driveWanted(isForced);
    };
    for (Core &core : ofCores) {
        clear(core.errors[REI], isNew);
        clear(core.errors[SEI], isNew);
        clear(core.interrupts, isNew);
        for (std::uint32_t word = 0; word < extendedWords; ++word)
            clear(core.extendedInterrupts[word], isNew);
    }
    // Cleared only after the loop, so that the first reset reaches the lines of all cores: wanted
    // and driven are both 0 at the start and would show no change.
    isNew = false;
    for (Lines &word : shared)
        clear(word, false);
}

// --- Requests of the test bench

template <TrickboxBreakout::ErrorLine line>
void TrickboxBreakout::setError(int core, bool level)
{
    // A core number out of range is ignored; getError() answers false for it.
    if (core >= 0 && core < static_cast<int>(cores))
        ofCores[core].errors[line].wanted = level;
}

template <TrickboxBreakout::ErrorLine line>
bool TrickboxBreakout::getError(int core)
{
    return core >= 0 && core < static_cast<int>(cores) && ofCores[core].errors[line].wanted;
}

TrickboxBreakout::Lines *TrickboxBreakout::sharedWord(int word)
{
    // Word 0 is refused, since interrupts 0 to 31 are private to each core. Words 32 to 63 hold
    // the extended interrupts.
    return word >= 1 && word < static_cast<int>(shared.size()) ? &shared[word] : nullptr;
}

bool TrickboxBreakout::setSPI(int word, std::uint32_t value)
{
    Lines *const lines = sharedWord(word);
    if (lines)
        lines->wanted = value;
    return lines != nullptr;
}

std::uint32_t TrickboxBreakout::getSPI(int word)
{
    const Lines *const lines = sharedWord(word);
    return lines ? lines->wanted : 0;
}

// The selector holds the core's number and, above it, a word: 0 for the 16 ordinary interrupts, in its lower half, then the extended ones.
TrickboxBreakout::Lines *TrickboxBreakout::privateWord(std::uint32_t selector)
{
    // 0x10000003 selects core 3 and word 1, that is extendedInterrupts[0]. The top two bits are
    // ignored.
    const std::uint32_t core = selector & 0xFFFFFFF, word = selector >> 28 & 3;
    if (core >= cores || word > extendedWords)
        return nullptr;
    return word ? &ofCores[core].extendedInterrupts[word - 1] : &ofCores[core].interrupts;
}

void TrickboxBreakout::setPPI(std::uint32_t selector, std::uint32_t value)
{
    // Word 0 keeps only its lower half: 0x12345 is stored as 0x2345.
    if (Lines *const lines = privateWord(selector))
        lines->wanted = value & (selector >> 28 & 3 ? ~0u : 0xFFFF);
}

std::uint32_t TrickboxBreakout::getPPI(std::uint32_t selector)
{
    const Lines *const lines = privateWord(selector);
    return lines ? lines->wanted : 0;
}

// Bits combine: 0x12 has bits 1 and 4 set, so it drives the shared lines and then REI. Before the
// first reset, each call drives the chosen lines of cores again, changed or not.
void TrickboxBreakout::setControl(std::uint32_t control)
{
    const auto isAsked = [control](unsigned bit) { return (control >> bit & 1) != 0; };
    if (isAsked(1))
        for (Lines &word : shared)
            word.driveWanted(false);
    for (Core &core : ofCores)
        if (isAsked(2)) {
            core.interrupts.driveWanted(isNew);
            for (std::uint32_t word = 0; word < extendedWords; ++word)
                core.extendedInterrupts[word].driveWanted(isNew);
        }
    for (const auto &[bit, line] : {std::pair{3, SEI}, {4, REI}})
        for (Core &core : ofCores)
            if (isAsked(bit))
                core.errors[line].driveWanted(isNew);
}

}
