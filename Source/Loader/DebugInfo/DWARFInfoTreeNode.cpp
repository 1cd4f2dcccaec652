// How the attributes of an entry of the debug information are found: in the entry itself, or in its abstract origin.

#include "Loader/DebugInfo/DWARFInfoTreeNode.h"

#include "Loader/DebugInfo/DWARFInfoDB.h"

#include <algorithm>

namespace DebugInfoDB {

const std::vector<std::unique_ptr<DWARFInfoTreeNode>> &DWARFInfoTreeNode::GetChildren()
{
    if (unread)
        db.LoadCompileUnit(*this);
    return children;
}

DWARFInfoTreeNode &DWARFInfoTreeNode::AddChild(std::uint32_t childTag)
{
    DWARFInfoTreeNode &child = *children.emplace_back(std::make_unique<DWARFInfoTreeNode>(db, childTag, noOffset));
    child.parent = this;
    return child;
}

bool DWARFInfoTreeNode::ContainsAddress(std::uint64_t address) const
{
    return std::any_of(ranges.begin(), ranges.end(),
                       [&](const AddressRange &range) { return range.low <= address && address < range.high; });
}

const DWARFInfoTreeNode::Value *DWARFInfoTreeNode::find(Attribute attribute) const
{
    const auto found = std::find_if(attributes.begin(), attributes.end(),
                                    [&](const auto &entry) { return entry.first == attribute; });
    return found == attributes.end() ? nullptr : &found->second;
}

const DWARFInfoTreeNode::Value *DWARFInfoTreeNode::findOrInherit(Attribute attribute) const
{
    // The location of an origin is only inherited by a node with the same tag.
    const bool isOfKind = attribute == AtLocation || attribute == AtSegment || attribute == AtFrameBase;
    if (const Value *own = find(attribute))
        return own;
    const Value *const link = attribute == AtAbstractOrigin ? nullptr : find(AtAbstractOrigin);
    const DWARFInfoTreeNode *const origin = link ? std::get<DWARFInfoTreeNode *>(*link) : nullptr;
    return origin && (!isOfKind || origin->tag == tag) ? origin->find(attribute) : nullptr;
}

template <class Kind>
const Kind *DWARFInfoTreeNode::get(Attribute attribute) const
{
    const Value *const value = findOrInherit(attribute);
    return value ? std::get_if<Kind>(value) : nullptr;
}

std::uint64_t DWARFInfoTreeNode::GetNumber(Attribute attribute, std::uint64_t otherwise) const
{
    const auto *const value = get<std::uint64_t>(attribute);
    return value ? *value : otherwise;
}

const char *DWARFInfoTreeNode::GetText(Attribute attribute) const
{
    const auto *const value = get<const char *>(attribute);
    return value ? *value : "";
}

DWARFInfoTreeNode *DWARFInfoTreeNode::GetNode(Attribute attribute) const
{
    const auto *const value = get<DWARFInfoTreeNode *>(attribute);
    return value ? *value : nullptr;
}

const LocationList &DWARFInfoTreeNode::GetLocationList(Attribute attribute) const
{
    static const LocationList none;
    const auto *const value = get<LocationList>(attribute);
    return value ? *value : none;
}

std::uint32_t DWARFInfoTreeNode::GetByteSize()
{
    if (tag != TagArrayType || Has(AtByteSize))
        return static_cast<std::uint32_t>(GetNumber(AtByteSize));
    DWARFInfoTreeNode *const element = GetType();
    std::uint32_t size = element && element != this ? element->GetByteSize() : 1;
    for (const auto &child : GetChildren())
        if (child->tag == TagSubrangeType)
            size *= static_cast<std::uint32_t>(child->GetNumber(AtUpperBound)) + 1;
    return size;
}

} // namespace DebugInfoDB
