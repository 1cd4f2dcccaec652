/*
 * Lists the instruction set modes of a core and disassembles ranges of its memory for debug
 * clients. The text comes from one CoreDisassembler; this class decides when it may be asked. For
 * debuggers, a running target yields a placeholder line, and the work goes through
 * OskiBase::inSimulation(); for other clients it runs directly on the calling thread.
 */
#include "Debug/CoreOskiDisassembler.h"

#include "Debug/OskiBase.h"

#include <cstring>

using namespace zorvane;

zorvane::CAInterface *CoreOskiDisassembler::ObtainInterface(const char *name, std::uint32_t revision, std::uint32_t *found)
{
    // strcmp() returns 0 for a match, so this refuses a name only if it differs from both. No
    // revision but 0 is offered.
    if (revision > 0 || (std::strcmp(name, "zorvane.OskiDisassembler2") && std::strcmp(name, "zorvane.CAInterface")))
        return nullptr;
    if (found)
        *found = 0;
    return this;
}

bool CoreOskiDisassembler::isStopped() const
{
    std::uint32_t mode;
    // A failed query counts as running, and mode is read only after a successful one.
    return !isForDebuggers || (target.OskiExecGetMode(&mode) == OskiStatusOk && mode != OskiRun);
}

template <class Work>
OskiReturn_t CoreOskiDisassembler::inContext(const Work &work)
{
    return isForDebuggers ? target.inSimulation(work) : work();
}

void CoreOskiDisassembler::EnumerateModes(Receiver &receiver)
{
    receiver.receiveMode(CoreDisassembler::Current, disassembler.modeName(CoreDisassembler::Current));
    for (const auto &mode : disassembler.getModes())
        receiver.receiveMode(mode.number, mode.name);
    if (disassembler.modeNumber("A64") != CoreDisassembler::Unknown)
        receiver.receiveMode(CoreDisassembler::Pomeru, "Reserved"); // fills the gap in the mode numbers
}

std::uint32_t CoreOskiDisassembler::CurrentModeNumber()
{
    return isStopped() ? disassembler.getCurrentMode() : CoreDisassembler::Current;
}

OskiReturn_t CoreOskiDisassembler::DisassembleRange(Receiver &receiver, const OskiAddress_t &address, OskiAddress_t *next, std::uint32_t mode,
                                                    std::uint32_t count)
{
    using Status = CoreDisassembler::Status;
    // Set before any check, so that a refused request leaves *next at the start of the range.
    if (next)
        *next = address;
    if (!isStopped()) {
        receiver.receiveLine(address, "--------", "(target running)");
        return OskiStatusBadArgument;
    }
    OskiAddress_t position = address;
    for (; count > 0; --count) {
        const OskiAddress_t start = position;
        std::string opcode, text;
        Status status = Status::Done;
        inContext([&] {
            // Starts over for the first line; later lines go on from the state that the lines
            // before them left.
            if (start.address == address.address)
                disassembler.startOver();
            status = disassembler.disassemble(position.address, opcode, text, static_cast<CoreDisassembler::Mode>(mode));
            return OskiStatusOk;
        });
        // An unknown mode ends the range without a line, whereas a memory abort below still
        // delivers its line first.
        if (status == Status::UnknownMode)
            return OskiStatusBadArgument;
        receiver.receiveLine(start, opcode.c_str(), text.c_str());
        // Updated with every line, so a range that is cut short still tells how far it got.
        if (next)
            *next = position;
        if (status == Status::MemoryAbort)
            return OskiStatusUnknownCommand; // the status that clients expect for unreadable memory
    }
    return OskiStatusOk;
}
