#pragma once

#include "Bus/MemoryFaultInfo.h"
#include "Memory/VMSA/TranslationRegime.h"

#include <cstdint>

class UnpredictablePolicy;
struct CoreMemoryConfiguration;

namespace vmsa {

class TranslationRegisters;
struct WalkRangeParameters;

// What a translation is made for. Writes update the dirty state in descriptors; the caller checks permissions.
enum class TranslationAccess : std::uint8_t {
    Read,
    Write,
    ReadWrite,
    AtInstruction, // address translation instructions: some cores don't set the access flag for them
    TableWalk, // stage 2 of a table address
    None, // fetches, and mappings whose accesses are checked later
};

constexpr bool writes(TranslationAccess access)
{
    return access == TranslationAccess::Write || access == TranslationAccess::ReadWrite;
}

struct WalkRequest {
    std::uint64_t address;
    TranslationRegime regime;
    unsigned stage = 1;
    bool isData = true;
    bool privileged = true;
    bool debug = false; // descriptors stay as they are
    bool noHardwareUpdate = false; // a clear access flag is neither set nor a fault
    TranslationAccess access = TranslationAccess::None;
    bool hypervisorTables = false; // descriptors have the format of EL2, which knows one privilege
};

struct TableAddress {
    std::uint64_t address;
    PhysicalSpace space;
};

// The last table of a walk with what the tables above it forbid: where a later walk of the same region can begin.
struct LastTable {
    unsigned regionSizeLog2 = 0; // 0: none
    std::uint64_t address = 0;
    PhysicalSpace space = PhysicalSpace::Secure;
    bool readOnly = false;
    bool privilegedOnly = false;
    bool uxn = false;
    bool pxn = false;
};

// As they were read; the second is 0 where the first describes the memory.
struct ShortDescriptors {
    std::uint32_t first = 0, second = 0;
};

struct WalkResult {
    FaultInfo fault;
    int level = 0;
    unsigned sizeLog2 = 0;
    std::uint64_t outputAddress = 0;
    PhysicalSpace space = PhysicalSpace::Secure;
    bool contiguous = false;
    std::uint32_t shareability = 0; // field of the descriptor
    bool dirtyUpdatePending = false; // read-only until a walk for a write has updated the dirty state
    bool notCacheable = false; // TLBs must not keep the result, as the access flag is still clear

    // Stage 1
    bool readOnly = false;
    bool unprivileged = false; // EL0 has access, too
    bool uxn = false;
    bool pxn = false;
    bool nonGlobal = false;
    bool guardedPage = false;
    unsigned attrIndex = 0;

    // Stage 1 with short descriptors: these replace readOnly, unprivileged and attrIndex. The others above hold, too.
    unsigned ap = 0; // AP[2:0]
    unsigned domain = 0;
    unsigned texcb = 0;
    ShortDescriptors descriptors;

    // Stage 2
    unsigned s2Access = 0; // bit 0 read, bit 1 write
    bool s2UnprivilegedXn = false;
    bool s2PrivilegedXn = false;
    unsigned memAttr = 0;
    bool clearXs = false;

    LastTable lastTable;
};

// Access to the descriptors of tables, wherever these lie. A failed access leaves its fault.
class PageTableAccess {
public:
    virtual bool readDescriptor(const TableAddress &table, const WalkRequest &request, const WalkRangeParameters &range, int level,
                                std::uint64_t &descriptor, FaultInfo &fault)
        = 0;

    enum class Update { Done, Changed, Failed }; // Changed: memory no longer held the old value
    virtual Update updateDescriptor(const TableAddress &table, const WalkRequest &request,
                                    const WalkRangeParameters &range, int level, std::uint64_t oldValue,
                                    std::uint64_t newValue, FaultInfo &fault)
        = 0;

protected:
    ~PageTableAccess() = default;
};

// Walks 64-bit descriptors, which stage 1 and stage 2 have in common. With a last table from an earlier walk only the
// last level is read.
WalkResult walkLongDescriptors(WalkRangeParameters &range, PageTableAccess &tables,
                               const CoreMemoryConfiguration &configuration, const WalkRequest &request,
                               const LastTable &start, UnpredictablePolicy *policy);

// Walks the 32-bit descriptors of AArch32.
WalkResult walkShortDescriptors(TranslationRegisters &registers, PageTableAccess &tables, const WalkRequest &request);

} // namespace vmsa
