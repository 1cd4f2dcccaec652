#pragma once

#include "Features/SecurityStateM.h"
#include "Memory/VMSA/MaintenanceOperations.h"

#include <cstdint>

class ProtectionUnitM;
class SecurityAttributionUnit;

// The memory system of an M-profile core: the units that software programs, and what else of the core decides on accesses.
//
// A changed register may belong to an access that is under way, so changes wait for applyChanges().
class MemoryPMSAInterfaceM {
public:
    virtual ProtectionUnitM &getProtectionUnit(msecurity::State state) = 0;
    virtual SecurityAttributionUnit &getAttributionUnit() = 0;

    // HardFault, NMI or code that masks faults runs in that state.
    virtual void setNegativePriority(msecurity::State state, bool negative) = 0;
    // Every unaligned access of that state faults.
    virtual void setAlignmentCheck(msecurity::State state, bool on) = 0;
    // Whether accesses of that state use the caches
    virtual void setCaching(msecurity::State state, bool ofData, bool ofInstructions) = 0;
    virtual void applyChanges() = 0;

    // Whether the bus can refuse a write after the core has gone on, as it does on some models
    virtual void answerWritesAtOnce(bool on) = 0;

    // For software of that state. Does nothing where what caches hold isn't modelled.
    virtual void maintainCaches(const CacheOperation &operation, std::uint32_t operand, msecurity::State state) = 0;

    // A word of the vector table of a state, which only security attribution and the bus protect.
    enum class VectorRead { Done, Secret, Refused };
    virtual VectorRead readVector(std::uint32_t address, msecurity::State state, std::uint32_t &value) = 0;
    // Instructions at the address belong to the Secure state.
    virtual bool isSecureCode(std::uint32_t address) = 0;
    // What a state may do with data at the address, and which regions say so, in the layout of TT's answer.
    virtual std::uint32_t testTarget(std::uint32_t address, msecurity::State state, bool isPrivileged) = 0;

protected:
    ~MemoryPMSAInterfaceM() = default;
};
