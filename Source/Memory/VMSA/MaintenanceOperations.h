#pragma once

#include <cstdint>
#include <span>

// An instruction that removes TLB entries.
struct TlbiOperation {
    enum Scope : std::uint8_t { Local, InnerShareable, OuterShareable };
    enum Target : std::uint8_t {
        El1, // stage 1 of EL1&0 for the current virtual machine
        El1AllVmids, // both stages of EL1&0 for all virtual machines
        El1WithStage2, // both stages for the current virtual machine
        Stage2, // by intermediate address
        El2,
        El3,
        Physical, // by output address, in all regimes of cores with granule protection
    };

    const char *name; // after "TLBI "
    std::uint8_t op1, crm, op2;
    Scope scope;
    Target target;
    bool byAddress;
    bool byAsid;
    bool lastLevelOnly;
    bool isRange;
    std::int8_t fineTrap = -1; // the bit of HFGITR_EL2 that traps it; -1 if there is none
    enum Sides : std::uint8_t { OfData = 1, OfInstructions = 2, Both = 3 };
    Sides sides = Both;        // which TLB it concerns, on cores that have two; only AArch32 has instructions for one of them
};

// An instruction that translates an address into PAR_EL1.
struct AtOperation {
    const char *name; // after "AT "
    std::uint8_t op1, crm, op2;
    std::uint8_t exceptionLevel;
    bool isWrite;
    bool withStage2;
    bool obeysPan;
    std::int8_t fineTrap = -1;
};

// An instruction that maintains caches.
struct alignas(8) CacheOperation { // so that it is passed in one register
    enum Side : std::uint8_t { Instruction, Data, Both }; // Both: only for all lines
    enum Function : std::uint8_t { Clean, Invalidate, CleanInvalidate };
    // Which lines: one by its place in the cache, by virtual or physical address, or all; and up to which point memory has to agree. The
    // operand selects the lines, or for all data caches the number of levels.
    enum Scope : std::uint8_t { BySetWay, ToCoherency, ToUnification, All, AllInnerShareable, ToPersistence, ToPhysicalAliasing, ToDeepPersistence };

    Side side;
    Function function;
    Scope scope;
    bool keepsData = false; // only tags may be lost
    // Whether the translation has to permit writes, in stage 1 or in stage 2.
    bool checksStage1 = false, checksStage2 = false;
    bool isWatched = false; // by watchpoints, as a store to the whole line
    bool onlyTranslates = false; // for branch predictors, which aren't modelled: only the address is translated, which may fault

    bool isPersistent() const { return scope == ToPersistence || scope == ToDeepPersistence; }
    bool isByVirtualAddress() const { return scope == ToCoherency || scope == ToUnification || isPersistent(); }
};

// The instructions of AArch64. Those of AArch32 are made from the same rows.
extern const std::span<const TlbiOperation> tlbiOperations;
extern const std::span<const AtOperation> atOperations;
