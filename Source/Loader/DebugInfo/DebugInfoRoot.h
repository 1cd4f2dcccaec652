#pragma once

#include "Loader/DebugInfo/COFFDebugSymbols.h"
#include "Loader/DebugInfo/DWARFCallFrameInfoDB.h"
#include "Loader/DebugInfo/DWARFInfoDB.h"
#include "Loader/DebugInfo/FunctionInfoDB.h"
#include "Loader/DebugInfo/LineInfoDB.h"

namespace DebugInfoDB {

// An image's information for debuggers. The object loader fills it in.
struct DebugInfoRoot {
    LineInfoDB lineInfo;
    FunctionInfoDB functionTable;
    DWARFCallFrameInfoDB callFrameInfo;
    DWARFInfoDB dwarfInfo;
    COFFDebugSymbols coffSymbols;

    // From the image's header (e_machine and e_entry in ELF); all ones until an image is loaded.
    std::uint32_t machine = ~0u;
    std::uint64_t entryAddress = ~std::uint64_t{0};
    bool bigEndian = false;
};

} // namespace DebugInfoDB
