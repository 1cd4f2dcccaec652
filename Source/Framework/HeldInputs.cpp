#include "Framework/HeldInputs.h"

#include "Framework/SerializationInterface.h"

#include <utility>

namespace kq {

void HeldInputs::Input::set(std::uint64_t newValue)
{
    value = newValue;
    receiver(newValue);
}

void HeldInputs::add(const std::string &name, Signal &input, std::uint64_t first, Receiver receiver)
{
    input.setValue.addBehaviour<[](Input *held, Signal::State level) { held->set(level == Signal::Set); }>(&inputs.emplace_back(Input{name, first, std::move(receiver)}));
}

void HeldInputs::add(const std::string &name, ValuePort &input, std::uint64_t first, Receiver receiver)
{
    input.setValue.addBehaviour<[](Input *held, std::uint32_t value) { held->set(value); }>(&inputs.emplace_back(Input{name, first, std::move(receiver)}));
}

void HeldInputs::add(const std::string &name, ValuePort64 &input, std::uint64_t first, Receiver receiver)
{
    input.setValue.addBehaviour<[](Input *held, std::uint64_t value) { held->set(value); }>(&inputs.emplace_back(Input{name, first, std::move(receiver)}));
}

void HeldInputs::serialize(const char *name, cp::SerializationInterface &serializer)
{
    serializer.start_object(name);
    for (Input &input : inputs)
        cp::fieldBy(serializer, input.name.c_str(), input.value, [&](std::uint64_t value) {
            if (value != input.value)
                input.set(value);
        });
    serializer.end_object(name);
}

}
