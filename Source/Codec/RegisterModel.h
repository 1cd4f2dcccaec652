#pragma once

#include "Codec/InstructionUse.h"

namespace Icodec {

// The registers that an instruction uses, by the numbers of an execution state. The link register, SP, PC and zero register have the
// numbers 13 to 15 in AArch32 and 30 to 33 in AArch64, even if the record doesn't name them.
class RegisterModel {
public:
    constexpr explicit RegisterModel(bool isAArch64)
        : isAArch64(isAArch64)
    {
    }

    // kind: 0 SP, 1 the link register, 2 the PC, 3 the zero register. Returns 63 if the state has no such register.
    unsigned specialRegisterNumber(unsigned kind) const;

    // A bit for each general register; in AArch64 only for those up to 30.
    std::uint64_t registersRead(const GenericInstruction &record) const;
    std::uint64_t registersWritten(const GenericInstruction &record) const;
    // Bits of SpecialRegister.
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
