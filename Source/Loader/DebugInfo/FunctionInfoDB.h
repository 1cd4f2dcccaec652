#pragma once

#include <cstdint>
#include <string>
#include <vector>

struct FunctionInfoEntry {
    std::string name;
    std::uint64_t start, end; // the end isn't included
};

// The functions and sections that have symbols in an image, in the order of the symbols.
class FunctionInfoDB {
public:
    void AddFunction(FunctionInfoEntry entry) { functions.push_back(std::move(entry)); }
    void AddSection(FunctionInfoEntry entry) { sections.push_back(std::move(entry)); }
    // In symbols of T32 functions, bit 0 of the address is set. This clears it.
    void AdjustT32Functions()
    {
        for (FunctionInfoEntry &function : functions)
            if (function.start & 1) {
                --function.start;
                --function.end;
            }
    }

private:
    std::vector<FunctionInfoEntry> functions, sections;
};
