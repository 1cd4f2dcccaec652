#pragma once

#include "Features/ControlRegisterBits.h"
#include "Memory/PointerLayout.h"
#include "Memory/VMSA/MemoryAttributes.h"

#include <array>
#include <cstdint>
#include <functional>
#include <vector>

class UnpredictablePolicy;
struct CoreCacheConfiguration;
struct CoreMemoryConfiguration;

namespace vmsa {

class ProtectionMap;

// A process identifier (FCSE) is added to addresses in the lowest 32 MB.
inline constexpr unsigned log2ProcessSize = 25;

// What the top byte of an address becomes before it is translated.
enum class TopByte : std::uint8_t { Keep, Clear, Set };

// How addresses of one table are walked, as the control registers say it.
struct WalkRangeParameters {
    bool disabled = true;
    int outsideLevel = 0; // the level that a fault reports when no table translates the address
    std::uint64_t tableBase = 0;
    unsigned inputSize = 0; // address bits that are translated
    int startLevel = 0;
    unsigned granuleShift = 12;
    bool ds52 = false; // 52-bit addresses with the 4 KB or 16 KB granule
    unsigned outputSizeFromPs = 0; // address bits that PS or IPS allows
    unsigned outputSize = 0; // the same, but no more than the core has
    unsigned oaLimit = 48; // address bits that descriptors of this format hold
    bool hasUpperBitsBelow = false; // bits 51 to 48 of an address lie in bits 15 to 12 of a descriptor

    MemoryAttributes walkAttributes; // of the table memory
    std::uint32_t shareability = 0; // field of the control register, for leaves that have none of their own
    bool bigEndian = false;
    bool isShort = false; // descriptors have 4 bytes, not 8

    bool hwAccessFlag = false;
    bool hwDirty = false;
    bool hierarchicalPermissionsDisabled = false;
    bool e0pd = false; // unprivileged accesses fault
    bool nfd = false; // those of a transaction do unless the page is in the TLB
    TopByte dataTopByte = TopByte::Keep;
    TopByte fetchTopByte = TopByte::Keep;

    // Stage 2: where secure tables and outputs lie.
    bool secureTablesNs = false;
    bool secureOutputNs = false;

    unsigned stride() const { return granuleShift - 3; }
    // The address in a descriptor, from a bit upwards. Formats with 52 bits keep the highest ones elsewhere.
    std::uint64_t addressIn(std::uint64_t descriptor, unsigned fromBit) const;
    // Log2 of the entries that a contiguous hint joins.
    unsigned contiguousCount(int level) const;
    // Sets the granule from a TG0 field; the policy chooses where the core lacks it.
    void setGranule(std::uint32_t tg0, bool isTg1, const CoreMemoryConfiguration &configuration,
                    UnpredictablePolicy *policy);
    // The sizes of output addresses and the limits of input addresses, from the PS field and the DS bit.
    void setAddressSizes(std::uint32_t ps, bool ds, const CoreMemoryConfiguration &configuration,
                         const CoreCacheConfiguration &caches);
    // The same for AArch32, which has one format.
    void setAddressSizes32(const CoreCacheConfiguration &caches);
    unsigned smallestInputSize(const CoreMemoryConfiguration &configuration) const;
    unsigned largestInputSize(const CoreMemoryConfiguration &configuration) const;
    void setWalkAttributes(std::uint32_t sh, std::uint32_t orgn, std::uint32_t irgn, bool cacheable);
    // The base that a table base register gives, with the alignment that the start level needs.
    void setTableBase(std::uint64_t ttbr, std::uint32_t registerId, UnpredictablePolicy *policy);

    // Warnings about the register contents, reported when a walk first uses them.
    using Warning = std::function<void(UnpredictablePolicy &)>;
    void warn(Warning warning) { warnings.push_back(std::move(warning)); }
    void reportWarnings(UnpredictablePolicy *policy);
    bool hasWarnings() const { return !warnings.empty(); }

private:
    std::vector<Warning> warnings;
};

// The translation registers of one exception level (EL1&0, EL2 or EL3) and what follows from them. Changes of TCR, a TTBR, CONTEXTIDR,
// is64Bit and hasHighRange take effect when derive() runs.
class TranslationRegisters {
public:
    TranslationRegisters(const CoreMemoryConfiguration &configuration, const CoreCacheConfiguration &caches);

    // --- As written -----------------------------------------------------------------------------------

    std::uint64_t ttbr0 = 0;
    std::uint64_t ttbr1 = 0;
    std::uint64_t tcr = 0;
    std::uint64_t mair = 0; // PRRR and NMRR with short descriptors
    std::uint64_t amair = 0;
    std::uint32_t contextId = 0; // holds the ASID with short descriptors
    std::uint32_t dacr = 0; // what short descriptors' domains allow, two bits each
    std::uint32_t processId = 0; // replaces the upper seven bits of an address, where these are 0

