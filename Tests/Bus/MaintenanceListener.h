#pragma once

#include "Bus/Bus.h"
#include "Bus/DVM.h"

#include <string>
#include <vector>

// A device of the platform that hears of the maintenance of TLBs and caches.
struct MaintenanceListener : DVM::Node {
    MaintenanceListener() { addSlavePort(port); }
    void handle(const DVM::Message &message) override { heard.push_back(message.text()); }

    qx::Bus port;
    std::vector<std::string> heard;
};
