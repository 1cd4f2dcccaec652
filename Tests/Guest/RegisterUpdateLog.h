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
        : listener(*machine.getCore().getTraceRegistry().FindTraceSource("SYSREG_UPDATE64"),
                   [this](const host::TraceEvent &event) { values[event.text("REG")] = event.number("VALUE"); })
    {
    }

    std::map<std::string, std::uint64_t> values;

private:
    const host::TraceListener listener;
};
