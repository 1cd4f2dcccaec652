#pragma once

#include "Bus/QXBusMapper.h"

namespace qx {

// Passes everything between "qxbus_s" and "qxbus_m" on unchanged, for traces to look at.
class QXBusLogger : public kq::Component {
public:
    QXBusLogger(const std::string &instanceName, kq::SimulationContext *context);

private:
    Bus slavePort;
    Bus masterPort;
    QXBusMapperControl control;
};

} // namespace qx
