#include "Bus/TransactionAttributes.h"

#include <array>
#include <bit>
#include <iomanip>
#include <ostream>

namespace qx {

namespace {

// Prints hexadecimal numbers and leaves the stream's format as it was.
class Hexadecimal {
public:
    Hexadecimal(std::uint64_t value, int width = 0) : value(value), width(width) {}

    friend std::ostream &operator<<(std::ostream &stream, const Hexadecimal &number)
    {
        const auto flags = stream.flags();
        const char fill = stream.fill('0');
        stream << std::hex << std::nouppercase << std::noshowbase << std::right << std::setw(number.width) << number.value;
        stream.fill(fill);
        stream.flags(flags);
        return stream;
    }

private:
    std::uint64_t value;
    int width;
};

void printMemoryType(std::ostream &stream, std::uint32_t type, bool transient, const MemoryAttributes &attributes)
{
    const bool bufferable = type & MemoryAttributes::Bufferable;
    const bool modifiable = type & MemoryAttributes::Modifiable;
    const bool allocates = type & (MemoryAttributes::ReadAllocate | MemoryAttributes::WriteAllocate);
    if (!allocates) {
        if (modifiable)
            stream << (bufferable ? "NC" : "NC-NB");
        else if (!bufferable)
            stream << "SO";
        else
            stream << (attributes.isDeviceGRE() ? "GRE" : attributes.isDeviceReordering() ? "nGRE" : "DV");
    } else if (modifiable) {
        stream << (bufferable ? "" : "WT") << (transient ? "tr" : "") << (type & MemoryAttributes::ReadAllocate ? "ra" : "")
               << (type & MemoryAttributes::WriteAllocate ? "wa" : "") << "C";
    } else {
        stream << "[ERROR:" << (bufferable ? 'B' : 'b') << 'c' << (type & MemoryAttributes::ReadAllocate ? 'R' : 'r')
               << (type & MemoryAttributes::WriteAllocate ? 'W' : 'w') << "]";
    }
}

const char *binaryDigits(std::uint32_t nibble)
{
    static const char *const digits[] = {"0000", "0001", "0010", "0011", "0100", "0101", "0110", "0111",
                                         "1000", "1001", "1010", "1011", "1100", "1101", "1110", "1111"};
    return digits[nibble & 0xf];
}

} // namespace

std::ostream &operator<<(std::ostream &stream, const MemoryAttributes &a)
{
    const std::uint32_t word = a.attributes;
    const bool nonSecure = word & MemoryAttributes::NonSecure;
    stream << (word & MemoryAttributes::Privileged ? "P" : "p");
    if (word & MemoryAttributes::ExtendedSecurity)
        stream << (nonSecure ? "rl" : "rt");
    else
        stream << (nonSecure ? "N" : "S");
    stream << (word & MemoryAttributes::Instruction ? "I" : "D") << "-u0x" << Hexadecimal(a.getUserFlags()) << "-m0x"
           << Hexadecimal(a.masterId);

    switch (word & MemoryAttributes::ShareabilityMask) {
    case MemoryAttributes::InnerShareable:
        stream << "-ish";
        break;
    case MemoryAttributes::OuterShareable:
        stream << "-ish-osh";
        break;
    case MemoryAttributes::SystemShareable:
        stream << "-sys";
        break;
    }

    stream << "-";
    printMemoryType(stream, word & MemoryAttributes::InnerMask, word & MemoryAttributes::InnerTransient, a);
    stream << "-";
    printMemoryType(stream, word >> MemoryAttributes::outerShift & MemoryAttributes::InnerMask,
                    word & MemoryAttributes::OuterTransient, a);

    switch (a.getTransactionClass()) {
    case MemoryAttributes::TransactionClass::Ordinary:
        break;
    case MemoryAttributes::TransactionClass::Pcie:
        stream << "-PCIe";
        break;
    case MemoryAttributes::TransactionClass::FarAtomic:
        stream << "-FarAtomic";
        break;
    case MemoryAttributes::TransactionClass::AcceleratorAtomic:
        stream << "-AcceleratorAtomic";
        break;
    default:
        stream << "-";
    }
    if (word & MemoryAttributes::NonAddressRouted)
        stream << "-non-address-routed";
    return stream;
}

// Prints the master's number, the address, the size and number of beats, and the attributes.
std::ostream &printTransaction(std::ostream &stream, std::uint64_t address, const TransactionRecord &record,
                               const MemoryAttributes &attributes)
{
    const std::uint32_t word = attributes.attributes;
    const bool nonSecure = word & MemoryAttributes::NonSecure;
    stream << "id:" << attributes.masterId << (nonSecure ? "-ns-" : "-s-") << Hexadecimal(address, 16) << "-" << record.beatSize()
           << "Bx" << record.count << "-" << (word & MemoryAttributes::Instruction ? "I" : "i") << (nonSecure ? "N" : "S")
           << (word & MemoryAttributes::Privileged ? "P" : "p") << (word & MemoryAttributes::Locked ? "-lock" : "")
           << (word & MemoryAttributes::Exclusive ? "-excl" : "") << "-ic" << binaryDigits(word) << "-oc"
           << binaryDigits(word >> MemoryAttributes::outerShift);
    if (attributes.getUserFlags())
        stream << "-u" << Hexadecimal(attributes.getUserFlags());
    static const char *const flows[] = {"", "-ATSTranslatedAccess", "-NonStallable", "-TransFaultFlow"};
    return stream << flows[(word >> 24 & 1) << 1 | (word >> 21 & 1)];
}

bool MemoryAttributes::isCoherent() const
{
    constexpr std::uint32_t allocate = ReadAllocate | WriteAllocate;
    const std::uint32_t shareability = attributes & ShareabilityMask;
    return (shareability == InnerShareable || shareability == OuterShareable) &&
           (attributes & (allocate | allocate << outerShift));
}

// Returns the kind, or its counterpart: without a snoop if the memory isn't shareable, with one if it is.
TransactionKind lookupAccessClass(TransactionKind kind, const MemoryAttributes &attributes)
{
    using enum TransactionKind;
    const std::uint32_t shareability = attributes.attributes & MemoryAttributes::ShareabilityMask;
    const bool shareable = shareability == MemoryAttributes::InnerShareable || shareability == MemoryAttributes::OuterShareable;
    switch (kind) {
    case ReadNoSnoop:
        return shareable ? ReadOnce : ReadNoSnoop;
    case WriteNoSnoop:
        return shareable ? PseudoWriteOnce : WriteNoSnoop;
    case ReadOnce: case ReadClean: case ReadShared: case ReadNotSharedDirty: case ReadUnique:
        return shareable ? kind : ReadNoSnoop;
    case PseudoWriteOnce: case WriteUnique: case WriteLineUnique: case WriteBack: case WriteClean:
        return shareable ? kind : WriteNoSnoop;
    case CleanUnique: case MakeUnique: case Evict:
        return shareable ? kind : NoOperation;
    default:
        return kind;
    }
}

void TransactionRecord::setLog2Size(std::uint32_t bytes)
{
    log2Size = std::has_single_bit(bytes) && bytes <= 16 ? std::countr_zero(bytes) : noData;
}

// Returns whether another beat follows.
bool TransactionRecord::completeBeat(std::uint8_t response)
{
    if (index == count)
        return false;
    if (beatResponses)
        beatResponses[index] = response;
    if (++index < count) {
        data += beatSize();
        return true;
    }
    data -= (count - 1) * beatSize();
    return false;
}

void TransactionRecord::setBeatIndex(std::uint32_t newIndex)
{
    if (index < count)
        data -= index * beatSize();
    data += newIndex * beatSize();
    index = newIndex;
}

void TransactionRecord::clearGrant()
{
    readHost = writeHost = nullptr;
    granted = {};
}

void TransactionRecord::clipGrant(const AddressRange &window)
{
    const AddressRange clipped = granted.intersect(window);
    if (clipped.empty()) {
        clearGrant();
        return;
    }
    const std::uint64_t skipped = clipped.lo - granted.lo;
    if (readHost)
        readHost += skipped;
    if (writeHost)
        writeHost += skipped;
    granted = clipped;
}

} // namespace qx
