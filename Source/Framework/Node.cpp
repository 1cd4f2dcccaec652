#include "Framework/Node.h"

#include <cstdlib>
#include <cxxabi.h>
#include <typeinfo>

namespace kq {

std::string Node::getTypeName() const
{
    const char *mangled = typeid(*this).name();
    char *readable = abi::__cxa_demangle(mangled, nullptr, nullptr, nullptr);
    std::string result = readable ? readable : mangled;
    std::free(readable);
    return result;
}

std::string Node::getHierarchicalName() const
{
    return parent ? parent->getHierarchicalName() + "." + *name : *name;
}

std::string indexedName(const std::string &name, std::uint32_t index)
{
    return name + "[" + std::to_string(index) + "]";
}

} // namespace kq
