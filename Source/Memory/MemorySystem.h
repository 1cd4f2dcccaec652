#pragma once

#include "Bus/MemoryFaultInfo.h"

#include <cstdint>

namespace qx {
class MemoryCoreCallbackInterface;
class MemoryMapping;
} // namespace qx

// The state that translation depends on, as one comparable key, with those who cache what follows from it.
class MemoryTranslationContext {
public:
    class Listener {
    public:
        virtual ~Listener() = default;
        virtual void translationContextChanged() = 0;
    };

    // Bits of the key
    enum KeyBit : unsigned {
        BigEndian = 0,
        AlignmentCheck = 1,
        ExceptionLevel = 2, // 3 bits
        ViewIndex = 5, // 4 bits
        DataLowTopByte = 9, // addresses with bit 55 clear, then set, have their top byte changed
        DataHighTopByte = 10,
        FetchLowTopByte = 11,
        FetchHighTopByte = 12,
        DeviceMemory = 13,
        BytesFromAbove = 14, // the first halfword of a word is the upper one, for instructions too
    };

    virtual ~MemoryTranslationContext() = default;

    virtual std::uint64_t contextKey() = 0;
    // The same, computed only once after each change.
    std::uint64_t currentKey()
    {
        if (!keyValid) {
            key = contextKey();
            keyValid = true;
        }
        return key;
    }

    void setListener(Listener *newListener) { listener = newListener; }

protected:
    void notifyListener() { notifyListener(contextKey()); }
    void notifyListener(std::uint64_t newKey)
    {
        key = newKey;
        keyValid = true;
        if (listener)
            listener->translationContextChanged();
    }

private:
    Listener *listener = nullptr;
    std::uint64_t key = 0;
    bool keyValid = false;
};

// The memory system as its data side and instruction side see it: translation, and reports of failed accesses.
class MemorySystem : public MemoryTranslationContext {
public:
    // Each access of data goes over the bus, for platforms that want to see them all.
    bool isSlow = false;

    // Mappings are never null; one whose translation failed isn't valid and reports its fault when accessed.
    // Give them back with release().
    virtual qx::MemoryMapping *translateFetch(std::uint64_t address, bool debug = false) = 0;
    // kind is a qx::AccessKind. asEl2: a register access redirected to memory.
    virtual qx::MemoryMapping *translateData(std::uint64_t address, bool unprivileged, bool exclusive, bool debug,
                                             std::uint32_t atomicKind, std::uint32_t kind, bool asEl2 = false)
        = 0;
    // For a debugger, in the address space of any exception level. Such mappings check and record nothing.
    // intermediate: the address has been through stage 1.
    virtual qx::MemoryMapping *translateForDebug(std::uint64_t address, std::uint32_t exceptionLevel, bool intermediate)
        = 0;
    // 32 or 64.
    virtual std::uint32_t currentAddressSize() = 0;

    virtual void recordAlignmentFault(std::uint64_t address, bool isRead) = 0;
    // True when the abort comes asynchronously and the access goes on.
    virtual bool reportDataAbort(BusAbort kind, std::uint64_t address, std::uint32_t isWrite, std::uint32_t domain) = 0;
    virtual void reportSyncDataAbort(BusAbort kind, std::uint64_t address, std::uint32_t isWrite, std::uint32_t domain)
        = 0;
    virtual void reportInstructionAbort(BusAbort kind, std::uint64_t address, std::uint32_t isWrite,
                                        std::uint32_t domain)
        = 0;

    // Null until a core is attached.
    virtual qx::MemoryCoreCallbackInterface *coreCallback() = 0;
    virtual void coreMemoryChanged() = 0;
    virtual void coreRequestCodeFlush() = 0;
};
