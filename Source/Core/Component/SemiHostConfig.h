#pragma once

#include <cstdint>
#include <functional>
#include <string>

// The "semihosting-" parameters of a core.
struct SemiHostConfig {
    bool enable = true;
    std::uint64_t heapBase = 0;
    std::uint64_t heapLimit = 0x0F000000;
    std::uint64_t stackBase = 0x10000000;
    std::uint64_t stackLimit = 0x0F000000;
    std::uint32_t a32Svc = 0x123456; // what the instruction's immediate must be to make a semihosting call
    std::uint32_t a32Hlt = 0xF000;
    std::uint32_t t32Svc = 0xAB;
    std::uint32_t t32Hlt = 0x3C;
    std::uint32_t a64Hlt = 0xF000;
    std::string commandLine;
    std::string baseDirectory;
    bool useStandardError = false;
    bool isTerminal[3] = {true, true, true}; // standard input, output, error
    bool prefix = false;                     // console output carries the core's name
    std::function<bool()> mayWait;           // called regularly while the program waits for input; false ends the wait
};
