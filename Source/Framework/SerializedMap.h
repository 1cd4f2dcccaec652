#pragma once

#include "Framework/SerializationInterface.h"

#include <map>

namespace cp {

// A map of numbers, as an array in which each key is followed by its value.
template <class Key, class Value>
void mapField(SerializationInterface &serializer, const char *name, std::map<Key, Value> &map)
{
    std::size_t count = 2 * map.size();
    serializer.start_array(name, &count);
    if (serializer.is_saving()) {
        for (auto &[key, value] : map) {
            Key saved = key;
            serializer.field(nullptr, &saved);
            serializer.field(nullptr, &value);
        }
    } else {
        map.clear();
        for (; count >= 2; count -= 2) {
            Key key;
            serializer.field(nullptr, &key);
            serializer.field(nullptr, &map[key]);
        }
    }
    serializer.end_array(name);
}

}
