#include "CodeGen/CGLabel.h"

#include "CodeGen/CodeGen.h"

#include <cstring>

void CGLabel::bind(const std::uint8_t *address)
{
    target = address;
    if (first.where)
        patch(first);
    for (Reference reference : overflow)
        patch(reference);
    first = {};
    overflow.clear();
}

void CGLabel::bindHere(CodeGen &code)
{
    bind(code.cursor());
}

void CGLabel::addReference(std::uint8_t *where, Field field)
{
    if (target)
        patch({where, field});
    else if (!first.where)
        first = {where, field};
    else
        overflow.push_back({where, field});
}

void CGLabel::patch(Reference reference) const
{
    if (reference.field == Field::Absolute64) {
        std::memcpy(reference.where, &target, sizeof target);
    } else {
        auto distance = static_cast<std::int32_t>(target - (reference.where + 4));
        std::memcpy(reference.where, &distance, sizeof distance);
    }
}
