#include "Memory/Processor/L1ExclusiveMonitorPolicy.h"

void L1ExclusiveMonitorPolicy::reset()
{
    exclusive = false;
}

void L1ExclusiveMonitorPolicy::markExclusive(std::uint64_t address, std::uint32_t size, bool shareable,
                                             const Contents &contents)
{
    exclusive = true;
    markedAddress = address;
    markedContents = contents;
    if (shareable && global)
        global->mark(masterId, address, size);
}

bool L1ExclusiveMonitorPolicy::checkStoreExclusive(std::uint64_t address, std::uint32_t size, bool shareable,
                                                   const Contents &contents)
{
    if (forced) {
        clear();
        return forcedResult;
    }
    if (!exclusive)
        return false;
    clear();
    if (address == markedAddress && contents != markedContents)
        return false;
    if (!shareable || !global)
        return true;
    if (!global->check(masterId, address, size))
        return false;
    global->commit(masterId, address, size);
    return true;
}

void L1ExclusiveMonitorPolicy::setForce(bool on, bool result)
{
    forced = on;
    forcedResult = result;
}
