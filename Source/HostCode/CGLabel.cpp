#include "HostCode/CGLabel.h"

void CGLabel::patchOthers()
{
    patch(std::exchange(second, nullptr));
    for (std::uint8_t *field : others)
        patch(field);
    others.clear();
}
