#pragma once

#include "Core/StateM/MProfileSettings.h"

#include <string>

// The order in which exceptions save registers, or in which the return reads them, from a list of their names: "R0-R3,R12,R14,
// RETURN_ADDR,CPSR,S0-S15,FPSCR,PADDING,S16-S31". Throws with the parameter's name when there is no such list.
MProfileSettings::FrameOrder parseFrameOrder(const std::string &parameter, std::string text);
