#pragma once

#include "Loader/ObjectLoader.h"

// Loads 32- and 64-bit ELF files of either byte order.
class ObjectLoaderFormatSpecificLoaderELFType : public ObjectLoaderFormatSpecificLoader {
public:
    void load(FileInterface &file, ObjectLoaderRawInterface &sink, bool verbose) override;
    const char *getName() const override { return "ELF"; }
    void setLoaderParameter(const std::string &name, const std::string &value) override;

private:
    // Whether zero-filled regions are written.
    bool shouldLoadZeroRegions(unsigned machine) const;

    class Load;

    bool ignoreProgramHeader = false;
    // 0 physical, 1 virtual segment addresses; 2 and 3 the same unless they are all zero.
    int useVirtualAddresses = 2;
    // 0 never, 1 always, 2 unless the image is for a 32-bit core.
    int loadNOBITSRegions = 1;

    // --- What goes into the debug information
    bool loadLocalFunctionsForFunctionInfo = false;
    bool loadWeakFunctionsForFunctionInfo = false;
    std::string localFunctionPrefix, weakFunctionPrefix;
    bool putLineInfoIntoSimulator = false; // also report each line as a source reference
    // The value of the image's shift symbol with which its section of shifted lines counts.
    int tryToLoadExtLineInfo = -1;
    bool loadDWARFDebugInfo = true;
};
