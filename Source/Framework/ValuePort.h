#pragma once

#include "Framework/Port.h"

namespace kq {

// A number that one side sets and the other receives.
template<class Value>
class BasicValuePort : public Port {
public:
    BasicValuePort();

    // Does nothing while nobody listens.
    void drive(Value value)
    {
        if (!setValue.isUnconnected())
            setValue(value);
    }

    PeerConnector<void(Value)> setValue;
};

// A port whose number can also be asked for.
template<class Value>
class BasicValueStatePort : public BasicValuePort<Value> {
public:
    BasicValueStatePort();

    PeerConnector<Value()> getValue;
};

class ValuePort : public BasicValuePort<std::uint32_t> {};
class ValueStatePort : public BasicValueStatePort<std::uint32_t> {};
class ValueStatePort64 : public BasicValueStatePort<std::uint64_t> {};

// Values that arrive before the owner binds a handler are ignored.
class ValuePort64 : public BasicValuePort<std::uint64_t> {
public:
    ValuePort64();
};

extern template class BasicValuePort<std::uint32_t>;
extern template class BasicValuePort<std::uint64_t>;
extern template class BasicValueStatePort<std::uint32_t>;
extern template class BasicValueStatePort<std::uint64_t>;

} // namespace kq
