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

// Inputs whose levels belong to the state of who receives them: nobody drives them again behind a restore. The receiver hears
// of each change, and of what a restore changes.
class HeldInputs {
public:
    using Receiver = std::function<void(std::uint64_t value)>;

    // Names are those in checkpoints. The receiver knows the first value; of signals, 1 is asserted.
    void add(const std::string &name, Signal &input, std::uint64_t first, Receiver receiver);
    void add(const std::string &name, ValuePort &input, std::uint64_t first, Receiver receiver);
    void add(const std::string &name, ValuePort64 &input, std::uint64_t first, Receiver receiver);

    // As an object of this name
    void serialize(const char *name, cp::SerializationInterface &serializer);

private:
    struct Input {
        std::string name;
        std::uint64_t value;
        Receiver receiver;

        void set(std::uint64_t newValue);
    };
    std::deque<Input> inputs; // ports refer to them
};

}
