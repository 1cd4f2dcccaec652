// Writes a cluster's cache back to memory when a power controller asks for it by signals.

#include "Models/Shared/CacheFlushUnit.h"

#include "Cache/Turn.h"
#include "Debug/OskiBase.h"
#include "Framework/SerializationInterface.h"
#include "Framework/SimulationContext.h"
#include "Framework/Version.h"

#include <utility>

namespace {

constexpr kq::EnumName states[] = {{0, "Idle"}, {1, "FlushRequested"}, {2, "FlushInProgress"}, {3, "FlushComplete"}, {4, "InReset"}};
constexpr kq::TraceField stateFields[] = {{"STATE", "New state", kq::FieldKind::Enumeration, 4, 0, states}};

}

CacheFlushUnit::CacheFlushUnit(const std::string &instanceName, kq::SimulationContext *context, cache::Turn &turn, std::function<void()> flush)
    : Component(instanceName, context)
    , turn(turn)
    , flush(std::move(flush))
    , traces("AsyncCacheFlushUnit", quorinVersion)
    , stateChange("STATE_CHANGE", "Change in state of the AsyncCacheFlushUnit state machine", stateFields)
    , view(std::make_unique<kq::OskiBase>(getHierarchicalName(), context ? context->getHostComponent() : nullptr, traces))
{
    publishPeerPort("req", request);
    publishPeerPort("done", done);
    publishPeerPort("enable", enable);
    publishPeerPort("reset", resetInput);
    publishPeerPort("flush_successful", successful);
    request.setValue.addBehaviour<&CacheFlushUnit::onRequest>(this);
    enable.setValue.addBehaviour<&CacheFlushUnit::onEnable>(this);
    resetInput.setValue.addBehaviour<&CacheFlushUnit::onReset>(this);
    control.reset.addBehaviour<[](CacheFlushUnit *unit, int) { unit->reset(); }>(this);

    traces.addTraceSource(&stateChange);
    const auto functions = std::make_shared<kq::OskiBase::RegisterFunctions>(kq::OskiBase::RegisterFunctions{.read = [this](std::uint32_t, std::uint64_t *value) {
        *value = static_cast<std::uint64_t>(state);
        return zorvane::OskiStatusOk;
    }});
    view->AddRegister({.name = "CURRENT_STATE", .description = "Current state of the internal state machine", .groups = "INFO", .id = 1, .width = 3,
                       .access = zorvane::OskiAccess::ReadOnly, .valueNames = "Idle,FlushRequested,FlushInProgress,FlushComplete,InReset,INVALID,INVALID,INVALID",
                       .functions = functions});
    registerOskiInterface("", view.get());
    control.populateOskiMap.addBehaviour<&CacheFlushUnit::populateOskiMap>(this);
}

CacheFlushUnit::~CacheFlushUnit() = default;

void CacheFlushUnit::go(State next)
{
    if (std::exchange(state, next) != next)
        stateChange.fire(static_cast<std::uint32_t>(next));
}

void CacheFlushUnit::onRequest(kq::Signal::State level)
{
    if (std::exchange(isRequested, level == kq::Signal::Set) == isRequested)
        return;
    if (isRequested && isEnabled && state == State::Idle)
        work();
    else
        release();
}

void CacheFlushUnit::release()
{
    if (isRequested || state != State::FlushComplete)
        return;
    done.drive(false);
    go(State::Idle);
}

void CacheFlushUnit::work()
{
    go(State::FlushRequested);
    successful.drive(false);
    go(State::FlushInProgress);
    turn.doWhenFree([this] {
        if (flush && state == State::FlushInProgress)
            flush(); // the unit can be reset while lines are written to memory
        if (state != State::FlushInProgress)
            return;
        if (flush)
            successful.drive(true);
        go(State::FlushComplete);
        done.drive(true);
        release(); // a request that has ended during the flush gets a short "done"
    });
}

void CacheFlushUnit::onReset(kq::Signal::State level)
{
    if (level == kq::Signal::Set) {
        if (state == State::FlushComplete)
            done.drive(false);
        go(State::InReset);
    } else if (state == State::InReset) {
        if (isRequested && isEnabled)
            work(); // a request that still stands is served anew
        else
            go(State::Idle);
    }
}

void CacheFlushUnit::reset()
{
    onReset(kq::Signal::Set);
    onReset(kq::Signal::Clear);
}

void CacheFlushUnit::serialize(cp::SerializationInterface &serializer)
{
    serializer.start_object("flush_unit");
    cp::fieldAs<std::uint32_t>(serializer, "state", state);
    serializer.field("is_requested", &isRequested);
    serializer.field("is_enabled", &isEnabled);
    serializer.end_object("flush_unit");
}
