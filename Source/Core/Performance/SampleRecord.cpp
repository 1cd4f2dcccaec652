/*
 * Turns a sample into the bytes that software finds in the profiling buffer. encode appends
 * packets in a fixed order: the operation with its own details, events, contexts, the
 * instruction's address, latency, and last a timestamp or an end mark. Small helpers build the
 * payloads, whose upper bits hold the level, the world and the tag beside a 56-bit address.
 */
#include "Core/Performance/SampleRecord.h"

#include "Framework/Bits.h"

#include <algorithm>

namespace {

// In memory, a sample consists of packets. Each begins with one of these bytes, from which its size follows.
enum Header : std::uint8_t {
    End = 0x01,
    Events8 = 0x42,
    OtherOperation = 0x48,
    AccessOperation = 0x49,
    BranchOperation = 0x4A,
    Events16 = 0x52,
    Events32 = 0x62,
    ContextEL1 = 0x64,
    ContextEL2 = 0x65,
    Timestamp = 0x71,
    TotalLatency = 0x98,
    TranslationLatency = 0x9A,
    Pc = 0xB0,
    BranchTarget = 0xB1,
    DataVirtual = 0xB2,
    DataPhysical = 0xB3,
    PreviousTarget = 0xB4,
};

class Packets {
public:
    // A load with all its packets takes 59 bytes, so the vector doesn't grow again.
    Packets() { data.reserve(128); }

    void add(Header header, std::uint64_t payload, unsigned bytes)
    {
        data.push_back(header);
        // The lowest byte comes first: 0x1234 in two bytes is stored as 0x34, 0x12.
        for (unsigned i = 0; i < bytes; ++i)
            data.push_back(static_cast<std::uint8_t>(payload >> 8 * i));
    }

    std::vector<std::uint8_t> data;
};

constexpr std::uint64_t addressBits = (std::uint64_t{1} << 56) - 1;

// Bit 0 of the number goes to bit 63 and the next one to bit 60, so that 3 sets both.
std::uint64_t worldBits(PhysicalSpace world)
{
    const auto number = static_cast<std::uint64_t>(world);
    return (number & 1) << 63 | number >> 1 << 60;
}

std::uint64_t tagBits(std::optional<std::uint8_t> compared)
{
    // Bit 62 tells a checked tag of 0 from no check at all. A tag of 5 gives 0x45 in the top byte.
    return compared ? std::uint64_t{1} << 62 | std::uint64_t{*compared} << 56 : 0;
}

std::uint64_t payloadOf(const SampleRecord::CodeAddress &code)
{
    return (code.address & addressBits) | std::uint64_t{code.level} << 61 | worldBits(code.world);
}

std::uint8_t accessPayload(const SampleRecord &record)
{
    // A vector access takes precedence over the others. An atomic store with release semantics
    // gives 0x01 | 0x02 | 0x04 | 0x10 = 0x17.
    const bool isSpecial = record.isExclusive || record.isOrdered || record.isAtomic;
    return static_cast<std::uint8_t>((record.kind == SampleRecord::Store)
                                     | (record.isVector                ? 0x04
                                        : isSpecial                    ? 0x02 | record.isAtomic << 2 | record.isExclusive << 3 | record.isOrdered << 4
                                        : record.isRegisterInMemory    ? 0x30
                                                                       : 0));
}

}

std::vector<std::uint8_t> SampleRecord::encode(std::uint16_t highestCount) const
{
    Packets packets;
    switch (kind) {
    case Other:
        packets.add(OtherOperation, isConditional, 1);
        break;
    case Branch:
        packets.add(BranchOperation, isConditional | isIndirect << 1, 1);
        packets.add(BranchTarget, payloadOf(target), 8);
        // Just an address is kept of the previous target, so it gets the level and world of this
        // instruction.
        if (previousTarget)
            packets.add(PreviousTarget, payloadOf({*previousTarget, pc.level, pc.world}), 8);
        break;
    case Load:
    case Store:
        packets.add(AccessOperation, accessPayload(*this), 1);
        if (dataAddress)
            packets.add(DataVirtual, *dataAddress, 8);
        if (physicalAddress)
            packets.add(DataPhysical, (*physicalAddress & addressBits) | worldBits(physicalSpace) | tagBits(comparedTag), 8);
        packets.add(TranslationLatency, 0, 2); // the model's translations take no time
        break;
    }
    // The smallest size that holds the events is used: 0x102 needs two bytes.
    if (events < 0x100)
        packets.add(Events8, events, 1);
    else if (events < 0x10000)
        packets.add(Events16, events, 2);
    else
        packets.add(Events32, events, 4);
    if (contextEL1)
        packets.add(ContextEL1, *contextEL1, 4);
    if (contextEL2)
        packets.add(ContextEL2, *contextEL2, 4);
    packets.add(Pc, payloadOf(pc), 8);
    packets.add(TotalLatency, std::min<std::uint64_t>(latency, highestCount), 2);
    // The last packet of a record is one of these two.
    if (timestamp)
        packets.add(Timestamp, *timestamp, 8);
    else
        packets.add(End, 0, 0);
    // A member of a local object isn't moved implicitly; without the move, the bytes would be
    // copied.
    return std::move(packets.data);
}
