#include "Models/Pravo32/PeripheralClock.h"

#include "Core/Component/CoreScheduler.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Framework/SerializationInterface.h"

PeripheralClock::PeripheralClock(const std::string &name, kq::SimulationContext *context, std::vector<CoreStateRuvel *> cores)
    : counter(name, context)
    , cores(std::move(cores))
    , next(this->cores.size())
{
    counter.port.signalUpdate.addBehaviour<&PeripheralClock::wake>(this);
}

std::uint64_t PeripheralClock::now(unsigned core)
{
    return counter.getCounterValue(cores[core]->scheduler->getTimeAhead());
}

std::uint64_t PeripheralClock::ownNow(unsigned core) const
{
    return counter.getOwnCount(cores[core]->scheduler->getTimeAhead());
}

void PeripheralClock::wakeAt(unsigned core, std::uint64_t count)
{
    counter.requestSignalUpdate(count);
    const std::uint64_t present = ownNow(core);
    if (next[core] <= present || count < next[core])
        next[core] = count;
    cores[core]->scheduler->endTurnWhenHostHasWaited(counter.timeUntil(next[core]), Turn::ByPeripheral);
}

void PeripheralClock::serialize(cp::SerializationInterface &serializer)
{
    counter.serialize("clock", &serializer);
    if (serializer.has("slice_ends"))
        arrayField(serializer, "slice_ends", next);
}
