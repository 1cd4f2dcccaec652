#pragma once

#include "Loader/ObjectLoader.h"

// Loads Intel HEX files.
class ObjectLoaderFormatSpecificLoaderHexType : public ObjectLoaderFormatSpecificLoader {
public:
    void load(FileInterface &file, ObjectLoaderRawInterface &sink, bool verbose) override;
    const char *getName() const override { return "Intel-Hex"; }
};
