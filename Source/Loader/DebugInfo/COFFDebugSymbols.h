#pragma once

#include <cstdint>
#include <deque>
#include <span>
#include <string>
#include <vector>

class DWARFInfoDB;

// What older compilers say of functions and variables, in the sections "dbg_syms" and "dbg_strs" of an ELF image. It becomes
// a unit of the tree that DWARF has, and lives as long as that.
class COFFDebugSymbols {
public:
    // An image with such sections has no other debug information.
    bool isPresent = false;
    // The base of a function's frame.
    std::uint32_t frameRegister = 0;

    // Nothing unless the first symbol is a source file. A symbol of an unknown class ends the symbols. Tells people what it
    // finds if asked to.
    void Load(std::span<const std::uint8_t> symbols, std::span<const std::uint8_t> strings, bool bigEndian, DWARFInfoDB &tree, bool verbose = false);

    struct File {
        std::string name;
        std::uint32_t position; // in the symbols, of what follows the file's
    };
    const std::vector<File> &GetFiles() const { return files; }

private:
    class Reader;

    const char *keep(std::string name) { return names.emplace_back(std::move(name)).c_str(); }
    std::span<const std::uint8_t> keepExpression(std::vector<std::uint8_t> expression) { return expressions.emplace_back(std::move(expression)); }

    std::vector<File> files;
    std::deque<std::string> names;
    std::deque<std::vector<std::uint8_t>> expressions;
};
