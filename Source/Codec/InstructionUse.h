#pragma once

#include "Codec/GenericInstruction.h"

#include <cstdint>

// The registers and status that an instruction reads and writes. All functions return 0 for unknown categories.
namespace Icodec {

// Bit n stands for register n of the record: in A64, 31 is the zero register, 32 SP and 33 the PC.
std::uint64_t coreRegistersRead(const GenericInstruction &record);
std::uint64_t coreRegistersWritten(const GenericInstruction &record);

// Registers that are used without being named in the record. Only RegisterModel tells of UsesZero.
enum SpecialRegister : std::uint8_t { UsesSP = 1, UsesLR = 2, UsesPC = 4, UsesZero = 8 };
std::uint32_t specialRegistersRead(const GenericInstruction &record);
std::uint32_t specialRegistersWritten(const GenericInstruction &record);

std::uint32_t bytesLoaded(const GenericInstruction &record);
std::uint32_t bytesStored(const GenericInstruction &record);

// Bits 31-0 are for AArch32, where D1 is the upper half of Q0: the registers of this size that overlap with the used ones. Bits 63-32 are for
// AArch64, where register 1 of the record is V1: the registers V0 to V31 of which the lowest bytes, as many as this size has, are used.
enum class ExtensionView : std::uint8_t { S, D, Q };
std::uint64_t extRegistersRead(const GenericInstruction &record, ExtensionView view);
std::uint64_t extRegistersWritten(const GenericInstruction &record, ExtensionView view);

// The status, without the flags N, Z, C and V, which are in the record's flagsAccess.
enum StatusUse : std::uint8_t {
    ReadsQFlag = 1,
    WritesQFlag = 2,
    ReadsGEFlags = 4,
    WritesGEFlags = 8,
    ReadsFpFlags = 16,
    WritesFpFlags = 32,
    ReadsFpStatus = 64,
    WritesFpStatus = 128
};
std::uint32_t statusUse(const GenericInstruction &record);

} // namespace Icodec
