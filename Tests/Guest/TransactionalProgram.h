#pragma once

#include "Guest/LeveledProgram.h"

// For QOR_Sarn-A_MP: its transactions look for conflicts.
inline const host::Settings hasTransactions{{"has_tme", "1"}, {"tme_implementation-type", "2"}, {"max_32bit_el", "-1"}};

// A program that may use transactions at EL1, with their instructions.
struct TranslatedTransactionalProgram : TranslatedProgram {
    TranslatedTransactionalProgram()
        : TranslatedProgram({{scrEL3, nonSecure | hypervisorCalls | lowerIsAArch64 | 1ull << 34}, {hcrEL2, 1ull << 31 | 1ull << 39}})
    {
        mrs(5, sctlrEL1);
        mov(6, 1ull << 53);
        add(5, 5, 6);
        msr(sctlrEL1, 5);
        isb();
    }
    void start(unsigned rt) { word(0xD5233060 | rt); }
    void startOr(std::uint64_t failure) // after a failure, the program goes on there, with the cause in x5
    {
        start(5);
        branchUnlessZero(5, failure);
    }
    void startUntilItSucceeds() { startOr(here()); }
    void test(unsigned rt) { word(0xD5233160 | rt); }
    void commit() { word(0xD503307F); }
    void cancel(unsigned reason) { word(0xD4600000 | reason << 5); }
};
