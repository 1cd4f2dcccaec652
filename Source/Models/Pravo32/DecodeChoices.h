#pragma once

#include "Models/Pravo32/Pravo32Traits.h"
#include "Translator/DecodeChoice.h"

#include <vector>

// What UNPREDICTABLE instructions come to on a 32-bit product.
std::vector<DecodeChoice> decodeChoicesOfPravo32(Products model);
