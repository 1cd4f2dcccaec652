#pragma once

#include "Bus/Bus.h"
#include "Bus/QXBusMapper.h"
#include "Bus/QXBusMapperControl.h"
#include "Framework/SerializationInterface.h"
#include "Framework/Signal.h"
#include "Framework/ValuePort.h"

#include <cstdint>

// Sends the cores' accesses to devices within a window of addresses to a bus of their own. Secure and Non-secure accesses have a window
// each. Parameters and ports set the windows at a reset; software can change them afterwards.
class AddressFilter final : public cp::Serializable {
public:
    AddressFilter(kq::Component &cluster, const kq::ParameterMap &parameters, qx::Bus &mainBus);

    // Where the accesses arrive
    kq::Port &getInput() const { return mapper->findPort("qxbus_s"); }
    void reset();
    void serialize(const char *name, cp::SerializationInterface *serializer) override;

    // FILASTARTR and FILAENDR: address bits 39 to 20 in bits 31 to 12, and whether the window is there in bit 0 of the first.
    struct Window {
        std::uint32_t start = 0, end = 0;
        bool operator==(const Window &) const = default;
    };
    const Window &getWindow(std::uint32_t bank) const { return windows[bank]; }
    void setWindow(std::uint32_t bank, Window window);

    // Accesses to normal memory in the window read zero instead of being refused.
    bool ignoresNormalMemory = false;

private:
    struct Settings {
        bool isEnabled;
        std::uint64_t start, end;
    };

    std::uint32_t route(qx::RemapRequest &request);
    void onEnable(std::uint32_t bank, kq::Signal::State level);
    void onAddress(std::uint32_t bankAndEnd, std::uint64_t address);

    kq::Component &cluster;
    Settings settings[2]; // of Secure and of Non-secure accesses
    Window windows[2];
    qx::QXBusMapper *const mapper; // a child of the cluster
    qx::QXBusMapperControl control;
    qx::Bus peripheralBus;         // "peripheral_m"
    kq::Signal enable[2];          // "CFGADDRFILTENS" and so on
    kq::ValuePort64 addresses[4];
};
