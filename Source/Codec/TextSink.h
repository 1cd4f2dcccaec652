#pragma once

#include <cstddef>
#include <string_view>

// Writes text to a caller's buffer. What doesn't fit is cut off, but counts in the length.
class TextSink {
public:
    TextSink(char *buffer, std::size_t size)
        : buffer(buffer)
        , size(size)
    {
    }

    void append(char character)
    {
        if (length < size)
            buffer[length] = character;
        length++;
    }
    void append(std::string_view text)
    {
        for (char character : text)
            append(character);
    }
    void clear() { length = 0; }
    std::size_t column() const { return length; }

    // Returns the length of the whole text.
    std::size_t terminate()
    {
        if (size)
            buffer[length < size ? length : size - 1] = 0;
        return length;
    }

private:
    char *buffer;
    std::size_t size;
    std::size_t length = 0;
};
