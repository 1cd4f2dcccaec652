#include "Framework/FactoryPluginLoader.h"

#include "Framework/Version.h"

namespace kq {

bool isPluginVersion(int major, int minor, int patch)
{
    int ownMajor, ownMinor, ownPatch;
    getQuorinVersion(&ownMajor, &ownMinor, &ownPatch);
    if (major == ownMajor && minor == ownMinor && patch == ownPatch)
        return true;
    std::fprintf(stderr, "ERROR - Version mismatch - plugin is %d.%d.%d but model is %d.%d.%d\n", major, minor, patch, ownMajor, ownMinor, ownPatch);
    return false;
}

} // namespace kq
