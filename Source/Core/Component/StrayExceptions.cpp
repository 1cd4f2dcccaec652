#include "Core/Component/StrayExceptions.h"

#include "Core/Debug/DebuggerImpl.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Framework/SerializationInterface.h"

#include <cinttypes>
#include <cstdio>
#include <string_view>
#include <utility>

namespace {

// Memory that nobody has written to, or erased flash
constexpr bool isEmpty(std::uint32_t word)
{
    return word == 0 || word == ~0u;
}

// Whether an exception vector of AArch32 can begin with this instruction. There is only room for one, which branches to the handler, or for
// a NOP that leads to the next vector.
constexpr bool isVectorOfAArch32(std::uint32_t word)
{
    constexpr std::uint32_t nop = 0xE1A00000;
    const bool isBranch = (word & 0x0E000000) == 0x0A000000, loadsPc = (word & 0x0C10F000) == 0x0410F000, loadsList = (word & 0x0E108000) == 0x08108000,
               computesPc = (word & 0x0C00F000) == 0x0000F000;
    return isBranch || loadsPc || loadsList || computesPc || word == nop;
}

constexpr bool isBranchOfAArch64(std::uint32_t word)
{
    return (word & 0x7C000000) == 0x14000000 || (word & 0xFE000000) == 0xD6000000;
}

// Whether an exception vector of AArch64 can begin between these two instructions: the first one doesn't lead to the second, and they aren't
// both filling.
constexpr bool canBeginBetween(std::uint32_t before, std::uint32_t first)
{
    constexpr std::uint32_t nop = 0xD503201F;
    const bool isException = before >> 24 == 0xD4;
    return isBranchOfAArch64(before) || isException || before >> 16 == 0 || before == ~0u || (before == nop && first != nop);
}

constexpr bool isInterrupt(std::uint32_t vectorOffset, bool isAArch64)
{
    constexpr std::uint32_t firstOfAArch32 = 0x18;
    return isAArch64 ? vectorOffset % 0x200 != 0 : vectorOffset >= firstOfAArch32;
}

const char *nameOf(std::uint32_t vectorOffset, bool isAArch64, std::uint64_t syndrome)
{
    static constexpr struct {
        std::uint32_t exceptionClass;
        const char *name;
    } names[] = {
        {0x00, "undefined instruction"},
        {0x01, "trapped WFI or WFE"},
        {0x07, "use of floating point, which is switched off"},
        {0x0e, "illegal execution state"},
        {0x15, "SVC"},
        {0x16, "HVC"},
        {0x17, "SMC"},
        {0x18, "trapped system register access"},
        {0x20, "instruction abort"},
        {0x21, "instruction abort"},
        {0x22, "misaligned program counter"},
        {0x24, "data abort"},
        {0x25, "data abort"},
        {0x26, "misaligned stack pointer"},
        {0x3c, "BRK"},
    };
    static constexpr const char *kinds[] = {"synchronous exception", "IRQ", "FIQ", "system error"};
    static constexpr const char *kindsOfAArch32[] = {"reset", "undefined instruction", "SVC", "instruction abort", "data abort", "HVC", "IRQ", "FIQ"};

    if (!isAArch64)
        return kindsOfAArch32[vectorOffset / 4 % 8];
    if (vectorOffset % 0x200 == 0)
        for (const auto &row : names)
            if (row.exceptionClass == (syndrome >> 26 & 0x3f))
                return row.name;
    return kinds[vectorOffset / 0x80 % 4];
}

}

StrayExceptions::StrayExceptions(CoreStateRuvel &core, Report warn)
    : core(core)
    , warn(std::move(warn))
{
    core.strayExceptions = this;
}

StrayExceptions::~StrayExceptions()
{
    core.strayExceptions = nullptr;
    core.cancelAsyncCallback(this);
}

void StrayExceptions::reset(bool)
{
    expectHandler(false);
    hasVectors = isWarned = false;
    first = {};
    repetitions = 0;
    start = core.getCurrentPC();
    countAtStart = core.instructionCount;
}

void StrayExceptions::serialize(cp::SerializationInterface &serializer)
{
    laterField(serializer, "vectors_set", hasVectors);
    bool isNext = serializer.is_saving() && isHandlerNext;
    if (constexpr const char *name = "stray_exceptions"; serializer.has(name)) {
        serializer.start_object(name);
        serializer.field("start", &start);
        serializer.field("count_at_start", &countAtStart);
        serializer.field("repetitions", &repetitions);
        serializer.field("last_repetition", &lastRepetition);
        serializer.field("pc", &first.pc);
        serializer.field("handler", &first.handler);
        serializer.field("vector_offset", &first.vectorOffset);
        serializer.field("aarch64", &first.isAArch64);
        serializer.field("level", &first.level);
        serializer.field("syndrome", &first.syndrome);
        serializer.field("count", &first.count);
        serializer.field("handler_next", &isNext);
        serializer.end_object(name);
    }
    if (serializer.is_saving())
        return;
    isWarned = false;
    expectHandler(isNext);
}

// Looks at the handler when the core is about to begin it: a debugger or plug-in may send the core elsewhere before.
void StrayExceptions::expectHandler(bool isNext)
{
    core.cancelAsyncCallback(this);
    isHandlerNext = isNext;
    if (isNext)
        core.postponeAsyncCallback(this);
}

