#pragma once

#include "Framework/IterationSafeList.h"
#include "Memory/MemoryFaultInfo.h"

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

    // Bits of the key.
    enum : std::uint64_t {
        BigEndian = 1 << 0,
        AlignmentCheck = 1 << 1,
        ExceptionLevelShift = 2, // 3 bits
        ViewIndexShift = 5, // 4 bits
        DataLowTopByte = 1 << 9, // addresses with bit 55 clear, then set, have their top byte changed
        DataHighTopByte = 1 << 10,
        FetchLowTopByte = 1 << 11,
        FetchHighTopByte = 1 << 12,
        PreciseAborts = 1 << 13,
        Pan = 1 << 14,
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

    void addListener(Listener *listener) { listeners.append(listener); }
    void removeListener(Listener *listener) { listeners.remove(listener); }

protected:
    void notifyListeners()
    {
        keyValid = false;
        listeners.forEach([](Listener *listener) { listener->translationContextChanged(); });
    }

private:
    IterationSafeList<Listener, 5> listeners;
    std::uint64_t key = 0;
    bool keyValid = false;
};

// A debugger's or another agent's wish for a translation in a context that isn't the core's own.
struct TranslationDescriptor {
    bool debug = false;
    bool unprivileged = false; // an unprivileged load or store, translated as EL0
    std::uint8_t atomicKind = 0;
    std::uint8_t securityState = 0; // 0 secure, 1 non-secure, 2 root, 3 realm
    std::uint8_t exceptionLevel = 0;
    bool noHardwareUpdate = false; // leaves access flags and dirty states alone
};

// The memory system as its data side and instruction side see it: translation, and reports of failed accesses.
class MemorySystem : public MemoryTranslationContext {
public:
    // Mappings are never null; one whose translation failed isn't valid and reports its fault when accessed.
    // Give them back with release().
    virtual qx::MemoryMapping *translateFetch(std::uint64_t address, bool debug = false) = 0;
    // kind is a qx::AccessKind. asEl2: a register access redirected to memory.
    virtual qx::MemoryMapping *translateData(std::uint64_t address, bool unprivileged, bool exclusive, bool debug,
                                             std::uint32_t atomicKind, std::uint32_t kind, bool asEl2 = false)
        = 0;
    // Address spaces: 0 as the descriptor says, 1 physical, 2 physical with the attributes of a walk.
    virtual qx::MemoryMapping *translateWithDescriptor(std::uint64_t address, const TranslationDescriptor &descriptor,
                                                       std::uint32_t space, std::uint32_t kind)
        = 0;
    // 32 or 64.
    virtual std::uint32_t currentAddressSize() = 0;

    // flags: bits 1:0 are 1 for unprivileged accesses, 2 for exclusive ones. Answers whether a fault was recorded.
    virtual bool recordAccessAlignmentFault(std::uint64_t address, bool isRead, std::uint32_t flags) = 0;
    // True when the abort comes asynchronously and the access goes on.
    virtual bool reportDataAbort(BusAbort kind, std::uint64_t address, std::uint32_t isWrite, std::uint32_t domain) = 0;
    virtual void reportSyncDataAbort(BusAbort kind, std::uint64_t address, std::uint32_t isWrite, std::uint32_t domain)
        = 0;
    virtual void reportInstructionAbort(BusAbort kind, std::uint64_t address, std::uint32_t isWrite,
                                        std::uint32_t domain)
        = 0;
    virtual void setFaultStage(std::uint32_t stage) = 0;

    // Null until a core is attached.
    virtual qx::MemoryCoreCallbackInterface *coreCallback() = 0;
    virtual void coreMemoryChanged() = 0;
    virtual void coreRequestCodeFlush() = 0;
};
