#pragma once

#include "Framework/SerializationInterface.h"

#include <stdexcept>
#include <string>
#include <type_traits>

namespace cp {

// Saves or restores a field that can't have all values of its type, such as a number that selects something. Checkpoints with other values
// are refused.
template <class Written = void, class Held, class Check>
void checkedField(SerializationInterface &serializer, const char *name, Held &held, const Check &isPossible)
{
    auto value = static_cast<std::conditional_t<std::is_void_v<Written>, Held, Written>>(held);
    serializer.field(name, &value);
    if (serializer.is_saving())
        return;
    if (!isPossible(value))
        throw std::runtime_error(std::string(name) + " can't be " + std::to_string(value));
    held = static_cast<Held>(value);
}

}
