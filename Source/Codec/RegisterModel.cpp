#include "Codec/RegisterModel.h"

namespace Icodec {

unsigned RegisterModel::specialRegisterNumber(unsigned kind) const
{
    constexpr unsigned none = 63, numbers[2][4] = {{13, 14, 15, none}, {32, 30, 33, 31}};
    return kind < 4 ? numbers[isAArch64][kind] : none;
}

std::uint64_t RegisterModel::general(std::uint64_t core, std::uint32_t special) const
{
    return isAArch64 ? (core & 0x7fffffff) | std::uint64_t{(special & UsesLR) != 0} << 30
                     : (core & 0xffff) | (special & 7) << 13;
}

std::uint32_t RegisterModel::special(std::uint64_t core, std::uint32_t special) const
{
    for (unsigned kind = 0; kind < 4; kind++)
        if (core >> specialRegisterNumber(kind) & 1)
            special |= (isAArch64 || kind < 3) << kind;
    return special;
}

std::uint64_t RegisterModel::registersRead(const GenericInstruction &record) const
{
    return general(coreRegistersRead(record), Icodec::specialRegistersRead(record));
}

std::uint64_t RegisterModel::registersWritten(const GenericInstruction &record) const
{
    return general(coreRegistersWritten(record), Icodec::specialRegistersWritten(record));
}

std::uint32_t RegisterModel::specialRegistersRead(const GenericInstruction &record) const
{
    return special(coreRegistersRead(record), Icodec::specialRegistersRead(record));
}

std::uint32_t RegisterModel::specialRegistersWritten(const GenericInstruction &record) const
{
    return special(coreRegistersWritten(record), Icodec::specialRegistersWritten(record));
}

std::uint64_t RegisterModel::extRegistersRead(const GenericInstruction &record, ExtensionView view) const
{
    const std::uint64_t registers = Icodec::extRegistersRead(record, view);
    return isAArch64 ? registers >> 32 : registers;
}

std::uint64_t RegisterModel::extRegistersWritten(const GenericInstruction &record, ExtensionView view) const
{
    const std::uint64_t registers = Icodec::extRegistersWritten(record, view);
    return isAArch64 ? registers >> 32 : registers;
}

} // namespace Icodec
