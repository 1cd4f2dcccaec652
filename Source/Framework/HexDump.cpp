#include "Framework/HexDump.h"

namespace kq {

std::ostream &hexDump(std::ostream &stream, const void *data, std::size_t count, const char *linePrefix, ByteOrder order)
{
    static constexpr char digits[] = "0123456789abcdef";
    const auto *bytes = static_cast<const unsigned char *>(data);
    for (std::size_t i = 0; i < count; ++i) {
        if (i && i % 16 == 0)
            stream << '\n' << linePrefix;
        const unsigned char byte = bytes[order == ByteOrder::Forwards ? i : count - 1 - i];
        stream << ' ' << digits[byte >> 4] << digits[byte & 15];
    }
    return stream;
}

} // namespace kq
