#include "Framework/Version.h"

#include <cstdio>

const char *const quorinVersion = QUORIN_VERSION; // defined in CMakeLists.txt

void getQuorinVersion(int *major, int *minor, int *patch)
{
    int numbers[3] = {};
    std::sscanf(quorinVersion, "%d.%d.%d", &numbers[0], &numbers[1], &numbers[2]);
    int *const targets[] = {major, minor, patch};
    for (int i = 0; i < 3; i++)
        if (targets[i])
            *targets[i] = numbers[i];
}
