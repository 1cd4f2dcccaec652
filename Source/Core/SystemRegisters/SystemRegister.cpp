#include "Core/SystemRegisters/SystemRegister.h"

#include <utility>

SystemRegister64::SystemRegister64(SystemRegisterAccessList access)
    : access(std::move(access))
{
}

SystemRegister64 &SystemRegister64::addField(Field field)
{
    fields.push_back(std::move(field));
    return *this;
}

SystemRegister64 &SystemRegister64::markContextChanging()
{
    contextChanging = true;
    return *this;
}
