#pragma once

#include "Host/Machine.h"

#include <cstdint>

namespace {

// Gives tests the control of a machine's RAM, which is private. An explicit instantiation of a template may name private members.
qx::BusSlaveControl &ramOf(host::Machine &machine);
template <qx::BusSlaveControl host::Machine::*ram> struct Opened {
    friend qx::BusSlaveControl &ramOf(host::Machine &machine) { return machine.*ram; }
};
template struct Opened<&host::Machine::ramControl>;

// Has memory refuse stores to a range of addresses, as flash does.
inline void makeReadOnly(host::Machine &machine, std::uint64_t first, std::uint64_t last)
{
    ramOf(machine).setAccess(first, last, qx::accessType::Write, qx::accessMode::Error);
}

}
