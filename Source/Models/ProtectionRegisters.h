#pragma once

struct RegisterUnits;

// Adds the registers of the protection units that R-profile cores of version 8 have at EL1 and at EL2, for both execution states, and
// removes those of translation tables that the core lacks. canTranslate: EL1 can use tables in place of its protection unit.
void defineProtectionRegisters(const RegisterUnits &units, bool canTranslate);
