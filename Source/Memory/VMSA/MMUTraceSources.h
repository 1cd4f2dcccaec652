#pragma once

#include "Framework/EventSource.h"
#include "Memory/VMSA/VMSATLB.h"

#include <cstdint>
#include <functional>
#include <string>

struct CoreFeatures;
struct CoreMemoryConfiguration;

namespace vmsa {

struct LastTable;
struct WalkRequest;

// What an MMU reports to trace tools.
class MMUTraceSources {
public:
    MMUTraceSources(const CoreFeatures &features, const CoreMemoryConfiguration &configuration);

    const std::uint32_t coreNumber;

    void publish(kq::ComponentTrace &registry);
    // Called when translations begin or cease to be listened to.
    void onTranslationActivation(std::function<void()> callback) { translation.callback = uncheckedAccess.callback = std::move(callback); }

    // A page of the address has been translated for an access.
    void translated(std::uint64_t address, bool isData, const TLBEntry &entry);

    // Accesses to tagged memory without a comparison of tags. Who asks for them gets all, if pages are then accessed by way of here.
    bool seesUncheckedAccesses() const { return uncheckedAccess.isActive(); }
    void accessedUnchecked() { uncheckedAccess.fire(); }

    void tlbLookup(const TLBLookupKey &key, bool isData, bool hit) { report(hit ? tlbHit : tlbMiss, key, isData); }
    void tlbFilled(const TLBEntry &entry, bool isData);
    // Called with the same, for performance monitors.
    std::function<void(bool isData)> onFill;
    void tlbConflicted(const TLBEntry &entry) { report(tlbConflict, entry); }
    void tlbEvicted(const TLBEntry &entry) { report(tlbEvict, entry); }
    void tlbSpilled() { tlbSpill.fire(); }
    void tlbFlushed(const TLBInvalidateRequest &request) { tlbFlushes.fire(request); }
    void tlbFlushedWhole() { tlbFlushes.all.fire(); }

    // A descriptor of a table, at its address before and after stage 2.
    struct TableAccess {
        const WalkRequest &request;
        int level;
        bool isShort;
        std::uint64_t intermediateAddress;
        bool intermediateNonSecure;
        std::uint64_t address;
        bool nonSecure;
        std::uint64_t descriptor;
        bool aborted;
        std::uint64_t outputAddress; // that a long descriptor names
    };
    void tableReadBegins(std::uint64_t address) { preTableRead.fire(address); }
    void tableReadDone(const TableAccess &access) { report(tableRead, access); }
    void tableWriteDone(const TableAccess &access) { report(tableWrite, access); }

    void walkCacheLookup(const TLBLookupKey &key, bool hit);
    void walkCacheFilled(const TLBLookupKey &key, const LastTable &table);
    void walkCacheEvicted(const TLBLookupKey &key, const LastTable &table);
    void walkCacheSpilled() { walkCacheSpill.fire(); }
    void walkCacheFlushed(const TLBInvalidateRequest &request) { walkCacheFlushes.fire(request); }

    // Translation begins with what the TLBs happen to have held at power-on: bit 0 on the data side, bit 1 on the other.
    void contentsUnknown(TranslationRegime regime, std::uint32_t vmid, std::uint8_t sides);

private:
    struct TranslationSource : kq::EventSourceBase {
        using EventSourceBase::EventSourceBase;
        std::function<void()> callback;
        void activationChanged(bool) override
        {
            if (callback)
                callback();
        }
    };

    void report(kq::EventSourceBase &source, const TLBLookupKey &key, bool isData);
    void report(kq::EventSourceBase &source, const TLBEntry &entry);
    void report(kq::EventSourceBase &source, const TableAccess &access);
    // The sources for what is flushed, of a TLB or a walk cache.
    struct FlushSources {
        kq::EventSourceBase any, address, range, asid, vmid, all;

        void fire(const TLBInvalidateRequest &request);
    };

    TranslationSource translation, uncheckedAccess;
    kq::EventSourceBase tableRead, tableWrite, preTableRead;
    kq::EventSourceBase tlbHit, tlbMiss, tlbFill, tlbEvict, tlbConflict, tlbSpill;
    FlushSources tlbFlushes;
    kq::EventSourceBase walkCacheHit, walkCacheMiss, walkCacheFill, walkCacheEvict, walkCacheSpill;
    FlushSources walkCacheFlushes;
    kq::EventSourceBase unknownContents;
    const bool reportsUnsharedCaching;
    kq::EventSourceBase unsharedCaching;
};

} // namespace vmsa
