// Fills the table of source lines from the line-number programs that DWARF sections contain (versions 2 and 3).

#include "Loader/DebugInfo/DWARFInfoDB.h"
#include "Loader/DebugInfo/DwarfReader.h"
#include "Loader/DebugInfo/LineInfoDB.h"

#include <algorithm>
#include <sstream>

std::string MakeFullSourcePath(const std::string &directory, const std::string &name)
{
    const bool isWhole = name.starts_with('/') || name.starts_with('\\') || (name.size() > 1 && name[1] == ':');
    std::string path = isWhole || directory.empty() ? name : directory + "/" + name;
    std::replace(path.begin(), path.end(), '\\', '/');

    std::string result;
    std::istringstream parts(path);
    for (std::string part; std::getline(parts, part, '/');) {
        if (part.empty() || part == ".")
            continue;
        if (part == ".." && !result.empty() && result != ".." && !result.ends_with("/..")) {
            const std::size_t slash = result.rfind('/');
            result.erase(slash == std::string::npos ? 0 : slash);
        } else {
            result += (result.empty() ? "" : "/") + part;
        }
    }
    return (path.starts_with('/') ? "/" : "") + result;
}

// Runs the line-number program of one unit: a header with directories and files, then instructions that produce the rows.
class LineInfoDB::LineProgram {
public:
    LineProgram(LineInfoDB &lines, std::span<const std::uint8_t> bytes, bool bigEndian)
        : lines(lines)
        , reader(bytes, bigEndian)
        , bigEndian(bigEndian)
    {
    }

    void run()
    {
        if (!readHeader())
            return;
        reset();
        while (reader.left())
            execute(reader.ReadU8());
    }

private:
    enum Standard : std::uint8_t {
        Extended,
        Copy,
        AdvancePc,
        AdvanceLine,
        SetFile,
        SetColumn,
        NegateStmt,
        SetBasicBlock,
        ConstAddPc,
        FixedAdvancePc,
        SetPrologueEnd,
        SetEpilogueBegin,
        SetIsa,
    };
    enum ExtendedOpcode : std::uint8_t { EndSequence = 1, SetAddress = 2, DefineFile = 3 };

    // False if this isn't a program of a known version.
    bool readHeader()
    {
        constexpr std::size_t leastBytes = 16;
        if (reader.left() < leastBytes)
            return false;
        const std::uint32_t shortLength = reader.ReadU32();
        const bool is64 = shortLength == 0xffffffff;
        const std::uint64_t unitLength = is64 ? reader.ReadU64() : shortLength;
        if (unitLength > reader.left())
            return false;
        reader = DwarfReader(reader.ReadBlock(unitLength), bigEndian);

        const std::uint16_t version = reader.ReadU16();
        const std::uint64_t headerLength = is64 ? reader.ReadU64() : reader.ReadU32();
        if (version < 2 || version > 3 || headerLength > reader.left())
            return false;
        const std::size_t program = reader.position() + headerLength;
        minimumInstructionLength = reader.ReadU8();
        defaultIsStmt = reader.ReadU8();
        lineBase = static_cast<std::int8_t>(reader.ReadU8());
        lineRange = reader.ReadU8();
        opcodeBase = reader.ReadU8();
        if (defaultIsStmt > 1 || minimumInstructionLength == 0 || lineRange == 0 || opcodeBase > reader.left())
            return false;

        operandCounts.assign(1, 0);
        for (unsigned opcode = 1; opcode < opcodeBase; ++opcode)
            operandCounts.push_back(reader.ReadU8());
        for (std::string name = reader.ReadCString(); !name.empty(); name = reader.ReadCString())
            directories.push_back(name);
        for (std::string name = reader.ReadCString(); !name.empty(); name = reader.ReadCString())
            readFile(name);
        reader.seek(program);
        return true;
    }

    void readFile(const std::string &name)
    {
        const std::uint64_t directory = reader.ReadULEB128();
        reader.ReadULEB128(); // time of the last change
        reader.ReadULEB128(); // size of the file
        const std::string path
            = MakeFullSourcePath(directory < directories.size() ? directories[directory] : "", name);
        lines.SetCOFFFileIndex(path, static_cast<std::int64_t>(files.size()));
        files.push_back(path);
    }