void StrayExceptions::taken(std::uint64_t pc, std::uint64_t handler, std::uint32_t vectorOffset, bool isAArch64)
{
    const bool isRepeated = pc == handler;
    if (isWarned || core.isHalted || (isRepeated ? isInterrupt(vectorOffset, isAArch64) : hasVectors))
        return;
    const Exception exception{pc, handler, vectorOffset, isAArch64, core.exceptionLevel, isAArch64 ? core.readEsr(core.exceptionLevel) : 0, core.instructionCount};
    if (!isRepeated) {
        first = exception;
        expectHandler(true);
        return;
    }
    constexpr std::uint32_t many = 1000; // another core may still be about to write the handler
    repetitions = exception.count - lastRepetition <= 1 ? repetitions + 1 : 1;
    lastRepetition = exception.count;
    if (repetitions % many != 0)
        return;
    if (!hasVectors && first.handler == handler)
        report(first, "and software has set no exception vectors");
    else
        report(exception, "the first instruction of its own handler");
}

void StrayExceptions::run()
{
    isHandlerNext = false;
    // If only debuggers can't read the handler, the core goes on with it. Otherwise its fetch fails, again and again.
    const std::optional<std::uint32_t> word = readProgram(first.handler);
    if (core.getCurrentPC() != first.handler || !word)
        return;
    bool isAwaited = false; // by a debugger, which may handle the exception itself
    core.debugger->forEachBreakpointAt(first.handler, sizeof *word, [&](std::uint32_t) { isAwaited = true; });
    if (isAwaited)
        return;
    hasVectors = isHandler(first);
    if (!hasVectors)
        report(first, "and software has set no exception vectors");
}

// Whether the code at a vector is meant for it. Where software has set no vectors, any part of a program can lie there.
bool StrayExceptions::isHandler(const Exception &exception) const
{
    const auto wordAt = [this](std::uint64_t address) { return readProgram(address).value_or(0); };
    const std::uint64_t handler = exception.handler;
    if (isEmpty(wordAt(handler)))
        return false;
    if (!exception.isAArch64) {
        constexpr std::uint32_t ofFiqs = 0x1C; // the last vector, which can be the handler itself
        if (instructionSize() == 2 || exception.vectorOffset == ofFiqs || isVectorOfAArch32(wordAt(handler)))
            return true;
        // A handler can also lie in its vector and the next ones, if software doesn't use those. Then the program begins behind them.
        return isVectorOfAArch32(wordAt(0)) && isVectorOfAArch32(wordAt(handler - 4));
    }
    const auto isVector = [&](std::uint64_t address) { return canBeginBetween(wordAt(address - 4), wordAt(address)); };
    if (!isVector(handler))
        return false;
    if (isBranchOfAArch64(wordAt(0))) // such a program may lie behind its only handlers
        return true;
    // Each vector has room for 32 instructions. A long handler may reach into the next two, which are then unused.
    int overrun = 0;
    for (std::uint64_t vector = 0x200; vector < 0x800; vector += 0x80)
        overrun += !isVector(vector);
    return overrun <= 2;
}

std::uint32_t StrayExceptions::instructionSize() const
{
    return !core.isAArch64State() && core.getInstructionSetState() ? 2 : 4;
}

std::optional<std::uint32_t> StrayExceptions::readProgram(std::uint64_t address) const
{
    std::uint32_t word = 0;
    return core.debugger->readProgram(address, &word, sizeof word, instructionSize()) ? std::optional(word) : std::nullopt;
}

// Whether the core has executed nothing but empty memory since its start: words of 0 are harmless instructions in AArch32.
bool StrayExceptions::hasFoundNoProgram(const Exception &exception) const
{
    const std::uint64_t passed = (exception.pc - start) / instructionSize(), executed = exception.count - countAtStart;
    return passed <= executed + 1 && executed <= passed + 1 && isEmpty(readProgram(start).value_or(0));
}

void StrayExceptions::report(const Exception &exception, const char *reason)
{
    char text[300];
    const auto &[pc, handler, vectorOffset, isAArch64, level, syndrome, count] = exception;
    if (hasFoundNoProgram(exception)) {
        std::snprintf(text, sizeof text,
                      "%s starts at 0x%" PRIx64 ", but there is no program. Load it there, or choose another address with the parameter RVBAR (of products RVBARADDR or VINITHI)",
                      core.getInstanceName().c_str(), start);
    } else {
        const std::optional<std::uint32_t> word = readProgram(pc);
        const std::string_view name = nameOf(vectorOffset, isAArch64, syndrome);
        int length = std::snprintf(text, sizeof text, "%s can't handle its exception: %s at 0x%" PRIx64 "%s, %s", core.getInstanceName().c_str(), name.data(), pc,
                                   word && isEmpty(*word) ? ", where the memory is empty" : "", reason);
        if (isAArch64)
            length += std::snprintf(text + length, sizeof text - length, " (ESR_EL%u is 0x%" PRIx64 ")", level, syndrome);
        // A program of the M profile begins with addresses: that of its stack, and those of its handlers, in which bit 0 is set.
        const auto isVectorOfM = [this](std::uint32_t offset) { return (readProgram(start + offset).value_or(0) & 0xF0000001) == 1; };
        if (isVectorOfM(4) && isVectorOfM(8) && isVectorOfM(12))
            length += std::snprintf(text + length, sizeof text - length, "; the program is for the M profile: choose a model that has it");
        if (isAArch64 && name == "data abort")
            std::snprintf(text + length, sizeof text - length, "; the access was to 0x%" PRIx64, core.readFar(level));
    }
    isWarned = !noticed;
    (noticed ? noticed : warn)(text);
}
