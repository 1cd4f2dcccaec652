#pragma once

#include "Core/State/RunControl.h"
#include "Features/RegisterId.h"
#include "HostCode/HostAliasing.h"

#include <bit>
#include <cstddef>
#include <cstdint>

struct JumpTargets;

// The guest's registers and condition flags, and where each lies. Translated code reads and writes the fields by
// address: the object must not move while translations exist. A host register points between the general registers,
// so these are reached with the shortest addresses.
class alignas(hostAliasing) CoreRegisters {
public:
    CoreRegisters() = default;
    CoreRegisters(const CoreRegisters &) = delete;
    CoreRegisters &operator=(const CoreRegisters &) = delete;
    virtual ~CoreRegisters() = default;

    // Where a register lies, seen with 64 bits, with 32 bits or less, with 32 bits exactly, and with 128 bits.
    // Null when the core has no such view of the register now. The 64-bit-capable state answers for AArch64.
    virtual void *getRegisterAddress(RegisterId id);
    virtual void *getRegisterAddressForWrite(RegisterId id) { return getRegisterAddress(id); }
    virtual void *getNarrowRegisterAddress(RegisterId id);
    void *registerAddress32(RegisterId id);
    virtual void *getVectorRegisterAddress(RegisterId id);

    // The general registers that instructions of this width use, and the base from which translated code reaches them.
    struct HotRegisterBlock {
        void *address;
        void *base;
    };
    virtual HotRegisterBlock getHotRegisterBlock(unsigned width);

    // Number of a general register in change marks and traces, -1 for others.
    virtual int coreRegisterIndex(RegisterId id) const;

    // N, Z, C and V in bits 31 to 28.
    std::uint32_t getNZCV() const;
    void setNZCV(std::uint32_t word);

    // Conditions of the instructions that follow an IT instruction, as in its lowest byte; 0 for none
    std::uint8_t getItState() const { return static_cast<std::uint8_t>((itWord >> 25 & 3) | (itWord >> 8 & 0xFC)); }

    // An instruction that leaves the others where it ends has been executed.
    void advanceItState();

    std::byte *vectorRegister(unsigned number) { return vectorFile + number * 16; }
    // The AArch32 views: two D and four S registers in each of the lower 16 vector registers.
    std::byte *packedDRegister(unsigned number) { return vectorRegister(number / 2) + number % 2 * 8; }
    std::byte *packedSRegister(unsigned number) { return vectorRegister(number / 4) + number % 4 * 4; }
    // Where an operand lies, whichever view names it, in one number: how many words of 32 bits lie before it.
    std::byte *vectorPlace(unsigned place) { return vectorRegister(place / 4) + place % 4 * 4; }

    std::uint64_t x[31] = {};
    std::uint64_t codePage = 0;      // where the page of A64 code that runs is in guest memory: see emitLoadCodeAddress

    // What translated code looks at all the time lies between the general registers, too.
    [[no_unique_address]] RunFlags runFlags;
    // N, Z, V and the opposite of C, as the host delivers them behind a comparison; the other bits mean nothing.
    // Written and read as a whole: what the host has just stored, it hands on at once only with the same width.
    static constexpr std::uint32_t HostFlagV = 1, HostBorrow = 1 << 8, HostFlagZ = 1 << 14, HostFlagN = 1 << 15;
    std::uint32_t hostFlags = HostBorrow;
    // A comparison of AArch64 can leave its name there, in place of flags that others will replace before anybody asks. Its
    // registers keep their values until then; translated code is never left with a name. That is the instruction itself, rotated
    // so that the bit by which it sets flags says that it is one.
    static constexpr std::uint32_t NamesComparison = 1 << 7;
    static constexpr std::uint32_t nameOf(std::uint32_t comparison) { return std::rotl(comparison, 10); }
    const std::uint8_t *directPages = nullptr; // of the present translation context and address space, see DirectPageTables; translated code has this in r10
    JumpTargets *jumpTargets = nullptr; // the same for A64 code, which looks there when it jumps

    std::uint64_t spTemporary = 0;
    std::uint64_t temporaries64[2] = {};
    std::uint64_t pc = 0;
    std::uint8_t writtenRegisters[32] = {}; // for trace tools: which of X0 to X30 and SP the instruction has written
    std::uint32_t r[16] = {};        // AArch32: R0 to R14 of the current mode, and a word that nothing names
    std::uint32_t temporaries32[2] = {};
    std::uint64_t sp = 0;            // AArch64: the current one, which translated code has in a host register

    void settleFlags()
    {
        if (hostFlags & NamesComparison)
            setNZCV(flagsOfComparison());
    }
    std::uint32_t cpsrWord = 0x10;   // Q, J, GE, E, A, I, F, T and the mode, where the CPSR has them
    std::uint32_t itWord = 0;        // IT[1:0] in bits 26:25, IT[7:2] in bits 15:10
    std::uint8_t illegalState = 0;   // the bits IL, DIT, PAN and SSBS
    std::uint8_t dataIndependentTiming = 0;
    std::uint8_t privilegedAccessNever = 0;
    std::uint8_t speculativeStoreBypassSafe = 0;
    std::uint8_t bigEndianData = 0;
    std::uint8_t nonSecure = 0;

private:
    std::uint32_t flagsOfComparison() const;

    alignas(16) std::byte vectorFile[32 * 16] = {};
};
