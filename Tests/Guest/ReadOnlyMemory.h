#pragma once

#include "Host/Machine.h"

#include <cstdint>

namespace {

// The machine's RAM: an explicit instantiation may name what is private.
qx::BusSlaveControl &ramOf(host::Machine &machine);
template <qx::BusSlaveControl host::Machine::*ram> struct Opened {
    friend qx::BusSlaveControl &ramOf(host::Machine &machine) { return machine.*ram; }
};
template struct Opened<&host::Machine::ramControl>;

// From now on memory refuses to be written there, as flash does.
inline void makeReadOnly(host::Machine &machine, std::uint64_t first, std::uint64_t last)
{
    ramOf(machine).setAccess(first, last, qx::accessType::Write, qx::accessMode::Error);
}

}
