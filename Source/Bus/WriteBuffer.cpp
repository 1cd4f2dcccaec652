#include "Bus/WriteBuffer.h"

#include "Bus/AtomicPayload.h"
#include "Bus/SnoopRequest.h"
#include "Framework/Recycled.h"
#include "Framework/SerializedObjects.h"
#include "Framework/Version.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <ranges>
#include <stdexcept>
#include <type_traits>
#include <utility>

namespace qx {

namespace {

using kq::EnumName;
using kq::FieldKind;
using kq::TraceField;

constexpr EnumName spaces[] = {{0, "Secure"}, {1, "Non-Secure"}, {2, "Root"}, {3, "Realm"}};
constexpr TraceField address{"ADDRESS", "Address", FieldKind::Unsigned, 8}, isNonSecure{"NS", "Normal(true), Secure(false)", FieldKind::Boolean, 1},
    space{"PAS", "The physical addess space.", FieldKind::Enumeration, 1, 0, spaces};
constexpr TraceField hitFields[] = {
    {"IS_READ", "Is Read", FieldKind::Boolean, 1}, address, isNonSecure,
    {"IS_IMMEDIATELY_SERVED_BY_WB", "true: This access is serviced in WriteBuffer? false: Sent downstream", FieldKind::Boolean, 1}, space,
};
constexpr TraceField contentsFields[] = {
    {"BEFORE_UPDATE", "Before update", FieldKind::Boolean, 1}, {"LINE_INDEX", "Line index", FieldKind::Unsigned, 4}, address, isNonSecure,
    {"METADATA", "MetaData value", FieldKind::Unsigned, 0, 1}, {"DATA", "Data content", FieldKind::Unsigned, 0, 16}, space,
};

constexpr TraceField tagFields[] = {address, isNonSecure, {"METADATA", "MetaData read from downstream", FieldKind::Unsigned, 0, 1}, space};
constexpr TraceField lineFields[] = {address, isNonSecure, {"DATA", "Data content", FieldKind::Unsigned, 0, 16}, space};

constexpr EnumName results[] = {{0, "SUCCESS"}, {1, "READ_FAIL"}};
constexpr TraceField atomicFields[] = {
    {"MASTER", "ID of master which initiated the transaction", FieldKind::Unsigned, 4}, {"PADDR", "Physical address", FieldKind::Unsigned, 8}, isNonSecure,
    {"OPERATION", "Type of atomic operation", FieldKind::Unsigned, 4}, {"ACCESS_RESULT", "Result of atomic access", FieldKind::Enumeration, 4, 0, results},
    {"OPERAND_VALUE", "Incoming operand value provided by core", FieldKind::Unsigned, 0, 16},
    {"COMPARE_VALUE", "Value to be compared with memory by CAS", FieldKind::Unsigned, 0, 16},
    {"LOAD_VALUE", "Value to be loaded from memory as a result of atomic operation", FieldKind::Unsigned, 0, 16},
    {"STORE_VALUE", "Value to be stored to memory as a result of atomic operation", FieldKind::Unsigned, 0, 16}, space,
};

std::uint32_t spaceOf(const MemoryAttributes &attributes)
{
    return (attributes.attributes & MemoryAttributes::NonSecure ? 1 : 0) | (attributes.attributes & MemoryAttributes::ExtendedSecurity ? 2 : 0);
}

// Whether stores have to reach the bus in order. Device memory that allows gathering and reordering counts as Normal.
bool isDevice(const MemoryAttributes &attributes)
{
    return (attributes.attributes & MemoryAttributes::OuterMask) <= MemoryAttributes::OuterDevice && !attributes.isDeviceGRE();
}

}

// Both begin side by side: the host is slow to find what lies scattered over its memory.
struct WriteBuffer::OpenPage final : Target, WaitingStores, Recycled<OpenPage> {
    OpenPage(const Target &target, Begun &begun) : Target(target), WaitingStores(begun) {}
};

WriteBuffer::WriteBuffer(const std::string &instanceName, kq::SimulationContext *context)
    : Component(instanceName, context)
    , below(masterPort, false)
    , timer(instanceName + ".timer", context)
    , traces("QXWriteBuffer", quorinVersion)
    , resetWhenDirty("WRITE_BUFFER_WARNING_RESET_WHEN_DIRTY", "Reset received whilst dirty lines exist in the write buffer.", {})
    , resetInTransaction("WRITE_BUFFER_WARNING_RESET_WHEN_IN_TRANSACTIONAL_STATE", "Reset received whilst the write buffer constains TME Transactional state.", {})
    , tagsRead("WRITE_BUFFER_READ_METADATA_DOWNSTREAM", "Read one MetaDataElement_t from downstream", tagFields)
    , atomics("ATOMIC_SLAVE_ACCESS", "Information on the atomic operation at slave side.", atomicFields)
    , conflictsChecked("ArchMsg.Info.EnablingTransactionalConflictChecker", "Transactional code detected; enabling conflict checker.", {})
    , conflictsUnchecked("ArchMsg.Info.DisablingTransactionalConflictChecker", "Disabling transactional conflict checker.", {})
    , hits(accessTaker(), "WRITE_BUFFER_HIT", "An access hits in WriteBuffer", hitFields)
    , linesRead(accessTaker(), "WRITE_BUFFER_READ_DATA_DOWNSTREAM", "Read one line of data from downstream", lineFields)
    , contents(accessTaker(), "WRITE_BUFFER_CONTENTS", "Contents of a Line in WriteBuffer before/after updating them", contentsFields)
{
    for (kq::EventSourceBase *const source : std::initializer_list<kq::EventSourceBase *>{&resetWhenDirty, &resetInTransaction, &hits, &contents, &tagsRead, &linesRead, &atomics})
        traces.addTraceSource(source);
    registerOskiInterface("", &traces);
    control.populateOskiMap.addBehaviour<&WriteBuffer::populateOskiMap>(this);
    publishPeerPort("qxbus_s", slavePort);
    publishPeerPort("qxbus_m", masterPort);

    auto *const mapper = new QXBusMapper(colonQualifiedName("mapper"), context, 1, {});
    addChild(mapper);
    kq::connectPorts(mapper->findPort("control"), mapping);
    kq::connectPorts(slavePort, mapper->findPort("qxbus_s"));
    kq::connectPorts(mapper->findPort("qxbus_m"), masterPort);
    mapping.remap.addBehaviour<&WriteBuffer::route>(this);
    timer.timerCallback.signal.addBehaviour<&WriteBuffer::onTimer>(this);
    below.setObserver(this);
}

WriteBuffer::~WriteBuffer()
{
    if (order)
        order->forget(*this);
}

kq::WatchedSource::Listener WriteBuffer::accessTaker()
{
    return [this](bool) { endBypass(); };
}

void WriteBuffer::endBypass()
{
    isBypassed = false;
    mapping.withdrawDirectAccess(AddressRange::whole());
}

WriteBuffer::PageKey WriteBuffer::keyOf(std::uint64_t address, const MemoryAttributes &attributes)
{
    return AddressRange::page(address).lo | spaceOf(attributes);
}

std::uint32_t WriteBuffer::route(RemapRequest &request)
{
    request.noPageTranslation = true;
    request.intermediary = this;
    return 0;
}

// --- Accesses

Tx_Result WriteBuffer::interceptRead(std::uint64_t address, TransactionRecord &record, Continuation &next)
{
    const MemoryAttributes attributes = next.getAttributes();
    const bool isDebug = attributes.attributes & MemoryAttributes::Debug;
    const PageKey key = keyOf(address, attributes);
    if (record.atomic || record.accelerator || attributes.attributes & (MemoryAttributes::Exclusive | MemoryAttributes::CacheMaintenance)) {
        if (record.atomic || (record.count && findUsed(key)))
            traceHit(true, address, attributes, false);
        complete();
    } else if (isDevice(attributes) && !isDebug && record.count) {
        sendToDevices();
        waitUntilArrived();
    }
    if (!isDebug)
        completeOtherKind(key, isDevice(attributes));
    const WaitingStores *const waits = findUsed(key);
    const bool isLeaving = record.count && !record.atomic && !leaving().empty();
    if (!waits && !isLeaving && !isDebug) {
        const bool isQuestion = record.onlyWatches || (record.coherence & ACE::Preload && !isDevice(attributes)); // questions may get direct access to memory
        const bool mayBypass = isDevice(attributes) && isUnused();
        const Tx_Result result = next.forward(address, record, isQuestion || mayBypass);
        isBypassed |= mayBypass && record.hasGrant();
        if (record.atomic)
            traceAtomic(address, *record.atomic, attributes);
        if (record.wantsTags && record.pageTags)
            tagsRead.fire(address, (spaceOf(attributes) & 1) != 0, kq::TraceBytes{&record.pageTags[address % pageSize / lineSize], 1}, spaceOf(attributes));
        return result;
    }
    const std::uint32_t first = address % pageSize, length = static_cast<std::uint32_t>(record.length());
    if (waits && !isDebug && !record.wantsTags && !record.onlyWatches && length && waits->hasAll(first, length)) {
        traceHit(true, address, attributes, false);
        std::memcpy(record.data, &waits->data[first], length);
        return answer(record);
    }
    // The core reads its stores as they are now. Before memory answers, they may arrive there, and others may write over them.
    std::vector<std::pair<std::uint32_t, std::uint8_t>> stored;
    forCommonBytes(leaving(), address, record, attributes, [&](std::uint8_t store, std::uint8_t &read) { stored.emplace_back(&read - record.data, store); });
    if (waits)
        for (std::uint32_t offset = waits->findNext(first); offset < first + length; offset = waits->findNext(offset + 1))
            stored.emplace_back(offset - first, waits->data[offset]);
    const Tx_Result result = next.forward(address, record, record.onlyWatches); // a master that watches for others' stores may watch memory itself
    if (!record.count || result != Tx_Result::Ok)
        return result;
    if (!isDebug)
        traceFetch(address, record, attributes);
    if (waits)
        traceHit(true, address, attributes, false);
    for (const auto &[offset, value] : stored)
        record.data[offset] = value;
    if (isDebug)
        forCommonBytes(deviceWrites, address, record, attributes, [](std::uint8_t store, std::uint8_t &read) { read = store; });
    return result;
}

Tx_Result WriteBuffer::interceptWrite(std::uint64_t address, TransactionRecord &record, Continuation &next)
{
    const MemoryAttributes attributes = next.getAttributes();
    const bool isWhole = record.atomic || record.accelerator;
    if (!record.count && !isWhole) // a question about memory, which may get direct access to it
        return next.forward(address, record, record.coherence & ACE::Preload && !isDevice(attributes));
    if (attributes.attributes & MemoryAttributes::Debug) { // a debugger's write also changes the stores that wait
        if (OpenPage *const page = findOpen(keyOf(address, attributes)))
            std::memcpy(&page->data[address % pageSize], record.data, record.length());
        const auto change = [](std::uint8_t &store, std::uint8_t written) { store = written; };
        forCommonBytes(leaving(), address, record, attributes, change);
        forCommonBytes(deviceWrites, address, record, attributes, change);
        return next.forward(address, record);
    }
    if (passes || isWhole || attributes.attributes & (MemoryAttributes::Exclusive | MemoryAttributes::CacheMaintenance)) {
        passes = false;
        traceHit(false, address, attributes, false);
        complete();
        return next.forward(address, record);
    }
    if (isDevice(attributes) && isUnused() && findHostPage<AccessWrite>(address, next)) {
        isBypassed = true;
        return next.forward(address, record, true);
    }
    traceHit(false, address, attributes, true);
    completeOtherKind(keyOf(address, attributes), isDevice(attributes));
    keep(address, record, attributes);
    if (isBypassed)
        complete(); // what the core accesses directly mustn't overtake this store
    if (!timer.isSet())
        timer.set(period);
    return answer(record);
}

BufferedPage WriteBuffer::showStores(std::uint64_t page, bool toRead, Continuation &next)
{
    const auto isMeant = [&](const Store &store) { return AddressRange::page(page).contains(store.address); };
    if (isWatched() || std::ranges::any_of(leaving(), isMeant))
        return {};
    Page &places = pages[keyOf(page, next.getAttributes())];
    if (toRead)
        return {.stores = &places.toLoads, .memory = findHostPage<AccessRead>(page, next)};
    return {.stores = &places.toStores[next.getAttributes()], .memory = findHostPage<AccessWrite>(page, next)};
}

template <class Access>
std::uint8_t *WriteBuffer::findHostPage(std::uint64_t address, Continuation &next)
{
    const AddressRange page = AddressRange::page(address);
    TransactionRecord question;
    question.count = 0;
    question.allowDMI = true;
    const bool isGranted = next.forward(page.lo, question, true) == Tx_Result::Ok && question.hasGrant() && question.granted.contains(page);
    if (!isGranted || (std::is_same_v<Access, AccessRead> ? question.readLatency : question.writeLatency))
        return nullptr;
    question.clipGrant(page);
    return question.hostFor<Access>();
}

// Completes an access that memory needn't know of.
Tx_Result WriteBuffer::answer(TransactionRecord &record)
{
    if (record.beatResponses)
        std::memset(record.beatResponses, static_cast<int>(Tx_Result::Ok), record.count);
    record.index = record.count;
    return Tx_Result::Ok;
}

// If software uses a page as Normal and as Device memory, its stores of one kind arrive before an access of the other.
void WriteBuffer::completeOtherKind(PageKey key, bool isForDevice)
{
    const auto isMeant = [&](const Store &store) { return isDevice(store.attributes) != isForDevice && keyOf(store.address, store.attributes) == key; };
    OpenPage *const page = findUsed(key);
    if (!(isForDevice ? page != nullptr : devicePages.contains(key)) && std::ranges::none_of(leaving(), isMeant))
        return;
    if (!isForDevice) {
        sendToDevices();
    } else if (page) {
        findBegun();
        std::erase_if(used, [&](const UsedPage &each) { return each.page == page; });
        sendPage(*page);
    }
    waitUntilArrived();
}

void WriteBuffer::keep(std::uint64_t address, const TransactionRecord &record, const MemoryAttributes &attributes)
{
    const std::uint64_t length = record.length();
    if (isDevice(attributes)) {
        // From now on, accesses to the page as Normal memory have to come here: this store goes first.
        if (const PageKey key = keyOf(address, attributes); devicePages.insert(key).second && pages.contains(key))
            mapping.withdrawDirectAccess(AddressRange::page(key));
        deviceWrites.push_back({address, attributes, record.log2Size, {record.data, record.data + length}});
        return;
    }
    if (isBypassed)
        endBypass();
    if (begun.next == begun.end)
        takeStores();
    OpenPage &page = open(keyOf(address, attributes), attributes);
    traceLines(true, address, length, attributes, page);
    page.put(address % pageSize, record.data, static_cast<std::uint32_t>(length));
    traceLines(false, address, length, attributes, page);
    findMemory(address, attributes);
}

WriteBuffer::OpenPage *WriteBuffer::findOpen(PageKey key) const
{
    const auto found = pages.find(key);
    return found == pages.end() ? nullptr : found->second.open.get();
}

WriteBuffer::OpenPage *WriteBuffer::findUsed(PageKey key) const
{
    OpenPage *const page = findOpen(key);
    return page && page->isUsed() ? page : nullptr;
}

// Opens a page for stores with such attributes, unless others wait there.
WriteBuffer::OpenPage &WriteBuffer::open(PageKey key, const MemoryAttributes &attributes)
{
    Page &page = pages[key];
    if (page.open && (page.open->isUsed() || page.open->attributes == attributes))
        return *page.open;
    const auto isMeant = [&](const Store &store) { return keyOf(store.address, store.attributes) == key; };
    if (std::ranges::any_of(leaving(), isMeant))
        mapping.withdrawDirectAccess(AddressRange::page(key)); // loads have to find both
    close(page);
    if (!std::exchange(page.isListed, true))
        openPages.push_back(&page);
    show(page, std::shared_ptr<OpenPage>(new OpenPage({page, key, attributes, {}}, begun)));
    return *page.open;
}

void WriteBuffer::show(Page &page, const std::shared_ptr<OpenPage> &stores)
{
    page.open = stores;
    page.toLoads = page.toStores[stores->attributes] = stores.get();
}

void WriteBuffer::close(Page &page)
{
    if (page.open)
        page.toLoads = page.toStores[page.open->attributes] = nullptr;
    page.open = nullptr;
}

// Closes the pages from which no stores have left since the last call.
void WriteBuffer::closeIdle()
{
    std::erase_if(openPages, [](Page *page) {
        if (page->open && (std::exchange(page->open->wasSent, false) || page->open->isUsed()))
            return false;
        close(*page);
        page->isListed = false;
        return true;
    });
}

void WriteBuffer::closeAll()
{
    for (Page *const page : openPages) {
        close(*page);
        page->isListed = false;
    }
    openPages.clear();
    used.clear();
    begun.next = begun.end = firstStores.data();
}

// Visits each byte that some stores and an access have in common, those of the oldest store first.
template <class Stores, class Visit>
void WriteBuffer::forCommonBytes(Stores &&stores, std::uint64_t address, TransactionRecord &record, const MemoryAttributes &attributes, const Visit &visit)
{
    const AddressRange accessed = AddressRange::sized(address, record.length());
    for (Store &store : stores)
        if (spaceOf(store.attributes) == spaceOf(attributes) && store.bytes().overlaps(accessed))
            for (std::uint64_t offset = 0; offset < record.length(); ++offset)
                if (std::uint8_t *const stored = store.find(address + offset))
                    visit(*stored, record.data[offset]);
}

// --- On the way to memory

void WriteBuffer::drain()
{
    sendAll();
    order->makeLate(this);
}

void WriteBuffer::complete()
{
    sendWritten();
    waitUntilArrived();
}

void WriteBuffer::sendAll()
{
    sendWritten();
    showLeaving();
}

// The core may go on before the stores that leave have arrived. Until then, its loads find those of a closed page as if they still waited. For
// other stores, they have to come here.
void WriteBuffer::showLeaving()
{
    for (std::uint64_t last = ~std::uint64_t{0}; const Store &store : leaving())
        if (const PageKey key = keyOf(store.address, store.attributes); store.ofPage && !findOpen(key))
            pages[key].toLoads = store.ofPage.get();
        else if (std::exchange(last, key) != key)
            mapping.withdrawDirectAccess(AddressRange::page(key));
}

void WriteBuffer::sendWritten()
{
    sendToDevices();
    findBegun();
    sendUsed(used.size());
    used.clear();
}

void WriteBuffer::takeStores()
{
    findBegun();
    begun.end = firstStores.data() + firstStores.size();
}

// Looks for pages that translated code has begun to use.
void WriteBuffer::findBegun()
{
    for (WaitingStores *const *stores = firstStores.data(); stores != begun.next; ++stores)
        used.push_back({static_cast<OpenPage *>(*stores), thisPeriod});
    begun.next = firstStores.data();
}

// Sends the oldest pages, in the order of their addresses: a restored machine has to do the same.
void WriteBuffer::sendUsed(std::size_t count)
{
    const auto oldest = std::views::take(used, count);
    if (count > 1)
        std::ranges::sort(oldest, {}, [](const UsedPage &each) { return each.page->key; });
    for (const UsedPage &each : oldest)
        sendPage(*each.page);
}

bool WriteBuffer::isUnused() const
{
    return !takesStores() && deviceWrites.empty() && order->isEmpty() && !isWatched();
}

bool WriteBuffer::isEmpty() const
{
    return leaving().empty() && deviceWrites.empty() && !hasUsed();
}

void WriteBuffer::waitUntilArrived()
{
    if (!leaving().empty())
        order->completeLate(*this);
}

void WriteBuffer::reset()
{
    if (std::exchange(isInTransaction, false))
        resetInTransaction.fire();
    if (hasUsed())
        resetWhenDirty.fire();
    drain();
    forget();
}

void WriteBuffer::forget()
{
    closeAll();
    deviceWrites.clear();
    devicePages.clear();
    passes = false;
    timer.cancel();
}

static void serializeAttributes(cp::SerializationInterface &serializer, MemoryAttributes &attributes)
{
    serializer.field("attributes", &attributes.attributes);
    serializer.field("master_id", &attributes.masterId);
    serializer.field("user_word", &attributes.userWord);
    serializer.field("extended_id", &attributes.extendedId);
}

void WriteBuffer::serialize(cp::SerializationInterface &serializer)
{
    if (serializer.is_saving()) {
        if (!leaving().empty())
            throw std::runtime_error("the write buffer is in the middle of an access"); // which nobody would complete in the restored machine
    } else {
        forget();
        endBypass();
    }
    findBegun();
    const auto sortUsed = [this] { std::ranges::sort(used, {}, [this](const UsedPage &each) { return std::pair(each.firstPeriod - thisPeriod - 1, each.page->key); }); };
    sortUsed();
    cp::elementObjectsField<UsedPage>(serializer, "pages", used, [&](UsedPage &each) {
        std::uint64_t address = 0;
        std::uint32_t space = 0, age = 0;
        MemoryAttributes attributes;
        if (each.page) {
            address = AddressRange::page(each.page->key).lo;
            space = each.page->key % pageSize;
            attributes = each.page->attributes;
            age = thisPeriod - each.firstPeriod;
        }
        serializer.field("address", &address);
        serializer.field("space", &space);
        serializeAttributes(serializer, attributes);
        serializer.field("age", &age);
        if (const PageKey key = keyOf(address, attributes); !each.page) {
            if (findOpen(key))
                throw std::runtime_error("stores to the same page wait twice");
            each = {&open(key, attributes), thisPeriod - age};
        }
        WaitingStores &stores = *each.page;
        arrayField(serializer, "waiting", stores.waiting);
        serializer.start_array("data", nullptr);
        for (std::uint32_t offset = stores.findNext(0); offset < pageSize; offset = stores.findNext(offset + 1))
            serializer.field(nullptr, &stores.data[offset]);
        serializer.end_array("data");
        stores.findUsedWords();
    });
    cp::elementObjectsField<Store>(serializer, "device_writes", deviceWrites, [&](Store &write) {
        serializer.field("address", &write.address);
        serializeAttributes(serializer, write.attributes);
        serializer.field("log2_size", &write.log2Size);
        cp::elementsField<std::uint8_t>(serializer, "data", write.data, [&](std::uint8_t &byte) { serializer.field(nullptr, &byte); });
        serializer.field("age", &write.age);
        if (write.log2Size < 0 || write.log2Size > 63 || !(write.data.size() >> write.log2Size))
            throw std::runtime_error("a write that waits has no data");
    });
    serializer.field("passes", &passes);
    if (serializer.is_saving() || serializer.has("in_transaction"))
        serializer.field("in_transaction", &isInTransaction);
    if (serializer.is_saving() || serializer.has("is_bypassed")) // stores to devices don't wait then
        serializer.field("is_bypassed", &isBypassed);
    bool isOpen = serializer.is_saving() ? takesStores() : !openPages.empty();
    if (serializer.is_saving() || serializer.has("takes_stores"))
        serializer.field("takes_stores", &isOpen);
    timer.serialize("timer", &serializer);
    if (serializer.is_saving())
        return;
    std::erase_if(used, [](const UsedPage &each) { return !each.page->isUsed(); });
    sortUsed();
    if (isOpen)
        takeStores();
    for (const Store &write : deviceWrites) {
        devicePages.insert(keyOf(write.address, write.attributes));
        mapping.withdrawDirectAccess(AddressRange::page(write.address));
    }
}

void WriteBuffer::sendToDevices()
{
    if (deviceWrites.empty())
        return;
    for (Store &store : deviceWrites)
        send(std::move(store));
    deviceWrites.clear();
    devicePages.clear();
}

void WriteBuffer::sendPage(OpenPage &page)
{
    page.wasSent = true;
    const std::uint64_t address = AddressRange::page(page.key).lo;
    if (page.memory.value_or(nullptr) && order->isEmpty()) {
        page.takeRuns([&](std::uint32_t offset, std::uint32_t length) {
            std::memcpy(*page.memory + offset, &page.data[offset], length);
            return true;
        });
    } else if (findLender(address, page.attributes)) {
        Store store;
        store.address = address;
        store.attributes = page.attributes;
        store.ofPage = page.page.open;
        show(page.page, std::shared_ptr<OpenPage>(new OpenPage(page, begun)));
        send(std::move(store));
    } else {
        sendPieces(page);
        page.clear();
    }
}

// Sends a page's stores in the largest aligned pieces that they fill.
void WriteBuffer::sendPieces(const OpenPage &page)
{
    constexpr std::uint32_t widest = 8;
    for (std::uint32_t offset = page.findNext(0); offset < pageSize; offset = page.findNext(offset)) {
        std::uint32_t size = widest, count = 1;
        while (offset % size || !page.hasAll(offset, size))
            size /= 2;
        while (size == widest && offset + count * size < pageSize && page.hasAll(offset + count * size, size))
            ++count;
        const std::uint8_t *const data = &page.data[offset];
        send({AddressRange::page(page.key).lo + offset, page.attributes, std::countr_zero(size), {data, data + size * count}});
        offset += size * count;
    }
}

void WriteBuffer::send(Store &&store)
{
    const bool isOrdered = isDevice(store.attributes);
    order->addLate(*this, std::move(store), isOrdered);
}

// The cache that lends its lines for a page, if there is one and it needn't see each store.
LineLender<AccessWrite> *WriteBuffer::findLender(std::uint64_t page, const MemoryAttributes &attributes)
{
    const Channel<AccessWrite> *const way = below.findLender<AccessWrite>(page, attributes);
    auto *const lender = way ? way->findServer<LineLender<AccessWrite>>() : nullptr;
    return lender && lender->isFree() ? lender : nullptr;
}

// Makes the stores to a page in lines of a cache. Only for the first one in each line, the cache has to be asked.
Tx_Result WriteBuffer::storeInLines(Store &store)
{
    PartialPage &lines = partialPages.take();
    Tx_Result result = Tx_Result::Ok;
    store.ofPage->takeRuns([&](std::uint32_t offset, std::uint32_t length) {
        std::uint8_t *const bytes = &store.ofPage->data[offset];
        std::uint8_t *const host = lines.hostPages[offset >> PartialPage::log2PartSize];
        if (host && host == lines.hostPages[(offset + length - 1) >> PartialPage::log2PartSize]) {
            std::memcpy(host + offset, bytes, length);
            return true;
        }
        std::uint64_t ticks = 0;
        LineLender<AccessWrite> *const lender = findLender(store.address, store.attributes);
        result = lender ? lender->access({store.attributes, store.address + offset, bytes, length, lines, ticks}) : Tx_Result::None;
        if (result == Tx_Result::None)
            result = transfer(store.address + offset, bytes, length, std::min(std::countr_zero(offset | length), 3), store.attributes);
        if (result == Tx_Result::ResetOccurred)
            return false;
        if (result != Tx_Result::Ok)
            onFailure(store.address + offset, result);
        result = Tx_Result::Ok;
        return true;
    });
    partialPages.giveBack(lines);
    return result;
}

Tx_Result WriteBuffer::makeStore(Store &store)
{
    return store.ofPage ? storeInLines(store) : transfer(store.address, store.data.data(), store.data.size(), store.log2Size, store.attributes);
}

Tx_Result WriteBuffer::transfer(std::uint64_t address, std::uint8_t *data, std::size_t length, std::int32_t log2Size, const MemoryAttributes &attributes)
{
    // Once a question has found the way, the store comes back without passing the units on it, which may have been destroyed with this buffer.
    ChannelCache<AccessWrite> &ways = below.channels<AccessWrite>();
    if (!ways.find(address, attributes))
        below.isHostMemory<AccessWrite>(address, attributes);
    TransactionRecord record;
    record.data = data;
    record.log2Size = log2Size;
    record.count = static_cast<std::uint32_t>(length >> log2Size);
    return ways.acquire(address, record, attributes).result;
}

void WriteBuffer::storeArrived(const Store &store, Tx_Result result)
{
    if (store.ofPage) {
        WaitingStores *&toLoads = pages[keyOf(store.address, store.attributes)].toLoads;
        if (toLoads == store.ofPage.get())
            toLoads = nullptr;
    } else if (result != Tx_Result::Ok) {
        onFailure(store.address, result);
    } else if (!isDevice(store.attributes)) {
        findMemory(store.address, store.attributes);
    }
}

// Notes where the next stores to an open page can go without a transaction.
void WriteBuffer::findMemory(std::uint64_t address, const MemoryAttributes &attributes)
{
    const auto isUnknown = [&](const OpenPage *page) { return page && !page->memory && page->attributes == attributes; };
    const PageKey key = keyOf(address, attributes);
    if (!isUnknown(findOpen(key)))
        return;
    const AddressRange whole = AddressRange::page(address);
    TransactionRecord question;
    question.count = 0;
    question.allowDMI = true;
    const auto [result, channel] = below.channels<AccessWrite>().acquire(whole.lo, question, attributes);
    const bool isGranted = result == Tx_Result::Ok && channel && question.hasGrant() && question.granted.contains(whole);
    if (isGranted)
        question.clipGrant(whole);
    if (OpenPage *const page = findOpen(key); isUnknown(page))
        page->memory = isGranted ? question.writeHost : nullptr;
}

void WriteBuffer::invalidate(const AddressRange &range)
{
    if (AddressRange::page(range.lo).contains(range)) {
        for (std::uint64_t space = 0; space < std::size(spaces); ++space)
            if (OpenPage *const page = findOpen(AddressRange::page(range.lo).lo | space))
                page->memory.reset();
        return;
    }
    for (const Page *const page : openPages)
        if (page->open && AddressRange::page(page->open->key).overlaps(range))
            page->open->memory.reset();
}

std::uint32_t WriteBuffer::onTimer()
{
    whenFree([this] { sendOld(); });
    return takesStores() || !deviceWrites.empty() ? period : 0;
}

void WriteBuffer::sendOld()
{
    if (!deviceWrites.empty() && deviceWrites.front().age + 1 >= periods)
        sendToDevices();
    for (Store &write : deviceWrites)
        ++write.age;
    findBegun();
    ++thisPeriod;
    if (used.empty())
        begun.end = begun.next;
    const auto young = std::ranges::find_if(used, [this](const UsedPage &each) { return thisPeriod - each.firstPeriod < periods; });
    sendUsed(young - used.begin());
    for (auto each = used.begin(); each != young; ++each)
        if (!each->page->memory.value_or(nullptr))
            close(each->page->page); // so that loads can find what is on its way
    used.erase(used.begin(), young);
    if (thisPeriod % periods == 0)
        closeIdle();
    showLeaving();
    order->makeLate(this);
}

// --- Traces

void WriteBuffer::traceHit(bool isRead, std::uint64_t address, const MemoryAttributes &attributes, bool isServed)
{
    hits.fire(isRead, address, (spaceOf(attributes) & 1) != 0, isServed, spaceOf(attributes));
}

// Traces each line that a read takes from memory, at least in part.
void WriteBuffer::traceFetch(std::uint64_t address, const TransactionRecord &record, const MemoryAttributes &attributes)
{
    const std::uint64_t end = address + record.length();
    for (std::uint64_t first = address; linesRead.isActive() && first < end;) {
        const std::uint64_t next = std::min((first | (lineSize - 1)) + 1, end);
        linesRead.fire(first, (spaceOf(attributes) & 1) != 0, kq::TraceBytes{record.data + (first - address), static_cast<std::uint32_t>(next - first)}, spaceOf(attributes));
        first = next;
    }
}

void WriteBuffer::traceAtomic(std::uint64_t address, const AtomicPayload &payload, const MemoryAttributes &attributes)
{
    if (!atomics.isActive() || !payload.served)
        return;
    enum : std::uint32_t { Success, ReadFailed };
    const std::uint32_t size = payload.size, compared = payload.operation == AtomicPayload::CompareAndSwap ? size : 0;
    std::uint8_t stored[sizeof payload.prior];
    std::memcpy(stored, payload.prior, sizeof stored);
    AtomicPayload(payload).apply(stored);
    atomics.fire(attributes.masterId, address, (spaceOf(attributes) & 1) != 0, payload.operation, payload.status == static_cast<std::uint32_t>(Tx_Result::Ok) ? Success : ReadFailed,
                 kq::TraceBytes{payload.replacement(), size}, kq::TraceBytes{payload.operand, compared}, kq::TraceBytes{payload.prior, payload.wantsPrior ? size : 0},
                 kq::TraceBytes{stored, size}, spaceOf(attributes));
}

void WriteBuffer::publishTransactionTraces()
{
    traces.addTraceSource(&conflictsChecked);
    traces.addTraceSource(&conflictsUnchecked);
}

void WriteBuffer::noteTransaction(bool hasBegun)
{
    isInTransaction = hasBegun;
    (hasBegun ? conflictsChecked : conflictsUnchecked).fire();
}

void WriteBuffer::traceLines(bool isBefore, std::uint64_t address, std::uint64_t length, const MemoryAttributes &attributes, const OpenPage &page) const
{
    if (!contents.isActive())
        return;
    for (std::uint64_t line = address & -std::uint64_t{lineSize}; line < address + length; line += lineSize) {
        const std::uint32_t offset = line % pageSize;
        contents.fire(isBefore, offset / lineSize, std::max(line, address), (spaceOf(attributes) & 1) != 0, kq::TraceBytes{nullptr, 0},
                      kq::TraceBytes{&page.data[offset], lineSize}, spaceOf(attributes));
    }
}

} // namespace qx
