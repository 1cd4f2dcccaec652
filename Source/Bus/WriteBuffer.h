#pragma once

#include "Bus/ChannelBusMaster.h"
#include "Bus/LineLender.h"
#include "Bus/PartialPage.h"
#include "Bus/QXBusMapper.h"
#include "Bus/StoresInProgress.h"
#include "Bus/WaitingStores.h"
#include "Framework/ClockTimer.h"
#include "Framework/ComponentTrace.h"
#include "Framework/WatchedSource.h"

#include <array>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <unordered_map>
#include <vector>

namespace qx {

// A write buffer between a core, at "qxbus_s", and its caches or memory, at "qxbus_m": stores wait here, and other masters see them late.
// They are written when the core asks for that, or after some time. The core itself always reads what it has written.
//
// Stores to Normal memory are merged. Those to devices wait in order, and go before anything is read from a device. If software accesses a
// page as both, waiting stores of one kind go before an access of the other.
//
// While the MMU is off, all memory counts as a device. So that such programs aren't slow, the core accesses RAM directly as long as nothing else
// waits here, and its stores to real devices arrive at once.
class WriteBuffer final : public kq::Component, private RemapTransactionIntermediary, private StoresInProgress::Buffer, private BusMasterObserver {
public:
    WriteBuffer(const std::string &instanceName, kq::SimulationContext *context);
    ~WriteBuffer();

    // Whether no store waits or is being written.
    bool isEmpty() const;
    // Writes all stores that wait, for whoever asks. It doesn't wait for those that others are writing already, or that have to wait for another
    // core's atomic instruction: a device can keep that core until this one goes on.
    void drain();
    // Does the first half of that, without waiting. The second half is StoresInProgress::makeLate().
    void sendAll();
    // For an instruction of the core itself: returns when all its stores have arrived, those that others write, too.
    void complete();
    // The next store doesn't wait, but those before it arrive first: other masters are to see it at once, as those of release, exclusive and
    // atomic instructions, and of table walks.
    void passNext() { passes = true; }
    // The next store waits as usual, though passNext() was called for one that hasn't come: store-exclusives can fail.
    void delayNext() { passes = false; }
    void reset();
    // Drops the stores that wait: a checkpoint replaces what they belong to.
    void forget();
    void serialize(cp::SerializationInterface &serializer);
    // The core enters or leaves a transaction (TME). Only traces depend on it.
    void noteTransaction(bool hasBegun);
    // Adds the trace sources that report the beginning and end of transactions (TME), for cores that have these.
    void publishTransactionTraces();
    void connect(kq::ClockSignal &clock) { kq::connectPorts(clock, timer.findPort("clk_in")); }

    // Called when memory refuses a store that has already been completed for the core.
    std::function<void(std::uint64_t address, Tx_Result result)> onFailure = [](std::uint64_t, Tx_Result) {};
    // Keeps the stores apart from other cores' atomic instructions. Set when the core is attached.
    std::shared_ptr<StoresInProgress> order;
    // Runs the work that writes old stores. If caches follow, it has to wait until no access is changing them.
    std::function<void(std::function<void()> work)> whenFree = [](const std::function<void()> &work) { work(); };

private:
    static constexpr std::uint32_t pageSize = 0x1000;
    static constexpr std::uint32_t lineSize = 16; // traces report stores by such lines
    // Stores wait for at most so many periods of so many ticks
    static constexpr std::uint32_t periods = 16, period = 6250;

    using Store = StoresInProgress::LateStore;
    using PageKey = std::uint64_t; // the address plus the number of the physical address space
    struct OpenPage;
    // A page that the core has accessed
    struct Page {
        // The pointers by which cores read the stores that wait and add to them, without a transaction; null while the page isn't open. Stores
        // with other attributes than those that wait have to come here.
        WaitingStores *toLoads = nullptr;
        std::map<MemoryAttributes, WaitingStores *> toStores;
        std::shared_ptr<OpenPage> open;
        bool isListed = false; // in openPages
    };
    // What is known of an open page, to which the core has stored lately. It stays open for a while after its stores have left, since most are
    // soon written again.
    struct Target {
        Page &page;
        PageKey key;
        MemoryAttributes attributes;          // of the first store that waits
        std::optional<std::uint8_t *> memory; // where stores can go without a transaction, if that is known; null if nowhere
        bool wasSent = false;                 // since closeIdle() last looked
    };
    struct UsedPage {
        OpenPage *page;
        std::uint32_t firstPeriod; // at whose end its stores were first seen
    };

