#pragma once

#include "Framework/Port.h"

// A way to memory while a cluster is built: from memory on, each part stands before those that came earlier.
class BusWay {
public:
    explicit BusWay(kq::Port &memory) : entrance(&memory) {}

    void insert(kq::Port &coreSide, kq::Port &busSide)
    {
        kq::connectPorts(busSide, *entrance);
        entrance = &coreSide;
    }
    void connect(kq::Port &master) { kq::connectPorts(master, *entrance); }

private:
    kq::Port *entrance;
};
