#pragma once

#include "Loader/ObjectLoader.h"

// Loads the sections and the entry address of COFF executables for the OAK signal processor.
class ObjectLoaderFormatSpecificLoaderCOFFType : public ObjectLoaderFormatSpecificLoader {
public:
    void load(FileInterface &file, ObjectLoaderRawInterface &sink, bool verbose) override;
    const char *getName() const override { return "COFF"; }
    bool isUnlisted() const override { return true; }
};
