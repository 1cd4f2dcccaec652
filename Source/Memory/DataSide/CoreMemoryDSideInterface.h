#pragma once

#include <cstdint>

class CoreCodeBlockAllocator;
class MemoryAccessInterface;
class MemoryAccessSlowInterface;
class UnpredictablePolicy;

// The data side as the core memory that owns it sees it.
class CoreMemoryDSideInterface {
public:
    virtual ~CoreMemoryDSideInterface() = default;

    // Where the code that translations share for their accesses goes.
    virtual void setCodeBlockAllocator(CoreCodeBlockAllocator *allocator) = 0;
    virtual void setUnpredictablePolicy(UnpredictablePolicy *policy) = 0;

    virtual MemoryAccessInterface *getMemoryAccess() = 0;
    virtual MemoryAccessSlowInterface *getSlowAccess() = 0;

    // Each address space has page tables of its own, the last few of which are kept.
    virtual void selectAddressSpace(std::uint64_t id) = 0;
    // Addresses are 64 bits wide, else 32.
    virtual void setUse64BitMasters(bool on) = 0;
    // Unprivileged accesses are translated as such; without it as the core's own.
    virtual void setSeparateUnprivileged(bool on) = 0;
    // What the oldest cores make of addresses: see CoreMemory::RegimeControls.
    virtual void setAddressing(bool ignoresLowBits, bool hasBytesFromAbove) = 0;
    // Loads of vector elements read all bytes of the aligned 16 that they touch, where memory isn't the host's.
    virtual void setReadsWholeQuadwords(bool on) = 0;
};
