#pragma once

#include "Host/Simulation.h"

using host::Simulation;
