/*
 * Lists memory spaces and blocks for a debugger and carries out its reads, writes and address
 * translations. All of this works on memorySpaces, where the index of a space or block is also the
 * id the debugger gets. Reads and writes share one path: the public function checks pointers and
 * changes thread, its Impl function supplies the access, and transfer validates and loops. The two
 * differ at the end of a block: a read cut short there succeeds, a write doesn't.
 */
#include "Debug/OskiBase.h"

#include <algorithm>

// Debuggers' accesses to memory. For each block of it, the derived class has provided functions that read, write, and translate addresses.
// This class finds the block, checks the request, and calls these functions on the simulation's thread.

using namespace zorvane;

namespace kq {

OskiReturn_t OskiBase::OskiMemGetSpaces(std::uint32_t start, std::uint32_t wanted, std::uint32_t *actual, OskiMemSpaceInfo_t *spaces)
{
    return giveList(memorySpaces.size(), start, wanted, actual, spaces, [this](std::size_t i) {
        const MemSpace &space = memorySpaces[i];
        OskiMemSpaceInfo_t info;
        copyText(info.name, space.name.c_str());
        copyText(info.description, space.description.c_str());
        // This id comes back as address.space, which findBlock uses as an index, so the order of
        // memorySpaces must not change once a debugger has seen it.
        info.id = static_cast<std::uint32_t>(i);
        info.bitsPerUnit = space.bitsPerUnit;
        info.maxAddress = space.maxAddress;
        info.blocks = space.blocks.size();
        return info;
    });
}

OskiReturn_t OskiBase::OskiMemGetBlocks(std::uint32_t space, std::uint32_t start, std::uint32_t wanted, std::uint32_t *actual,
                                        OskiMemBlockInfo_t *result)
{
    // An unknown space is answered with an empty list. The empty vector is a named const object so
    // that the reference below binds to either one without copying the blocks.
    const std::vector<MemBlock> none;
    const std::vector<MemBlock> &blocks = space < memorySpaces.size() ? memorySpaces[space].blocks : none;
    return giveList(blocks.size(), start, wanted, actual, result, [&](std::size_t i) {
        OskiMemBlockInfo_t info;
        copyText(info.name, blocks[i].name.c_str());
        copyText(info.description, blocks[i].description.c_str());
        info.id = static_cast<std::uint16_t>(i);
        info.start = blocks[i].start;
        info.end = blocks[i].end;
        info.access = blocks[i].access;
        std::ranges::copy(blocks[i].accessWidths, info.accessWidths);
        return info;
    });
}

// Both limits are inclusive: a block from 0x100 to 0x10F contains 0x10F but not 0x110. If blocks
// overlap, the first in the list wins. The result is null for an unknown space or a gap between
// blocks, and otherwise points into the vector, so it is valid only while the blocks stay
// unchanged.
const OskiBase::MemBlock *OskiBase::findBlock(const OskiAddress_t &address) const
{
    if (address.space >= memorySpaces.size())
        return nullptr;
    const auto &blocks = memorySpaces[address.space].blocks;
    const auto found = std::ranges::find_if(
        blocks, [&](const MemBlock &block) { return address.address >= block.start && address.address <= block.end; });
    return found == blocks.end() ? nullptr : &*found;
}

OskiAddress_t OskiBase::OskiMemTranslateAddress(const OskiAddress_t &address)
{
    // This value reports failure: no space, and an address with all bits set. It stays if there is
    // no block, no translate function or no translation.
    OskiAddress_t result{0, oskiNone, ~std::uint64_t{0}};
    const MemBlock *block = findBlock(address);
    if (!block || !block->translate)
        return result;
    inSimulation([&] {
        // translate gets the full address, unlike read and write, which get an offset from the
        // block's start.
        if (const auto translated = block->translate(address.address))
            result = {0, address.space, *translated};
        return OskiStatusOk;
    });
    return result;
}

// Does as many accesses as "units" says, of unitSize bytes each, and counts them in *actual. Fails if the block only allows the opposite
// access, which is "refused": WriteOnly for a read, ReadOnly for a write.
template <class Access>
OskiReturn_t OskiBase::transfer(const OskiAddress_t &address, std::uint32_t units, std::uint32_t unitSize, std::uint32_t *actual,
                                OskiAccess refused, Access access)
{
    *actual = 0;
    if (units == 0)
        return OskiStatusOk;
    // Zero would pass the remainder test below, and unitsPerAccess - 1 would wrap around.
    if (unitSize == 0)
        return OskiStatusBadArgument;
    const MemBlock *block = findBlock(address);
    if (!block)
        return OskiStatusArgumentUnsupported;
    // Units are rounded up to whole bytes: 12 bits take 2 bytes, so a unitSize of 4 covers 2
    // units. bitsPerUnit must not be 0, as the result is a divisor.
    const std::uint32_t bytesPerUnit = (memorySpaces[address.space].bitsPerUnit + 7) / 8, unitsPerAccess = unitSize / bytesPerUnit;
    // accessWidths counts addressable units, not bytes, and a width of one unit needs no entry
    // there. With 16-bit units, a unitSize of 4 needs a 2 in the list, and a unitSize of 3 is
    // refused.
    if (unitSize % bytesPerUnit || (unitsPerAccess != 1 && std::ranges::find(block->accessWidths, unitsPerAccess) == block->accessWidths.end()))
        return OskiStatusArgumentUnsupported;
    if (block->access == refused)
        return OskiStatusAccessRefused;
    // Only whole accesses inside the block. Its offsets count addressable units, which can have several bytes.
    const std::uint64_t offset = address.address - block->start, last = block->end - block->start;
    for (; *actual < units; ++*actual) {
        const std::uint64_t position = offset + std::uint64_t{*actual} * unitsPerAccess;
        // The first test keeps last - position from wrapping. With a block from 0x100 to 0x10F,
        // last is 15; accesses of 4 units from 0x10A have positions 10 and 14. The first fits, as
        // 5 units follow it; the second doesn't, as only 1 does. The result is OskiStatusOk with
        // *actual at 1.
        if (position > last || last - position < unitsPerAccess - 1)
            return OskiStatusOk;
        // The last argument is the byte position in the debugger's buffer. A failure returns
        // before the increment, so *actual counts only completed accesses.
        if (const Status status = access(*block, position, std::size_t{*actual} * unitSize); status != OskiStatusOk)
            return status;
    }
    return OskiStatusOk;
}

OskiReturn_t OskiBase::OskiMemReadImpl(const OskiAddress_t &address, std::uint32_t units, std::uint32_t unitSize, std::uint8_t *data,
                                       std::uint32_t *actual)
{
    return transfer(address, units, unitSize, actual, OskiAccess::WriteOnly, [&](const MemBlock &block, std::uint64_t offset, std::size_t done) {
        return block.read ? block.read(offset, data + done, unitSize) : OskiStatusError;
    });
}

OskiReturn_t OskiBase::OskiMemWriteImpl(const OskiAddress_t &address, std::uint32_t units, std::uint32_t unitSize, const std::uint8_t *data,
                                        std::uint32_t *actual)
{
    const Status status
        = transfer(address, units, unitSize, actual, OskiAccess::ReadOnly, [&](const MemBlock &block, std::uint64_t offset, std::size_t done) {
              return block.write ? block.write(offset, data + done, unitSize) : OskiStatusError;
          });
    // A write that reached the end of the block too early becomes an error here; *actual still
    // tells how many accesses were done.
    return status == OskiStatusOk && *actual < units ? OskiStatusError : status;
}

OskiReturn_t OskiBase::OskiMemRead(const OskiAddress_t &address, std::uint32_t units, std::uint32_t unitSize, std::uint8_t *data,
                                   std::uint32_t *actual)
{
    if (!data || !actual)
        return OskiStatusBadArgument;
    return inSimulation([&] { return OskiMemReadImpl(address, units, unitSize, data, actual); });
}

OskiReturn_t OskiBase::OskiMemWrite(const OskiAddress_t &address, std::uint32_t units, std::uint32_t unitSize, const std::uint8_t *data,
                                    std::uint32_t *actual)
{
    if (!data || !actual)
        return OskiStatusBadArgument;
    return inSimulation([&] {
        const Status status = OskiMemWriteImpl(address, units, unitSize, data, actual);
        // Tests the count and not the status, because a write that failed midway has changed
        // memory too.
        if (*actual)
            callbacks.refresh(OskiCallbackObj::MemoryWritten);
        return status;
    });
}

} // namespace kq
