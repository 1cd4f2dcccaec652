#pragma once

#include "Loader/ObjectLoader.h"

// Loads memory images as Verilog test benches read them: hexadecimal words, "@" with the number of a word, comments.
class ObjectLoaderFormatSpecificLoaderVerilogHexType : public ObjectLoaderFormatSpecificLoader {
public:
    void load(FileInterface &file, ObjectLoaderRawInterface &sink, bool verbose) override;
    const char *getName() const override { return "Verilog-Hex"; }
};
