#pragma once

#include "Framework/Port.h"

// A chain of bus parts on the way from cores to memory, while a cluster is built. It grows from memory towards the cores: each part that is
// inserted stands in front of the earlier ones.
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
