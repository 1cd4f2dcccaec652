#include "Core/Trace/CoreAttributes.h"

#include "Features/CoreFeatures.h"
#include "Framework/ComponentTrace.h"
#include "Framework/EventSource.h"

namespace {

using kq::FieldKind;

constexpr kq::TraceField attributeFields[] = {
    {"MIDR", "What the core identifies itself as.", FieldKind::Unsigned, 4},
    {"ARCHITECTURE", "Ten times the version of the architecture.", FieldKind::Unsigned, 1},
    {"ADDRESS_SIZE", "The size of an address in bytes.", FieldKind::Unsigned, 1},
};

class CoreAttributes final : public kq::EventSourceBase {
public:
    explicit CoreAttributes(const CoreFeatures &features)
        : EventSourceBase("CORE_INFO", "Static processor attributes. Only triggered by a call to DumpState().", attributeFields)
        , features(features)
    {
    }

private:
    Vrex::v1::TraceStatus dumpStateForClass(kq::KQEventClass &eventClass, Vrex::v1::EventClass::Callback *callback, void *user) override
    {
        const bool isWide = features.profile == CoreFeatures::SixtyFourBitProfile;
        const std::uint32_t identification = features.profile == CoreFeatures::MProfile ? features.mProfile.cpuid : features.midr;
        return dumpValues(eventClass, callback, user, {identification, static_cast<std::uint32_t>(features.architectureVersion), isWide ? 8u : 4u});
    }

    const CoreFeatures &features;
};

}

void publishCoreAttributes(kq::ComponentTrace &registry, const CoreFeatures &features)
{
    registry.addOwnedTraceSource(new CoreAttributes(features));
}
