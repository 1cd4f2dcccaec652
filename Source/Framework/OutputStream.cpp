#include "Framework/OutputStream.h"

#include <utility>

namespace kq {

fsstreambuf::int_type fsstreambuf::overflow(int_type character)
{
    if (!traits_type::eq_int_type(character, traits_type::eof()))
        text.push_back(traits_type::to_char_type(character));
    return character;
}

std::streamsize fsstreambuf::xsputn(const char *characters, std::streamsize count)
{
    text.append(characters, count);
    return count;
}

int fsstreambuf::sync()
{
    // Emptied first: the receiver may throw, or write to this very stream.
    std::string flushed = std::exchange(text, {});
    if (trimNewlines)
        while (!flushed.empty() && (flushed.back() == '\n' || flushed.back() == '\0'))
            flushed.pop_back();
    output(flushed);
    if (text.empty()) {
        flushed.clear();
        text.swap(flushed);
    }
    return 0;
}

void chunked_fostream::output(const std::string &text)
{
    if (chunkSize == 0)
        return outputChunk(text);
    std::string chunk;
    for (std::size_t i = 0; i < text.size(); ++i) {
        if (text[i] == '\n') {
            outputChunk(std::exchange(chunk, {}));
            continue;
        }
        if (chunk.size() == chunkSize)
            outputChunk(std::exchange(chunk, {}));
        chunk.push_back(text[i]);
        // At the end of a line, its text is passed on here; the newline then gives an empty chunk.
        if (i + 1 < text.size() && text[i + 1] == '\n')
            outputChunk(std::exchange(chunk, {}));
    }
    outputChunk(chunk);
}

} // namespace kq
