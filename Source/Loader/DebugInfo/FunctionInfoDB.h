#pragma once

#include <cstdint>
#include <string>
#include <vector>

struct FunctionInfoEntry {
    std::string name;
    std::uint64_t start, end; // the first address behind it
};

// The functions and sections that an image's symbols name, in their order.
class FunctionInfoDB {
public:
    void AddFunction(FunctionInfoEntry entry) { functions.push_back(std::move(entry)); }
    void AddSection(FunctionInfoEntry entry) { sections.push_back(std::move(entry)); }
    // The lowest bit of a function's address only says which instruction set it is written in.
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
