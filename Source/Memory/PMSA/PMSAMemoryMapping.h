#pragma once

#include "Bus/MemoryFaultInfo.h"
#include "Bus/MemoryMapping.h"
#include "Bus/TransactionAttributes.h"
#include "Features/SecurityStateM.h"
#include "Memory/PMSA/ProtectionUnitM.h"

#include <compare>
#include <cstdint>

class PMSA;

// What happens when the bus refuses an access: nothing, a precise fault, or an imprecise one later.
enum class BusErrors : std::uint8_t { Ignored, Precise, Late, PreciseIfStronglyOrdered };

// The key of a mapping: where its page begins, and which accesses use it.
struct PMSAMapping {
    std::uint32_t base = 0;
    std::uint32_t view = 0; // number of the view in CoreMemory
    bool isData = true;
    bool isPrivileged = true;
    bool exclusive = false;
    bool debug = false; // for a debugger's accesses, which are neither checked nor recorded

    auto operator<=>(const PMSAMapping &) const = default;
};

// What an address is for accesses of the core in its current state.
struct PMSAArea : ProtectionUnitM::Area {
    msecurity::State space = msecurity::Secure; // the physical address space that the access uses
    FaultStatus fault = ABT_PERM;               // for accesses that aren't permitted

    bool operator==(const PMSAArea &) const = default;
};

// A page of an M-profile core's memory for one kind of access. Where regions end within a page of the usual size, it is a smaller block, in
// which all addresses are treated alike.
class PMSAMemoryMapping final : public qx::MemoryMapping {
public:
    PMSAMemoryMapping(PMSA &memorySystem, const PMSAMapping &request, std::uint32_t sizeLog2);

    const PMSAMapping &getRequest() const { return request; }
    const PMSAArea &getArea() const { return area; }

    void release() override;
    bool isValid() const override { return true; }
    std::uint64_t getOutputAddress(std::uint64_t address) const override { return address & 0xFFFFFFFF; }
    std::uint64_t getIntermediateAddress(std::uint64_t address) const override { return getOutputAddress(address); }
    const qx::MemoryAttributes *getTransactionAttributes(std::uint32_t kind) const override;
    std::uint32_t getPageSizeLog2(std::uint64_t) const override { return sizeLog2; }
    std::uint32_t getDirectAccessGranuleLog2(std::uint64_t address) const override;
    qx::AccessCheck checkAccess(std::uint64_t address, std::uint32_t kind, std::uint32_t elementSizeLog2, std::uint64_t &stopAddress,
                                std::uint32_t count, std::uint32_t flags) override;
    std::uint32_t checkPolicyFault(std::uint64_t address, std::uint32_t kind) override;
    bool handleBusResponse(std::uint64_t address, std::uint32_t kind, std::uint32_t busStatus) override;
    std::uint64_t getAbortFillData() const override { return 0; }
    bool isExclusive() const override { return request.exclusive; }
    bool isPermitted(std::uint32_t kind) const;

private:
    qx::MemoryAttributes makeAttributes(bool isRead) const;

    PMSA &memorySystem;
    const PMSAMapping request;
    const std::uint32_t sizeLog2;
    const PMSAArea area;
    const bool isWatched;
    const qx::MemoryAttributes readAttributes, writeAttributes;
};
