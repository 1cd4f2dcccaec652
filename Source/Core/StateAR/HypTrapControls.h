#pragma once

#include "Core/SystemRegisters/AccessControl.h"

#include <cstdint>
#include <functional>
#include <memory>

class CoreStateAR;

namespace SystemRegisterAccessControls {

// A rule whose check is a function of the access: Non-secure or not, and the exception level.
class GenericSystemRegisterAccessControl final : public SystemRegisterAccessControl {
public:
    using Check = std::function<AccessOutcome(bool nonSecure, unsigned level)>;
    enum Direction { ReadsAndWrites, ReadsOnly, WritesOnly };

    // With bits: it always allows accesses while they are clear.
    explicit GenericSystemRegisterAccessControl(Check check, Direction direction = ReadsAndWrites, ObjectingBits objecting = {})
        : check(std::move(check))
        , direction(direction)
        , objecting(objecting)
    {
    }

    AccessOutcome checkRead(bool nonSecure, unsigned level) override
    {
        return direction == WritesOnly ? AccessOutcome::Allowed : check(nonSecure, level);
    }
    AccessOutcome checkWrite(bool nonSecure, unsigned level) override
    {
        return direction == ReadsOnly ? AccessOutcome::Allowed : check(nonSecure, level);
    }
    bool allowsReadsUnless(std::vector<ObjectingBits> &unless, unsigned) const override { return direction == WritesOnly || allowsUnless(unless); }
    bool allowsWritesUnless(std::vector<ObjectingBits> &unless, unsigned) const override { return direction == ReadsOnly || allowsUnless(unless); }

private:
    bool allowsUnless(std::vector<ObjectingBits> &unless) const
    {
        unless.push_back(objecting);
        return objecting.word;
    }

    Check check;
    Direction direction;
    ObjectingBits objecting;
};

}

// Rules that send an access from below EL2 to the hypervisor, each because of one bit of HSTR, HCR, HDCR or HCPTR.
// The register tables of the models pick those that guard a register. Null where the core lacks the bit's feature.
class HypTrapControls {
public:
    using Rule = std::unique_ptr<SystemRegisterAccessControl>;

    explicit HypTrapControls(CoreStateAR &core);

    Rule tkxe, tjdbx;   // HSTR: the Kestrix registers, and those of J but its identification
    Rule hstr[16];      // by the primary register of the AArch32 coprocessor access; none for 4 and 14

    // HCR and HCR2. The first group guards writes only.
    Rule tvm, ttlb, tpu, tpc, tsw, ttlbos, ttlbis, ticab, tocu;
    Rule trvm;          // reads only
    Rule tacr, tidcp, tid0, tid1, tid2, tid3, tid4, tid5, scxtnum;

    // HDCR: performance monitors and their control register
    Rule tpm, tpmcr;

    Rule tcpac;         // HCPTR
};
