#pragma once

#include "Debug/Nuvio/NuvioInstance.h"

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

namespace nuvio::r0master {

// A table that an instance shows to clients, such as the contents of a cache. They can only read it.
struct NuvioTable {
    struct Column {
        const char *name, *type;
        std::uint64_t bitWidth;
        const char *description = "";
    };

    std::string name, description;
    std::vector<Column> columns;
    std::uint64_t rows; // at least one
    // Returns the current values of so many rows: for each, the cells by the names of their columns
    std::function<std::vector<NuvioValue::Object>(std::uint64_t first, std::uint64_t count)> read;
};

// The tables of an instance. Clients refer to them by their place in the list.
class NuvioTables {
public:
    NuvioTables(NuvioInstance &instance, std::vector<NuvioTable> tables);

private:
    const NuvioTable &tableFor(const NuvioArguments &arguments) const;
    NuvioValue list() const;
    NuvioValue read(const NuvioArguments &arguments) const;
    NuvioValue write(const NuvioArguments &arguments) const;

    const std::vector<NuvioTable> tables;
};

}
