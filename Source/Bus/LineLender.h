#pragma once

#include "Bus/TransactionAttributes.h"
#include "Bus/TransactionResult.h"

namespace qx {

class ChangeLog;
struct PartialPage;

// The end of a route that keeps memory in lines, and lends them one by one. It notes in a page of the master's what that may access
// directly from now on, and takes it back there: nobody else is told.
template <class Access>
class LineLender {
public:
    // The kind of a request that only looks for one: nobody else answers it with a lender, nor does one that wants to see each page first.
    static constexpr TransactionKind question = TransactionKind::NoOperation;

    struct Request {
        const MemoryAttributes &attributes;
        std::uint64_t address;
        std::uint8_t *data;
        std::uint64_t size;
        PartialPage &notes;
        std::uint64_t &elapsedTicks;
    };
    // As a transaction with the same data; None where it takes one. Without data it only lends what is there.
    virtual Tx_Result access(const Request &request) = 0;
    // Whether it takes none for now, whatever is accessed.
    virtual bool isFree() const = 0;
    // Where changes of the code are noted that has just been read from there; null where nobody does.
    virtual const ChangeLog *getCodeChanges() const = 0;

protected:
    ~LineLender() = default;
};

} // namespace qx
