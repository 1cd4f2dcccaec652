// The registers of an engine that loads memory into the caches in advance. This one loads nothing, and says at once that it is done.

#include "Models/Pravo32/PreloadEngine.h"

#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Core/SystemRegisters/SysCoproc.h"
#include "Framework/CheckedField.h"

#include <memory>

using namespace product;

namespace {

// Besides the exception level, a rule says who may use a register. With ForAll, everybody may. With the others, Non-secure software needs the
// permission of NSACR. With IfPermitted and IfChannelPermitted, EL0 also needs that of PLEUAR: for any channel, or for the current one.
using enum PreloadEngine::Rule;
using Engine = PreloadEngine;

// Exception levels run from 0 to 3, so a lowest level of 4 makes the comparison in
// EngineRegister::check fail for whoever asks.
constexpr unsigned never = 4;

// A row that leaves out the later fields describes a register that EL0 may read and write as far
// as its rule allows, that reads as zero and ignores writes. The handlers are plain function
// pointers without captures, which lets the table be constexpr; what they need comes in as
// arguments.
struct Row {
    Products models;
    const char *name;
    Cp15Encoding encoding;
    PreloadEngine::Rule rule;
    unsigned lowestReader = 0, lowestWriter = 0; // exception levels
    std::uint32_t (*read)(Engine &engine) = [](Engine &) { return 0u; };
    void (*write)(Engine &engine, std::uint32_t value, CoreStateRuvel &core) = [](Engine &, std::uint32_t, CoreStateRuvel &) {};
};

// The member pointer is a template argument, so that each field gets a function of its own that
// fits Row::read. The channel is looked up at each access, so the same register shows another word
// once PLECNR has changed.
template <std::uint32_t Engine::Channel::*word>
std::uint32_t readWord(Engine &engine) { return engine.current().*word; }
// Bits outside the mask are dropped. With ~31u, a write of 0x1234 to PLEISAR or PLEIEAR stores
// 0x1220, a multiple of 32.
template <std::uint32_t Engine::Channel::*word, std::uint32_t mask = ~0u>
void writeWord(Engine &engine, std::uint32_t value, CoreStateRuvel &) { engine.current().*word = value & mask; }
template <std::uint32_t Engine::*word>
std::uint32_t readShared(Engine &engine) { return engine.*word; }
// For the channel number, the mask is what keeps current() within its array of two: a write of 3
// to PLECNR selects channel 1.
template <std::uint32_t Engine::*word, std::uint32_t mask>
void writeShared(Engine &engine, std::uint32_t value, CoreStateRuvel &) { engine.*word = value & mask; }
template <std::uint32_t value>
std::uint32_t constant(Engine &) { return value; }

// Bit 26 records that EL0 wrote the word, which it can't hide: its write of 0x20000000 stores
// 0x24000000. From higher levels the value is stored as it comes.
void writeControl(Engine &engine, std::uint32_t value, CoreStateRuvel &core)
{
    constexpr std::uint32_t isOfUser = 1 << 26;
    engine.current().control = value | (core.exceptionLevel == 0 ? isOfUser : 0);
}

using Word = Engine::Channel;
// Both groups use some of the same encodings, such as that of PLEIDR, so a model must match one
// group at most. EngineRegister keeps a reference to its row, so the rows have to live as long as
// the registers do.
constexpr Row rows[] = {
    {Bluvo, "PLEIDR", {11, 0, 0, 0}, IfOpen, 1, never, constant<3>},
    {Bluvo, "PLEQR", {11, 0, 0, 1}, IfOpen, 1, never},
    {Bluvo, "PLERR", {11, 0, 0, 2}, IfOpen, 1, never},
    {Bluvo, "PLEINTR", {11, 0, 0, 3}, IfOpen, 1, never, readShared<&Engine::completed>},
    {Bluvo, "PLEUAR", {11, 0, 1, 0}, IfOpen, 1, 1, readShared<&Engine::permitted>, writeShared<&Engine::permitted, 3>},
    {Bluvo, "PLECNR", {11, 0, 2, 0}, IfPermitted, 0, 0, readShared<&Engine::channel>, writeShared<&Engine::channel, 1>},
    {Bluvo, "PLESTOP", {11, 0, 3, 0}, IfChannelPermitted, never, 0, constant<0>, [](Engine &engine, std::uint32_t, CoreStateRuvel &) { engine.current().status = 0; }},
    {Bluvo, "PLESTART", {11, 0, 3, 1}, IfChannelPermitted, never, 0, constant<0>, [](Engine &engine, std::uint32_t, CoreStateRuvel &core) { engine.start(core); }},
    {Bluvo, "PLECLEAR", {11, 0, 3, 2}, IfChannelPermitted, never, 0, constant<0>, [](Engine &engine, std::uint32_t, CoreStateRuvel &core) { engine.clear(core); }},
    {Bluvo, "PLECR", {11, 0, 4, 0}, IfChannelPermitted, 0, 0, readWord<&Word::control>, writeControl},
    {Bluvo, "PLEISAR", {11, 0, 5, 0}, IfChannelPermitted, 0, 0, readWord<&Word::start>, writeWord<&Word::start, ~31u>},
    {Bluvo, "PLEIEAR", {11, 0, 7, 0}, IfChannelPermitted, 0, 0, readWord<&Word::end>, writeWord<&Word::end, ~31u>},
    {Bluvo, "PLECSR", {11, 0, 8, 0}, IfChannelPermitted, 0, never, readWord<&Word::status>},
    {Bluvo, "PLECIDR", {11, 0, 15, 0}, IfChannelPermitted, 0, 0, readWord<&Word::context>, writeWord<&Word::context>},

    // Nothing waits in the queue, or could be stopped.
    {dabros, "PLEIDR", {11, 0, 0, 0}, ForAll, 0, 0, constant<1>},
    {dabros, "PLEASR", {11, 0, 0, 2}, ForAll},
    {dabros, "PLEFSR", {11, 0, 0, 4}, ForAll},
    {dabros, "PLEUAR", {11, 0, 1, 0}, ForAll, 0, 0, readShared<&Engine::permitted>, writeShared<&Engine::permitted, 1>},
    {dabros, "PLEPCR", {11, 0, 1, 1}, ForAll, 0, 0, readShared<&Engine::parameters>, writeShared<&Engine::parameters, 0x3FFFFFFF>},
    {dabros, "PLEFF", {11, 0, 2, 1}, IfPermitted},
    {dabros, "PLEPC", {11, 0, 3, 0}, IfPermitted},
    {dabros, "PLERC", {11, 0, 3, 1}, IfPermitted},
    {dabros, "PLEKC", {11, 0, 3, 2}, IfPermitted},
};

// Turns a row into a register of one core. It holds no value itself: the state is in the engine,
// which the cores share, while the core tells the handlers about the exception level and security
// state of the access.
template <class Value>
class EngineRegister final : public SystemRegister<Value> {
public:
    EngineRegister(PreloadEngine &engine, CoreStateRuvel &core, const Row &row)
        : SystemRegister<Value>({}, {}), engine(engine), core(core), row(row)
    {
    }

