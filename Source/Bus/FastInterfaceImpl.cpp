/*
 * Performs loads and stores of single elements through a MappedBusMaster: it picks the aligned or
 * unaligned path, reports alignment faults to the owner of the master, and swaps bytes for
 * big-endian accesses. FastInterfaceTablePair builds one such object for each combination of byte
 * order, alignment check and override, so a change of the core's state only means another choice
 * in get().
 */
#include "Bus/FastInterfaceImpl.h"

#include <algorithm>
#include <type_traits>

namespace qx {

namespace {

FastAccessStatus toFastStatus(PageAccessStatus status)
{
    return status == PageAccessOk ? FastAccessOk : status == PageAccessExclusiveFailed ? FastAccessExclusiveFailed : FastAccessAborted;
}

} // namespace

template <class A>
bool FastInterfaceImpl<A>::mayBeUnaligned(A address, std::uint32_t size, bool isRead)
{
    // An element of 8 bytes at 0x1006 ends at 14 within its 16 bytes and passes; at 0x1009 it
    // would end at 17 and faults.
    if (faults == AlignmentFaults::Never || (faults == AlignmentFaults::Window && (address & 15) + size <= 16))
        return true;
    // The fault is reported here, so callers only have to return FastAccessAborted.
    master.getOwner().reportAlignmentFault(address, isRead);
    return false;
}

template <class A>
template <unsigned log2Size>
FastAccessStatus FastInterfaceImpl<A>::read(A address, void *data, std::uint32_t attributes)
{
    constexpr std::uint32_t size = 1u << log2Size;
    PageAccessStatus status;
    if ((address & (size - 1)) == 0)
        status = master.read(address, data, log2Size, 1, attributes);
    else if (mayBeUnaligned(address, size, true))
        status = master.readUnaligned(address, data, log2Size, 1, attributes);
    else
        return FastAccessAborted;
    auto *bytes = static_cast<std::uint8_t *>(data);
    // Swapped in place, and only after success, since otherwise there is no complete element to
    // swap.
    if (status == PageAccessOk && isReversed(address))
        std::reverse(bytes, bytes + size);
    return toFastStatus(status);
}

template <class A>
template <unsigned log2Size>
FastAccessStatus FastInterfaceImpl<A>::write(A address, const void *data, std::uint32_t attributes)
{
    constexpr std::uint32_t size = 1u << log2Size;
    // The caller's data is const, so the swap needs a copy. It is declared outside the block
    // because "data" points to it until the write returns.
    std::array<std::uint8_t, size> reversed;
    if (isReversed(address)) {
        const auto *bytes = static_cast<const std::uint8_t *>(data);
        std::reverse_copy(bytes, bytes + size, reversed.begin());
        data = reversed.data();
    }
    if ((address & (size - 1)) == 0)
        return toFastStatus(master.write(address, data, log2Size, 1, attributes));
    if (mayBeUnaligned(address, size, false))
        return toFastStatus(master.writeUnaligned(address, data, log2Size, 1, attributes));
    return FastAccessAborted;
}

template <class A>
bool FastInterfaceImpl<A>::checkAlignment(std::uint64_t address, std::uint32_t mask, bool isRead)
{
    // The mask alone decides here, not the alignment rule of the interface: with mask 7, address
    // 0x1004 faults.
    if ((address & mask) == 0)
        return true;
    master.getOwner().reportAlignmentFault(static_cast<A>(address), isRead);
    return false;
}

template class FastInterfaceImpl<std::uint32_t>;
template class FastInterfaceImpl<std::uint64_t>;

template <class A>
FastInterfaceTablePair::FastInterfaceTablePair(MappedBusMaster<A> &master, bool isPlain, AlignmentMode mode, bool isMProfile)
{
    constexpr bool is64 = std::is_same_v<A, std::uint64_t>;
    const auto faultsOf = [&](bool checksAlignment) {
        // The mode concerns only accesses that aren't plain; plain ones depend on the core's
        // alignment check alone.
        if (isPlain)
            return checksAlignment ? AlignmentFaults::Always : AlignmentFaults::Never;
        // M-profile cores are let through even while alignment is checked, 64-bit addresses only
        // while it isn't.
        if (mode == AlignmentMode::Allow && (isMProfile || (is64 && !checksAlignment)))
            return AlignmentFaults::Never;
        // With 32-bit addresses this mode falls through to Always.
        if (mode == AlignmentMode::AllowWithin16 && is64 && !checksAlignment)
            return AlignmentFaults::Window;
        return AlignmentFaults::Always;
    };
    for (std::size_t i = 0; i < interfaces.size(); ++i) {
        // The bits must match the index that get() computes: 5 is big-endian with alignment
        // ignored.
        const bool bigEndian = i & 1, checksAlignment = i & 2, ignoreAlignment = i & 4;
        interfaces[i] = std::make_unique<FastInterfaceImpl<A>>(master, bigEndian, !is64 && isMProfile,
                                                               ignoreAlignment ? AlignmentFaults::Never : faultsOf(checksAlignment));
    }
}

template FastInterfaceTablePair::FastInterfaceTablePair(MappedBusMaster<std::uint32_t> &, bool, AlignmentMode, bool);
template FastInterfaceTablePair::FastInterfaceTablePair(MappedBusMaster<std::uint64_t> &, bool, AlignmentMode, bool);

} // namespace qx
