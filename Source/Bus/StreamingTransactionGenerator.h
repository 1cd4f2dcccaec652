#pragma once

#include "Bus/TransactionGenerator.h"

#include <array>
#include <map>
#include <optional>

namespace qx {

// Reads a stretch of guest memory from any of its addresses to its end, for components that take it in as a stream: in
// pieces of at most a page, which are the memory itself where it grants direct access, and copies elsewhere.
class StreamingTransactionGenerator : private BusMasterObserver {
public:
    explicit StreamingTransactionGenerator(Bus &port) : generator(port) { generator.setObserver(this); }

    void setRange(std::uint64_t base, std::uint64_t size);
    void setAttributes(const MemoryAttributes &attributes);
    // In volatile memory, each piece counts as changed. Otherwise the generator is told of writes, which slows down the masters that make
    // them.
    void setVolatile(bool isVolatile);

    void seek(std::uint64_t address);
    // Gets the next piece, of at most the given length; it is valid until the next call. The length becomes 0 at the end of the range, and
    // where memory can't be read; the stream stays there. False if there is no piece, or it has been handed out before and not changed
    // since.
    bool getNext(const std::uint8_t *&piece, std::uint32_t &length);

    // Ticks; it grows by what the accesses take.
    void setLatency(std::uint64_t ticks) { generator.elapsedTicks = ticks; }
    std::uint64_t getLatency() const { return generator.elapsedTicks; }

private:
    void invalidate(const AddressRange &range) override;
    void routeChanged(bool, bool, bool) override {}
    void forget();
    const std::uint8_t *findDirectly(std::uint64_t page);

    TransactionGenerator generator;
    MemoryAttributes attributes;
    bool isVolatile = false;
    AddressRange range;
    std::optional<std::uint64_t> position; // none: outside the range
    bool isPageNew = false;                // the beginning of the page was handed out as new, and its rest hasn't been handed out yet
    std::map<std::uint64_t, const std::uint8_t *> pages; // pages with direct access, until somebody writes to them
    std::array<std::uint8_t, 0x1000> copy;
};

} // namespace qx
