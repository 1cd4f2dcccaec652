// Converts the functions and variables that older compilers describe in the sections "dbg_syms" and "dbg_strs" of an image to nodes of the
// tree that debuggers read, which is that of DWARF information.

#include "Loader/DebugInfo/COFFDebugSymbols.h"

#include "Loader/Commentary.h"
#include "Loader/DebugInfo/DWARFInfoDB.h"
#include "Loader/DebugInfo/DwarfReader.h"

#include <algorithm>
#include <iterator>

using namespace DebugInfoDB;

namespace {

enum StorageClass : std::uint8_t { Automatic = 1, External = 2, Static = 3, Register = 4, RegisterParameter = 17, Block = 100, Function = 101, SourceFile = 103 };

constexpr std::uint32_t entrySize = 20;

// The basic types, by the numbers that symbols have for them. Only the first "typeNodes" can be the types of variables.
struct BaseType {
    const char *name;
    std::uint8_t encoding = 0, size = 0;
};
constexpr std::uint8_t isSigned = 5, isUnsigned = 7, isFloat = 4;
constexpr std::uint32_t typeNodes = 19;
constexpr BaseType types[] = {
    {"No Type"}, {"Function Argument"}, {"char", isSigned, 1}, {"short", isSigned, 2}, {"int", isSigned, 4}, {"long", isSigned, 8},
    {"float", isFloat, 4}, {"double", isFloat, 4}, {"struct"}, {"union"}, {"enum"}, {"member of enum"}, {"unsigned char", isUnsigned, 1},
    {"unsigned short", isUnsigned, 2}, {"unsigned int", isUnsigned, 4}, {"unsigned long", isUnsigned, 8}, {"complex (non standard)"},
    {"signed long long"}, {"unsigned long long"}, {"_frac char"}, {"_frac short"}, {"_frac int"}, {"_frac long"}, {"_frac longlong"},
    {"quad short"}, {"quad unsigned short"}, {"quad char"}, {"quad unsigned char"},
};

// Classes of symbols that aren't used, and the message for each
constexpr struct {
    std::uint8_t storageClass;
    const char *text;
} ignoredClasses[] = {
    {108, "register set, name = "}, {5, "external definition, name = "}, {6, "label, name = "}, {7, "undefined label, name = "},
    {9, "function argument, name = "}, {13, "typedef argument, name = "}, {18, "bit field, name = "}, {105, "duplicate tag, name = "},
    {106, "special storage class for EXTERNAL = "}, {107, "shadow symbol = "}, {14, "undefined static, name = "}, {11, "union, name = "},
    {255, "physical end of function "}, {8, "member of structure, name = "}, {16, "enum, name = "}, {102, "end of struct, name = "},
};

struct Symbol {
    std::string name;
    std::uint32_t value, type;
    std::uint8_t storageClass;
    std::uint16_t section;
};

struct Variable {
    std::string name;
    std::uint32_t type, value;
    bool isInRegister;
};

struct Scope {
    std::uint32_t start, end = 0;
    std::string name{};
    std::vector<Variable> variables{};
    std::vector<Scope> blocks{};
};

const char *nameOfType(std::uint32_t type) { return type < std::size(types) ? types[type].name : "undefined"; }

// Names are stored in words of four characters, each in reverse order.
std::string unpackName(std::span<const std::uint8_t> bytes, std::size_t length)
{
    std::string name;
    for (std::size_t i = 0; i < length && bytes[i ^ 3]; ++i)
        name += static_cast<char>(bytes[i ^ 3]);
    return name;
}

}

class COFFDebugSymbols::Reader {
public:
    Reader(COFFDebugSymbols &owner, std::span<const std::uint8_t> symbols, std::span<const std::uint8_t> strings, bool bigEndian, bool verbose)
        : say{verbose}
        , owner(owner)
        , symbols(symbols)
        , strings(strings)
        , bigEndian(bigEndian)
    {
    }

    const Commentary say;

    void readAll()
    {
        say("*** Adding new file section: ");
        while (symbols.size() - position >= entrySize)
            readSymbol();
    }

