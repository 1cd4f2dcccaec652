#include "Framework/ValuePort.h"

namespace kq {

template<class Value>
BasicValuePort<Value>::BasicValuePort()
{
    registerBehaviour("setValue", setValue);
}

template<class Value>
BasicValueStatePort<Value>::BasicValueStatePort()
{
    this->registerBehaviour("getValue", getValue);
}

ValuePort64::ValuePort64()
{
    setValue.addDefaultBehaviour<[](ValuePort64 *, std::uint64_t) {}>(this);
}

template class BasicValuePort<std::uint32_t>;
template class BasicValuePort<std::uint64_t>;
template class BasicValueStatePort<std::uint32_t>;
template class BasicValueStatePort<std::uint64_t>;

} // namespace kq