    void reset()
    {
        row = {.line = 1, .isStmt = defaultIsStmt != 0};
        row.fileIndex = static_cast<std::uint16_t>(files.size() > 1 ? lines.AddSourceFile(files[1]) : 0);
    }

    void emit()
    {
        if (row.line || row.fileIndex)
            lines.AddRow(row);
        row.basicBlock = false;
    }

    void advance(std::uint64_t instructions) { row.address += instructions * minimumInstructionLength; }

    void execute(std::uint8_t opcode)
    {
        if (opcode >= opcodeBase) {
            const unsigned adjusted = opcode - opcodeBase;
            advance(adjusted / lineRange);
            row.line += lineBase + static_cast<int>(adjusted % lineRange);
            emit();
            return;
        }
        switch (opcode) {
        case Extended:
            executeExtended();
            break;
        case Copy:
            emit();
            break;
        case AdvancePc:
            advance(reader.ReadULEB128());
            break;
        case AdvanceLine:
            row.line += static_cast<std::uint32_t>(reader.ReadSLEB128());
            break;
        case SetFile:
            if (const std::uint64_t file = reader.ReadULEB128(); file < files.size())
                row.fileIndex = static_cast<std::uint16_t>(lines.AddSourceFile(files[file]));
            break;
        case SetColumn:
            row.column = static_cast<std::uint16_t>(reader.ReadULEB128());
            break;
        case NegateStmt:
            row.isStmt = !row.isStmt;
            break;
        case SetBasicBlock:
            row.basicBlock = true;
            break;
        case ConstAddPc:
            advance((255 - opcodeBase) / lineRange);
            break;
        case FixedAdvancePc:
            row.address += reader.ReadU16();
            break;
        case SetPrologueEnd:
        case SetEpilogueBegin:
            break;
        case SetIsa:
            reader.ReadULEB128();
            break;
        default:
            for (unsigned i = 0; i < operandCounts[opcode]; ++i)
                reader.ReadULEB128();
        }
    }

    void executeExtended()
    {
        const std::uint64_t length = reader.ReadULEB128();
        const std::size_t end = reader.position() + std::min<std::uint64_t>(length, reader.left());
        switch (reader.ReadU8()) {
        case EndSequence:
            row.endSequence = true;
            lines.AddRow(row);
            reset();
            break;
        case SetAddress: {
            const std::size_t size = end - reader.position();
            if (size != 2 && size != 4 && size != 8) {
                reader.skip(reader.left()); // no address has this size: stop, as all further rows would have wrong ones
                return;
            }
            row.address = reader.ReadUnsigned(static_cast<unsigned>(size));
            break;
        }
        case DefineFile:
            readFile(reader.ReadCString());
            break;
        }
        reader.seek(end);
    }

    LineInfoDB &lines;
    DwarfReader reader;
    const bool bigEndian;
    std::uint8_t minimumInstructionLength = 0, defaultIsStmt = 0, lineRange = 0, opcodeBase = 0;
    std::int8_t lineBase = 0;
    std::vector<std::uint8_t> operandCounts; // for each standard opcode
    // Both are numbered from 1. Directory 0 is the one in which the compiler ran: paths in it stay relative.
    std::vector<std::string> directories{""}, files{"<invalid source file>"};
    LineInfoRow row;
};

// "section" has the line-number programs; the units that they belong to are in the companions.
void LineInfoDB::LoadDWARF(std::span<const std::uint8_t> section, const DwarfSections &companions)
{
    Clear();
    // Each unit tells where its line-number program begins.
    DWARFInfoDB units;
    units.LoadDWARF(companions);
    bool found = false;
    for (const auto &unit : units.GetRoot().GetChildren()) {
        const std::uint64_t offset = unit->GetStmtList();
        if (offset >= section.size())
            continue;
        LineProgram(*this, section.subspan(offset), companions.bigEndian).run();
        found = true;
    }
    if (!found)
        LineProgram(*this, section, companions.bigEndian).run();
}
