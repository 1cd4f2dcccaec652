#pragma once

#include "Loader/ObjectLoader.h"

#include <set>

// Loads Motorola S-records.
class ObjectLoaderFormatSpecificLoaderSRecType : public ObjectLoaderFormatSpecificLoader {
public:
    void load(FileInterface &file, ObjectLoaderRawInterface &sink, bool verbose) override;
    const char *getName() const override { return "S-Record"; }
    void setLoaderParameter(const std::string &name, const std::string &value) override;

private:
    class Load;

    // Appends the lowest number that gives a name which this loader hasn't made before. Names that files give to sections can repeat.
    std::string makeUniqueSectionName(const std::string &base);

    // Which records start a new section.
    bool newSectionOnS0 = true;
    bool sectionNameInS0 = true;
    bool newSectionOnS5 = false;
    bool newSectionOnS789 = false;
    std::set<std::string> generatedNames; // of all files that this loader has loaded
};
