#pragma once

#include "Debug/OskiBase.h"
#include "Framework/ComponentTrace.h"
#include "Framework/Version.h"

// What debuggers and plug-ins find of a cluster beside its cores.
class QorRuvelMPClusterOski final : public kq::OskiBase {
public:
    QorRuvelMPClusterOski(const std::string &instanceName, kq::Component *host, kq::ComponentTrace &trace)
        : OskiBase(instanceName, host, trace)
    {
        zorvane::copyText(features.targetName, "RIRo8Revudav");
        zorvane::copyText(features.targetVersion, quorinVersion);
    }
};
