#pragma once

#include "Bus/QXBusLogger.h"
#include "Debug/OskiBase.h"
#include "Registry/ComponentRuntimeParameters.h"

// A bus logger that tells debuggers what it is, and with which parameters it was made.
class LoggerComponent : public qx::QXBusLogger {
public:
    LoggerComponent(const std::string &instanceName, kq::SimulationContext *context); // traces neither snoops nor debuggers' accesses
    LoggerComponent(const std::string &instanceName, kq::SimulationContext *context, const kq::ParameterMap &given);

private:
    struct View final : kq::OskiBase {
        explicit View(QXBusLogger &logger);
    };

    View view;
    kq::ComponentRuntimeParameters parameters;
};