    void build(DWARFInfoDB &tree)
    {
        unit = &tree.GetRoot().AddChild(TagCompileUnit);
        for (std::uint32_t type = 0; type < typeNodes; ++type) {
            Node &node = unit->AddChild(TagBaseType);
            node.SetText(AtName, types[type].name);
            node.SetNumber(AtEncoding, types[type].encoding);
            node.SetNumber(AtByteSize, types[type].size);
            baseTypes[type] = &node;
        }
        for (const Scope &function : functions)
            buildFunction(function);
        for (const Variable &global : globals) {
            std::vector<std::uint8_t> expression{addressOperation};
            for (unsigned shift = 0; shift < 32; shift += 8)
                expression.push_back(static_cast<std::uint8_t>(global.value >> shift));
            describe(unit->AddChild(TagVariable), global, {0, 0xFFFFFFFF}, std::move(expression));
        }
    }

private:
    using Node = DWARFInfoTreeNode;
    enum : std::uint8_t { addressOperation = 0x03, baseRegisterOperation = 0x70, registerOperation = 0x90, frameOperation = 0x91 };

    void describe(Node &node, const Variable &variable, AddressRange range, std::vector<std::uint8_t> expression)
    {
        node.SetText(AtName, owner.keep(variable.name));
        if (variable.type < typeNodes)
            node.SetNode(AtType, baseTypes[variable.type]);
        node.SetLocations(AtLocation, {{range.low, range.high, owner.keepExpression(std::move(expression))}});
    }

    void buildVariables(Node &function, const Scope &scope)
    {
        for (const Variable &variable : scope.variables) {
            Node &node = function.AddChild(TagVariable);
            node.AddRange({scope.start, scope.end});
            describe(node, variable, {scope.start, scope.end}, {variable.isInRegister ? registerOperation : frameOperation, static_cast<std::uint8_t>(variable.value)});
        }
    }

    void buildFunction(const Scope &function)
    {
        Node &node = unit->AddChild(TagSubprogram);
        node.SetText(AtName, owner.keep(function.name));
        node.AddRange({function.start, function.end});
        node.SetLocations(AtFrameBase, {{function.start, function.end, owner.keepExpression({static_cast<std::uint8_t>(baseRegisterOperation + owner.frameRegister)})}});
        for (const Scope &block : function.blocks)
            buildVariables(node, block);
        buildVariables(node, function);
    }

    void readSymbol()
    {
        const std::span<const std::uint8_t> entry = symbols.subspan(position, entrySize);
        DwarfReader reader(entry, bigEndian);
        const std::uint32_t place[] = {reader.ReadU32(), reader.ReadU32()}; // a short name, or 0 and the name's place in the string table
        Symbol symbol{.name = place[0] ? unpackName(entry, 8) : stringAt(place[1]), .value = reader.ReadU32(), .type = reader.ReadU32(), .storageClass = 0, .section = 0};
        std::uint8_t others = reader.ReadU8(); // number of further entries that belong to this symbol
        symbol.storageClass = reader.ReadU8();
        symbol.section = reader.ReadU16();
        position += entrySize;
        for (;;) {
            handle(symbol, others);
            if (!others || symbols.size() - position < entrySize)
                return;
            say("%%%%%%%%%%%%%%%%%%%%%%%%%% numaux=%u", others);
            position += entrySize;
            if (!--others)
                return;
        }
    }

    std::string stringAt(std::uint32_t offset) const
    {
        if (offset >= strings.size()) {
            say("Offset larger than number of elements in Stringsegment");
            return {};
        }
        const auto rest = strings.subspan(offset);
        return {rest.begin(), std::ranges::find(rest, 0)};
    }

    void sayName(const char *what, const Symbol &symbol) const { say("*** detected %s%s index=%u", what, symbol.name.c_str(), symbol.value); }

    void handle(const Symbol &symbol, std::uint8_t others)
    {
        const std::string &name = symbol.name;
        const std::uint8_t storageClass = symbol.storageClass;
        if (name == ".text" || name == ".data" || name == ".bss")
            return say("*** detected text/data/bss");
        if (name == ".eof")
            return say("*** detected EndOfFile");
        if (storageClass == 10 || storageClass == 12 || storageClass == 15)
            return say("*** detected tagname block");
        const auto ignored = std::ranges::find_if(ignoredClasses, [&](const auto &row) { return row.storageClass == storageClass; });
        if (ignored != std::end(ignoredClasses))
            return sayName(ignored->text, symbol);
        switch (storageClass) {
        case Static:
            return say("*** detected tag definition");
        case SourceFile:
            return addFile();
        case External:
            return addExternal(symbol);
        case Function:
            return changeFunction(symbol);
        case Block:
            return changeBlock(symbol);
        case Automatic:
            sayName("auto(stack) variable, name = ", symbol);
            return addVariable({name, symbol.type, symbol.value, false});
        case Register:
        case RegisterParameter:
            sayName(storageClass == Register ? "registervariable, name = " : "register parametervariable, name = ", symbol);
            return addVariable({name, symbol.type, symbol.value >> 16, true});
        default:
            say("^^^ unhandled aux entry\n^^^ Symbol Entry name: %s nvalue=0x%x ntype =0x%x numaux=%u sclass= %u scnum=%u currentPos=0x%x", name.c_str(),
                symbol.value, symbol.type, others, storageClass, symbol.section, position);
            position = static_cast<std::uint32_t>(symbols.size());
        }
    }

