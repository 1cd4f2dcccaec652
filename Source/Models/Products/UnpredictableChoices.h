#pragma once

#include "Models/Products/ProductTraits.h"

struct QORv8UnpredictableConfiguration;

// What products choose where the architecture leaves the behaviour open, in place of what parameters say.
void chooseForProduct(Products product, QORv8UnpredictableConfiguration &choices);
