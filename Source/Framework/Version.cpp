#include "Framework/Version.h"

void getQuorinVersion(int *major, int *minor, int *patch)
{
    if (major)
        *major = 11;
    if (minor)
        *minor = 16;
    if (patch)
        *patch = 26;
}
