#pragma once

#include "Debug/External/DebugWindow.h"

#include <array>
#include <cstdint>
#include <functional>
#include <optional>
#include <utility>
#include <vector>

namespace cp {
class SerializationInterface;
}
namespace kq {
class ParameterMap;
}

// Lists debug units by their distances from this table, so that debuggers find them. In tables of class 9, debuggers can also switch on
// power domains; those of class 1 can only be read.
class DebugRomTable final : public DebugWindow {
public:
    struct Identity {
        bool isClass9 = false;
        std::uint64_t peripheralId = 0;
        std::uint32_t deviceId = 0; // only in class 9; if one of the lowest four bits is set, entries have 64 bits

        // Reads the parameters "ROMDEVID" and "ROMPIDR". If that is 0, "part_number" (or usualPart), "revision" and others make it up.
        static Identity read(bool isClass9, const kq::ParameterMap &parameters, std::uint64_t usualPart = 0);
    };

    explicit DebugRomTable(const Identity &identity);

    bool hasWideEntries() const { return identity.isClass9 && identity.deviceId & 15; }
    // Called when a debugger requests power for a unit, or withdraws its request.
    using PowerRequest = std::function<void()>;
    // Adds an entry, unless the table is full.
    void add(std::int64_t distance, bool isPresent, std::optional<unsigned> powerDomain = {}, PowerRequest request = {});
    // The unit of the last entry may be added later: then isPresent tells whether it exists.
    void expectUnit(std::function<bool()> isPresent);
    // A bit for each power domain that this table switches. They are on at first.
    void setPowerDomains(std::uint32_t domains) { present = powered = domains; }
    bool isPowerRequested(unsigned domain) const { return requested >> domain & 1; }
    void serialize(cp::SerializationInterface &serializer);

    bool read(std::uint32_t offset, unsigned bytes, std::uint64_t &value, const qx::RegisterAccess &access) override;
    bool write(std::uint32_t offset, unsigned bytes, std::uint64_t value, const qx::RegisterAccess &access) override;

    // --- For the table of registers
    std::uint64_t readEntry(unsigned number) const;
    std::uint64_t readControl(unsigned domain) const { return (present >> domain & 1) | (requested >> domain & 1) << 1; }
    void writeControl(std::uint64_t value, unsigned domain);
    std::uint64_t readPower(unsigned domain) const { return powered >> domain & 1; }
    std::uint64_t readPeripheralId(unsigned byte) const { return identity.peripheralId >> 8 * byte & 0xFF; }
    std::uint64_t readComponentId(unsigned byte) const { return (identity.isClass9 ? 0xB105900D : 0xB105100D) >> 8 * byte & 0xFF; }
    // Whether the reader finds memory on the same bus: software does, an external debugger only finds debug units.
    std::uint64_t readMemoryType(const qx::RegisterAccess &access) const { return access.requester == System; }

    const Identity identity;

private:
    static constexpr std::size_t maxEntries = 128; // of 32 bits; one of 64 bits takes two

    std::vector<std::uint32_t> entries;
    std::vector<std::pair<std::size_t, std::function<bool()>>> expectedUnits; // by entry
    std::uint32_t present = 0, requested = 0, powered = 0; // power domains
    std::vector<std::pair<unsigned, PowerRequest>> requests; // by domain
    qx::RegisterFrame<DebugRomTable> frame;
};
