#pragma once

#include "Memory/VMSA/TranslationRegime.h"
#include "Memory/VMSA/TranslationRegisters.h"

#include <cstdint>

namespace cp {
class SerializationInterface;
}

namespace vmsa {

// Which address space accesses of guests go to after the protection unit of EL2. An access is Secure if both EL1 and the region of EL2 say
// so, otherwise Non-secure; each kind can be sent to the other space.
struct GuestSpaces {
    bool secureGoesToNonSecure = false, nonSecureGoesToSecure = false;
    bool mustAgree = false; // the region of EL2 has to be for the space that EL1 selects; else the access faults

    void vtcrWritten(std::uint64_t value) { nonSecureGoesToSecure = !secureGoesToNonSecure && !(value & toNonSecure); }
    // If this ends nonSecureGoesToSecure, only another write of VTCR_EL2 sets it again.
    void vstcrWritten(std::uint64_t value)
    {
        secureGoesToNonSecure = value & toNonSecure;
        nonSecureGoesToSecure &= !secureGoesToNonSecure;
        mustAgree = value & 1 << 20;
    }
    void serialize(cp::SerializationInterface &serializer);

private:
    static constexpr std::uint64_t toNonSecure = 1 << 30; // VTCR_EL2.NSA, VSTCR_EL2.SA
};

// The registers and controls of stage 2 and what follows from them. A change takes effect when derive() runs.
struct VirtualisationContext {
    VirtualisationContext(const CoreMemoryConfiguration &configuration, const CoreCacheConfiguration &caches)
        : configuration(configuration)
        , caches(caches)
    {
    }

    std::uint64_t vttbr = 0;
    std::uint64_t vtcr = 0;
    std::uint64_t vsttbr = 0;
    std::uint64_t vstcr = 0;
    GuestSpaces spaces;

    bool enabled = false; // HCR_EL2.VM or DC
    bool defaultCacheable = false; // DC
    bool defaultTagged = false; // DCT: that memory has allocation tags
    bool protectedTableWalk = false; // PTW
    bool dataCacheEnabled = true; // not CD
    bool instructionCacheEnabled = true; // not ID
    bool forcedWriteBack = false; // FWB
    bool secureEl2Enabled = false;
    bool is64Bit = false; // the state of EL2
    bool bigEndian = false; // SCTLR_EL2.EE
    UnpredictablePolicy *policy = nullptr;

    void derive();

    std::uint32_t getVmid() const { return vmid; }
    // Whether this is the current VMID, as software writes it in a breakpoint's registers. Perhaps only the lowest eight bits count.
    bool isVmid(std::uint32_t value) const { return (value & vmidMask) == vmid; }
    // The parameters of the tables that translate an intermediate address. Without Secure EL2, the Non-secure tables translate all.
    WalkRangeParameters &selectRange(std::uint64_t ipa, bool nonSecure);

    const CoreMemoryConfiguration &configuration;
    const CoreCacheConfiguration &caches;

private:
    void deriveRange(WalkRangeParameters &range, std::uint64_t control, std::uint64_t base);
    // Takes the nearest legal size for one that is out of range. False if the core makes accesses fault then.
    bool setInputSize(WalkRangeParameters &range, std::uint64_t control);

    std::uint32_t vmid = 0, vmidMask = 0xFF;
    WalkRangeParameters nonSecureRange, secureRange;
    WalkRangeParameters noRange; // for addresses beyond the input size: accesses fault
};

} // namespace vmsa