    void addFile()
    {
        if (symbols.size() - position < entrySize)
            return;
        constexpr std::size_t length = 14;
        owner.files.push_back({unpackName(symbols.subspan(position, entrySize), length), position});
        say("@@@ detected start of file: '%s currentPos%u", owner.files.back().name.c_str(), position);
    }

    void addExternal(const Symbol &symbol)
    {
        const bool isVariable = symbol.type >= 2 && symbol.type <= 17;
        name = symbol.name;
        say("*** detected %s%s scnum:%u value: 0x%x type: %s", isVariable ? "global variable " : "C_EXT not handled: ", name.c_str(), symbol.section, symbol.value,
            nameOfType(symbol.type));
        if (isVariable)
            globals.push_back({name, symbol.type, symbol.value, false});
    }

    void changeFunction(const Symbol &symbol)
    {
        if (symbol.name == ".bf") {
            say(" *** detected begin of function '%s", name.c_str());
            openFunctions.push_back({.start = symbol.value, .name = name});
        } else if (symbol.name == ".ef" && !openFunctions.empty()) {
            Scope function = std::move(openFunctions.back());
            openFunctions.pop_back();
            function.end = symbol.value;
            say("*** end function*** end address: %x *** detected end of function '---Function: %sstart: %x endAddress: %x", symbol.value, function.name.c_str(), function.start,
                function.end);
            functions.push_back(std::move(function));
        }
    }

    // Begins or ends a block. Blocks outside of functions are ignored.
    void changeBlock(const Symbol &symbol)
    {
        if (symbol.name == ".bb") {
            say(" *** detected begin of block '%s%s", name.c_str(), name.c_str());
            openBlocks.push_back({.start = symbol.value});
        } else if (symbol.name == ".eb" && !openBlocks.empty()) {
            Scope block = std::move(openBlocks.back());
            openBlocks.pop_back();
            block.end = symbol.value;
            say(" *** detected end of block '%s*** block end address: %x", name.c_str(), symbol.value);
            if (!openFunctions.empty())
                openFunctions.back().blocks.push_back(std::move(block));
        }
    }

    void addVariable(Variable variable)
    {
        std::vector<Variable> &scope = !openBlocks.empty() ? openBlocks.back().variables : !openFunctions.empty() ? openFunctions.back().variables : globals;
        scope.push_back(std::move(variable));
    }

    COFFDebugSymbols &owner;
    const std::span<const std::uint8_t> symbols, strings;
    const bool bigEndian;
    std::uint32_t position = 0;
    std::string name; // name of the last external symbol, which is that of the function that begins next
    std::vector<Scope> functions, openFunctions, openBlocks;
    std::vector<Variable> globals;
    Node *unit = nullptr;
    Node *baseTypes[typeNodes] = {};
};

void COFFDebugSymbols::Load(std::span<const std::uint8_t> symbols, std::span<const std::uint8_t> strings, bool bigEndian, DWARFInfoDB &tree, bool verbose)
{
    constexpr std::size_t classOffset = 17;
    Reader reader(*this, symbols, strings, bigEndian, verbose);
    if (symbols.size() <= classOffset || strings.empty())
        return;
    reader.say("^^^ Loading COFF Debug Symbols with BigEndian=%d and size=0x%zx\n", bigEndian, symbols.size());
    if (symbols[classOffset] != SourceFile)
        return reader.say("Reading COFF file returned an error, 'file' entry not where it was expected");
    reader.readAll();
    reader.build(tree);
    if (!files.empty())
        reader.say("####### filename module detected:%s", files.back().name.c_str());
}
