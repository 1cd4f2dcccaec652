#pragma once

#include "Debug/OskiBase.h"
#include "VGIC/GIC.h"

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

class PeripheralView;

// The registers of an interrupt controller of version 2 as debuggers and trace tools know them.
struct VGICRegister {
    std::string name, description;
    std::uint32_t id; // made of the core, the security state and the offset
    zorvane::OskiAccess access;
    bool isOfOneState; // there is one for Secure and one for Non-secure software
};

struct VGICRegisterGroup {
    std::string name;
    GIC::Frame frame;
    std::vector<VGICRegister> registers;

    // For one core, or for all of them.
    static std::vector<VGICRegisterGroup> listAll(const GICStyle &style, std::optional<unsigned> core = std::nullopt);
    // With the names that 32-bit processors of version 1 use.
    static std::vector<VGICRegisterGroup> listOldNames(const GICStyle &style, unsigned core);

    void addTo(kq::OskiBase &view, GIC &controller) const;
    // Adds a core's registers to the view in which debuggers find the core's own.
    static void addTo(PeripheralView &view, GIC &controller, unsigned core, bool byOldNames);
};
