#pragma once

#include "Framework/Component.h"

#include <cstdint>
#include <span>

// A port, or an array of them, under the name that a model gives it.
template <class Model>
struct PortRow {
    const char *name;
    std::uint32_t count; // 0: one port, without a number in its name
    kq::Port &(*port)(Model &model, std::uint32_t index);
};

template <class Model>
void publishPorts(Model &model, std::span<const PortRow<Model>> rows)
{
    for (const auto &[name, count, port] : rows) {
        if (!count)
            model.publishPeerPort(name, port(model, 0));
        for (std::uint32_t index = 0; index < count; ++index)
            model.publishPeerPortIndexed(name, port(model, index), index);
    }
}
