#pragma once

#include "Bus/TransactionAttributes.h"

namespace cache {

// Which memory a cache keeps, and how.
struct AllocationPolicy {
    bool isInner = true; // the inner memory attributes count, else the outer ones
    bool allocatesOnRead = true;
    bool allocatesOnWrite = true;
    bool isOn[2] = {true, true}; // for Secure and for Non-secure memory
    bool writesThrough = false;
    bool isAlwaysBuffered = false;
    bool forcesWriteThrough = false; // whatever the memory type says

    std::uint32_t typeOf(const qx::MemoryAttributes &attributes) const
    {
        return (isInner ? attributes.attributes : attributes.attributes >> qx::MemoryAttributes::outerShift) & qx::MemoryAttributes::InnerMask;
    }
    bool isNormal(const qx::MemoryAttributes &attributes) const { return typeOf(attributes) > qx::MemoryAttributes::Bufferable; }
    bool isCacheable(const qx::MemoryAttributes &attributes) const
    {
        constexpr std::uint32_t hints = qx::MemoryAttributes::ReadAllocate | qx::MemoryAttributes::WriteAllocate;
        const bool isNonSecure = attributes.attributes & qx::MemoryAttributes::NonSecure;
        return typeOf(attributes) & hints && isOn[isNonSecure] && (forcesWriteThrough || isBuffered(attributes) || writesThrough);
    }
    bool keepsWhatIsRead(const qx::MemoryAttributes &attributes) const
    {
        return isCacheable(attributes) && allocatesOnRead && typeOf(attributes) & qx::MemoryAttributes::ReadAllocate;
    }
    bool keepsWhatIsWritten(const qx::MemoryAttributes &attributes) const
    {
        return isCacheable(attributes) && allocatesOnWrite && typeOf(attributes) & qx::MemoryAttributes::WriteAllocate;
    }
    // Whether what is written goes on to memory at once.
    bool isWriteThrough(const qx::MemoryAttributes &attributes) const { return forcesWriteThrough || (writesThrough && !isBuffered(attributes)); }

private:
    bool isBuffered(const qx::MemoryAttributes &attributes) const { return isAlwaysBuffered || typeOf(attributes) & qx::MemoryAttributes::Bufferable; }
};

}
