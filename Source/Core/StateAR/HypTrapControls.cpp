/*
 * Builds the rules that trap accesses from below EL2 to system registers, one for each control
 * bit. The constructor makes them all with one helper, which binds a control word, a bit, a
 * direction and a flag for the host regime. The rules hold references to the core and its words
 * and look at them on each access, so a changed control bit takes effect without new rules, but
 * the core has to outlive them.
 */
#include "Core/StateAR/HypTrapControls.h"

#include "Core/StateAR/CoreStateAR.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Features/CoreFeatures.h"

using Control = SystemRegisterAccessControls::GenericSystemRegisterAccessControl;

HypTrapControls::HypTrapControls(CoreStateAR &core)
{
    using enum Control::Direction;

    // A host hypervisor's own applications aren't its guests: some rules don't hold for them.
    enum Host { Also, NotInHostRegime };
    // With whenSet false the rule objects while its bit is clear. It can't promise to allow
    // accesses then, so it names no objecting bits.
    const auto trap = [&core](const std::uint32_t &word, unsigned bit, Control::Direction direction = ReadsAndWrites, Host host = Also,
                              bool whenSet = true) {
        return std::make_unique<Control>(
            [&core, &word, bit, host, whenSet](bool, unsigned) {
                const CoreStateRuvel *ruvel = core.asCoreStateRuvel();
                if (host == NotInHostRegime && ruvel && ruvel->isHostRegime())
                    return AccessOutcome::Allowed;
                const bool applies = core.isBelowEnabledEL2() && hasBit(word, bit) == whenSet;
                return applies ? AccessOutcome::TrapToEl2 : AccessOutcome::Allowed;
            },
            direction, whenSet ? ObjectingBits{&word, 1u << bit} : ObjectingBits{});
    };

    // The bit has the number of the primary register: an access by register 7 is guarded by bit 7.
    for (unsigned primary = 0; primary < 16; ++primary)
        if (primary != 4 && primary != 14)
            hstr[primary] = trap(core.hstr.low, primary, ReadsAndWrites, NotInHostRegime);

    tkxe = trap(core.hstr.low, 16, ReadsAndWrites, NotInHostRegime);
    tjdbx = trap(core.hstr.low, 17, ReadsAndWrites, NotInHostRegime);

    const std::uint32_t &hcr = core.hcr.applied.low;
    // Bit n here is bit 32 + n of HCR_EL2: ttlbos, with 23, is bit 55.
    const std::uint32_t &hcr2 = core.hcr.applied.high;
    tvm = trap(hcr, 26, WritesOnly, NotInHostRegime);
    ttlb = trap(hcr, 25, WritesOnly, NotInHostRegime);
    tpu = trap(hcr, 24, WritesOnly, NotInHostRegime);
    tpc = trap(hcr, 23, WritesOnly, NotInHostRegime);
    tsw = trap(hcr, 22, WritesOnly, NotInHostRegime);
    trvm = trap(hcr, 30, ReadsOnly);
    tacr = trap(hcr, 21);
    tidcp = trap(hcr, 20);
    tid3 = trap(hcr, 18);
    tid2 = trap(hcr, 17);
    tid1 = trap(hcr, 16);
    tid0 = trap(hcr, 15, ReadsOnly);

    const CoreFeatures &features = core.features;
    if (features.virtualizationTrapsLevel == 2) {
        ttlbos = trap(hcr2, 23, WritesOnly, NotInHostRegime);
        ttlbis = trap(hcr2, 22, WritesOnly, NotInHostRegime);
    }
    // At level 1 these three exist while ttlbos and ttlbis stay null.
    if (features.virtualizationTrapsLevel) {
        ticab = trap(hcr2, 18, WritesOnly, NotInHostRegime);
        tocu = trap(hcr2, 20, WritesOnly, NotInHostRegime);
        tid4 = trap(hcr2, 17);
    }
    if (features.memoryTaggingSupportLevel)
        tid5 = trap(hcr2, 26);
    // This one is inverted: below an enabled EL2, a clear bit 21 traps and a set one allows.
    if (features.hasSoftwareContextNumbers())
        scxtnum = trap(hcr2, 21, ReadsAndWrites, Also, false);

    tpm = trap(core.hdcr.applied.low, 6);
    tpmcr = trap(core.hdcr.applied.low, 5);
    tcpac = trap(core.hcptr.applied.low, 31);
}
