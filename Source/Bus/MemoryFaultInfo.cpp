#include "Bus/MemoryFaultInfo.h"

#include <iterator>

namespace {

// How the syndrome registers encode the type of a RAS error: asynchronous, then synchronous ones.
std::uint32_t asynchronousErrorType(std::uint32_t type)
{
    constexpr std::uint32_t codes[] = {7, 0, 1, 2, 3, 6};
    return type < std::size(codes) ? codes[type] : 7;
}

std::uint32_t synchronousErrorType(std::uint32_t type)
{
    constexpr std::uint32_t codes[] = {0, 2, 0, 1, 0, 3};
    return type < std::size(codes) ? codes[type] : 0;
}

// The fault status code of the long-descriptor format, which AArch64 shares. Level -1 has codes of its own.
std::uint32_t longStatusCode(const FaultInfo &fault)
{
    const bool below0 = fault.level == -1;
    const auto level = static_cast<std::uint32_t>(fault.level);
    switch (fault.status) {
    case ABT_ADDRESS_SIZE:
        return below0 ? 0x29 : level;
    case ABT_TRANS:
        return below0 ? 0x2b : 0x04 | level;
    case ABT_ACCESS:
        return below0 ? 0x2d : 0x08 | level;
    case ABT_PERM:
        return below0 ? 0x2f : 0x0c | level;
    case ABT_EXTERN:
        return fault.isAsynchronous ? 0x11 : 0x10;
    case ABT_SYNC_TAG_CHECK_FAIL:
        return 0x11;
    case ABT_EXTERN_WALK:
        return below0 ? 0x13 : 0x14 | level;
    case ABT_PARITY:
        return fault.isAsynchronous ? 0x19 : 0x18;
    case ABT_PARITY_WALK:
        return below0 ? 0x1b : 0x1c | level;
    case ABT_ALIGN:
        return 0x21;
    case ABT_DEBUG_EVENT:
        return 0x22;
    case ABT_GPT_WALK_FAULT:
    case ABT_GRANULE_PROTECTION_FAULT:
    case ABT_GPT_ADDRESS_SIZE_FAULT:
    case ABT_SYNC_EXT_ABORT_ON_GPT_FETCH:
        return fault.gpcOnWalk ? 0x24 + level : 0x28;
    case ABT_TLB_CONFLICT:
        return 0x30;
    case ABT_ATOMIC_UNSUPPORTED:
        return 0x31;
    case ABT_EXCLUSIVE_UNSUPPORTED:
    case ABT_ACCELERATOR_ATOMIC_UNSUPPORTED:
        return 0x35;
    case ABT_DOMAIN:
        return 0x3c | level;
    default:
        return 0;
    }
}

std::uint32_t shortStatusCode(const FaultInfo &fault)
{
    const bool first = fault.level == 1;
    switch (fault.status) {
    case ABT_ALIGN:
        return 0x001;
    case ABT_DEBUG_EVENT:
        return 0x002;
    case ABT_ACCESS:
        return first ? 0x003 : 0x006;
    case ABT_TRANS:
        return first ? 0x005 : 0x007;
    case ABT_DOMAIN:
        return first ? 0x009 : 0x00b;
    case ABT_EXTERN_WALK:
        return first ? 0x00c : 0x00e;
    case ABT_PERM:
        return first ? 0x00d : 0x00f;
    case ABT_TLB_CONFLICT:
        return 0x400;
    case ABT_EXCLUSIVE_UNSUPPORTED:
        return 0x405;
    case ABT_EXTERN:
    case ABT_EXTERN_VIRTUAL:
        return fault.isAsynchronous ? 0x406 : 0x008;
    case ABT_PARITY:
        return fault.isAsynchronous ? 0x408 : 0x409;
    case ABT_PARITY_WALK:
        return first ? 0x40c : 0x40e;
    default:
        return 0;
    }
}

// Whether the external-abort-type policy sets the EA or ExT bit for this fault.
bool abortTypeBit(const FaultInfo &fault, std::uint32_t abortTypePolicy)
{
    return !fault.extTypeFixed && (abortTypePolicy & (fault.isAsynchronous ? 2 : 1));
}

} // namespace

FaultInfo::FaultInfo(FaultStatus status, std::uint32_t stage, std::int32_t level)
{
    setFaultStatus(status);
    this->level = level;
    this->stage = stage;
    isLongDescriptor = true;
}

void FaultInfo::clear(bool resetRas)
{
    const FaultInfo old = *this;
    *this = {};
    asyncWnR = old.asyncWnR;
    unsupportedAsRead = old.unsupportedAsRead;
    if (!resetRas) {
        rasErrorType = old.rasErrorType;
        rasErrorRecord = old.rasErrorRecord;
        rasFlag = old.rasFlag;
    }
}

void FaultInfo::set(std::uint64_t address, FaultStatus status, std::uint32_t isWrite, std::uint32_t domain,
                    std::uint32_t isData, bool resetRas)
{
    clear(resetRas);
    setFaultStatus(status);
    this->address = address;
    this->isWrite = isWrite;
    this->domain = domain;
    this->isData = isData;
}

