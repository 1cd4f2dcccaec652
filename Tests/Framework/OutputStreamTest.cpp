#include "Framework/OutputStream.h"
#include "Framework/PrintfHelper.h"

#include <gtest/gtest.h>

namespace {

struct Lines : kq::chunked_fostream {
    Lines() : chunked_fostream(4, 8) {}
    void outputChunk(const std::string &chunk) override { chunks.push_back(chunk); }

    std::vector<std::string> chunks;
};

} // namespace

TEST(OutputStream, ArrivesInLinesAndChunks)
{
    const struct { const char *text; std::vector<std::string> chunks; } cases[] = {
        {"abcdefghij", {"abcd", "efgh", "ij"}},
        {"a\nb\n", {"a", "", "b"}},
        {"", {""}},
    };
    for (const auto &test : cases) {
        Lines stream;
        stream << test.text << std::flush;
        EXPECT_EQ(stream.chunks, test.chunks) << test.text;
    }
}

TEST(PrintfHelper, CollectsTextAndCutsWhatIsTooLong)
{
    zq::ZqPrintfHelper formatter;
    formatter.printf("%d", 1);
    EXPECT_STREQ(formatter.printf("-%s", "two"), "1-two");
    formatter.clear();
    EXPECT_EQ(std::string(formatter.printf("%*d", 0x500000, 1)).size(), 0x440000);
}
