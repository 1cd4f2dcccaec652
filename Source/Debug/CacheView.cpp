/*
 * Two views take over a cache's debug interface: CacheView with the contents of a modelled cache,
 * and UnmodelledCacheView with only the description and parameters. The registers work through a
 * selection: a write to CACHE_SEL makes select() copy one line into place, tag, address and data,
 * and later reads return that snapshot, even if the line has changed since. The tables and the two
 * memory spaces look into the cache at each request instead. Tables are offered only if a
 * connection is found for the simulation context.
 */
#include "Debug/CacheView.h"

#include "Cache/Cache.h"
#include "Debug/MonitorView.h"
#include "Framework/SimulationContext.h"
#include "Framework/Version.h"

#include <cstring>

// Shows debuggers a cache whose state is modelled: lines by registers, as a table and as memory, and the reservations of its masters.

using namespace nuvio::r0master;
using zorvane::OskiAccess;

CacheView::CacheView(cache::Cache &cache, CacheParameters::Kind kind)
    : OskiBase(cache.getHierarchicalName(), cache.getSimulationContext() ? cache.getSimulationContext()->getHostComponent() : nullptr, cache.getTraces())
    , cache(cache)
    , parameters(cache, kind, getComponentPort())
    , data(cache.getLines().getGeometry().lineLength / sizeof(std::uint64_t))
{
    zorvane::copyText(features.targetName, cache.getName().c_str());
    zorvane::copyText(features.targetVersion, quorinVersion);
    describe(CacheParameters::describe(kind));
    // Without lines there is nothing to select or to read, and the highest index in CACHE_INFO,
    // the number of lines minus one, would make no sense. Reservations are shown in either case.
    if (cache.getLines().size()) {
        addRegisters();
        addMemory();
    }
    addReservationRegisters(*this, cache.reservations, cache.getLines().getGeometry().lineLength);
    addTables();
    // Comes last, when registers, memory and tables are in place, and replaces the interface
    // registered under this name.
    cache.unregisterOskiInterface("");
    cache.registerOskiInterface("", this);
}

// Offers no lines, as the state isn't modelled. The processor is handed to the parameters so that
// a debugger can read the flag and switch modelling on.
UnmodelledCacheView::UnmodelledCacheView(cache::Cache &cache, CacheParameters::Kind kind, CacheSwitch &processor)
    : OskiBase(cache.getHierarchicalName(), cache.getSimulationContext() ? cache.getSimulationContext()->getHostComponent() : nullptr, cache.getTraces())
    , parameters(cache, cache.getLines().getGeometry(), cache.getLatencies(), kind, getComponentPort(), &processor)
{
    zorvane::copyText(features.targetName, cache.getName().c_str());
    zorvane::copyText(features.targetVersion, quorinVersion);
    describe(CacheParameters::describe(kind));
    cache.unregisterOskiInterface("");
    cache.registerOskiInterface("", this);
}

void CacheView::addRegisters()
{
    // One pair of functions serves all these registers. The write function can ignore the id
    // because CACHE_SEL is the only register declared writable.
    const auto functions = std::make_shared<RegisterFunctions>(RegisterFunctions{
        .read = [this](std::uint32_t id, std::uint64_t *value) { return readRegister(id, *value); },
        .write = [this](std::uint32_t, const std::uint64_t *value) { return select(*value); },
    });
    const auto add = [&](const std::string &name, const char *description, std::uint32_t id) {
        return AddRegister({.name = name, .description = description, .groups = "INFO", .id = id, .width = 64,
                            .access = id == Selection ? OskiAccess::ReadWrite : OskiAccess::ReadOnly, .functions = functions});
    };
    const auto addFields = [&](std::uint32_t reg, std::initializer_list<RegisterField> fields) {
        for (const RegisterField &field : fields)
            AddRegisterField(reg, field);
    };
    addFields(add("CACHE_INFO", "Basic attributes of the cache model", Info),
              {{"CACHE_INFO_MAX_INDEX", "The maximum index of the cache model", 0, 60, ""}});
    addFields(add("CACHE_SEL", "Cache Selection Register", Selection), {
        {"CACHE_SEL_INDEX", "Internal cache index", 0, 60, ""},
        {"CACHE_SEL_METHOD", "Cache selection method", 60, 4, "ByIndex,BySetWay"},
    });
    addFields(add("CACHE_RET_INDEX", "Returned the index of set and way", Place), {
        {"CACHE_RET_SET", "The index of set", 0, 32, ""},
        {"CACHE_RET_WAY", "The index of way", 32, 32, ""},
    });
    // Each field gives its lowest bit and its width, and these must match the shifts with which
    // select() builds the tag. The shareability, for example, takes bits 57 and 58.
    addFields(add("CACHE_RET_TAG", "Returned cache attribute register", Tag), {
        {"CACHE_RET_LINE_SIZE", "Cache line size in bytes", 0, 8, ""},
        {"CACHE_RET_NS", "Non-secure", 56, 1, ""},
        {"CACHE_RET_SHARED", "Shared (NonShared, InnerShared, OuterShared)", 57, 2, ""},
        {"CACHE_RET_DIRTY", "Cache line dirty", 59, 1, ""},
        {"CACHE_RET_PAS1", "PAS[1]", 62, 1, ""},
        {"CACHE_RET_VALID", "Return valid bit", 63, 1, ""},
    });
    add("CACHE_RET_PADDR", "Returned cache PADDR", Address);
    // One register for every eight bytes of a line, so a line of 64 bytes gives CACHE_RET_DATA_0
    // to CACHE_RET_DATA_7. The ids from Data upwards belong to these words, so no other register
    // may have an id in that range.
    for (std::uint32_t word = 0; word < data.size(); ++word)
        add("CACHE_RET_DATA_" + std::to_string(word), "Cache line data return", Data + word);
}

