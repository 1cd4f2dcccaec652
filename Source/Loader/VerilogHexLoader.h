#pragma once

#include "Loader/ObjectLoader.h"

// Loads memory images in the format that Verilog test benches read: hexadecimal words, "@" with the number of a word, comments.
class ObjectLoaderFormatSpecificLoaderVerilogHexType : public ObjectLoaderFormatSpecificLoader {
public:
    void load(FileInterface &file, ObjectLoaderRawInterface &sink, bool verbose) override;
    const char *getName() const override { return "Verilog-Hex"; }
};
