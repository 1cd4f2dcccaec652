#pragma once

#include "Framework/CAInterface.h"

namespace nuvio::r0master {

// Receives messages. The first word of each has its length.
class NuvioInterface {
public:
    virtual std::uint32_t nuvioHandleMessage(const std::uint64_t *message) = 0;
    virtual ~NuvioInterface() = default;
};

// The host's part of the message interface: it delivers requests to the instance that they are for, and responses to the one that has
// asked.
class NuvioConnectionInterface {
public:
    virtual ~NuvioConnectionInterface() = default;
    // Returns a number for the receiver, with which its instance registers itself.
    virtual std::uint64_t registerChannel(NuvioInterface *receiver) = 0;
    virtual void unregisterChannel(std::uint64_t channel) = 0;
    // Delivers messages on the calling thread; if "wait" is set, waits for one. An error code means that this can't be done on this thread.
    virtual std::int32_t processAsyncMessages(bool wait) = 0;
    virtual NuvioInterface *getRemoteInterface() = 0;
};

// The interface "kq.CANuvioInterface", through which the host offers its connection to components.
class CANuvioInterface : public zorvane::CAInterface {
public:
    virtual NuvioConnectionInterface *getNuvioConnection() = 0;
};

}
