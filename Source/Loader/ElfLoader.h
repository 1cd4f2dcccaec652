#pragma once

#include "Loader/ObjectLoader.h"

// Loads 32- and 64-bit ELF files of either byte order.
class ObjectLoaderFormatSpecificLoaderELFType : public ObjectLoaderFormatSpecificLoader {
public:
    void load(FileInterface &file, ObjectLoaderRawInterface &sink, bool verbose) override;
    const char *getName() const override { return "ELF"; }
    void setLoaderParameter(const std::string &name, const std::string &value) override;

private:
    // Whether regions without contents in the file are filled with zeroes.
    bool shouldLoadZeroRegions(unsigned machine) const;

    class Load;

    bool ignoreProgramHeader = false;
    // Where segments are loaded: 0 at their physical addresses, 1 at the virtual ones. 2 and 3 mean the same, unless all of these are zero.
    int useVirtualAddresses = 2;
    // Whether regions of zeroes are written: 0 never, 1 always, 2 unless the image is for a 32-bit core.
    int loadNOBITSRegions = 1;

    // --- Contents of the debug information
    bool loadLocalFunctionsForFunctionInfo = false;
    bool loadWeakFunctionsForFunctionInfo = false;
    std::string localFunctionPrefix, weakFunctionPrefix;
    bool putLineInfoIntoSimulator = false; // also report each line as a source reference
    // The section of shifted line numbers is only loaded if the image's symbol for the shift has this value.
    int tryToLoadExtLineInfo = -1;
    bool loadDWARFDebugInfo = true;
};
