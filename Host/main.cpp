#include "Registry/Version.h"

#include <cstdio>

int main()
{
    int major, minor, patch;
    getQuorinVersion(&major, &minor, &patch);
    std::printf("Quorin %d.%d.%d\n", major, minor, patch);
}
