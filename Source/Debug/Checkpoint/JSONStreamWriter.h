#pragma once

#include "Framework/JSONValue.h"

#include <iosfwd>
#include <vector>

namespace kq {

// Writes JSON values as text. Members come in the order of their names.
class JSONStreamWriter {
public:
    // Pretty text has a line for each member. "hex" writes integers that aren't negative as 0x1f: an extension of JSON that JSONReader
    // understands.
    JSONStreamWriter(bool hex, bool pretty);
    virtual ~JSONStreamWriter() = default;

    virtual std::ostream &write(std::ostream &stream, const JSONValue &value);

protected:
    using Members = std::vector<const JSONValue::Object::value_type *>;
    void writeObject(std::ostream &stream, const Members &members, const char *colon); // a colon with or without spaces

private:
    void breakLine(std::ostream &stream) const;
    static void writeString(std::ostream &stream, const std::string &text);

    const bool hex, pretty;
    unsigned depth = 0;
};

// Writes the documents of checkpoints: in every object, the members "component" and "version" come first.
class JSONCheckpointWriter final : public JSONStreamWriter {
public:
    using JSONStreamWriter::JSONStreamWriter;

    std::ostream &write(std::ostream &stream, const JSONValue &value) override;
};

} // namespace kq
