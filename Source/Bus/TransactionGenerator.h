#pragma once

#include "Bus/ChannelBusMaster.h"

namespace qx {

// Issues the bus transactions that a component makes on its own account: table walks, cache maintenance, a debugger's
// reads and writes. Data are in guest memory order.
class TransactionGenerator {
public:
    // The transactions go out through the port, which is a master's.
    explicit TransactionGenerator(Bus &port) : channels(port, true /* wholeRange */) {}

    // Count beats of 2^log2Size bytes. With TransactionRecord::noData the request moves nothing, as most requests to caches.
    struct Beats {
        void *data;
        std::int32_t log2Size;
        std::uint32_t count = 1;
        std::uint8_t *responses = nullptr; // one Tx_Result for each, when wanted
        TransactionKind kind = TransactionKind::Default;
    };
    Tx_Result read(const MemoryAttributes &attributes, std::uint64_t address, const Beats &beats) { return access<AccessRead>(attributes, address, beats); }
    Tx_Result write(const MemoryAttributes &attributes, std::uint64_t address, const Beats &beats) { return access<AccessWrite>(attributes, address, beats); }

    // The host memory of an address. It is valid until the observer is told otherwise. With untilWritten, that also happens when somebody
    // writes there.
    struct DirectAccess {
        AddressRange range;
        std::uint8_t *host = nullptr; // of range.lo; null when there is no direct access
        bool readAndWrite = false;    // not only in the direction asked for
        std::uint64_t readLatency = 0; // ticks for each byte
        std::uint64_t writeLatency = 0;
    };
    DirectAccess requestDMI(bool isRead, const MemoryAttributes &attributes, std::uint64_t address, bool untilWritten = false);
    void setObserver(BusMasterObserver *observer) { channels.setObserver(observer); }

    // Transactions in progress end with ResetOccurred.
    void reset() { channels.reset(); }

    std::uint64_t elapsedTicks = 0; // grows by what the transactions take

private:
    template <class Access> Tx_Result access(const MemoryAttributes &attributes, std::uint64_t address, const Beats &beats);

    ChannelBusMaster channels;
};

} // namespace qx
