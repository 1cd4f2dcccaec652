// Writes JSON as text: JSONStreamWriter any values, JSONCheckpointWriter the documents of checkpoints.

#include "Debug/Checkpoint/JSONStreamWriter.h"

#include <cstdio>
#include <cstring>
#include <ostream>

namespace kq {

JSONStreamWriter::JSONStreamWriter(bool hex, bool pretty)
    : hex(hex)
    , pretty(pretty)
{
}

void JSONStreamWriter::breakLine(std::ostream &stream) const
{
    if (pretty)
        stream << '\n' << std::string(4 * depth, ' ');
}

void JSONStreamWriter::writeString(std::ostream &stream, const std::string &text)
{
    constexpr const char *named = "\b\t\n\f\r", *names = "btnfr";
    stream << '"';
    for (const char character : text) {
        const auto byte = static_cast<unsigned char>(character);
        if (character == '\\' || character == '"') {
            stream << '\\' << character;
        } else if (byte >= 0x20 && byte < 0x7F) {
            stream << character;
        } else if (const char *place = byte ? std::strchr(named, character) : nullptr) {
            stream << '\\' << names[place - named];
        } else {
            char code[8];
            std::snprintf(code, sizeof code, "\\u%04x", byte);
            stream << code;
        }
    }
    stream << '"';
}

std::ostream &JSONStreamWriter::write(std::ostream &stream, const JSONValue &value)
{
    const auto flags = stream.flags();
    switch (value.kind()) {
    case JSONValue::String:
        writeString(stream, value.asString());
        break;
    case JSONValue::NonNegativeInteger:
        if (hex)
            stream << "0x" << std::hex;
        stream << value.asInteger<std::uint64_t>();
        break;
    case JSONValue::NegativeInteger:
        stream << value.asInteger<std::int64_t>();
        break;
    case JSONValue::FloatingPoint:
        stream << value.asDouble();
        break;
    case JSONValue::ObjectKind: {
        Members members;
        for (const auto &member : value.members())
            members.push_back(&member);
        writeObject(stream, members, pretty ? " : " : ":");
        break;
    }
    case JSONValue::ArrayKind: {
        const char *separator = "";
        stream << '[';
        for (const JSONValue &element : value.elements()) {
            stream << separator;
            write(stream, element);
            separator = pretty ? ", " : ",";
        }
        stream << ']';
        break;
    }
    case JSONValue::True:
        stream << "true";
        break;
    case JSONValue::False:
        stream << "false";
        break;
    case JSONValue::Null:
        stream << "null";
        break;
    }
    stream.flags(flags);
    return stream;
}

void JSONStreamWriter::writeObject(std::ostream &stream, const Members &members, const char *colon)
{
    stream << '{';
    ++depth;
    const char *separator = "";
    for (const auto *member : members) {
        stream << separator;
        breakLine(stream);
        stream << '"' << member->first << '"' << colon;
        write(stream, member->second);
        separator = ",";
    }
    --depth;
    breakLine(stream);
    stream << '}';
}

std::ostream &JSONCheckpointWriter::write(std::ostream &stream, const JSONValue &value)
{
    if (value.kind() != JSONValue::ObjectKind)
        return JSONStreamWriter::write(stream, value);
    constexpr const char *header[] = {"component", "version"};
    const JSONValue::Object &object = value.members();
    Members members;
    for (const char *name : header)
        if (const auto found = object.find(name); found != object.end())
            members.push_back(&*found);
    for (const auto &member : object)
        if (member.first != header[0] && member.first != header[1])
            members.push_back(&member);
    writeObject(stream, members, " : ");
    return stream;
}

} // namespace kq
