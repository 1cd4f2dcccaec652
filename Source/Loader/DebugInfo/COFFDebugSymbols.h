#pragma once

#include <cstdint>
#include <deque>
#include <span>
#include <string>
#include <vector>

class DWARFInfoDB;

// Reads the functions and variables that older compilers describe in the sections "dbg_syms" and "dbg_strs" of an ELF image. They are
// added to the tree of DWARF information as one more unit. This object owns the texts there, and has to live as long as the tree.
class COFFDebugSymbols {
public:
    // Whether the image has such sections. It then has no other debug information.
    bool isPresent = false;
    // The register that holds the base of a function's frame.
    std::uint32_t frameRegister = 0;

    // Does nothing unless the first symbol is a source file, and stops at a symbol of an unknown class. If verbose, it prints what it
    // finds.
    void Load(std::span<const std::uint8_t> symbols, std::span<const std::uint8_t> strings, bool bigEndian, DWARFInfoDB &tree, bool verbose = false);

    struct File {
        std::string name;
        std::uint32_t position; // byte offset of the entry after the file's symbol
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
