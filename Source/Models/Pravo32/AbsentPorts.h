#pragma once

#include "Features/Products.h"

namespace kq {
class Component;
}

// Takes away the ports that only other clusters have, and those of cores that a model never has.
void withdrawAbsentPorts(kq::Component &cluster, Products model);
