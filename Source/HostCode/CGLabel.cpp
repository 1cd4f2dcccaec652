#include "HostCode/CGLabel.h"

void CGLabel::addOther(std::uint8_t *field)
{
    others.push_back(field);
}

void CGLabel::patchOthers()
{
    patch(std::exchange(second, nullptr));
    for (std::uint8_t *field : others)
        patch(field);
    others.clear();
}