    Value getValue(std::uint32_t) override { return row.read(engine); }
    AccessOutcome setValue(Value value, std::uint32_t) override
    {
        // The handlers take 32 bits. The 64-bit register loses nothing by that, because its row
        // ignores writes.
        row.write(engine, static_cast<std::uint32_t>(value), core);
        return AccessOutcome::Allowed;
    }
    AccessOutcome checkRead(std::uint32_t, bool isNonSecure, unsigned level) override { return check(row.lowestReader, isNonSecure, level); }
    AccessOutcome checkWrite(std::uint32_t, bool isNonSecure, unsigned level) override { return check(row.lowestWriter, isNonSecure, level); }

private:
    // Both conditions are looked at on each access, so a change to NSACR, PLEUAR or the selected
    // channel counts from the next one on. A write to PLECSR at level 3 is Undefined, for example,
    // since 3 is below never.
    AccessOutcome check(unsigned lowest, bool isNonSecure, unsigned level) const
    {
        return level >= lowest && engine.admits(row.rule, isNonSecure, level) ? AccessOutcome::Allowed : AccessOutcome::Undefined;
    }

    PreloadEngine &engine;
    CoreStateRuvel &core;
    const Row &row;
};

}

// NSACR is kept by reference and read anew in admits, so the word must outlive the engine.
PreloadEngine::PreloadEngine(Products model, const std::uint32_t &nonSecureAccess)
    : model(model)
    , nonSecureAccess(nonSecureAccess)
{
}

