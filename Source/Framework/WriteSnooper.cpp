#include "Framework/WriteSnooper.h"

#include "Framework/EnvironmentVariables.h"
#include "Framework/ProcessSingleton.h"
#include "Platform/Memory.h"
#include "Platform/WriteFault.h"

#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <mutex>
#include <thread>

namespace {

constexpr std::uintptr_t pageBytes = 4096;

// What is known of the one page that is watched here. A page that falls into a taken entry drives the other out.
struct Entry {
    static constexpr std::uint64_t lockBit = std::uint64_t{1} << 63;

    // Goes up whenever a watch ends or a write was seen, and carries the lock of the other two.
    std::atomic<std::uint64_t> generation{0};
    std::uintptr_t page = 0;
    std::uint32_t watches = 0;

    std::uint64_t lock()
    {
        while (true) {
            std::uint64_t unlocked = generation.load() & ~lockBit;
            if (generation.compare_exchange_weak(unlocked, unlocked | lockBit))
                return unlocked;
            std::this_thread::yield();
        }
    }
    void unlock(std::uint64_t newGeneration) { generation.store(newGeneration); }
};

void fail(const char *text)
{
    std::fprintf(stderr, "ERROR - WriteSnooper: %s [%s]\n", text, std::strerror(errno));
    std::abort();
}

void setWritable(std::uintptr_t page, bool writable)
{
    if (!platform::protectPages(reinterpret_cast<void *>(page), pageBytes, writable ? platform::Access::ReadWrite : platform::Access::Read))
        fail("the protection of a page could not be changed");
}

// Shared by all copies of the library in the process, as is the memory that they watch.
struct WriteSnooperState {
    unsigned mode = 0;
    std::size_t mask = 0xFFFFF;
    Entry *entries = nullptr;
    std::mutex handlerLock;
    std::atomic<bool> handlesFaults{false};

    WriteSnooperState();

    Entry &entryOf(std::uintptr_t page) const
    {
        std::uint64_t hash = (page >> 29 ^ page >> 12) * 0x1870ff448b6fb45d;
        hash ^= hash >> 23;
        hash ^= __builtin_bswap64(hash);
        hash = (hash >> 37 ^ hash) * 0xd3e855cf4c8b1cd9;
        return entries[hash & mask];
    }
};

WriteSnooperState::WriteSnooperState()
{
    const bool warns = kq::parseBoolString(QVEnvironmentVariables::get_env("KORVEX_WRITE_SNOOPER_NO_WARN").value_or("no")) != true;
    if (auto text = QVEnvironmentVariables::get_env("KORVEX_WRITE_SNOOPER")) {
        char *end;
        const unsigned long long wanted = std::strtoull(text->c_str(), &end, 0);
        if (text->empty() || *end || wanted > 3)
            std::fprintf(stderr, "WARNING: Environment variable 'KORVEX_WRITE_SNOOPER' set to '%s'\nThis value is unsupported.  Values 0..3 are supported.\n", text->c_str());
        else
            mode = wanted;
        if (mode == wanted && warns)
            std::fprintf(stderr, "WARNING: Environment variable 'KORVEX_WRITE_SNOOPER' set to '%s'\nThe functionality this enables is deprecated.\n", text->c_str());
    }
    if (!mode)
        return;
    std::uint32_t log2Bytes;
    if (getEnvUnsigned("KORVEX_WRITE_SNOOPER_LOG2_SIZE_IN_BYTES", log2Bytes, 0) && log2Bytes >= 4 && log2Bytes <= 27)
        mask = (std::size_t{1} << (log2Bytes - 4)) - 1;
    entries = new Entry[mask + 1];
}

WriteSnooperState &state()
{
    static WriteSnooperState &state = ProcessSingleton::get<WriteSnooperState>();
    return state;
}

// Runs on the thread that wrote. True when the write may be tried again.
bool onWriteFault(std::uintptr_t address)
{
    const std::uintptr_t page = address & ~(pageBytes - 1);
    Entry &entry = state().entryOf(page);
    const std::uint64_t generation = entry.lock();
    const bool watched = entry.page == page;
    if (watched) {
        setWritable(page, true);
        entry.page = 0;
    }
    entry.unlock(generation + watched);
    return watched;
}

// No page may be protected before the handler is there, whichever thread installs it.
void handleFaults()
{
    auto &shared = state();
    if (shared.handlesFaults)
        return;
    std::lock_guard guard(shared.handlerLock);
    if (!shared.handlesFaults)
        platform::handleWriteFaults(onWriteFault);
    shared.handlesFaults = true;
}

} // namespace

unsigned WriteSnooper::getMode()
{
    return state().mode;
}

void WriteSnooper::Watch::watch(const void *address)
{
    const std::uintptr_t newPage = reinterpret_cast<std::uintptr_t>(address) & ~(pageBytes - 1);
    if ((page == newPage && !hasChanged()) || !isEnabled())
        return;
    if (page) {
        Entry &entry = state().entryOf(page);
        std::uint64_t present = entry.lock();
        // Otherwise the entry has forgotten this watch already.
        if (entry.page == page && present == generation && --entry.watches == 0) {
            setWritable(page, true);
            entry.page = 0;
            ++present;
        }
        entry.unlock(present);
    }
    page = newPage;
    ended = !page;
    if (ended)
        return;

    handleFaults();
    Entry &entry = state().entryOf(page);
    generation = entry.lock();
    if (entry.page == page) {
        ++entry.watches;
    } else {
        if (entry.page)
            setWritable(entry.page, true);
        setWritable(page, false);
        entry.page = page;
        entry.watches = 1;
        ++generation;
    }
    entry.unlock(generation);
}

bool WriteSnooper::Watch::hasChanged() const
{
    return page ? state().entryOf(page).generation.load() != generation : !ended;
}
