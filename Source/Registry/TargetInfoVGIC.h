#pragma once

#include "Registry/TargetInfoPeripheral.h"

// Interrupt controllers of version 1 and 2.
std::span<const TargetInfoPeripheral> getControllersOfVersion2();
