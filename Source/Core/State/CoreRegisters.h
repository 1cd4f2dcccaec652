#pragma once

#include "Core/State/RunControl.h"
#include "Features/RegisterId.h"
#include "HostCode/HostAliasing.h"

#include <bit>
#include <cstddef>
#include <cstdint>

struct JumpTargets;

// The guest's registers and condition flags, and where each is stored. Translated code reads and writes the fields by address: the object
// must not move while translations exist. A host register points into the middle of the general registers, so that instructions reach them
// with short offsets.
class alignas(hostAliasing) CoreRegisters {
public:
    CoreRegisters() = default;
    CoreRegisters(const CoreRegisters &) = delete;
    CoreRegisters &operator=(const CoreRegisters &) = delete;
    virtual ~CoreRegisters() = default;

    // Where a register is stored: its 64-bit view, the view of 32 bits or less, that of exactly 32 bits, and that of 128 bits. Null if the
    // core has no such view of the register now. For AArch64, CoreStateRuvel answers.
    virtual void *getRegisterAddress(RegisterId id);
    virtual void *getRegisterAddressForWrite(RegisterId id) { return getRegisterAddress(id); }
    virtual void *getNarrowRegisterAddress(RegisterId id);
    void *registerAddress32(RegisterId id);
    virtual void *getVectorRegisterAddress(RegisterId id);

    // The general registers that instructions of this width use, and the address from which translated code reaches them by offsets.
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

    // The state of the current IT block, in the format of the IT instruction's lowest byte; 0 outside of one
    std::uint8_t getItState() const { return static_cast<std::uint8_t>((itWord >> 25 & 3) | (itWord >> 8 & 0xFC)); }

    // Moves on in the IT block. Called for instructions that don't end it themselves.
    void advanceItState();

    std::byte *vectorRegister(unsigned number) { return vectorFile + number * 16; }
    // The AArch32 views: two D and four S registers in each of the lower 16 vector registers.
    std::byte *packedDRegister(unsigned number) { return vectorRegister(number / 2) + number % 2 * 8; }
    std::byte *packedSRegister(unsigned number) { return vectorRegister(number / 4) + number % 4 * 4; }
    // A place stands for an S, D or Q register, or one of AArch64: how many words of 32 bits are stored before it.
    std::byte *vectorPlace(unsigned place) { return vectorRegister(place / 4) + place % 4 * 4; }

    std::uint64_t x[31] = {};
    std::uint64_t codePage = 0;      // guest address of the current page of A64 code, from which translated code computes addresses

    // Fields that translated code reads often are placed between the general registers, to be reached with short offsets as well.
    [[no_unique_address]] RunFlags runFlags;
    // N, Z, V and the opposite of C, in the format in which the host has its flags after a comparison; the other bits mean nothing. Always
    // written and read as a whole: the host can only pass a value on from a store to the next load if both have the same width.
    static constexpr std::uint32_t HostFlagV = 1, HostBorrow = 1 << 8, HostFlagZ = 1 << 14, HostFlagN = 1 << 15;
    std::uint32_t hostFlags = HostBorrow;
    // After a comparison in AArch64, hostFlags can have the comparison's name in place of the flags, from which these can be computed. That
    // is done when other instructions will replace the flags before anything reads them. Until then, the compared registers keep their
    // values. Flags are always stored before translated code is left. The name is the instruction itself, rotated so that its bit for
    // setting flags is at NamesComparison.
    static constexpr std::uint32_t NamesComparison = 1 << 7;
    static constexpr std::uint32_t nameOf(std::uint32_t comparison) { return std::rotl(comparison, 10); }
    const std::uint8_t *directPages = nullptr; // for the current translation context and address space, see DirectPageTables; translated code has this pointer in r10
    JumpTargets *jumpTargets = nullptr; // where A64 code looks for the targets of jumps, for the same context and address space

    std::uint64_t spTemporary = 0;
    std::uint64_t temporaries64[2] = {};
    std::uint64_t pc = 0;
    std::uint8_t writtenRegisters[32] = {}; // for trace tools: which of X0 to X30 and SP the instruction has written
    std::uint32_t r[16] = {};        // AArch32: R0 to R14 of the current mode; the last word isn't a register
    std::uint32_t temporaries32[2] = {};
    std::uint64_t sp = 0;            // AArch64: the stack pointer in use, which translated code has in a host register

    void settleFlags()
    {
        if (hostFlags & NamesComparison)
            setNZCV(flagsOfComparison());
    }
    std::uint32_t cpsrWord = 0x10;   // Q, J, GE, E, A, I, F, T and the mode, at their places in the CPSR
    std::uint32_t itWord = 0;        // IT[1:0] in bits 26:25, IT[7:2] in bits 15:10
    std::uint8_t illegalState = 0;   // this and the next three are the bits IL, DIT, PAN and SSBS
    std::uint8_t dataIndependentTiming = 0;
    std::uint8_t privilegedAccessNever = 0;
    std::uint8_t speculativeStoreBypassSafe = 0;
    std::uint8_t bigEndianData = 0;
    std::uint8_t nonSecure = 0;

private:
    std::uint32_t flagsOfComparison() const;

    alignas(16) std::byte vectorFile[32 * 16] = {};
};
