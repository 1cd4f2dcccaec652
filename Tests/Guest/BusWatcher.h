#pragma once

#include "Bus/Bus.h"
#include "Memory/CoreMemory.h"

#include <functional>

// Lies between a core's data side and memory, and calls a function for each read before that goes on to memory.
struct BusWatcher {
    using Read = qx::DownstreamRequest<qx::AccessRead>;

    BusWatcher(CoreMemory &memory, std::function<void(const Read &)> show)
        : rest(*memory.getBusPort(false))
        , show(std::move(show))
    {
        bus.doReadAccess.addBehaviour<[](BusWatcher *self, Read *request) {
            self->show(*request);
            return self->rest.doReadAccess(request);
        }>(this);
        bus.doWriteAccess.addBehaviour<[](BusWatcher *self, qx::DownstreamRequest<qx::AccessWrite> *request) { return self->rest.doWriteAccess(request); }>(this);
        memory.getBusPort(true)->disconnectAll();
        memory.getBusPort(true)->connectTo(bus);
    }

    qx::Bus &rest;
    qx::Bus bus;
    const std::function<void(const Read &)> show;
};
