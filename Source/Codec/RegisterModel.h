#pragma once

#include "Codec/InstructionUse.h"

namespace Icodec {

// What an instruction uses, in the register numbers of an execution state: 13 to 15 in AArch32 and 30 to 33 in AArch64
// are the link register, SP, PC and zero register, whether the record names them or not.
class RegisterModel {
public:
    constexpr explicit RegisterModel(bool isAArch64)
        : isAArch64(isAArch64)
    {
    }

    // 0 SP, 1 the link register, 2 the PC, 3 the zero register; 63 for what there isn't.
    unsigned specialRegisterNumber(unsigned kind) const;

    // The general registers; in AArch64 only those up to 30.
    std::uint64_t registersRead(const GenericInstruction &record) const;
    std::uint64_t registersWritten(const GenericInstruction &record) const;
    // As SpecialRegister.
    std::uint32_t specialRegistersRead(const GenericInstruction &record) const;
    std::uint32_t specialRegistersWritten(const GenericInstruction &record) const;
    // AArch64 has the registers V0 to V31.
    std::uint64_t extRegistersRead(const GenericInstruction &record, ExtensionView view) const;
    std::uint64_t extRegistersWritten(const GenericInstruction &record, ExtensionView view) const;

private:
    std::uint64_t general(std::uint64_t core, std::uint32_t special) const;
    std::uint32_t special(std::uint64_t core, std::uint32_t special) const;

    bool isAArch64;
};

inline constexpr RegisterModel aarch32RegisterModel{false}, aarch64RegisterModel{true};

} // namespace Icodec
