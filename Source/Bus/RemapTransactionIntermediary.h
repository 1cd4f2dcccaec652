#pragma once

#include "Bus/ChannelBusMaster.h"
#include "Bus/DownstreamRequestEndpoint.h"
#include "Bus/WaitingStores.h"

#include <cstdint>

namespace qx {

// Looks at the accesses that pass a bus mapper, and may change or end them. The mapper's controller interposes it through
// RemapRequest::intermediary.
class RemapTransactionIntermediary {
public:
    // Sends an access on from the mapper.
    class Continuation {
    public:
        virtual const MemoryAttributes &getAttributes() const = 0;
        // RemapRequest::intermediaryArgument
        virtual std::uint64_t getArgument() const = 0;
        // With keepDMI the master may get direct access, and the intermediary won't see its further accesses.
        virtual Tx_Result forward(std::uint64_t address, TransactionRecord &record, bool keepDMI = false) = 0;

    protected:
        ~Continuation() = default;
    };

    virtual Tx_Result interceptRead(std::uint64_t address, TransactionRecord &record, Continuation &next) = 0;
    virtual Tx_Result interceptWrite(std::uint64_t address, TransactionRecord &record, Continuation &next) = 0;
    // Shows a master the stores to a page that wait here, so that it can access them directly until direct access to the page is withdrawn.
    // An empty page if that isn't possible.
    virtual BufferedPage showStores(std::uint64_t /*page*/, bool /*toRead*/, Continuation &) { return {}; }

protected:
    ~RemapTransactionIntermediary() = default;
};

// The end of the channels that lead to an intermediary, for one direction. Accesses go on from there through channels of their own.
template <class Access>
class ChannelHandler final : public DownstreamRequestEndpoint<Access> {
public:
    ChannelHandler(RemapTransactionIntermediary &intermediary, std::uint64_t argument, ChannelBusMaster &downstream)
        : intermediary(intermediary), argument(argument), downstream(downstream)
    {
    }

    Tx_Result handle(DownstreamRequest<Access> &request) override
    {
        Next next(*this, request.channel->attributes);
        if constexpr (std::is_same_v<Access, AccessRead>)
            return intermediary.interceptRead(request.address, *request.record, next);
        else
            return intermediary.interceptWrite(request.address, *request.record, next);
    }
    BufferedPage showStores(std::uint64_t page, const MemoryAttributes &attributes)
    {
        Next next(*this, attributes);
        return intermediary.showStores(page, std::is_same_v<Access, AccessRead>, next);
    }
    // The channel on which accesses go on from here to a LineLender, if there is one
    Channel<Access> *findLender(std::uint64_t page, const MemoryAttributes &attributes) { return downstream.template findLender<Access>(page, attributes); }

private:
    class Next final : public RemapTransactionIntermediary::Continuation {
    public:
        Next(ChannelHandler &handler, const MemoryAttributes &attributes) : handler(handler), attributes(attributes) {}
        const MemoryAttributes &getAttributes() const override { return attributes; }
        std::uint64_t getArgument() const override { return handler.argument; }
        Tx_Result forward(std::uint64_t address, TransactionRecord &record, bool keepDMI) override
        {
            const bool allowDMI = record.allowDMI;
            record.allowDMI = allowDMI && keepDMI;
            const Tx_Result result = handler.downstream.template channels<Access>().acquire(address, record, attributes).result;
            record.allowDMI = allowDMI;
            return result;
        }

    private:
        ChannelHandler &handler;
        const MemoryAttributes attributes; // the channel may be revoked meanwhile
    };

    RemapTransactionIntermediary &intermediary;
    const std::uint64_t argument;
    ChannelBusMaster &downstream;
};

} // namespace qx
