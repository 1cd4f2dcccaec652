#pragma once

#include <cstddef>

// Virtual memory of the operating system. Sizes and addresses are rounded out to whole pages.
namespace platform {

enum class Access { None, Read, ReadWrite, Execute, ExecuteRead, All };

std::size_t pageSize();

// Fresh, zeroed memory at an address of the system's choice, backed when first touched; null when there is none.
void *allocatePages(std::size_t size, Access access);
// A large region for code gets huge pages only when its owner asks: to clear one takes longer than a short program runs.
void useHugePages(void *region, std::size_t size);
bool protectPages(void *address, std::size_t size, Access access);
bool releasePages(void *address, std::size_t size);

// For a program that is about to allocate many small things: its allocator takes the next ones from memory that the system
// gives in large pieces, not page by page.
void prepareHeap(std::size_t size);

// Copies from an address that may not be there; false when it isn't.
bool readMemory(const void *from, void *to, std::size_t size);

} // namespace platform
