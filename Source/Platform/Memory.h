#pragma once

#include <cstddef>

// Virtual memory of the operating system. Sizes and addresses are rounded out to whole pages.
namespace platform {

enum class Access { None, Read, ReadWrite, Execute, ExecuteRead, All };

std::size_t pageSize();

// Allocates zeroed memory, which the system only provides when it is first touched. Null if there is none.
void *allocatePages(std::size_t size, Access access);
// Code regions have small pages until this is called, since clearing a huge page takes longer than a short program runs.
void useHugePages(void *region, std::size_t size);
bool protectPages(void *address, std::size_t size, Access access);
bool releasePages(void *address, std::size_t size);

// Prepares the heap for many small allocations: their memory comes from the system in one large piece, not page by page.
void prepareHeap(std::size_t size);

// Copies from an address that may be invalid; false if it is.
bool readMemory(const void *from, void *to, std::size_t size);

} // namespace platform
