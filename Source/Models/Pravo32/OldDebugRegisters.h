#pragma once

struct RegisterUnits;

// The debug registers of cores from before version 7. Software can program them, but no event ever comes of it.
void defineOldDebugRegisters(const RegisterUnits &units);
