#pragma once

#include "Loader/DebugInfo/COFFDebugSymbols.h"
#include "Loader/DebugInfo/DWARFCallFrameInfoDB.h"
#include "Loader/DebugInfo/DWARFInfoDB.h"
#include "Loader/DebugInfo/FunctionInfoDB.h"
#include "Loader/DebugInfo/LineInfoDB.h"

namespace DebugInfoDB {

// All that an image says for debuggers. Whoever wants it gives one to the object loader.
struct DebugInfoRoot {
    LineInfoDB lineInfo;
    FunctionInfoDB functionTable;
    DWARFCallFrameInfoDB callFrameInfo;
    DWARFInfoDB dwarfInfo;
    COFFDebugSymbols coffSymbols;

    // Of the image; all ones until one is loaded.
    std::uint32_t machine = ~0u;
    std::uint64_t entryAddress = ~std::uint64_t{0};
    bool bigEndian = false;
};

} // namespace DebugInfoDB
