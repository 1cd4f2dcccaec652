#pragma once

#include "Loader/DebugInfo/COFFDebugSymbols.h"

#include <cstdint>
#include <span>
#include <string>
#include <vector>

struct DwarfSections;

// The source position of the code from an address on.
struct LineInfoRow {
    std::uint64_t address = 0;
    std::uint32_t line = 0;
    std::uint16_t fileIndex = 0;
    std::uint16_t column = 0; // 0 when unknown
    bool isStmt = false;
    bool basicBlock = false;
    bool endSequence = false; // the code ends before this address

    bool operator==(const LineInfoRow &) const = default;
};

// Maps code addresses of an image to source positions. Loaders add rows; whoever reads them calls Finalize first.
class LineInfoDB {
public:
    void Clear();

    // Entries are told apart by their whole name.
    std::uint32_t AddSourceFile(const std::string &name);
    // The number under which the image knows a file.
    void SetCOFFFileIndex(const std::string &name, std::int64_t number);
    void AddRow(const LineInfoRow &row);

    // Rows of a COFF ".line" section.
    void LoadCOFF(std::span<const std::uint8_t> section, bool bigEndian);
    // Rows of a "dbg_line" section, whose functions are in these symbols and files.
    void LoadCOFFDebugLines(std::span<const std::uint8_t> section, std::span<const std::uint8_t> symbols, std::span<const COFFDebugSymbols::File> sources);
    // Replaces the contents by the rows of DWARF line-number programs, versions 2 and 3.
    void LoadDWARF(std::span<const std::uint8_t> section, const DwarfSections &companions);

    // Puts the rows in the order of their addresses and drops those that say nothing new.
    void Finalize();
    const std::vector<LineInfoRow> &GetRows() const { return rows; }
    // Empty for an index that is none.
    const std::string &GetSourceFile(std::uint32_t index) const;

    // By how much the addresses of the rows are to be shifted right.
    std::uint32_t extendedAddressShift = 0;

private:
    struct SourceFileEntry {
        std::string name;
        std::int64_t coffFileIndex = -1;
    };
    class LineProgram;

    std::vector<SourceFileEntry> files;
    std::vector<LineInfoRow> rows;
    bool dirty = false;
};

// One path from a directory and a name, with "/" between the parts and without "." and "..".
std::string MakeFullSourcePath(const std::string &directory, const std::string &name);
