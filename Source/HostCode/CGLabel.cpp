#include "HostCode/CGLabel.h"

#include <cstring>

void CGLabel::bind(const std::uint8_t *address)
{
    target = address;
    if (first)
        patch(first);
    if (second)
        patch(second);
    for (std::uint8_t *field : overflow)
        patch(field);
    first = second = nullptr;
    overflow.clear();
}

void CGLabel::addReference(std::uint8_t *field)
{
    if (target)
        patch(field);
    else if (!first)
        first = field;
    else if (!second)
        second = field;
    else
        overflow.push_back(field);
}

void CGLabel::patch(std::uint8_t *field) const
{
    const auto distance = static_cast<std::int32_t>(target - (field + sizeof(std::int32_t)));
    std::memcpy(field, &distance, sizeof distance);
}
