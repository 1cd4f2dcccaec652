#pragma once

#include "Loader/DebugInfo/DWARFInfoTreeNode.h"

#include <map>
#include <set>
#include <string>
#include <unordered_map>

class DwarfReader;

// The contents of an image's debug sections; empty if the image lacks them.
struct DwarfSections {
    std::span<const std::uint8_t> info = {}, abbrev = {}, loc = {}, str = {}, ranges = {};
    bool bigEndian = false;
    unsigned addressSize = 4;
};

// The tree of an image's debug information, DWARF versions 2 to 4. Loading reads only the header of each unit; its entries are read when
// they are first asked for.
class DWARFInfoDB {
public:
    using Node = DebugInfoDB::DWARFInfoTreeNode;

    DWARFInfoDB();
    DWARFInfoDB(const DWARFInfoDB &) = delete;
    DWARFInfoDB &operator=(const DWARFInfoDB &) = delete;

    // Replaces the contents; the sections are copied.
    void LoadDWARF(const DwarfSections &sections);
    void Clear();
    // Whether messages on standard error are suppressed. By default they are.
    void SetQuiet(bool on) { quiet = on; }

    // The root of the tree; its children are the units.
    Node &GetRoot() { return *root; }
    // The function whose code contains the address, below a node or in the whole tree; null if there is none. Declarations don't count.
    Node *FindFunctionByAddress(std::uint64_t address, Node *below = nullptr);
    // A summary of what was loaded, as text for people.
    std::string GetHRInfo() const;

private:
    friend Node;
    struct Declaration {
        std::uint32_t tag = 0;
        bool hasChildren = false;
        std::vector<std::pair<std::uint32_t, std::uint32_t>> attributes; // attributes and their forms
    };
    using Declarations = std::unordered_map<std::uint64_t, Declaration>; // by abbreviation code

    struct Unit {
        std::uint32_t begin = 0, end = 0;
        std::uint16_t version = 0;
        unsigned addressSize = 4;
        std::uint64_t baseAddress = 0; // base of the addresses in location and range lists
        const Declarations *declarations = nullptr;
        std::size_t firstChild = 0; // offset after the unit's own entry
        Node *node = nullptr;
    };
    struct Reference {
        Node *from;
        DebugInfoDB::Attribute attribute;
        std::uint32_t target;
    };

    bool readUnitHeader(Unit &unit, DwarfReader &reader);
    const Declarations &declarationsAt(std::uint32_t offset);
    void LoadCompileUnit(Node &unitNode);
    std::unique_ptr<Node> readEntry(const Unit &unit, DwarfReader &reader, const Declaration &declaration,
                                    std::uint32_t offset);
    void readAttribute(const Unit &unit, DwarfReader &reader, Node &node, std::uint32_t attribute, std::uint32_t form);
    std::uint64_t readNumber(const Unit &unit, DwarfReader &reader, const Node &node, std::uint32_t attribute,
                             std::uint32_t form);
    const char *readText(DwarfReader &reader, std::uint32_t form);
    DebugInfoDB::LocationList readLocations(const Unit &unit, std::uint64_t offset) const;
    std::vector<DebugInfoDB::AddressRange> readRanges(const Unit &unit, std::uint64_t offset) const;
    void resolveReferences();
    Node *findNode(std::uint32_t offset);
    Node &placeOf(const Unit &unit, const Node &node, Node &parent); // the right parent of a local variable that is below the wrong function
    __attribute__((format(printf, 2, 3))) void complain(const char *format, ...) const;

    std::vector<std::uint8_t> info, abbrev, loc, str, ranges; // copies of the sections, followed by zeroes
    bool bigEndian = false, quiet = true;
    unsigned addressSize = 4;
    std::unique_ptr<Node> root;
    std::vector<Unit> units;
    std::map<std::uint32_t, Declarations> declarations;
    std::unordered_map<std::uint32_t, Node *> nodes; // nodes that were read, by offset
    std::vector<Reference> unresolved;
    bool isResolving = false;
    std::set<std::string> producers;
    std::uint32_t unitsLoaded = 0, relocatedCount = 0;
};