void PreloadEngine::defineRegisters(SysCoproc &registers, CoreStateRuvel &core)
{
    for (const Row &row : rows)
        if (row.models & model)
            registers.addRegister32(row.name, row.encoding, std::make_shared<EngineRegister<std::uint32_t>>(*this, core, row));
    // Static, because the register keeps a reference to it after this function returns. Its own
    // encoding stays empty, as the 64-bit one is given to addRegister64 directly.
    static constexpr Row newEntry{dabros, "PLENC", {}, IfPermitted};
    if (model & dabros)
        registers.addRegister64(newEntry.name, {0, 11}, std::make_shared<EngineRegister<std::uint64_t>>(*this, core, newEntry));
}

bool PreloadEngine::admits(Rule rule, bool isNonSecure, unsigned level) const
{
    constexpr std::uint32_t opensEngine = 1 << 18; // of NSACR
    if (rule == ForAll)
        return true;
    if (isNonSecure && !(nonSecureAccess & opensEngine))
        return false;
    // If PLEUAR holds 2, EL0 passes IfPermitted with either channel selected, but
    // IfChannelPermitted only with channel 1: 2 >> 0 & 1 is 0, and 2 >> 1 & 1 is 1. The rows with
    // IfOpen keep EL0 out by their lowest levels.
    return level > 0 || rule == IfOpen || (rule == IfPermitted ? permitted != 0 : permitted >> channel & 1);
}

// Completion is recorded in any case, but the interrupt is raised only if bit 29 of the channel's
// control word asks for it. The line stays set until clear() releases it.
void PreloadEngine::start(CoreStateRuvel &core)
{
    constexpr std::uint32_t asksForInterrupt = 1 << 29, isComplete = 3;
    completed |= 1u << channel;
    current().status = isComplete;
    if (current().control & asksForInterrupt)
        interrupts[core.nonSecure].drive(kq::Signal::Set);
}

void PreloadEngine::clear(CoreStateRuvel &core)
{
    // The other channel's bit stays: with 3 completed and channel 1 selected, 1 remains.
    completed &= ~(1u << channel);
    current().status = 0;
    interrupts[core.nonSecure].drive(kq::Signal::Clear);
}

// With no channel permitted, EL0 is kept from the registers under IfPermitted and
// IfChannelPermitted until PLEUAR is written again.
void PreloadEngine::reset()
{
    completed = permitted = channel = parameters = 0;
    channels = {};
}

void PreloadEngine::serialize(cp::SerializationInterface &serializer)
{
    serializer.start_object("preload_engine");
    serializer.field("completed", &completed);
    serializer.field("permitted", &permitted);
    // current() indexes the array with this number unchecked, so a saved state with a number of 2
    // or more must not get through.
    cp::checkedField(serializer, "channel", channel, [this](std::uint32_t number) { return number < channels.size(); });
    serializer.field("parameters", &parameters);
    serializer.start_array("channels", nullptr);
    // The words have no names of their own, so their order is part of the saved format: five for
    // channel 0, then five for channel 1.
    for (Channel &one : channels)
        for (std::uint32_t *const word : {&one.control, &one.start, &one.end, &one.status, &one.context})
            serializer.field(nullptr, word);
    serializer.end_array("channels");
    serializer.end_object("preload_engine");
}
