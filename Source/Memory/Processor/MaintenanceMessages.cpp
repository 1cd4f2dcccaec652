#include "Memory/Processor/MaintenanceMessages.h"

#include <cstdio>

namespace DVM {

namespace {

std::string hexadecimal(std::uint64_t value)
{
    char text[19];
    std::snprintf(text, sizeof text, "0x%016llx", static_cast<unsigned long long>(value));
    return text;
}

// Names of translation regimes, by TranslationRegime
constexpr const char *regimes[] = {"monitor-s", "monitor-root", "hyp-s", "guest-s", "hyp-ns", "guest-ns", "hyp-realm", "guest-realm"};

}

std::string TlbInvalidate::text() const
{
    const TLBInvalidateRequest &request = data.request;
    const std::string end = std::string(data.lastLevelOnly ? "-leaf" : "") + (data.isForOuter ? "-outer" : "-inner");
    if (request.match == TLBInvalidateRequest::OutputAddress) // in all regimes that use the memory
        return "tlbinv-hyp+guest-s+ns-pa:" + hexadecimal(request.first) + end;
    std::string text = std::string("tlbinv-") + regimes[static_cast<unsigned>(request.regime)];
    if (request.byVmid)
        text += "-vmid:" + std::to_string(request.vmid);
    if (request.byAsid)
        text += "-asid:" + std::to_string(request.asid);
    if (request.match != TLBInvalidateRequest::Everything)
        text += (data.stage1 ? "-va:" : "-ipa:") + hexadecimal(request.first);
    return text + (data.stage1 && !data.stage2 ? "-stage1" : "") + end;
}

std::string InstructionInvalidate::text() const
{
    constexpr const char *spaces[] = {"s", "ns", "root", "realm"};
    return line ? std::string("phyicinv-") + spaces[line->space()] + "-pa:" + hexadecimal(line->address()) : "phyicinv-s+ns";
}

}