    kq::WatchedSource::Listener accessTaker();
    static PageKey keyOf(std::uint64_t address, const MemoryAttributes &attributes);
    std::uint32_t route(RemapRequest &request);
    Tx_Result interceptRead(std::uint64_t address, TransactionRecord &record, Continuation &next) override;
    Tx_Result interceptWrite(std::uint64_t address, TransactionRecord &record, Continuation &next) override;
    BufferedPage showStores(std::uint64_t page, bool toRead, Continuation &next) override;
    void keep(std::uint64_t address, const TransactionRecord &record, const MemoryAttributes &attributes);
    void completeOtherKind(PageKey key, bool isForDevice);
    // Whether an access to a device can't overtake anything
    bool isUnused() const;
    // Lets stores wait again: from now on, all accesses come here.
    void endBypass();
    // The host's memory for a page, if accesses there take no time; else null.
    template <class Access> static std::uint8_t *findHostPage(std::uint64_t address, Continuation &next);
    bool isWatched() const { return hits.isActive() || linesRead.isActive() || contents.isActive(); }
    OpenPage *findOpen(PageKey key) const;
    OpenPage *findUsed(PageKey key) const;
    // Whether the timer looks after the pages, so that translated code may begin to use them
    bool takesStores() const { return begun.end != firstStores.data(); }
    void takeStores();
    bool hasUsed() const { return begun.next != firstStores.data() || !used.empty(); }
    OpenPage &open(PageKey key, const MemoryAttributes &attributes);
    static void show(Page &page, const std::shared_ptr<OpenPage> &stores);
    static void close(Page &page);
    void closeIdle();
    void closeAll();
    template <class Stores, class Visit>
    static void forCommonBytes(Stores &&stores, std::uint64_t address, TransactionRecord &record, const MemoryAttributes &attributes, const Visit &visit);
    static Tx_Result answer(TransactionRecord &record);
    void sendToDevices();
    void findBegun();
    void sendUsed(std::size_t count);
    void sendPage(OpenPage &page);
    void sendPieces(const OpenPage &page);
    void findMemory(std::uint64_t address, const MemoryAttributes &attributes);
    void invalidate(const AddressRange &range) override;
    void routeChanged(bool, bool, bool) override {}
    void send(Store &&store);
    void sendWritten();
    void showLeaving();
    auto leaving() const { return order->lateStoresOf(*this); } // sent, but not yet arrived
    LineLender<AccessWrite> *findLender(std::uint64_t page, const MemoryAttributes &attributes);
    Tx_Result makeStore(Store &store) override;
    Tx_Result storeInLines(Store &store);
    Tx_Result transfer(std::uint64_t address, std::uint8_t *data, std::size_t length, std::int32_t log2Size, const MemoryAttributes &attributes);
    void storeArrived(const Store &store, Tx_Result result) override;
    void waitUntilArrived();
    std::uint32_t onTimer();
    void sendOld();
    void traceHit(bool isRead, std::uint64_t address, const MemoryAttributes &attributes, bool isServed);
    void traceFetch(std::uint64_t address, const TransactionRecord &record, const MemoryAttributes &attributes);
    void traceAtomic(std::uint64_t address, const AtomicPayload &payload, const MemoryAttributes &attributes);
    void traceLines(bool isBefore, std::uint64_t address, std::uint64_t length, const MemoryAttributes &attributes, const OpenPage &page) const;

    Bus slavePort, masterPort;
    QXBusMapperControl mapping;
    ChannelBusMaster below;
    PartialPages partialPages; // for lines in which stores are written
    kq::ClockTimer timer;
    std::unordered_map<PageKey, Page> pages;
    std::vector<Page *> openPages; // and some that have been closed
    // The pages whose stores wait: first those that translated code has begun to use lately, then the others, the oldest first
    std::array<WaitingStores *, 1024> firstStores{};
    WaitingStores::Begun begun{firstStores.data(), firstStores.data()}; // in firstStores; without room there unless takesStores()
    std::deque<UsedPage> used;
    std::uint32_t thisPeriod = 0;
    std::deque<Store> deviceWrites;
    std::set<PageKey> devicePages; // the pages that deviceWrites go to
    bool passes = false, isInTransaction = false;
    bool isBypassed = false; // the core may access RAM directly as Device memory: nothing waits

    kq::ComponentTrace traces;
    kq::EventSourceBase resetWhenDirty, resetInTransaction, tagsRead, atomics, conflictsChecked, conflictsUnchecked;
    // While a tool listens to one of these, all accesses pass here.
    kq::WatchedSource hits, linesRead;
    mutable kq::WatchedSource contents;
};

} // namespace qx
