#include "Registry/OskiParameter.h"

#include <cstring>

void zorvane::copyText(char (&field)[OskiParameterInfo_t::textSize], const char *text)
{
    std::strncpy(field, text ? text : "", sizeof field - 1);
    field[sizeof field - 1] = 0;
}
