#include "Core/SystemRegisters/SystemRegister.h"

#include <utility>

RuvelSystemRegister::RuvelSystemRegister(SystemRegisterAccessList access)
    : access(std::move(access))
{
}

RuvelSystemRegister &RuvelSystemRegister::addField(Field field)
{
    fields.push_back(std::move(field));
    return *this;
}

RuvelSystemRegister &RuvelSystemRegister::markContextChanging()
{
    contextChanging = true;
    return *this;
}
