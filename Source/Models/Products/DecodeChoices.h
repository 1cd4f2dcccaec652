#pragma once

#include "Models/Products/ProductTraits.h"
#include "Translator/DecodeChoice.h"

#include <vector>

// What UNPREDICTABLE instructions come to on a product, where that isn't the architecture's own choice.
std::vector<DecodeChoice> decodeChoicesOf(Products product);
