#pragma once

struct CoreFeatures;

namespace registerTable {

using Guard = bool(const CoreFeatures &features);

// A named part of a system register, for debuggers; "values" names its values in order, separated by commas.
struct Field {
    const char *name;
    unsigned lsb;
    unsigned width = 1;
    const char *description;
    const char *values = "";
    Guard *exists = nullptr; // null: on every core
};

}