// --- Tables

void CacheView::addTables()
{
    const auto connection = findConnection(cache.getSimulationContext());
    if (!connection)
        return;
    // Must exist before the tables, which are built on it at the end of this function.
    instance = std::make_unique<NuvioInstance>(*connection, "component." + cache.getHierarchicalName());
    instance->setProperty("componentName", "QXCache");

    constexpr const char *number = "NumberU64", *boolean = "Boolean";
    // Turns a function that describes one row into one that delivers a range of rows. The whole
    // range is collected within a single inSimulation() call rather than one call per row.
    const auto rowsFrom = [this](NuvioValue::Object (CacheView::*describe)(std::uint64_t)) {
        return [this, describe](std::uint64_t first, std::uint64_t count) {
            std::vector<NuvioValue::Object> rows;
            inSimulation([&] {
                for (std::uint64_t row = first; row < first + count; ++row)
                    rows.push_back((this->*describe)(row));
                return zorvane::OskiStatusOk;
            });
            return rows;
        };
    };
    std::vector<NuvioTable> offered;
    // The number of rows is fixed here, when the table is offered; only the contents of the rows
    // are looked up later.
    if (const std::uint32_t lines = cache.getLines().size())
        offered.push_back({"Cache Content", "Table view for the cache content",
                           {{"Set", number, 64}, {"Way", number, 64}, {"Valid", boolean, 1}, {"Dirty", boolean, 1}, {"Shared", number, 2}, {"NS", boolean, 1}, {"PAS", number, 2},
                            {"PAddr", number, 64}, {"Data", "NumberU64[]", cache.getLines().getGeometry().lineLength * 8}},
                           lines, rowsFrom(&CacheView::describeLine)});
    if (!cache.reservations.empty())
        offered.push_back({"Cache global monitor", "Table view for the cache global monitor's architectural state",
                           {{"Master ID", number, 64}, {"State", boolean, 1}, {"Address", number, 64}, {"Secure State", boolean, 1}, {"PAS", number, 2}, {"Extent", number, 64}},
                           cache.reservations.size(), rowsFrom(&CacheView::describeReservation)});
    tables.emplace(*instance, std::move(offered));
}

// Rows count the ways of a set before moving to the next set, as selection by index does. With 4
// ways, row 9 is way 1 of set 2.
NuvioValue::Object CacheView::describeLine(std::uint64_t index)
{
    cache::LineStore &lines = cache.getLines();
    const cache::Line &line = lines[static_cast<std::uint32_t>(index)];
    const std::uint32_t ways = lines.getGeometry().ways;
    const std::uint8_t *const bytes = lines.dataOf(line);
    return {{"Set", index / ways}, {"Way", index % ways}, {"Valid", line.isValid}, {"Dirty", line.isDirty}, {"Shared", line.shareability() / qx::MemoryAttributes::InnerShareable},
            {"NS", line.address.isNonSecure()}, {"PAS", line.address.space()}, {"PAddr", line.address.address()},
            {"Data", NuvioValue::Words(bytes, bytes + lines.getGeometry().lineLength)}};
}

NuvioValue::Object CacheView::describeReservation(std::uint64_t index)
{
    const std::uint32_t lineLength = cache.getLines().getGeometry().lineLength;
    // Each entry is called to get its present state. The address is shown rounded down to the
    // start of its line, so 0x1234 becomes 0x1200 with lines of 64 bytes, and a monitor that isn't
    // held has an extent of 0.
    const auto [masterId, address, isHeld] = cache.reservations[index]();
    return {{"Master ID", masterId}, {"State", isHeld}, {"Address", address.alignedTo(lineLength).address()}, {"Secure State", address.isNonSecure()},
            {"PAS", address.space()}, {"Extent", isHeld ? lineLength : 0}};
}

