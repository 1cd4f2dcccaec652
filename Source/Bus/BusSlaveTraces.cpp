#include "Bus/BusSlaveTraces.h"

#include "Bus/AtomicPayload.h"
#include "Bus/TransactionAttributes.h"
#include "Framework/Version.h"

namespace qx {

namespace {

using kq::EnumName;
using kq::FieldKind;
using kq::TraceField;

constexpr TraceField physicalAddress{"PADDR", "Physical address", FieldKind::Unsigned, 8}, isNonSecure{"NS", "Transaction is Non-Secure", FieldKind::Boolean, 1};
constexpr TraceField uninitialisedFields[] = {
    physicalAddress,
    {"WIDTH", "Bit width of access", FieldKind::Unsigned, 1},
    {"MASK", "Set bits indicate uninitialized data in bits [63:0]", FieldKind::Unsigned, 8},
    {"MASK2", "Set bits indicate uninitialized data in bits [127:64]", FieldKind::Unsigned, 8},
};

constexpr EnumName directions[] = {{0, "write"}, {1, "read"}};
constexpr TraceField unmonitoredFields[] = {
    physicalAddress,
    isNonSecure,
    {"DIRECTION", "Access direction (read/write)", FieldKind::Enumeration, 4, 0, directions},
};

constexpr EnumName spaces[] = {{0, "secure"}, {1, "non_secure"}, {2, "root"}, {3, "realm"}};
constexpr EnumName results[] = {{0, "SUCCESS"}, {1, "READ_FAIL"}, {2, "WRITE_FAIL"}};
constexpr std::uint16_t longestValue = 16;
constexpr TraceField atomicFields[] = {
    {"MASTER", "ID of master which initiated the transaction", FieldKind::Unsigned, 4},
    physicalAddress,
    isNonSecure,
    {"OPERATION", "Type of atomic operation", FieldKind::Unsigned, 4},
    {"ACCESS_RESULT", "Result of atomic access", FieldKind::Enumeration, 4, 0, results},
    {"OPERAND_VALUE", "Incoming operand value provided by core", FieldKind::Unsigned, 0, longestValue},
    {"COMPARE_VALUE", "Value to be compared with memory by CAS", FieldKind::Unsigned, 0, longestValue},
    {"LOAD_VALUE", "Value to be loaded from memory as a result of atomic operation", FieldKind::Unsigned, 0, longestValue},
    {"STORE_VALUE", "Value to be stored to memory as a result of atomic operation", FieldKind::Unsigned, 0, longestValue},
    {"PAS", "The Physical Address Space.", FieldKind::Enumeration, 4, 0, spaces},
};

// Each bit becomes a byte.
std::uint64_t spread(std::uint32_t bits)
{
    std::uint64_t mask = 0;
    for (unsigned byte = 0; byte < 8; ++byte)
        mask |= bits >> byte & 1 ? std::uint64_t{0xFF} << 8 * byte : 0;
    return mask;
}

}

std::span<const TraceField> atomicAccessFields(bool withSpace)
{
    return std::span(atomicFields).first(std::size(atomicFields) - !withSpace);
}

BusSlaveTraces::BusSlaveTraces()
    : registry("QXBusSlave", quorinVersion)
    , uninitialisedRead("ArchMsg.Warning.uninitialized_data_read",
                        "Unwritten data read warning for ACCESSMODE_TRACKED_MEMORY.\n"
                        "DISPLAY At %{PADDR:x}, %{WIDTH:d}bit read contains uninitialized bytes in position %{MASK:x}", uninitialisedFields)
    , unmonitoredExclusive("ArchMsg.Warning.unmonitored_exclusive_access",
                           "Exclusive access to address not covered by an exclusive monitor.\n"
                           "DISPLAY Exclusive %{NS:(|non-}secure %{DIRECTION:(write to|read from)} physical address %{PADDR:x} not covered by an exclusive monitor",
                           unmonitoredFields)
    , atomicAccess("ATOMIC_SLAVE_ACCESS", "Information on the atomic operation at slave side.", atomicAccessFields(false))
{
    for (kq::EventSourceBase *source : {&uninitialisedRead, &unmonitoredExclusive, &atomicAccess})
        registry.addTraceSource(source);
}

void BusSlaveTraces::reportUninitialised(std::uint64_t address, std::uint32_t size, std::uint32_t bytes)
{
    uninitialisedRead.fire(address, size * 8, spread(bytes & 0xFF), spread(bytes >> 8));
}

void BusSlaveTraces::reportAtomic(std::uint64_t address, const MemoryAttributes &attributes, const AtomicPayload &payload, const std::uint8_t *stored, AtomicResult result)
{
    const std::uint32_t size = payload.size, compared = payload.operation == AtomicPayload::CompareAndSwap ? size : 0;
    atomicAccess.fire(attributes.masterId, address, (attributes.attributes & MemoryAttributes::NonSecure) != 0, payload.operation, result,
                      kq::TraceBytes{payload.replacement(), size}, kq::TraceBytes{payload.operand, compared}, kq::TraceBytes{payload.prior, payload.wantsPrior ? size : 0},
                      kq::TraceBytes{stored, size});
}

} // namespace qx
