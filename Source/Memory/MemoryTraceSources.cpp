#include "Memory/MemoryTraceSources.h"

#include "Features/CoreFeatures.h"
#include "Framework/ComponentTrace.h"

using kq::FieldKind;

MemoryTraceSources::EndiannessSource::EndiannessSource(const bool &isBigEndian)
    : EventSourceBase("CORE_ENDIAN", "Core BE8 Big-Endian state changed")
    , isBigEndian(isBigEndian)
{
    addField("BE8", "Core BE8 Big-Endian state", FieldKind::Boolean, 1);
}

Vrex::v1::TraceStatus MemoryTraceSources::EndiannessSource::dumpStateForClass(kq::KQEventClass &eventClass, Vrex::v1::EventClass::Callback *callback,
                                                                              void *user)
{
    return dumpValues(eventClass, callback, user, {isBigEndian});
}

MemoryTraceSources::MemoryTraceSources(const CoreFeatures &features, const bool &isBigEndian)
    : contextId("CONTEXTIDR", "Context ID Register write.")
    , endianness(isBigEndian)
    , asynchronousFault("ASYNC_MEMORY_FAULT", "An asynchronous memory fault was recorded.")
    , flushBegins("FLUSHALLMAPPINGS_START", "Called at start of flushAllMappings call.")
    , flushEnds("FLUSHALLMAPPINGS_END", "Called at end of flushAllMappings call.")
{
    const bool isMProfile = features.profile == CoreFeatures::MProfile;
    contextId.addField("NS", "Secure or nonsecure banked register is accessed.", FieldKind::Boolean, 1);
    contextId.addField("VALUE", "The new value written.", FieldKind::Unsigned, features.profile == CoreFeatures::SixtyFourBitProfile ? 8 : 4);
    contextId.addField("UNDEF", "The register accessed is undefined.", FieldKind::Boolean, 1);
    contextId.addField("CORE_NUM", "Core number in a multi processor.", FieldKind::Unsigned, 1);
    asynchronousFault.addField("FAULT", isMProfile ? "Fault status" : "Fault status in ESR format", FieldKind::Unsigned, 4);
    if (!isMProfile)
        asynchronousFault.addField("VADDR", "Virtual Address (or 0 if unavailable)", FieldKind::Signed, 8);
    asynchronousFault.addField("PADDR", "Physical Address (or 0 if unavailable)", FieldKind::Unsigned, isMProfile ? 4 : 8);
}

void MemoryTraceSources::publish(kq::ComponentTrace &registry)
{
    for (kq::EventSourceBase *source : std::initializer_list<kq::EventSourceBase *>{&contextId, &endianness, &asynchronousFault})
        registry.addTraceSource(source);
    for (kq::EventSourceBase *source : {&flushBegins, &flushEnds})
        registry.addHiddenTraceSource(source);
}
