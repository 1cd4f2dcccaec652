/*
 * Keeps a directory of debug units as encoded 32-bit words, which readEntry() serves through a
 * register frame; numbers past the end read as zero. One row table serves both classes, with
 * predicates that leave out the rows of the other class. For power, three masks hold a bit per
 * domain: setPowerDomains() tells which exist, and writeControl() updates what is requested and
 * powered, then runs the callbacks that add() stored.
 */
#include "Debug/External/DebugRomTable.h"

#include "Framework/ParameterMap.h"
#include "Framework/SerializationInterface.h"

// A table of registers that tells debuggers on the debug bus where the debug units are, and lets them request power.

namespace {

using Table = DebugRomTable;
using qx::constant, qx::get, qx::set;

bool isClass9(const Table &table, unsigned) { return table.identity.isClass9; }
bool isClass1(const Table &table, unsigned) { return !table.identity.isClass9; }

constexpr qx::FrameRow<Table> rows[] = {
    {0x000, "ROMENTRY#", get<&Table::readEntry>, nullptr, {.count = 128}},
    {0xA00, "DBGPCR#", get<&Table::readControl>, set<&Table::writeControl>, {.count = 32, .exists = isClass9}},
    {0xA80, "DBGPSR#", get<&Table::readPower>, nullptr, {.count = 32, .exists = isClass9}},
    {0xC00, "PRIDR0", constant<1>, nullptr, {.exists = isClass9}},
    {0xFBC, "DEVARCH", constant<0x47700AF7>, nullptr, {.exists = isClass9}},
    {0xFC8, "DEVID", [](auto &table, const qx::RegisterAccess &) -> std::uint64_t { return table.identity.deviceId; }, nullptr, {.exists = isClass9}},
    {0xFCC, "MEMTYPE", get<&Table::readMemoryType>, nullptr, {.exists = isClass1}},
    {0xFD0, "PIDR#", get<&Table::readPeripheralId>, nullptr, {.count = 4, .first = 4}},
    {0xFE0, "PIDR#", get<&Table::readPeripheralId>, nullptr, {.count = 4}},
    {0xFF0, "CIDR#", get<&Table::readComponentId>, nullptr, {.count = 4}},
};

}

DebugRomTable::Identity DebugRomTable::Identity::read(bool isClass9, const kq::ParameterMap &parameters, std::uint64_t usualPart)
{
    // Part number 0x4E4 and revision 2, with the other parameters 0, give 0x4'002B'B4E4, which
    // PIDR0 to PIDR4 show as E4, B4, 2B, 00 and 04.
    constexpr std::uint64_t designer = 0x4'000B'B000;
    const std::uint64_t composed = designer | parameters.findNumber("manufacturer_revision_number") << 28 | parameters.findNumber("customer_modified") << 24
                                   | parameters.findNumber("revision") << 20 | parameters.findNumber("part_number", usualPart);
    const std::uint64_t whole = parameters.findNumber("ROMPIDR");
    return {isClass9, whole ? whole : composed, parameters.findNumber("ROMDEVID", 0u)};
}

DebugRomTable::DebugRomTable(const Identity &identity)
    : identity(identity)
    , frame(*this, rows)
{
}

static constexpr std::uint32_t present32 = 3;

void DebugRomTable::expectUnit(std::function<bool()> isPresent)
{
    // Needs an earlier add(), as it points at the low word of the last entry: after three wide
    // entries that is 6 - 2 = 4. Add the unit as absent, because readEntry() can set presence but
    // not take it away.
    expectedUnits.emplace_back(entries.size() - (hasWideEntries() ? 2 : 1), std::move(isPresent));
}

std::uint64_t DebugRomTable::readEntry(unsigned number) const
{
    if (number >= entries.size())
        return 0;
    std::uint32_t presence = 0;
    for (const auto &[entry, isPresent] : expectedUnits)
        presence |= entry == number && isPresent() ? present32 : 0;
    return entries[number] | presence;
}

void DebugRomTable::add(std::int64_t distance, bool isPresent, std::optional<unsigned> powerDomain, PowerRequest request)
{
    constexpr std::uint32_t absent32 = 2, hasPowerDomain = 4;
    // Wide entries keep the size even, so one free word here means two.
    if (entries.size() >= maxEntries)
        return;
    // The low 12 bits make room for flags. A present unit at 0x10000 in power domain 2 becomes
    // 0x10027; one at -0x1000 without a domain becomes 0xFFFFF003, followed by 0xFFFFFFFF if
    // entries are wide.
    auto value = static_cast<std::uint64_t>(distance) & ~std::uint64_t{0xFFF};
    if (powerDomain) {
        value |= *powerDomain << 4 | hasPowerDomain;
        if (request)
            requests.emplace_back(*powerDomain, std::move(request));
    }
    value |= isPresent ? present32 : identity.isClass9 ? 0 : absent32;
    entries.push_back(static_cast<std::uint32_t>(value));
    if (hasWideEntries())
        entries.push_back(static_cast<std::uint32_t>(value >> 32));
}

void DebugRomTable::serialize(cp::SerializationInterface &serializer)
{
    // setPowerDomains() overwrites the powered mask, so it has to run before a saved state is
    // loaded.
    serializer.field("requested_power", &requested);
    serializer.field("powered", &powered);
}

// All power domains are on at first. Once a debugger has written a domain's control, the domain is on while power is requested.
void DebugRomTable::writeControl(std::uint64_t value, unsigned domain)
{
    // For a domain that doesn't exist the bit is 0, so the masks stay as they are and no callback
    // runs. The masks change before the callbacks, which get no arguments and may ask
    // isPowerRequested().
    const std::uint32_t bit = 1u << domain & present;
    requested = value & 2 ? requested | bit : requested & ~bit;
    powered = (powered & ~bit) | (requested & bit);
    for (const auto &[itsDomain, request] : requests)
        if (itsDomain == domain && bit)
            request();
}

bool DebugRomTable::read(std::uint32_t offset, unsigned bytes, std::uint64_t &value, const qx::RegisterAccess &access)
{
    return frame.read(offset, bytes, value, access);
}

bool DebugRomTable::write(std::uint32_t offset, unsigned bytes, std::uint64_t value, const qx::RegisterAccess &access)
{
    constexpr std::uint32_t firstControl = 0xA00, lastControl = 0xA7C, ignored = 0xF00;
    const bool isControl = offset >= firstControl && offset <= lastControl;
    // Class 1 refuses all writes. In class 9, aligned words from 0xF00 on are accepted without
    // effect; below that, only the controls can be written.
    if (!identity.isClass9 || bytes != 4 || offset % 4 || (!isControl && offset < ignored))
        return false;
    return !isControl || frame.write(offset, bytes, value, access);
}
