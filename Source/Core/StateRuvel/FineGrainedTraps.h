#pragma once

#include "Core/SystemRegisters/AccessControl.h"
#include "Framework/SerializationInterface.h"

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

class CoreStateRuvel;

// With these registers a hypervisor traps accesses of the levels below it to single registers, and single instructions
// (FEAT_FGT).
class FineGrainedTraps {
public:
    enum Register : std::uint32_t { Reads, Writes, Instructions, DebugReads, DebugWrites, ActivityReads, RegisterCount, None = RegisterCount };
    // Bits of HFGITR_EL2 for instructions that don't access system registers
    enum InstructionTrap : unsigned { ExceptionReturn = 51, CallFromEL0 = 52, CallFromEL1 = 53 };

    explicit FineGrainedTraps(const CoreStateRuvel &core);
    // Names the registers in traces of register updates, which report their resets, but not writes by software.
    void nameRegisters();

    std::uint64_t get(std::uint32_t reg) const { return values[reg]; }
    void set(std::uint64_t value, std::uint32_t reg) { values[reg] = value & implemented[reg]; }
    void reset();
    void serialize(cp::SerializationInterface &serializer) { arrayField(serializer, "fine_grained_traps", values); }

    // Whether the bit traps what software of this security state does at this exception level
    bool isTrapped(Register reg, unsigned bit, bool nonSecure, unsigned level) const;

    // Makes a rule for the access list of a system register: the bit of "reads" traps reads, that of "writes" traps writes; None traps
    // nothing. Software can then write the bits. The rule belongs to this object.
    SystemRegisterAccessControl &makeRule(Register reads, Register writes, unsigned bit, bool trapsWhenClear = false);
    // For TLB maintenance instructions with nXS, which HCRX_EL2.FGTnXS can exempt from these traps.
    SystemRegisterAccessControl &makeRuleForNXS(unsigned bit);
    bool isImplemented(Register reg, unsigned bit) const { return implemented[reg] >> bit & 1; }
    bool trapsWhenClear(Register reg, unsigned bit) const { return inverted[reg] >> bit & 1; }

private:
    void implement(Register reg, unsigned bit, bool trapsWhenClear);

    bool isPresent(std::uint32_t reg) const;

    class Rule;

    const CoreStateRuvel &core;
    std::array<std::uint64_t, RegisterCount> values{}, implemented{}, inverted{};
    std::vector<std::unique_ptr<SystemRegisterAccessControl>> rules;
};
