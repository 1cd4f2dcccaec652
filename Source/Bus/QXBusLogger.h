#pragma once

#include "Bus/QXBusMapper.h"
#include "Framework/ComponentTrace.h"
#include "Framework/EventSource.h"

namespace qx {

// Shows trace tools what passes between "qxbus_s" and "qxbus_m", and changes nothing. While nobody looks, masters reach
// memory directly; for instructions, also while somebody looks at writes alone.
class QXBusLogger : public kq::Component, private RemapTransactionIntermediary {
public:
    struct Options {
        bool tracesDebug;  // also traces accesses of debuggers
        bool tracesSnoops; // traces snoop requests, and the answers to them
    };
    QXBusLogger(const std::string &instanceName, kq::SimulationContext *context, const Options &options = {});

    kq::ComponentTrace &getTraceRegistry() { return traces; }

protected:
    // For buses on which accesses look different after this point: changes the attributes of a page's accesses, or answers like
    // QXBusMapperControl::remap. Holds until conversionChanged().
    virtual std::uint32_t convert(MemoryAttributes &) { return 0; }
    void conversionChanged() { control.allBusMapChanging(); }
    // Called when a trace tool begins to listen to accesses, and when the last one ceases to.
    virtual void watchChanged(bool) {}

private:
    // A trace source for accesses. These only pass the logger while a tool listens to one of its sources.
    class AccessSource final : public kq::EventSourceBase {
    public:
        AccessSource(QXBusLogger &logger, const char *name, std::span<const kq::TraceField> fields);

    private:
        void activationChanged(bool) override { logger.activationChanged(); }

        QXBusLogger &logger;
    };

    bool isWanted() const { return seesReads || seesWrites; }
    void activationChanged();
    std::uint32_t remap(RemapRequest &request);
    Tx_Result interceptRead(std::uint64_t address, TransactionRecord &record, Continuation &next) override;
    Tx_Result interceptWrite(std::uint64_t address, TransactionRecord &record, Continuation &next) override;
    void handleSnoop(ACE::SnoopRequest *snoop, bool isDebug);
    Tx_Result observe(AccessSource &start, AccessSource &end, bool isWrite, std::uint64_t address, TransactionRecord &record, Continuation &next);

    Bus slavePort;
    Bus masterPort;
    QXBusMapperControl control;
    const Options options;
    bool seesReads = false, seesWrites = false;
    kq::ComponentTrace traces;
    AccessSource reads, writes, readStarts, writeStarts;
    kq::EventSourceBase snoops, snoopAnswers;
};

} // namespace qx
