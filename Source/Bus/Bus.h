#pragma once

#include "Bus/Channel.h"
#include "Framework/Port.h"

namespace DVM {
class DownstreamVisitor;
class UpstreamVisitor;
}
namespace ACE {
class SnoopRequest;
}

namespace qx {

// The port that joins masters, caches, mappers and slaves. Slave behaviours are called by masters, towards memory; master behaviours are
// called by slaves, towards the masters.
//
// Requests to a port that leads nowhere are refused. The first one that somebody needs causes a warning.
class Bus : public kq::Port {
public:
    Bus();

    // Whole transactions: the slave serves every beat. Debug accesses don't affect exclusive monitors or time.
    kq::SlaveConnector<Tx_Result(ReadTransaction)> read;
    kq::SlaveConnector<Tx_Result(WriteTransaction)> write;
    kq::SlaveConnector<Tx_Result(ReadTransaction)> debugRead;
    kq::SlaveConnector<Tx_Result(WriteTransaction)> debugWrite;

    // Base and size of a range that is mapped differently from now on: masters drop what they derived from it.
    kq::MasterConnector<void(std::uint64_t, std::uint64_t)> busMapChanged;

    kq::SlaveConnector<void(DVM::DownstreamVisitor *)> discoverDownstreamChildDVMNodes;
    kq::MasterConnector<void(DVM::UpstreamVisitor *)> discoverUpstreamParentDVMNodes;
    kq::MasterConnector<void(ACE::SnoopRequest *)> aceSnoopRequest;
    kq::MasterConnector<void(ACE::SnoopRequest *)> debugACESnoopRequest;

    // Requests on a channel, which the components on the way restrict and the last one answers.
    kq::SlaveConnector<Tx_Result(DownstreamRequest<AccessRead> *)> doReadAccess;
    kq::SlaveConnector<Tx_Result(DownstreamRequest<AccessWrite> *)> doWriteAccess;

    // The channel behaviour of a direction.
    auto &accessFor(AccessRead) { return doReadAccess; }
    auto &accessFor(AccessWrite) { return doWriteAccess; }

private:
    template <class Access> Tx_Result refuse(DownstreamRequest<Access> *request);
    void reportOpenEnd(std::uint64_t address);

    bool isOpenEndReported = false;
};

// Joins a bus slave to the device model behind it.
class Device : public kq::Port {
public:
    Device();

    kq::SlaveConnector<Tx_Result(ReadTransaction)> read;
    kq::SlaveConnector<Tx_Result(WriteTransaction)> write;
    kq::SlaveConnector<Tx_Result(ReadTransaction)> debugRead;
    kq::SlaveConnector<Tx_Result(WriteTransaction)> debugWrite;
    // The device withdraws the direct access that masters have to these addresses of the slave.
    kq::MasterConnector<void(AddressRange)> revokePrefetch;
};

} // namespace qx
