#pragma once

#include "Framework/EventSource.h"
#include "Framework/WatchedSource.h"
#include "Memory/VMSA/VMSATLB.h"

#include <cstdint>
#include <functional>
#include <string>

struct CoreFeatures;
struct CoreMemoryConfiguration;

namespace vmsa {

struct LastTable;
struct WalkRequest;

// The sources for what is flushed, of a TLB or a walk cache.
struct FlushTraceSources {
    kq::EventSourceBase any, address, range, asid, vmid, all;

    void fire(const TLBInvalidateRequest &request);
    void publish(kq::ComponentTrace &registry);
};

// The trace sources of one TLB, or of all those of a core together. Those of one TLB pass on what happens to entries.
class TlbTraceSources {
public:
    TlbTraceSources(const CoreFeatures &features, bool reportsNonShareableWriteBack, TlbTraceSources *ofAll);
    void publish(kq::ComponentTrace &registry);

    bool isWatched() const { return hit.isActive() || miss.isActive() || fill.isActive() || evict.isActive() || spill.isActive(); }
    std::function<void()> onWatch = [] {}; // called when this may have changed
    void lookedUp(const TLBLookupKey &key, bool isData, bool hit);
    void filled(const TLBEntry &entry, bool isData);
    void conflicted(const TLBEntry &entry) { report(&TlbTraceSources::conflict, entry); }
    void evicted(const TLBEntry &entry) { report(&TlbTraceSources::evict, entry); }
    void spilled(); // an entry had to make room for a new one
    void flushed(const TLBInvalidateRequest &request) { flushes.fire(request); }
    void flushedWhole() { flushes.all.fire(); }

    const std::uint32_t coreNumber;

private:
    void report(kq::WatchedSource TlbTraceSources::*source, const TLBEntry &entry);

    TlbTraceSources *const ofAll;
    kq::WatchedSource hit, miss, fill, evict, conflict, spill;
    FlushTraceSources flushes;
    const bool reportsNonShareableWriteBack;
    kq::EventSourceBase nonShareableWriteBack; // a TLB was filled for write-back memory that isn't shareable
};

// The trace sources of one walk cache, or of all those of a core together.
class WalkCacheTraceSources {
public:
    WalkCacheTraceSources(const CoreFeatures &features, WalkCacheTraceSources *ofAll);
    void publish(kq::ComponentTrace &registry);

    bool isWatched() const { return hit.isActive() || miss.isActive() || fill.isActive() || evict.isActive() || spill.isActive(); }
    void lookedUp(const TLBLookupKey &key, bool isHit);
    void filled(const TLBLookupKey &key, const LastTable &table);
    void evicted(const TLBLookupKey &key, const LastTable &table);
    void spilled();
    void flushed(const TLBInvalidateRequest &request);

private:
    WalkCacheTraceSources *const ofAll;
    kq::EventSourceBase hit, miss, fill, evict, spill;
    FlushTraceSources flushes;
};

// What an MMU reports to trace tools.
class MMUTraceSources {
public:
    MMUTraceSources(const CoreFeatures &features, const CoreMemoryConfiguration &configuration);

    const std::uint32_t coreNumber;
    TlbTraceSources tlbs;              // of stage 1
    WalkCacheTraceSources walkCache;

    void publish(kq::ComponentTrace &registry);
    // Sets what is called when trace tools begin or cease to listen to translations.
    void onTranslationActivation(std::function<void()> callback) { translation.callback = uncheckedAccess.callback = std::move(callback); }
    // ... to TLBs or to walks, which tell how large the TLBs are.
    void onWalkActivation(std::function<void()> callback) { tlbs.onWatch = tableRead.callback = preTableRead.callback = std::move(callback); }
    bool showsTlbSize() const { return tlbs.isWatched() || tableRead.isActive() || preTableRead.isActive(); }

    // Reports that the page of an address has been translated for an access.
    void translated(std::uint64_t address, bool isData, const TLBEntry &entry);

    // Accesses to tagged memory for which tags aren't compared. While a tool listens, such memory isn't accessed directly, so that it hears
    // of all.
    bool seesUncheckedAccesses() const { return uncheckedAccess.isActive(); }
    void accessedUnchecked() { uncheckedAccess.fire(); }

    // An access to a table's descriptor, with its address before and after stage 2.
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
    bool isWatched() const { return translation.isActive() || showsTlbSize(); }
    bool seesTableReads() const { return tableRead.isActive(); }
    void tableReadBegins(std::uint64_t address) { preTableRead.fire(address); }
    void tableReadDone(const TableAccess &access) { report(tableRead, access); }
    void tableWriteDone(const TableAccess &access) { report(tableWrite, access); }

    // Translation was enabled without invalidating what the TLBs held at power-on: bit 0 on the data side, bit 1 on the instruction side.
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

    void report(kq::EventSourceBase &source, const TableAccess &access);

    TranslationSource translation, uncheckedAccess, tableRead, preTableRead;
    kq::EventSourceBase tableWrite, unknownContents;
};

} // namespace vmsa
