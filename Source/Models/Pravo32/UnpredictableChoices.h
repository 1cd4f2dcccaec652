#pragma once

#include "Models/Pravo32/Pravo32Traits.h"

struct QORv8UnpredictableConfiguration;

// What a 32-bit product does where the architecture leaves it open.
void chooseForPravo32(Products model, QORv8UnpredictableConfiguration &choices);
