#pragma once

#include "Bus/MemoryMapping.h"
#include "Bus/TransactionAttributes.h"
#include "Memory/VMSA/MemoryAttributes.h"

#include <compare>
#include <cstdint>

class ZQ3_PMSA_PravoM;

// A page, and who accesses it for what.
struct PMSAMapping {
    std::uint32_t page = 0;
    std::uint32_t view = 0; // of CoreMemory
    bool isData = true;
    bool isPrivileged = true;
    bool exclusive = false;
    bool debug = false; // for a debugger: nothing is checked or recorded

    auto operator<=>(const PMSAMapping &) const = default;
};

// A page of an M-profile core, as one kind of access reaches it. Where regions of the protection unit end within the page,
// each access is checked by itself.
class PMSAMemoryMapping final : public qx::MemoryMapping {
public:
    PMSAMemoryMapping(ZQ3_PMSA_PravoM &memorySystem, const PMSAMapping &request, std::uint32_t address, bool isUniform);

    const PMSAMapping &getRequest() const { return request; }

    void release() override;
    bool isValid() const override { return true; }
    std::uint64_t getOutputAddress(std::uint64_t address) const override { return address & 0xFFFFFFFF; }
    std::uint64_t getIntermediateAddress(std::uint64_t address) const override { return getOutputAddress(address); }
    const qx::MemoryAttributes *getTransactionAttributes(std::uint32_t kind) const override;
    std::uint32_t getPageSizeLog2(std::uint64_t) const override { return 12; }
    bool allowsDirectAccess(std::uint32_t kind, std::uint32_t &vetoFlags) const override;
    bool checkDirectAccess(std::uint32_t kind, std::uint32_t &flags, std::uint64_t address) override;
    std::uint32_t getDirectAccessGranuleLog2() const override { return isUniform ? 12 : 0; }
    qx::AccessCheck checkAccess(std::uint64_t address, std::uint32_t kind, std::uint32_t elementSizeLog2, std::uint64_t &stopAddress,
                                std::uint32_t count, std::uint32_t flags) override;
    qx::AccessCheck checkOperation(std::uint64_t, std::uint32_t, std::uint32_t) override { return qx::AccessCheck::Proceed; }
    std::uint32_t checkPolicyFault(std::uint64_t address, std::uint32_t kind) override;
    bool handleBusResponse(std::uint64_t address, std::uint32_t kind, std::uint32_t busStatus) override;
    std::uint64_t getAbortFillData() const override { return 0; }
    bool isExclusive() const override { return request.exclusive; }
    bool isCacheable() const override { return attributes.isCacheable(); }

private:
    bool isAllowed(std::uint8_t permissions, std::uint32_t kind) const;
    qx::MemoryAttributes makeAttributes(bool isRead) const;

    ZQ3_PMSA_PravoM &memorySystem;
    const PMSAMapping request;
    const bool isUniform;
    const MemoryAttributes attributes;
    const std::uint8_t permissions;
    const bool isWatched;
    const qx::MemoryAttributes readAttributes, writeAttributes;
};
