#pragma once

#include "Bus/TransactionAttributes.h"
#include "Bus/TransactionResult.h"

namespace qx {

class ChangeLog;
struct PartialPage;

// A component, such as a cache, at the end of a route that lends lines of memory to masters for direct access. It enters a lent line into
// the master's PartialPage, and takes it back there: observers of the channel aren't told.
template <class Access>
class LineLender {
public:
    // The kind of a request that only looks for a lender. Other components don't answer it with one, nor do those that have to see each
    // page first.
    static constexpr TransactionKind question = TransactionKind::NoOperation;

    struct Request {
        const MemoryAttributes &attributes;
        std::uint64_t address;
        std::uint8_t *data;
        std::uint64_t size;
        PartialPage &notes;
        std::uint64_t &elapsedTicks;
    };
    // Does what a transaction with the same data would do; None if it takes a transaction. Without data it only lends a line that is there.
    virtual Tx_Result access(const Request &request) = 0;
    // Whether accesses need no transactions at present, because they take no time and nobody traces them.
    virtual bool isFree() const = 0;
    // The log of changes to the code that was read last; null if there is none.
    virtual const ChangeLog *getCodeChanges() const = 0;

protected:
    ~LineLender() = default;
};

} // namespace qx
