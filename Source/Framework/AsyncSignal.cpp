#include "Framework/AsyncSignal.h"

#include "Framework/Scheduler.h"

namespace kq {

AsyncPort::AsyncPort()
{
    registerBehaviour("signal", signal);
    signal.addDefaultBehaviour<[](AsyncPort *) {}>(this);
}

class AsyncSignal::Event final : public v1_scheduler::SchedulerCallback {
public:
    explicit Event(AsyncSignal &owner) : owner(owner), name(owner.getHierarchicalName()) {}

    const char *getName() override { return name.c_str(); }
    void run() override { owner.callback.signal(); }

private:
    AsyncSignal &owner;
    const std::string name;
};

AsyncSignal::AsyncSignal(const std::string &instanceName, SimulationContext *context)
    : ComponentWithSchedulerAccess(instanceName, context), scheduler(requireScheduler()), event(std::make_unique<Event>(*this))
{
    publishPeerPort("async_callback", callback);
    publishPeerPort("async_control", requests);
    requests.signal.addBehaviour<&AsyncSignal::signal>(this);
}

AsyncSignal::~AsyncSignal()
{
    scheduler.withdrawAsyncCallback(event.get());
}

void AsyncSignal::signal()
{
    scheduler.postAsyncCallback(event.get());
}

} // namespace kq
