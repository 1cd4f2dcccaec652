#pragma once

#include <cstdint>

class V8DebugBackend;
namespace cp {
class SerializationInterface;
}

// DBGOSSRR, by which software of cores without Hyp mode saves and restores the debug registers over a power-down. While the OS lock is set,
// the first read returns the number of words, and each further read a word. To restore them, software reads the number, and writes the
// words in the same order.
class DebugStateSaver {
public:
    explicit DebugStateSaver(V8DebugBackend &debug)
        : debug(debug)
    {
    }

    void restart() { reads = writes = 0; }
    std::uint32_t read();
    void write(std::uint32_t value);
    void serialize(cp::SerializationInterface &serializer); // how many words software has read and written

private:
    struct Place;
    Place placeOf(std::uint32_t word) const;
    std::uint32_t count() const;

    V8DebugBackend &debug;
    std::uint32_t reads = 0, writes = 0;
};
