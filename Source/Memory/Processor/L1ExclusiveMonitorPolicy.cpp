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

void L1ExclusiveMonitorPolicy::serialize(const char *name, cp::SerializationInterface *serializer)
{
    serializer->start_object(name);
    fieldAs<std::uint8_t>(*serializer, "val_force_exclusive", forced);
    fieldAs<std::uint8_t>(*serializer, "val_exclusive_value", forcedResult);
    fieldAs<std::uint8_t>(*serializer, "exclusive_local", exclusive);
    serializer->field("marked_address", &markedAddress);
    arrayField(*serializer, "marked_contents", markedContents);
    serializer->end_object(name);
}
