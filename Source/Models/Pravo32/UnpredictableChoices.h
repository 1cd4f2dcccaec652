#pragma once

#include "Models/Pravo32/Pravo32Traits.h"

struct ArchitectureChoices;

// Sets what a 32-bit product does where the architecture leaves a choice.
void chooseForPravo32(Products model, ArchitectureChoices &choices);
