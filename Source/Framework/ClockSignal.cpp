#include "Framework/ClockSignal.h"

namespace kq {

using v1_scheduler::FrequencySource;

ClockSignal::ClockSignal()
{
    setProtocolName("Qor::kq.ClockSignal");
    registerBehaviour("rateInHz", rateInHz);
    registerBehaviour("currentTicks", currentTicks);
    registerBehaviour("getClock", getClock);
    registerBehaviour("setClock", setClock);
    getClock.addDefaultBehaviour<[](ClockSignal *) -> FrequencySource * { return nullptr; }>(this);
    setClock.addDefaultBehaviour<[](ClockSignal *, FrequencySource *) {}>(this);
}

} // namespace kq
