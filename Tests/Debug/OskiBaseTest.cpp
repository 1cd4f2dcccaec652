// Tests OskiBase, from which components derive their debug interface, with a unit of the test's own.

#include "Debug/OskiBase.h"
#include "Framework/ComponentTrace.h"

#include <gtest/gtest.h>

#include <cstring>

using namespace zorvane;

namespace {

// The debug interface of a unit that has a name, a buffer of four words and a table of two that is only read.
class UnitView final : public kq::OskiBase {
public:
    static constexpr std::uint64_t bufferStart = 0x10, tableStart = 0x20;

    explicit UnitView(kq::ComponentTrace &trace)
        : OskiBase("unit", nullptr, trace)
    {
        const auto read = [this](std::uint64_t offset, std::uint8_t *data, std::uint32_t size) {
            std::memcpy(data, &buffer[offset], size);
            return OskiStatusOk;
        };
        const auto write = [this](std::uint64_t offset, const std::uint8_t *data, std::uint32_t size) {
            std::memcpy(&buffer[offset], data, size);
            return OskiStatusOk;
        };
        AddMemorySpace({"Words", "", 0xFF, 32, {
            {.name = "Buffer", .description = "", .start = bufferStart, .end = bufferStart + 3, .accessWidths = {2}, .read = read, .write = write},
            {.name = "Table", .description = "", .start = tableStart, .end = tableStart + 1, .access = OskiAccess::ReadOnly, .read = read},
        }});
        nameNumber = AddRegister({
            .name = "NAME",
            .description = "",
            .display = OskiDisplay::Text,
            .functions = std::make_shared<RegisterFunctions>(RegisterFunctions{
                .readText = [this](std::uint32_t, std::string &text) { return text = name, OskiStatusOk; },
                .writeText = [this](std::uint32_t, const std::string &text) { return name = text, OskiStatusOk; },
            }),
        });
    }

    std::uint32_t buffer[4] = {1, 2, 3, 4};
    std::string name;
    std::uint32_t nameNumber;
};

}

TEST(OskiBase, MemoryIsAccessedInWholeUnitsOfABlock)
{
    constexpr std::uint64_t buffer = UnitView::bufferStart, table = UnitView::tableStart;
    const struct {
        const char *rule;
        std::uint64_t address;
        std::uint32_t units, unitSize;
        OskiReturn_t read, written;
        std::uint32_t done; // units of memory that are transferred; a refused write transfers none
    } cases[] = {
        {"single units", buffer, 4, 4, OskiStatusOk, OskiStatusOk, 4},
        {"two at once, as the block allows", buffer, 2, 8, OskiStatusOk, OskiStatusOk, 2},
        {"not three", buffer, 1, 12, OskiStatusArgumentUnsupported, OskiStatusArgumentUnsupported, 0},
        {"no half unit", buffer, 1, 2, OskiStatusArgumentUnsupported, OskiStatusArgumentUnsupported, 0},
        {"up to the end of the block", buffer + 2, 3, 4, OskiStatusOk, OskiStatusError, 2},
        {"none that is partly outside", buffer + 3, 1, 8, OskiStatusOk, OskiStatusError, 0},
        {"nothing between the blocks", buffer + 4, 1, 4, OskiStatusArgumentUnsupported, OskiStatusArgumentUnsupported, 0},
        {"a table isn't written", table, 1, 4, OskiStatusOk, OskiStatusAccessRefused, 1},
    };
    kq::ComponentTrace trace;
    UnitView unit(trace);
    for (const auto &test : cases) {
        std::uint32_t data[4] = {}, done = ~0u;
        auto *const bytes = reinterpret_cast<std::uint8_t *>(data);
        EXPECT_EQ(unit.OskiMemRead({0, 0, test.address}, test.units, test.unitSize, bytes, &done), test.read) << test.rule;
        EXPECT_EQ(done, test.done) << test.rule;
        EXPECT_EQ(unit.OskiMemWrite({0, 0, test.address}, test.units, test.unitSize, bytes, &done), test.written) << test.rule;
        EXPECT_EQ(done, test.written == OskiStatusAccessRefused ? 0 : test.done) << test.rule;
        const std::uint32_t unchanged[] = {1, 2, 3, 4};
        EXPECT_EQ(std::memcmp(unit.buffer, unchanged, sizeof unchanged), 0) << test.rule << ": what was read is written back";
    }
}

// A piece has 16 characters, and "chunk" says which piece of the text it is. One call can transfer several.
TEST(OskiBase, LongTextsGoOverInPieces)
{
    kq::ComponentTrace trace;
    UnitView unit(trace);
    for (const std::string text : {"short", "exactly sixteen.", "one that needs more than a single piece"}) {
        OskiReg_t pieces[3] = {};
        for (std::uint16_t i = 0; i < 3; ++i) {
            pieces[i].number = unit.nameNumber;
            pieces[i].chunk = i;
            if (16u * i <= text.size())
                text.copy(reinterpret_cast<char *>(pieces[i].bytes), 16, 16 * i);
        }
        const std::uint32_t count = text.size() / 16 + 1;
        std::uint32_t done = 0;
        EXPECT_EQ(unit.OskiRegWrite(count, pieces, &done), OskiStatusOk);
        EXPECT_EQ(unit.name, text);
        std::string read;
        EXPECT_EQ(unit.OskiRegRead(3, pieces, &done), OskiStatusOk);
        for (const OskiReg_t &piece : pieces)
            read.append(reinterpret_cast<const char *>(piece.bytes), strnlen(reinterpret_cast<const char *>(piece.bytes), 16));
        EXPECT_EQ(read, text);
    }
}
