#pragma once

#include "Core/Component/Core.h"
#include "Host/Machine.h"
#include "Host/TraceListener.h"

#include <cstdint>
#include <map>
#include <string>

// Keeps the last value of each system register that trace tools hear of, by name.
class RegisterUpdateLog {
public:
    explicit RegisterUpdateLog(host::Machine &machine)
        : source(*machine.getCore().getTraceRegistry().FindTraceSource("SYSREG_UPDATE64"))
        , listener(source, [this](const host::TraceEvent &event) {
            values[source.FindField("REG")->FindEnumName(static_cast<std::uint32_t>(event.number("REG")))] = event.number("VALUE");
        })
    {
    }

    std::map<std::string, std::uint64_t> values;

private:
    Vrex::v1::TraceSource &source;
    const host::TraceListener listener;
};
