#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <utility>
#include <variant>
#include <vector>

class DWARFInfoDB;

namespace DebugInfoDB {

enum Tag : std::uint32_t {
    TagArrayType = 0x01,
    TagCompileUnit = 0x11,
    TagSubrangeType = 0x21,
    TagBaseType = 0x24,
    TagSubprogram = 0x2e,
    TagVariable = 0x34,
    TagPartialUnit = 0x3c,
};

// The attributes that a node keeps, by their DWARF numbers. For each, keptOf() in DWARFInfoDB.cpp has the kind of its value.
enum Attribute : std::uint32_t {
    AtLocation = 0x02,
    AtName = 0x03,
    AtByteSize = 0x0b,
    AtBitOffset = 0x0c,
    AtBitSize = 0x0d,
    AtStmtList = 0x10,
    AtLowPc = 0x11,
    AtHighPc = 0x12,
    AtLanguage = 0x13,
    AtVisibility = 0x17,
    AtCompDir = 0x1b,
    AtConstValue = 0x1c,
    AtContainingType = 0x1d,
    AtInline = 0x20,
    AtProducer = 0x25,
    AtPrototyped = 0x27,
    AtStartScope = 0x2c,
    AtStrideSize = 0x2e,
    AtUpperBound = 0x2f,
    AtAbstractOrigin = 0x31,
    AtAccessibility = 0x32,
    AtArtificial = 0x34,
    AtDataMemberLocation = 0x38,
    AtDeclColumn = 0x39,
    AtDeclFile = 0x3a,
    AtDeclLine = 0x3b,
    AtDeclaration = 0x3c,
    AtEncoding = 0x3e,
    AtExternal = 0x3f,
    AtFrameBase = 0x40,
    AtMacroInfo = 0x43,
    AtSegment = 0x46,
    AtSpecification = 0x47,
    AtType = 0x49,
    AtVirtuality = 0x4c,
    AtVtableElemLocation = 0x4d,
    AtRanges = 0x55,
    AtLinkageName = 0x6e,
    AtMIPSLinkageName = 0x2007, // kept as AtLinkageName
};

struct AddressRange {
    std::uint64_t low, high; // the end isn't included
};

// An expression for the location of a variable, valid while the PC is in the range.
struct LocationEntry {
    std::uint64_t low, high;
    std::span<const std::uint8_t> expression;
};
using LocationList = std::vector<LocationEntry>;

// An entry of the debug information: a unit, a function, a variable, a type. Attributes that a concrete instance of a function lacks are
// taken from its abstract origin, except by Has(). Those of a declaration (AtSpecification) aren't taken over.
class DWARFInfoTreeNode {
public:
    DWARFInfoTreeNode(DWARFInfoDB &db, std::uint32_t tag, std::uint32_t offset)
        : tag(tag)
        , offset(offset)
        , db(db)
    {
    }

    static constexpr std::uint32_t noOffset = ~0u; // for nodes that don't come from a section
    const std::uint32_t tag, offset; // offset in the section
    DWARFInfoTreeNode *parent = nullptr;

    // The entries of a unit are only read from the section when somebody asks for them here.
    const std::vector<std::unique_ptr<DWARFInfoTreeNode>> &GetChildren();
    bool ContainsAddress(std::uint64_t address) const;

    bool Has(Attribute attribute) const { return find(attribute); }
    std::uint64_t GetNumber(Attribute attribute, std::uint64_t otherwise = 0) const;
    const char *GetText(Attribute attribute) const; // "" when there is none
    DWARFInfoTreeNode *GetNode(Attribute attribute) const;
    const LocationList &GetLocationList(Attribute attribute) const;

    const char *GetName() const { return GetText(AtName); }
    const char *GetProducer() const { return GetText(AtProducer); }
    DWARFInfoTreeNode *GetType() const { return GetNode(AtType); }
    bool IsDeclaration() const { return GetNumber(AtDeclaration); }
    // Offset of the unit's line-number program; all ones if it has none.
    std::uint64_t GetStmtList() const { return GetNumber(AtStmtList, ~std::uint64_t{0}); }
    // For an array without a size of its own, the size of its elements times their number.
    std::uint32_t GetByteSize();
    const LocationList &GetLocation() const { return GetLocationList(AtLocation); }

    // --- To build nodes from debug information other than DWARF, such as COFF symbols. The caller owns texts and expressions.
    DWARFInfoTreeNode &AddChild(std::uint32_t childTag);
    void AddRange(const AddressRange &range) { ranges.push_back(range); }
    void SetNumber(Attribute attribute, std::uint64_t value) { attributes.emplace_back(attribute, value); }
    void SetText(Attribute attribute, const char *value) { attributes.emplace_back(attribute, value); }
    void SetNode(Attribute attribute, DWARFInfoTreeNode *value) { attributes.emplace_back(attribute, value); }
    void SetLocations(Attribute attribute, LocationList value) { attributes.emplace_back(attribute, std::move(value)); }

private:
    friend class ::DWARFInfoDB;
    using Value = std::variant<std::uint64_t, const char *, DWARFInfoTreeNode *, LocationList>;

    const Value *find(Attribute attribute) const;
    const Value *findOrInherit(Attribute attribute) const;
    template <class Kind>
    const Kind *get(Attribute attribute) const;

    DWARFInfoDB &db;
    std::vector<std::pair<Attribute, Value>> attributes;
    std::vector<AddressRange> ranges;
    std::vector<std::unique_ptr<DWARFInfoTreeNode>> children;
    std::size_t unread = 0; // number + 1 of the unit, until its entries are read
};

} // namespace DebugInfoDB
