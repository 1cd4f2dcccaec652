#pragma once

#include "Loader/ObjectLoader.h"

// Loads Wexa 'in' files, lines of data bytes with "@" addresses and "#" directives, and symbol files (".sym").
class ObjectLoaderFormatSpecificLoaderInType : public ObjectLoaderFormatSpecificLoader {
public:
    void load(FileInterface &file, ObjectLoaderRawInterface &sink, bool verbose) override;
    const char *getName() const override { return "Wexa 'in'-file"; }
    bool isUnlisted() const override { return true; }

private:
    class Load;
};
