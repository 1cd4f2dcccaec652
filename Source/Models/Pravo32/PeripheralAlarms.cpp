#include "Models/Pravo32/PeripheralAlarms.h"

PeripheralAlarms::PeripheralAlarms(const std::string &name, kq::SimulationContext *context, std::vector<CoreStateRuvel *> cores, unsigned countOfEach)
    : clock(name, context, cores)
    , countOfEach(countOfEach)
    , ends(cores.size() * countOfEach)
{
    clock.onWake = [this] { update(); };
}

void PeripheralAlarms::set(unsigned core, unsigned alarm, std::uint64_t end)
{
    endOf(core, alarm) = end;
    clock.wakeAt(core, end);
}

void PeripheralAlarms::update()
{
    for (unsigned index = 0; index < ends.size(); ++index) {
        const unsigned core = index / countOfEach;
        if (!ends[index])
            continue;
        if (clock.now(core) < ends[index]) {
            clock.wakeAt(core, ends[index]);
            continue;
        }
        ends[index] = 0;
        onEnd(core, index % countOfEach);
    }
}
