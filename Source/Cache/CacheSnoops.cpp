#include "Cache/Cache.h"

#include <cstring>
#include <string>

// Answers to snoop requests, which come from the side of memory, for other masters.

namespace cache {

using Kind = qx::TransactionKind;

// A cache that wants to keep a copy has to ask for the whole line: the line's owner would lose the rest.
static bool fits(const ACE::SnoopRequest &question, std::uint32_t lineLength)
{
    const bool canBePart = question.kind == Kind::ReadOnce || question.kind == Kind::DebugRead || question.kind == Kind::DebugWrite;
    return canBePart ? question.address % lineLength + question.size <= lineLength : question.size == lineLength || !question.size;
}

void Cache::snoop(ACE::SnoopRequest *question)
{
    if (isInReset && question->kind != Kind::DebugRead && question->kind != Kind::DebugWrite)
        return messages.reportInReset("a snoop request");
    if (changes && question->kind != Kind::DebugRead) // for cores that have read the line as code: the asking cache may change it
        changes->mayChange(question->address);
    // Most requests are for lines that aren't here.
    const bool isAlone = configuration.upstreamPorts == 1 && ofDevices.isEmpty() && upstream[0].aceSnoopRequest.isUnbound();
    if (isAlone && question->kind <= Kind::MakeInvalid && question->kind != Kind::CleanShared && !lines.mayHold({question->address, question->attributes}))
        return;
    const std::uint32_t lineLength = configuration.geometry.lineLength;
    if (!keepsLines || fits(*question, lineLength))
        return answerSnoop(question);
    question->response |= ACE::Error;
    message("Incompatible Cache Configuration\nLine length is " + std::to_string(lineLength) + " bytes in " + getHierarchicalName() + ", but a coherent cache asks for "
            + std::to_string(question->size) + " bytes.\nThe model will now exit.\n\n", Fatal);
}

void Cache::answerSnoop(ACE::SnoopRequest *question)
{
    switch (question->kind) {
    case Kind::ReadOnce: case Kind::ReadClean: case Kind::ReadShared: case Kind::ReadNotSharedDirty: case Kind::DebugRead:
        return showLine(*question);
    case Kind::ReadUnique: case Kind::CleanShared: case Kind::CleanInvalid: case Kind::MakeInvalid:
        return handOverLine(*question);
    case Kind::DebugWrite: {
        Request request{noPort, question->kind, attributeSets.keep(question->attributes), {question->address, question->attributes}, question->data, question->size};
        writeCopies(request);
        for (qx::Bus &port : upstream)
            if (!port.aceSnoopRequest.isUnbound())
                port.aceSnoopRequest(question);
        return;
    }
    default:
        question->response |= ACE::Error;
    }
}

Line *Cache::findFor(const ACE::SnoopRequest &question)
{
    Line *const line = lines.find({question.address, question.attributes});
    const std::uint32_t shareability = question.attributes.attributes & qx::MemoryAttributes::ShareabilityMask;
    if (!line || question.kind == Kind::DebugRead || shareability == qx::MemoryAttributes::SystemShareable)
        return line;
    const bool isMaintenance = question.cause >= Kind::CleanShared && question.cause <= Kind::MakeInvalid;
    if (isMaintenance ? line->shareability() <= shareability : line->shareability() == shareability)
        return line;
    traceMixedAttributes(*line);
    if (CacheMessages::areWanted())
        messages.reportStrangeQuestion(lines.indexOf(*line), *line, shareability / qx::MemoryAttributes::InnerShareable, isMaintenance);
    return isMaintenance ? line : nullptr;
}

void Cache::showLine(ACE::SnoopRequest &question)
{
    Request request{noPort, question.kind, attributeSets.keep(question.attributes), {question.address, question.attributes}, question.data, question.size};
    Line *const line = findFor(question);
    if (line) {
        question.response = ACE::DataTransfer | ACE::IsShared | (line->isUnique ? ACE::WasUnique : 0);
        if (question.kind != Kind::ReadOnce && question.kind != Kind::DebugRead)
            setUnique(*line, false);
        if (question.data)
            copyBytes(question.data, dataAt(*line, request), question.size);
        traceRead(*line, question.kind, request.address, true);
        question.elapsedTicks += question.size * latencies.snoopedDataPerByte;
    } else {
        question.response = askAbove(question.kind, request, question.data);
        question.elapsedTicks += request.ticks;
    }
}

// Hands over the line's data, if the request needs them, and invalidates the line. But CleanShared leaves a clean copy here.
void Cache::handOverLine(ACE::SnoopRequest &question)
{
    Request request{noPort, question.kind, attributeSets.keep(question.attributes), {question.address, question.attributes}, question.data, question.size};
    const bool keeps = question.kind == Kind::CleanShared;
    if (!keeps)
        lineMayChange(request, false);
    bool isSettled = false;
    if (Line *const line = findFor(question)) {
        const bool passesDirty = line->isDirty && question.kind != Kind::MakeInvalid;
        if (question.data && (passesDirty || question.kind == Kind::ReadUnique)) {
            copyBytes(question.data, dataAt(*line, request), question.size);
            traceRead(*line, question.kind, request.address, true);
            question.response |= ACE::DataTransfer | (passesDirty ? ACE::PassDirty : 0);
            question.elapsedTicks += question.size * latencies.snoopedDataPerByte;
        }
        isSettled = line->isUnique && line->isShareable(); // then no cache above has a copy, and none is asked
        question.response |= isSettled && question.kind != Kind::MakeInvalid ? ACE::WasUnique : 0;
        setDirty(*line, false);
        if (keeps)
            setUnique(*line, false);
        else
            invalidate(*line);
    }
    if (!isSettled) {
        question.response |= askAbove(question.kind, request, question.response & ACE::PassDirty ? nullptr : question.data);
        question.elapsedTicks += request.ticks;
    }
    if (keeps)
        question.response |= ACE::IsShared;
}

}
