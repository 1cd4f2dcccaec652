#include "Memory/PMSA/CoupledMemoryGate.h"

#include "Framework/ComponentTrace.h"
#include "Framework/SerializationInterface.h"

#include <algorithm>
#include <bit>
#include <cstring>

// Lets an access to a tightly coupled memory pass, fail or be ignored: each block of the memory belongs to one security state. There is a
// trace source for accesses that pass, and one for those that are ignored.

using qx::MemoryAttributes;

static constexpr kq::TraceField ignoredFields[] = {{"ADDR", "Address of the RAZ/WI access.", kq::FieldKind::Unsigned, 4}};

CoupledMemoryGate::Source::Source(CoupledMemoryGate &gate, const char *name, std::span<const kq::TraceField> fields)
    : EventSourceBase(name, "Trace TCM accesses", fields)
    , gate(gate)
{
}

CoupledMemoryGate::CoupledMemoryGate(const std::string &traceName, std::uint32_t memoryBytes, std::uint32_t blockBytes)
    : blockBytes(blockBytes)
    , blockCount(blockBytes ? std::max(memoryBytes / blockBytes, 1u) : 0)
    , owners((blockCount + 31) / 32)
    , name(traceName)
    , ignoredName(traceName + "_RAZ_WI")
    , accesses(*this, name.c_str(), {})
    , ignoredAccesses(*this, ignoredName.c_str(), ignoredFields)
{
}

void CoupledMemoryGate::reset()
{
    control = controlBits;
    refused = false;
    std::ranges::fill(owners, 0);
    onChange();
}

void CoupledMemoryGate::serialize(cp::SerializationInterface &serializer)
{
    serializer.field("control", &control);
    serializer.field("refused", &refused);
    serializer.start_array("owners", nullptr);
    for (std::uint32_t &word : owners)
        serializer.field(nullptr, &word);
    serializer.end_array("owners");
}

void CoupledMemoryGate::publishTraceSources(kq::ComponentTrace &registry)
{
    registry.addTraceSource(&accesses);
    registry.addTraceSource(&ignoredAccesses);
}

// --- Accesses

// Accesses arrive here with their offset in the memory. The intermediary's argument is where the memory begins for the master; its lowest
// bit is the path.
void CoupledMemoryGate::interpose(qx::RemapRequest &request, Path path)
{
    request.intermediary = this;
    request.intermediaryArgument = (qx::AddressRange::page(request.address).lo - request.targetPage) | path;
}

// A refused fetch of the core always fails. For its data accesses, software chooses whether they fail or are ignored.
CoupledMemoryGate::Verdict CoupledMemoryGate::judge(std::uint64_t offset, const MemoryAttributes &attributes) const
{
    if (!hasBlocks() || attributes.attributes & MemoryAttributes::Debug)
        return Verdict::Passes;
    const std::uint64_t block = offset / blockBytes % blockCount;
    const bool isNonSecure = attributes.attributes & MemoryAttributes::NonSecure;
    if ((owners[block / 32] >> block % 32 & 1) == isNonSecure)
        return Verdict::Passes;
    return control & FailsAccesses || attributes.attributes & MemoryAttributes::Instruction ? Verdict::Fails : Verdict::IsIgnored;
}

template <bool isRead>
qx::Tx_Result CoupledMemoryGate::intercept(std::uint64_t offset, qx::TransactionRecord &record, Continuation &next)
{
    const std::uint64_t path = next.getArgument() & 1, base = next.getArgument() - path;
    Verdict verdict = judge(offset, next.getAttributes());
    if (verdict == Verdict::Fails && path == OfOtherMasters)
        verdict = Verdict::IsIgnored;
    if (verdict != Verdict::Passes)
        refused = verdict == Verdict::Fails;
    switch (verdict) {
    case Verdict::Passes: break;
    case Verdict::Fails: return qx::Tx_Result::SlaveError;
    case Verdict::IsIgnored:
        for (std::uint32_t beat = 0; beat < record.count; ++beat)
            ignoredAccesses.fire(static_cast<std::uint32_t>(base + offset + beat * record.beatSize()));
        if (isRead)
            std::memset(record.data, 0, record.length());
        return qx::Tx_Result::Ok;
    }
    if (record.count != 0) {
        ++accessCount;
        accesses.fire();
    }
    constexpr std::uint32_t pageSize = 4096;
    return next.forward(offset, record, !isTraced() && blockBytes >= pageSize);
}

qx::Tx_Result CoupledMemoryGate::interceptRead(std::uint64_t offset, qx::TransactionRecord &record, Continuation &next)
{
    return intercept<true>(offset, record, next);
}

qx::Tx_Result CoupledMemoryGate::interceptWrite(std::uint64_t offset, qx::TransactionRecord &record, Continuation &next)
{
    return intercept<false>(offset, record, next);
}

// --- Registers

std::uint32_t CoupledMemoryGate::readConfiguration() const
{
    constexpr std::uint32_t isThere = 1u << 31, smallest = 5;
    return isThere | static_cast<std::uint32_t>(std::countr_zero(blockCount)) << 8 | (static_cast<std::uint32_t>(std::countr_zero(blockBytes)) - smallest);
}

void CoupledMemoryGate::writeControl(std::uint32_t value)
{
    control = value & controlBits;
    onChange();
}

void CoupledMemoryGate::writeOwners(std::uint32_t word, std::uint32_t value)
{
    if (word >= owners.size())
        return;
    owners[word] = blockCount < 32 ? value & ((1u << blockCount) - 1) : value;
    onChange();
}
