#pragma once

#include <cstdint>

// Codes in the upper bits of pointers by which a program knows its own.
class PointerAuthentication {
public:
    enum WhichKey : std::uint32_t { InstructionA, InstructionB, DataA, DataB, Generic };
};
