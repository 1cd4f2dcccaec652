#pragma once

#include "Framework/CAInterface.h"

namespace nuvio::r0master {

// Takes a whole message. Its first word tells how many it has.
class NuvioInterface {
public:
    virtual std::uint32_t nuvioHandleMessage(const std::uint64_t *message) = 0;
    virtual ~NuvioInterface() = default;
};

// How instances of the debug interface reach each other: the host's part. It delivers requests by the instance that they are
// for, and responses to the one that asked.
class NuvioConnectionInterface {
public:
    virtual ~NuvioConnectionInterface() = default;
    // Returns the number by which the instance registers itself.
    virtual std::uint64_t registerChannel(NuvioInterface *receiver) = 0;
    virtual void unregisterChannel(std::uint64_t channel) = 0;
    // Delivers messages on the thread that calls, and may wait for one. An error code says that this thread can't.
    virtual std::int32_t processAsyncMessages(bool wait) = 0;
    virtual NuvioInterface *getRemoteInterface() = 0;
};

// "kq.CANuvioInterface", by which the host offers its connection to components.
class CANuvioInterface : public zorvane::CAInterface {
public:
    virtual NuvioConnectionInterface *getNuvioConnection() = 0;
};

}
