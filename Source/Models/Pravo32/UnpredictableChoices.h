#pragma once

#include "Models/Pravo32/Pravo32Traits.h"

struct ArchitectureChoices;

// What a 32-bit product does where the architecture leaves it open.
void chooseForPravo32(Products model, ArchitectureChoices &choices);
