/*
 * Finds functions in libraries loaded at run time, and keeps the library that contains this code
 * from being unloaded.
 */
#include "Platform/SharedLibrary.h"

#include <dlfcn.h>
#include <stdexcept>

void *platform::loadFunction(const std::string &library, const char *function)
{
    // A name without a slash would be searched for in system directories.
    void *const handle = dlopen((library.find('/') == library.npos ? "./" + library : library).c_str(), RTLD_NOW | RTLD_LOCAL);
    void *const address = handle ? dlsym(handle, function) : nullptr;
    if (!address)
        throw std::runtime_error(dlerror());
    return address;
}

void platform::keepLoaded()
{
    // The address of this function identifies the library. With RTLD_NOLOAD nothing new is loaded:
    // the call just adds RTLD_NODELETE to what is in memory.
    Dl_info library;
    if (dladdr(reinterpret_cast<void *>(&platform::keepLoaded), &library))
        dlopen(library.dli_fname, RTLD_LAZY | RTLD_NOLOAD | RTLD_NODELETE);
}
