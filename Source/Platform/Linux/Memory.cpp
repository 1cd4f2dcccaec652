#include "Platform/Memory.h"

#include <cstdint>
#include <cstdlib>
#include <malloc.h>
#include <sys/mman.h>
#include <unistd.h>

namespace platform {

static int protection(Access access)
{
    switch (access) {
    case Access::None:
        return PROT_NONE;
    case Access::Read:
        return PROT_READ;
    case Access::ReadWrite:
        return PROT_READ | PROT_WRITE;
    case Access::Execute:
        return PROT_EXEC;
    case Access::ExecuteRead:
        return PROT_READ | PROT_EXEC;
    case Access::All:
        return PROT_READ | PROT_WRITE | PROT_EXEC;
    }
    return PROT_NONE;
}

std::size_t pageSize()
{
    static const std::size_t size = static_cast<std::size_t>(sysconf(_SC_PAGESIZE));
    return size;
}

static constexpr std::size_t hugePage = std::size_t{2} << 20;

void *allocatePages(std::size_t size, Access access)
{
    // Large regions hold guest memory or code, where neighbouring pages are used together. They are aligned to huge pages, and get these at
    // once; regions for code get them when useHugePages() is called.
    const bool isLarge = size >= 8 * hugePage;
    const std::size_t spare = isLarge ? hugePage : 0;
    void *const address = mmap(nullptr, size + spare, protection(access), MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (address == MAP_FAILED)
        return nullptr;
    if (!isLarge)
        return address;
    char *const first = static_cast<char *>(address);
    const std::size_t before = -reinterpret_cast<std::uintptr_t>(first) % hugePage;
    if (before)
        munmap(first, before);
    if (before != spare)
        munmap(first + before + size, spare - before);
    if (access != Access::All)
        madvise(first + before, size, MADV_HUGEPAGE);
    return first + before;
}

void useHugePages(void *region, std::size_t size)
{
    madvise(region, size, MADV_HUGEPAGE);
    // The first huge page is filled already. Newer kernels can merge its small pages at once; older ones do it later, if at all.
    constexpr int collapse = 25; // for older headers, which lack MADV_COLLAPSE
    if (size >= hugePage)
        madvise(region, hugePage, collapse);
}

bool protectPages(void *address, std::size_t size, Access access)
{
    const std::uintptr_t start = reinterpret_cast<std::uintptr_t>(address) & ~(pageSize() - 1);
    const std::uintptr_t end = reinterpret_cast<std::uintptr_t>(address) + size;
    return mprotect(reinterpret_cast<void *>(start), end - start, protection(access)) == 0;
}

bool releasePages(void *address, std::size_t size)
{
    return munmap(address, size) == 0;
}

void prepareHeap(std::size_t size)
{
    // Allocating a large block makes the heap grow by "size". When the block is freed, the heap keeps that memory.
    constexpr int largestBlock = 32 << 20, usualGrowth = 128 << 10;
    mallopt(M_MMAP_THRESHOLD, largestBlock);
    mallopt(M_TRIM_THRESHOLD, static_cast<int>(2 * size));
    mallopt(M_TOP_PAD, static_cast<int>(size));
    void *const block = std::malloc(largestBlock / 2);
    mallopt(M_TOP_PAD, usualGrowth);
    if (!block)
        return;
    const std::uintptr_t begin = (reinterpret_cast<std::uintptr_t>(block) + pageSize() - 1) & ~(pageSize() - 1);
    madvise(reinterpret_cast<void *>(begin), size, MADV_HUGEPAGE);
#ifdef MADV_POPULATE_WRITE // small pages before the first huge one
    madvise(reinterpret_cast<void *>(begin), -begin % hugePage, MADV_POPULATE_WRITE);
#endif
    std::free(block);
}

bool readMemory(const void *from, void *to, std::size_t size)
{
    // Writing to a pipe makes the kernel check the address: it returns an error where the program would crash.
    int ends[2];
    if (pipe(ends))
        return false;
    bool done = write(ends[1], from, size) == static_cast<ssize_t>(size) && read(ends[0], to, size) == static_cast<ssize_t>(size);
    close(ends[0]);
    close(ends[1]);
    return done;
}

} // namespace platform
