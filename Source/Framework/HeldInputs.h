#pragma once

#include "Framework/Signal.h"
#include "Framework/ValuePort.h"

#include <cstdint>
#include <deque>
#include <functional>
#include <string>

namespace cp {
class SerializationInterface;
}

namespace kq {

// Inputs whose levels are saved with the component that receives them, since nobody drives them again after a restore. The receiver is
// called for each change, including those by a restore.
class HeldInputs {
public:
    using Receiver = std::function<void(std::uint64_t value)>;

    // The name is used in checkpoints. The receiver isn't called for the first value. For signals, 1 is asserted.
    void add(const std::string &name, Signal &input, std::uint64_t first, Receiver receiver);
    void add(const std::string &name, ValuePort &input, std::uint64_t first, Receiver receiver);
    void add(const std::string &name, ValuePort64 &input, std::uint64_t first, Receiver receiver);

    // Saves or restores the levels as an object of this name.
    void serialize(const char *name, cp::SerializationInterface &serializer);

private:
    struct Input {
        std::string name;
        std::uint64_t value;
        Receiver receiver;

        void set(std::uint64_t newValue);
    };
    std::deque<Input> inputs; // a deque, since ports have pointers to the elements
};

}