    std::uint64_t getSctlr() const { return sctlr; }
    // Calls derive(), so that this takes effect at once.
    void setSctlr(std::uint64_t value);

    // --- Set by the state of the core -----------------------------------------------------------------

    bool is64Bit = false;
    // EL1&0, and EL2 while it hosts an operating system, have an upper and a lower table and an unprivileged level.
    bool hasHighRange = true;
    bool stage1Disable = false; // a hypervisor's control switches stage 1 off
    bool protectionDisable = false; // the same for a protection unit: HCR.DC only does so in AArch64
    bool isDefaultCacheable = false; // memory outside a protection unit's regions, or all while it is off, is Normal
    bool hypervisorTables = false; // descriptors have the format of EL2, as a guest hypervisor runs at EL1 (HCR_EL2.NV1)
    bool secureEl2Enabled = false; // stage1Disable and hypervisorTables also count for Secure accesses, which use the same registers
    bool secureNoExecFromNs = false; // Secure state can't execute Non-secure memory (SCR_EL3.SIF)
    bool runsForeignCode = false; // a test bench permits execution of memory that belongs to a less trusted security state
    bool isBeforeVersion7 = false;
    const ProtectionMap *protection = nullptr; // in place of tables
    UnpredictablePolicy *policy = nullptr;

    // --- What follows ---------------------------------------------------------------------------------

    void derive();
    // Do what derive() does, after a change of TTBR0 or TTBR1, or of CONTEXTIDR, alone.
    void deriveTable(unsigned index);
    void deriveAsid();

    bool mmuEnable = false;
    bool cacheEnable = false;
    bool icacheEnable = false;
    bool writeImpliesXn = false;
    bool epan = false; // PAN also protects pages that EL0 can only execute

    // AArch32 tables of 32-bit descriptors
    bool usesShortDescriptors() const { return shortDescriptors; }
    // Their memory types are indexes into PRRR and NMRR.
    bool remapsTypes() const { return sctlr >> Sctlr32::TRE & 1; }
    bool hasAccessFlags() const { return sctlr >> Sctlr32::AFE & 1; }
    // Whether pages have permissions for each of their quarters, as before version 7. SCTLR can select the later format.
    bool hasSubpages() const { return isBeforeVersion7 && !(sctlr >> Sctlr32::XP & 1); }
    // AArch32: what EL0 can write, higher levels can't execute. AArch64 always has it so.
    bool userWriteImpliesPxn() const { return is64Bit || (sctlr >> Sctlr32::UWXN & 1); }

    // The permissions of pages with AP 0, in the format of Permission
    std::uint8_t romPermissions() const;
    // LDM and STM of AArch32 take an alignment fault for most Device memory: nTLSMD is clear.
    bool refusesDeviceLists() const;

    std::uint32_t getAsid() const { return asid; }
    std::uint32_t asidMask() const { return asidBits == 16 ? 0xffff : 0xff; }
    bool usesAsids() const { return hasHighRange; }

    // The parameters of the table that translates an address, by the sizes that TCR gives the tables. If none does, they are those of a
    // disabled one.
    WalkRangeParameters &selectRange(std::uint64_t address);
    // AArch64: whether the address lies in the upper half, which has a table of its own. Bit 55 tells, as the top byte may hold a tag.
    bool isHighAddress(std::uint64_t address) const { return hasHighRange && (address >> 55 & 1); }
    // Adds the process identifier to low addresses.
    std::uint64_t addressOfProcess(std::uint64_t address) const { return address >> log2ProcessSize ? address : address | processId; }
    std::uint64_t applyTopByte(std::uint64_t address, bool isData) const;
    // Whether the top byte is replaced before translation, for lower, then for upper addresses.
    std::array<bool, 2> changesTopByte(bool isData) const;
    const WalkRangeParameters &getRange(unsigned index) const { return ranges[index]; }
    const PointerLayouts &getPointerLayouts() const { return pointers; }

    const CoreMemoryConfiguration &configuration;
    const CoreCacheConfiguration &caches;

private:
    void deriveRange(unsigned index);
    void deriveRange32(unsigned index);
    void deriveShortRange(unsigned index);

    std::uint64_t sctlr = 0;
    bool shortDescriptors = false;
    std::uint32_t asidBits = 8;
    std::uint32_t asid = 0;
    WalkRangeParameters ranges[2];
    WalkRangeParameters noRange;
    PointerLayouts pointers;
};

} // namespace vmsa
