#pragma once

#include "Bus/FastAccessInterface.h"
#include "Bus/MappedBusMaster.h"

#include <array>
#include <memory>

namespace qx {

// Which unaligned accesses fault.
enum class AlignmentFaults : std::uint8_t {
    Never,
    Always,
    Window, // those that cross a multiple of 16 bytes
};

template <class A>
class FastInterfaceImpl final : public MemoryAccessFastInterface {
public:
    // With a little-endian peripheral bus the addresses from 0xe0000000 to 0xe00fffff are little-endian in any case.
    FastInterfaceImpl(MappedBusMaster<A> &master, bool bigEndian, bool littleEndianPeripherals, AlignmentFaults faults)
        : master(master), bigEndian(bigEndian), littleEndianPeripherals(littleEndianPeripherals), faults(faults)
    {
    }

    FastAccessStatus read128(std::uint64_t address, void *data, std::uint32_t attributes) override { return read<4>(address, data, attributes); }
    FastAccessStatus read64(std::uint64_t address, void *data, std::uint32_t attributes) override { return read<3>(address, data, attributes); }
    FastAccessStatus read32(std::uint64_t address, void *data, std::uint32_t attributes) override { return read<2>(address, data, attributes); }
    FastAccessStatus read16(std::uint64_t address, void *data, std::uint32_t attributes) override { return read<1>(address, data, attributes); }
    FastAccessStatus read8(std::uint64_t address, void *data, std::uint32_t attributes) override { return read<0>(address, data, attributes); }

    FastAccessStatus write128(std::uint64_t address, const void *data, std::uint32_t attributes) override { return write<4>(address, data, attributes); }
    FastAccessStatus write64(std::uint64_t address, const void *data, std::uint32_t attributes) override { return write<3>(address, data, attributes); }
    FastAccessStatus write32(std::uint64_t address, const void *data, std::uint32_t attributes) override { return write<2>(address, data, attributes); }
    FastAccessStatus write16(std::uint64_t address, const void *data, std::uint32_t attributes) override { return write<1>(address, data, attributes); }
    FastAccessStatus write8(std::uint64_t address, const void *data, std::uint32_t attributes) override { return write<0>(address, data, attributes); }

    bool checkAlignment(std::uint64_t address, std::uint32_t mask, bool isRead) override;

private:
    template <unsigned log2Size> FastAccessStatus read(A address, void *data, std::uint32_t attributes);
    template <unsigned log2Size> FastAccessStatus write(A address, const void *data, std::uint32_t attributes);
    bool isReversed(A address) const { return bigEndian && !(littleEndianPeripherals && address - A{0xe0000000} < 0x100000); }
    bool mayBeUnaligned(A address, std::uint32_t size, bool isRead);

    MappedBusMaster<A> &master;
    const bool bigEndian;
    const bool littleEndianPeripherals;
    const AlignmentFaults faults;
};

extern template class FastInterfaceImpl<std::uint32_t>;
extern template class FastInterfaceImpl<std::uint64_t>;

// The interfaces of one kind of access, for every state that the core's data accesses can be in.
class FastInterfaceTablePair {
public:
    // What the core does with unaligned accesses that aren't plain: exclusive and atomic ones.
    enum class AlignmentMode : std::uint8_t {
        Fault,
        Allow,       // with 32-bit addresses only on M-profile cores
        AllowWithin16,
    };

    template <class A>
    FastInterfaceTablePair(MappedBusMaster<A> &master, bool isPlain, AlignmentMode mode, bool isMProfile);

    // With ignoreAlignment nothing faults.
    MemoryAccessFastInterface &get(bool bigEndian, bool checksAlignment, bool ignoreAlignment) const
    {
        return *interfaces[ignoreAlignment * 4 + checksAlignment * 2 + bigEndian];
    }

private:
    std::array<std::unique_ptr<MemoryAccessFastInterface>, 8> interfaces;
};

} // namespace qx
