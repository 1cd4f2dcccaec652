#pragma once

#include "Framework/ComponentTrace.h"
#include "Host/TraceListener.h"

#include <memory>
#include <string>
#include <vector>

// Keeps the warnings of a core about software that relies on what the architecture leaves open, with the address if there is one.
class WarningLog {
public:
    explicit WarningLog(kq::ComponentTrace &registry)
    {
        const std::string group = "ArchMsg.Warning.";
        for (std::uint32_t i = 0; i < registry.GetNumTraceSources(); ++i) {
            Vrex::v1::TraceSource &source = *registry.GetTraceSource(i);
            const std::string name = source.GetName();
            if (name.starts_with(group))
                listeners.push_back(std::make_unique<host::TraceListener>(source, [this, name = name.substr(group.size())](const host::TraceEvent &event) {
                    entries.push_back(name + ' ' + std::to_string(event.number("ADDR")));
                }));
        }
    }

    std::vector<std::string> entries;

private:
    std::vector<std::unique_ptr<host::TraceListener>> listeners;
};