void CacheView::addMemory()
{
    // Debuggers see one space per security state. Each read function keeps its own copy of
    // nonSecure, so the same address can lead to different lines in the two spaces.
    for (const bool nonSecure : {true, false}) {
        const std::string contents = "Cache contents", name = cache.getHierarchicalName() + '.' + contents + (nonSecure ? "-NS" : "-S");
        const std::string description = (nonSecure ? "Non-Secure: " : "Secure: ") + contents;
        // The highest address of 56 bits, 0xFFFFFFFFFFFFFF.
        constexpr std::uint64_t last = (std::uint64_t{1} << 56) - 1;
        const auto read = [this, nonSecure](std::uint64_t address, std::uint8_t *data, std::uint32_t size) {
            return readContents({address, nonSecure, false}, data, size);
        };
        AddMemorySpace({.name = name, .description = description, .maxAddress = last, .blocks = {
            {.name = "Mem", .description = description, .start = 0, .end = last, .access = OskiAccess::ReadOnly, .accessWidths = {1, 2, 4, 8}, .read = read},
        }});
    }
}

// Apart from CACHE_INFO, the values come from the last selection and not from the cache. An id
// that isn't listed counts as a data word, numbered from Data.
CacheView::Status CacheView::readRegister(std::uint32_t id, std::uint64_t &value) const
{
    switch (id) {
    case Info: value = cache.getLines().size() - 1; break;
    case Selection: value = selection; break;
    case Place: value = place; break;
    case Tag: value = tag; break;
    case Address: value = address; break;
    default: value = data.at(id - Data);
    }
    return zorvane::OskiStatusOk;
}

// Selects a line by its index, which counts all ways of a set before the next set, or by set and way, in the format of the Place register.
CacheView::Status CacheView::select(std::uint64_t value)
{
    cache::LineStore &lines = cache.getLines();
    // The top four bits hold the method. With 4 ways, index 9 selects set 2, way 1; by set and way
    // the same line is 0x1000000100000002, with method 1 at bit 60, way 1 at bit 32 and set 2 in
    // the low half.
    const std::uint32_t ways = lines.getGeometry().ways, low = static_cast<std::uint32_t>(value), method = value >> 60;
    // Stored before the checks, so CACHE_SEL reads back what was written even if the selection
    // fails.
    selection = value;
    if (method > 1)
        return zorvane::OskiStatusUnknownCommand;
    // Clears the valid bit in case no line is found, since place, address and data then still hold
    // the previous line. An unknown method has already returned and leaves the tag as it was.
    tag = 0;
    const cache::Line *const line = method ? lines.at(low, value >> 32 & 0xFFF'FFFF) : lines.at(low / ways, low % ways);
    if (!line)
        return zorvane::OskiStatusBadArgument;
    const std::uint32_t index = lines.indexOf(*line);
    const std::uint64_t space = line->address.space();
    const std::uint64_t shareability = !line->isShareable() ? 0 : line->shareability() == qx::MemoryAttributes::InnerShareable ? 1 : 2;
    place = index / ways | std::uint64_t{index % ways} << 32;
    // The two bits of the space are split, bit 0 to bit 56 and bit 1 to bit 62. A valid, clean,
    // inner shareable line of 64 bytes in space 1 gives 0x8300000000000040.
    tag = (lines.getGeometry().lineLength & 0xFF) | (space & 1) << 56 | shareability << 57 | std::uint64_t{line->isDirty} << 59 | space >> 1 << 62
          | std::uint64_t{line->isValid} << 63;
    address = line->address.address();
    std::memcpy(data.data(), lines.dataOf(*line), data.size() * sizeof data[0]);
    return zorvane::OskiStatusOk;
}

CacheView::Status CacheView::readContents(cache::SpaceAddress address, std::uint8_t *data, std::uint32_t size)
{
    cache::LineStore &lines = cache.getLines();
    const cache::Line *const line = lines.find(address);
    const std::uint64_t offset = address.address() % lines.getGeometry().lineLength;
    // A read has to stay within one line: 8 bytes at offset 60 of a 64-byte line would end at 68
    // and are refused. For an address without a line the read fails too, and the caller's buffer
    // is left untouched.
    if (!line || offset + size > lines.getGeometry().lineLength)
        return zorvane::OskiStatusError;
    std::memcpy(data, lines.dataOf(*line) + offset, size);
    return zorvane::OskiStatusOk;
}
