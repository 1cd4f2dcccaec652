#include "Framework/FactoryPluginLoader.h"

#include "Framework/Version.h"

namespace kq {

// Compares the versions first: plug-ins of another version may have no hash.
bool doesPluginFit(const char *interfaceName, const char *interfaceHash, int major, int minor, int patch)
{
    int ownMajor, ownMinor, ownPatch;
    getQuorinVersion(&ownMajor, &ownMinor, &ownPatch);
    if (major != ownMajor || minor != ownMinor || patch != ownPatch) {
        std::fprintf(stderr, "ERROR - Version mismatch - plugin is %d.%d.%d but model is %d.%d.%d\n", major, minor, patch, ownMajor, ownMinor, ownPatch);
        return false;
    }
    if (std::strcmp(interfaceHash, pluginInterfaceHash)) {
        std::fprintf(stderr, "ERROR - %s: Private interface hash mismatch - extension is \"%s\" but model is \"%s\"\n", interfaceName, interfaceHash, pluginInterfaceHash);
        return false;
    }
    return true;
}

} // namespace kq
