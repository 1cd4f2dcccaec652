#pragma once

#include "Memory/VMSA/MaintenanceOperations.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

class ProtectionUnit8;
class V8LORegion;
class VMSATLB;
struct TlbLock;
namespace vmsa {
class TranslationRegisters;
}

// The registers, TLB maintenance and address translation instructions of a memory system with an MMU.
// A write changes the bits that software can write, is read back at once, and takes effect at the next
// context synchronisation. Register banks: 1 is the non-secure (EL1&0) copy, 0 the secure (EL3) one.
class MemoryVMSAInterface {
public:
    virtual ~MemoryVMSAInterface() = default;

    // --- What each translation regime has, in bank 2 that of EL2 ---------------------------------------------

    using Register = std::uint64_t vmsa::TranslationRegisters::*;
    virtual std::uint64_t readRegister(Register reg, std::uint32_t bank) = 0;
    virtual void writeRegister(std::uint64_t value, Register reg, std::uint32_t bank) = 0;

    // --- EL1&0 and EL3 ------------------------------------------------------------------------------------

    virtual std::uint64_t getPAR64(std::uint32_t bank) = 0;
    virtual void setPAR64(std::uint64_t value, std::uint32_t bank) = 0;
    virtual std::uint32_t getProcessId(std::uint32_t bank) = 0; // of cores that move low addresses for each process
    virtual void setProcessId(std::uint32_t value, std::uint32_t bank) = 0;
    virtual std::uint32_t getDACR(std::uint32_t bank) = 0;
    virtual void setDACR(std::uint32_t value, std::uint32_t bank) = 0;

    // --- Granule protection, on cores with realms -----------------------------------------------------------

    virtual std::uint64_t getGPCCR() = 0;
    virtual void setGPCCR(std::uint64_t value) = 0;
    virtual std::uint64_t getGPTBR() = 0;
    virtual void setGPTBR(std::uint64_t value) = 0;

    // --- Stage 2 --------------------------------------------------------------------------------------------

    // Of the Secure state's stage 2
    virtual std::uint64_t getVSTTBR() = 0;
    virtual void setVSTTBR(std::uint64_t value) = 0;
    virtual std::uint64_t getVSTCR() = 0;
    virtual void setVSTCR(std::uint64_t value) = 0;
    virtual std::uint64_t getVTTBR() = 0;
    virtual void setVTTBR(std::uint64_t value) = 0;
    virtual std::uint64_t getVTCR() = 0;
    virtual void setVTCR(std::uint64_t value) = 0;

    // Differences between allocation tags that didn't stop an access: TFSRE0_EL1 has level 0.
    virtual std::uint32_t getTFSR(std::uint32_t level) = 0;
    virtual void setTFSR(std::uint64_t value, std::uint32_t level) = 0;
    // The allocation tag of the memory there, where it is compared with that of an address which the core's level accesses
    virtual std::optional<std::uint8_t> getComparedTag(std::uint64_t address, bool isUnprivileged) = 0;

    virtual V8LORegion &getLORegions() = 0;

    // --- R profile of version 8: EL1 and EL2 have protection units, which software can give up for tables at EL1 ----------

    virtual ProtectionUnit8 *getRegionsOfLevel(unsigned /*level*/) { return nullptr; }
    // Says of physical addresses whether a unit of the cluster changes values there for all cores.
    virtual void setFarUpdates(std::function<bool(std::uint64_t address)>) {}
    // The choice in bit 0, and the VMID in the upper 16 bits
    virtual std::uint64_t getVSCTLR() { return 0; }
    virtual void setVSCTLR(std::uint64_t) {}
    virtual bool hasTablesAtEL1() const { return true; }

    // --- Instructions: rows of MaintenanceOperations.h ----------------------------------------------------

    // nonSecure is the security state that SCR_EL3 selects below EL3. nXS forms needn't wait for slow memory.
    virtual void maintainTlb(const TlbiOperation &operation, std::uint64_t operand, bool nonSecure, bool nXS) = 0;
    // False leaves the fault of an address that maintenance may not reach.
    virtual bool maintainCaches(const CacheOperation &operation, std::uint64_t operand) = 0;
    // Not 0 while somebody wants to hear of that. Null when maintenance by address does more than to look for faults.
    virtual const std::uint8_t *maintenanceListeners() const = 0;
    // Data caches as a whole, from the first level on.
    enum class Levels : std::uint64_t { Every = ~0ull };
    static constexpr Levels upTo(std::uint32_t selection) { return Levels{(selection >> 1 & 7) + 1}; } // as in CSSELR
    void maintainLevels(CacheOperation::Function function, Levels levels, CacheOperation::Side side = CacheOperation::Data)
    {
        maintainCaches({side, function, CacheOperation::All}, static_cast<std::uint64_t>(levels));
    }
    // The result is in PAR_EL1, for AArch32 in the PAR of a bank, perhaps in its short format. False: an abort on the way is to
    // be taken as an exception instead.
    virtual bool translateAddress(const AtOperation &operation, std::uint64_t address, bool nonSecure, std::optional<std::uint32_t> bank32) = 0;

    // --- For debuggers. The first holds code too where there is no second one. ---------------------------

    // Of the TLB for data, which may have code too, or of that for instructions
    virtual TlbLock &tlbLock(bool isData) = 0;
    virtual const VMSATLB &getDataTlb() const = 0;
    virtual const VMSATLB *getInstructionTlb() const = 0;

    // --- What accesses cost, in ticks: "tlb_latency", or a latency of a cache whose state is modelled, "dcache-hit_latency" ----

    virtual std::optional<std::uint64_t> getLatency(const std::string &name) = 0;
    // False when there is none of that name.
    virtual bool setLatency(const std::string &name, std::uint64_t value) = 0;
};
