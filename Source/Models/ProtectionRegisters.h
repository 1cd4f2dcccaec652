#pragma once

struct RegisterUnits;

// Adds the registers of the protection units that R-profile cores of version 8 have at EL1 and at EL2, for both execution states.
void defineProtectionRegisters(const RegisterUnits &units, bool canTranslate);
