/*
 * Keeps two maps over tables in memory: bytes of pending bits by their offset, and property bytes
 * by message id. The setters of the two tables say where these are, so they have to come before
 * setEnabled(true), which drops the cached properties and reads the pending bits. From then on
 * setPending() changes the copy; with configuration.cachesProperties memory learns of it through
 * writeBack(), otherwise at once. An access that memory refuses is told to both the monitor and
 * report, and a value that couldn't be read counts as 0.
 */
#include "GIC/LPITableHandler.h"

#include "GIC/Configuration.h"
#include "GIC/ErrorRecords.h"
#include "GIC/UnitMonitor.h"

#include <algorithm>

// Reads the tables that software keeps in memory for messages of devices (LPIs): their properties, and which of them are pending.

namespace GICv3 {

namespace {

// The masks keep bits 12 to 51 and 16 to 51 of the registers, so the tables start at multiples of
// 4 KB and 64 KB.
constexpr std::uint64_t propertiesAddress = 0xFFFFFFFFFF000, pendingAddress = 0xFFFFFFFFF0000;
constexpr std::uint64_t tableIsEmpty = 1ull << 62; // GICR_PENDBASER.PTZ, which software writes, but always reads as 0

}

void LPITableHandler::reset()
{
    enabled = false;
    propertiesTable = pendingTable = 0;
    pending.clear();
    known.clear();
}

unsigned LPITableHandler::idBits() const
{
    // The register's low five bits hold the number of id bits minus one: 15 means 16 bits, so ids
    // end at 65535 unless the configuration allows fewer.
    return std::min(configuration.idBits, static_cast<unsigned>(propertiesTable & 31) + 1);
}

void LPITableHandler::setPropertiesTable(std::uint64_t value, const qx::MemoryAttributes &attributes)
{
    propertiesTable = value;
    propertiesAttributes = attributes;
    // What is cached came from the old table.
    known.clear();
}

void LPITableHandler::setPendingTable(std::uint64_t value, const qx::MemoryAttributes &attributes)
{
    pendingTable = value;
    pendingAttributes = attributes;
}

void LPITableHandler::setEnabled(bool on)
{
    enabled = on;
    // Switching off leaves the pending bits alone; storing them takes a separate call of
    // writeBack().
    if (on) {
        known.clear();
        readPendingTable();
    }
}

void LPITableHandler::readPendingTable()
{
    pending.clear();
    // Software's promise that the table is empty holds for one reading only: later, pending messages may have been written there.
    const bool isEmpty = pendingTable & tableIsEmpty;
    pendingTable &= ~tableIsEmpty;
    if (isEmpty || !isInRange(firstMessage))
        return;
    const std::uint64_t base = pendingTable & pendingAddress;
    // Each read covers 64 messages in 8 bytes. This table counts from id 0, so message 8192 has
    // its bit at offset 1024.
    for (std::uint32_t id = firstMessage; isInRange(id); id += 64) {
        const auto read = memory.read<std::uint64_t>(base + id / 8, pendingAttributes);
        if (!read)
            reportUnreachablePendingTable(true, id / 8);
        const std::uint64_t bits = read.value_or(0);
        // The lowest byte of the word belongs to the lowest offset. If the word at offset 1024 is
        // 0x0300, only pending[1025] = 3 is stored, which means messages 8200 and 8201.
        for (unsigned byte = 0; byte < 8; ++byte)
            if (const auto value = static_cast<std::uint8_t>(bits >> 8 * byte))
                pending[id / 8 + byte] = value;
    }
}

void LPITableHandler::writeBack()
{
    for (const auto &[byte, value] : pending)
        writePendingByte(byte, value);
    // Bytes that became 0 can go only after the loop, since memory may still have had their old
    // bits. The others stay, so isPending() works as before.
    std::erase_if(pending, [](const auto &entry) { return entry.second == 0; });
}

void LPITableHandler::writeBack(std::uint32_t id)
{
    // The byte is shared by eight messages, so the bits of the neighbours are written along with
    // this one.
    if (const auto byte = pending.find(id / 8); enabled && configuration.cachesProperties && byte != pending.end())
        writePendingByte(byte->first, byte->second);
}

void LPITableHandler::writePendingByte(std::uint32_t byte, std::uint8_t value) const
{
    if (!memory.write((pendingTable & pendingAddress) + byte, value, pendingAttributes))
        reportUnreachablePendingTable(false, byte);
}

// Reports that memory has refused to read or write a byte of the pending table.
void LPITableHandler::reportUnreachablePendingTable(bool isRead, std::uint32_t byte) const
{
    monitor.fire(UnitEvent::PendingTableUnreachable, isRead, (pendingTable & pendingAddress) + byte);
    // Names the first message of the byte: offset 1024 gives 8192. After a refused read it stands
    // for all 64 messages of the word.
    report(isRead ? SoftwareError::PendingTableUnreadable : SoftwareError::PendingTableUnwritable, byte * 8);
}

void LPITableHandler::setPending(std::uint32_t id, bool value)
{
    const bool isChange = isPending(id) != value;
    if (configuration.cachesProperties)
        monitor.fire(isChange ? UnitEvent::MessageChanged : UnitEvent::MessageUnchanged, id, value);
    if (!isChange)
        return;
    std::uint8_t &byte = pending[id / 8];
    // Flipping is enough, as the bit is known to differ. Message 8195 is bit 3 of byte 1024. A new
    // entry starts as 0.
    byte ^= 1 << id % 8;
    if (!configuration.cachesProperties)
        writePendingByte(id / 8, byte);
}

bool LPITableHandler::isPending(std::uint32_t id) const
{
    const auto byte = pending.find(id / 8);
    return byte != pending.end() && byte->second >> id % 8 & 1;
}

std::vector<std::uint32_t> LPITableHandler::allPending() const
{
    // The ids come out in ascending order, because the map is sorted by offset and bits are taken
    // from the lowest.
    std::vector<std::uint32_t> all;
    for (const auto &[byte, value] : pending)
        for (unsigned bit = 0; bit < 8; ++bit)
            if (value >> bit & 1)
                all.push_back(byte * 8 + bit);
    return all;
}

std::uint8_t LPITableHandler::loadProperties(std::uint32_t id)
{
    // Unlike the pending table, this one begins with the first message and has a byte for each.
    const std::uint64_t address = (propertiesTable & propertiesAddress) + id - firstMessage;
    const auto value = memory.read<std::uint8_t>(address, propertiesAttributes);
    if (!value) {
        monitor.fire(UnitEvent::PropertiesUnreadable, id, address);
        report(SoftwareError::PropertiesUnreadable, id);
    }
    // A byte that can't be read makes the message disabled, with priority 0.
    return value.value_or(0);
}

LPITableHandler::Properties LPITableHandler::readProperties(std::uint32_t id)
{
    if (!configuration.cachesProperties)
        return readMemory(id);
    const auto [entry, isNew] = known.try_emplace(id);
    if (isNew) {
        entry->second = loadProperties(id);
        if (configuration.tracesAllProperties && entry->second & 1)
            monitor.fire(UnitEvent::PropertiesKept, id, entry->second & 0xFC);
    } else if (configuration.checksProperties) {
        // Memory is read again only to compare: the cached value is still returned, until software
        // has it reloaded.
        if (const std::uint8_t now = loadProperties(id); now != entry->second)
            monitor.fire(UnitEvent::PropertiesOutdated, id, now, entry->second);
    }
    return split(entry->second);
}

void LPITableHandler::reloadProperties(std::uint32_t id, bool isTraced)
{
    if (!configuration.cachesProperties)
        return;
    // Taking the entry out makes readProperties() load the byte anew, while the old one stays at
    // hand for the comparison below.
    const auto old = known.extract(id);
    const Properties now = readProperties(id);
    // With tracesAllProperties, readProperties() has already reported an enabled message, and a
    // second event would be a duplicate.
    if (now.isEnabled && isTraced && !configuration.tracesAllProperties)
        monitor.fire(UnitEvent::PropertiesKept, id, now.priority);
    else if (!now.isEnabled && old && old.mapped() & 1 && (isTraced || configuration.tracesAllProperties))
        monitor.fire(UnitEvent::PropertiesForgotten, id);
}

}
