#pragma once

#include <cstdint>

class V8DebugBackend;
namespace cp {
class SerializationInterface;
}

// DBGOSSRR, by which software of cores from before Hyp mode carries its debug registers over a power-down. While they are locked, the
// first read tells how many words there are, and each of the next ones gives one. To restore them, it reads the number, and writes
// them in the same order.
class DebugStateSaver {
public:
    explicit DebugStateSaver(V8DebugBackend &debug)
        : debug(debug)
    {
    }

    void restart() { reads = writes = 0; }
    std::uint32_t read();
    void write(std::uint32_t value);
    void serialize(cp::SerializationInterface &serializer); // how far software has got

private:
    struct Place;
    Place placeOf(std::uint32_t word) const;
    std::uint32_t count() const;

    V8DebugBackend &debug;
    std::uint32_t reads = 0, writes = 0;
};