void FaultInfo::setFromBusAbort(std::uint64_t address, BusAbort kind, std::uint32_t isWrite, std::uint32_t domain,
                                std::uint32_t isData, std::uint32_t rasErrorType, std::uint32_t rasErrorRecord,
                                bool rasFlag)
{
    FaultStatus result = NO_FAULT;
    switch (kind) {
    case BusAbort::External:
    case BusAbort::ExternalFixedType:
    case BusAbort::AsyncExternal:
    case BusAbort::AsyncExternalFixedType:
        result = ABT_EXTERN;
        break;
    case BusAbort::Parity:
    case BusAbort::AsyncParity:
        result = ABT_PARITY;
        break;
    case BusAbort::Alignment:
        result = ABT_ALIGN;
        break;
    case BusAbort::TlbConflict:
        result = ABT_TLB_CONFLICT;
        break;
    case BusAbort::TagCheck:
        result = ABT_SYNC_TAG_CHECK_FAIL;
        break;
    case BusAbort::None:
        break;
    }
    set(address, result, isWrite, domain, isData);
    extTypeFixed = kind != BusAbort::External && kind != BusAbort::AsyncExternal;
    isAsynchronous = kind == BusAbort::AsyncParity;
    if (result == ABT_EXTERN || result == ABT_PARITY) {
        this->rasErrorType = rasErrorType;
        this->rasErrorRecord = rasErrorRecord;
        this->rasFlag = rasFlag;
    }
}

void FaultInfo::setFaultStatus(FaultStatus newStatus)
{
    // These codes come in pairs: a section's (level 1), then a page's (level 2).
    if (newStatus >= ABT_TRANS_SECTION && newStatus <= ABT_PERM_PAGE) {
        constexpr FaultStatus kinds[] = {ABT_TRANS, ABT_ACCESS, ABT_DOMAIN, ABT_PERM};
        const std::uint32_t index = newStatus - ABT_TRANS_SECTION;
        status = kinds[index / 2];
        level = 1 + index % 2;
        return;
    }
    status = newStatus;
    switch (newStatus) {
    case ABT_TLB_CONFLICT:
        isAsynchronous = false;
        break;
    case ABT_EXTERN_PRECISE:
    case ABT_EXTERN_IMPRECISE:
        status = ABT_EXTERN;
        isAsynchronous = newStatus == ABT_EXTERN_IMPRECISE;
        break;
    case ABT_EXTERN_VIRTUAL:
        isAsynchronous = true;
        break;
    default:
        break;
    }
}

std::uint32_t FaultInfo::getSyndrome(std::uint32_t abortTypePolicy) const
{
    if (status == ABT_EXTERN_VIRTUAL)
        return isAsynchronous ? (virtualSyndrome & 0x1ffffff) | (iesb ? 1u << 13 : 0) : 0;

    std::uint32_t result = longStatusCode(*this);
    if (status == ABT_EXTERN) {
        if (rasErrorType)
            result |= isAsynchronous ? asynchronousErrorType(rasErrorType) << 10
                                     : synchronousErrorType(rasErrorType) << 11;
        if (isAsynchronous && iesb)
            result |= 1 << 13;
    }

    bool wnr = isAsynchronous ? asyncWnR : isWrite == 1;
    if (unsupportedAsRead && !isCacheMaintenance
        && (status == ABT_ATOMIC_UNSUPPORTED || status == ABT_EXCLUSIVE_UNSUPPORTED))
        wnr = false;
    return result | wnr << 6 | s1ptw << 7 | isCacheMaintenance << 8
           | abortTypeBit(*this, abortTypePolicy) << 9 | addressUnknown << 10;
}

std::uint32_t FaultInfo::getFSR(std::uint32_t abortTypePolicy) const
{
    std::uint32_t result;
    if (isLongDescriptor) {
        result = status == ABT_EXTERN_VIRTUAL ? (isAsynchronous ? 0x11 : 0x10) : longStatusCode(*this);
        result |= 1 << 9;
    } else {
        result = shortStatusCode(*this);
        if (isData == 1)
            result |= (domain & 15) << 4;
    }
    if (isAsynchronous && status == ABT_EXTERN_VIRTUAL)
        result |= virtualSyndrome & 0xd000;
    if (isAsynchronous && status == ABT_EXTERN && rasErrorType)
        result |= (asynchronousErrorType(rasErrorType) & 3) << 14;
    return result | (isWrite == 1) << 11 | abortTypeBit(*this, abortTypePolicy) << 12
           | isCacheMaintenance << 13 | addressUnknown << 16;
}

std::uint32_t FaultInfo::getPMSAFSR() const
{
    std::uint32_t result = 0;
    switch (status) {
    case ABT_ALIGN:
        result = 0x001;
        break;
    case ABT_DEBUG_EVENT:
        result = 0x002;
        break;
    case ABT_PRIVATE_FAULT:
        result = 0x009;
        break;
    case ABT_OVERLAP:
        result = 0x00a;
        break;
    case ABT_PERM:
        result = 0x00d;
        break;
    case ABT_PARITY:
        result = isData ? 0x408 : 0x409;
        break;
    case ABT_EXTERN:
        result = (isAsynchronous ? 0x406 : 0x008) | !extTypeFixed << 12;
        break;
    default:
        break;
    }
    return result | (isWrite == 1) << 11;
}

std::uint32_t FaultInfo::getPARFault() const
{
    const std::uint32_t fsr = getFSR(1);
    if (isLongDescriptor)
        return 0x801 | (fsr & 0x3f) << 1 | s1ptw << 8 | (stage == 2) << 9 | !extTypeFixed << 10;
    return 0x001 | (fsr & 0xf) << 1 | (fsr >> 10 & 1) << 5 | (fsr >> 12 & 1) << 6;
}

bool FaultInfo::isExternalAbort() const
{
    switch (status) {
    case ABT_EXTERN_WALK:
    case ABT_PARITY:
    case ABT_EXTERN:
    case ABT_EXTERN_VIRTUAL:
    case ABT_SYNC_EXT_ABORT_ON_GPT_FETCH:
        return true;
    default:
        return false;
    }
}
