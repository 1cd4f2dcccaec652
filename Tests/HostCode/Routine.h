#pragma once

#include "HostCode/CodeGen.h"

#include <cstdint>

// Host code that a test writes and then calls. It gets up to four arguments in rcx, rdx, r8 and r9, and returns rax.
class Routine {
public:
    explicit Routine(const void *base = nullptr)
        : code(base)
    {
        code.open(owner, StreamAllocator::Main);
        start = code.startRoutine();
    }

    // Not inlined: GCC 12 mistakes its place on the stack around such a call in functions with many variables.
    [[gnu::noinline]] std::uint64_t operator()(std::uint64_t a = 0, std::uint64_t b = 0, std::uint64_t c = 0, std::uint64_t d = 0)
    {
        code.close();
        using Function = std::uint64_t(QUORIN_HOST_CALL *)(std::uint64_t, std::uint64_t, std::uint64_t, std::uint64_t);
        return reinterpret_cast<Function>(start)(a, b, c, d);
    }

private:
    BlockAllocator blocks{[] { return std::size_t{1} << 20; }, [] {}};
    StreamAllocator owner{&blocks};
    std::uint8_t *start;

public:
    CodeGen code;
};
