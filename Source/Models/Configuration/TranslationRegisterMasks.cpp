// Works out which bits of the translation registers (TCR, TTBR, PAR and the like) software can write, and what the registers hold after a
// reset. Bits that software can't write keep that value, which isn't always 0.

#include "Models/Configuration/TranslationRegisterMasks.h"

#include "Features/CoreMemoryConfiguration.h"
#include "Framework/Bits.h"
#include "Framework/ParameterMap.h"
#include "Models/Configuration/ArchitectureOptions.h"
#include "Models/Configuration/UnknownBits.h"

#include <initializer_list>

namespace {

// Writable bits of the control registers; bit numbers are those of the AArch64 registers.
struct ControlMasks {
    std::uint64_t twoRanges = 0x67'3FFF'3FBF;   // TCR_EL1, and TCR_EL2 where EL2 hosts an operating system
    std::uint64_t oneRange = 0x17'3F3F;         // TCR_EL2, TCR_EL3
    std::uint64_t stage2 = 0x7'3FFF;            // VTCR_EL2

    // Adds a feature's bits to the three masks, in their order above.
    void add(bool present, std::uint64_t two, std::uint64_t one, std::uint64_t second)
    {
        if (!present)
            return;
        twoRanges |= two;
        oneRange |= one;
        stage2 |= second;
    }
};

// Starts from the fields that need no feature and widens them row by row, so the masks only grow
// here. The features in the memory configuration must be settled before.
ControlMasks controlMasks(const ArchitectureOptions &options, const CoreMemoryConfiguration &memory)
{
    ControlMasks masks;
    // Counts the granules, as each flag adds 0 or 1. With a single granule there is nothing to
    // choose, so the three granule rows below add nothing.
    const bool severalGranules = memory.granule4K + memory.granule16K + memory.granule64K > 1;
    //       feature                                        TCR_EL1                 TCR_EL2, _EL3   VTCR_EL2
    masks.add(options.hasSecureEL2,                         0,                      0,              bit(29) | bit(30));
    masks.add(memory.outputs52Bit,                          bit(59),                0,              bit(32) | bit(33));
    masks.add(memory.hierarchicalPermissionDisables,        bit(41) | bit(42),      bit(24),        0);
    masks.add(memory.vmidBits == 16,                        0,                      0,              bit(19));
    masks.add(memory.hardwareUpdateLevel >= 1,              bit(39),                bit(21),        bit(21));
    masks.add(memory.hardwareUpdateLevel >= 2,              bit(40),                bit(22),        bit(22));
    masks.add(memory.hasTransactionalMemory,                bit(53) | bit(54),      0,              0);
    masks.add(memory.asidBits == 16,                        bit(36),                0,              0);
    masks.add(severalGranules && memory.granule4K,          bit(30),                0,              0);
    masks.add(severalGranules && memory.granule64K,         bit(14),                bit(14),        bit(14));
    masks.add(severalGranules && memory.granule16K,         bit(15) | bit(31),      bit(15),        bit(15));
    masks.add(memory.hasPointerAuthentication,              bit(51) | bit(52),      bit(29),        0);
    masks.add(memory.e0pd,                                  bit(55) | bit(56),      0,              0);
    masks.add(memory.hasTagControls,                        bit(57) | bit(58),      bit(30),        0);
    // Bit i of the attributes frees two bits of TCR_EL1 and one bit in each of the others: 0b0101
    // adds bits 43, 45, 47 and 49 to the first mask, and 25 and 27 to the other two.
    for (unsigned i = 0; i < 4; ++i)
        masks.add(memory.pageBasedHardwareAttributes >> i & 1, bit(43 + i) | bit(47 + i), bit(25 + i), bit(25 + i));
    return masks;
}

// What the registers' AArch32 views add, for the levels that can use AArch32.
void addAArch32Views(std::int32_t max32BitEL, CoreMemoryConfiguration &memory)
{
    const bool hpd = memory.aarch32HierarchicalPermissionDisables;
    // Keeps four bits, so that the shifts below can't spill into neighbouring fields.
    const std::uint64_t pbha = memory.pageBasedHardwareAttributes & 15;
    const std::uint64_t contextBit = memory.commonNotPrivate ? 1 : 0;
    // The upper word, which is shifted up by 32 below. With hpd and a pbha of 1 it is 0x8E00,
    // which lands on bits 41, 42, 43 and 47, where controlMasks() puts the same features for
    // TCR_EL1.
    const std::uint64_t ttbcr2 = (hpd ? 0x600 : 0) | pbha << 11 | pbha << 15;
    const std::uint64_t ttbcr = 0xBFC7'3FB7 | (hpd ? bit(6) : 0) | ttbcr2 << 32;
    const std::uint64_t ttbr = bits(55, 48) | bits(47, 5) | 0xFFFF'FFFB | contextBit;

    // The levels add up: 3 also takes the branches for 1 and 2. Each branch ORs its bits in, so
    // the masks must have been assigned before.
    if (max32BitEL >= 1) {
        memory.tcrEl1.writable |= ttbcr;
        memory.ttbr0El1.writable |= ttbr;
        memory.ttbr1El1.writable |= ttbr;
    }
    if (max32BitEL >= 2) {
        memory.tcrEl2.writable |= (hpd ? 0x100'3F07 : 0x3F07) | pbha << 25;
        memory.vtcrEl2.writable |= 0x3FDF | pbha << 25;
        memory.ttbr0El2.writable |= bits(47, 5) | contextBit;
        memory.vttbrEl2.writable |= bits(55, 48) | bits(39, 5) | contextBit;
    }
    if (max32BitEL >= 3) {
        memory.tcrEl3.writable |= ttbcr;
        memory.ttbr0El3.writable |= ttbr;
        memory.ttbr1Secure.writable |= ttbr;
    }
}

// The registers come out of a reset with a granule that the core has.
void setGranuleResets(const ArchitectureOptions &options, CoreMemoryConfiguration &memory)
{
    const auto choose = [&](std::uint64_t with4K, std::uint64_t with64K, std::uint64_t with16K) {
        // 4K is preferred, then 64K, and 16K is what remains, without a look at its flag.
        return memory.granule4K ? with4K : memory.granule64K ? with64K : with16K;
    };
    const std::uint64_t tg0 = choose(0, 0x4000, 0x8000);
    // The two granule fields of TCR_EL1 number the sizes differently: for 64K, bits 15 and 14 hold
    // 1 but bits 31 and 30 hold 3; for 16K they hold 2 and 1.
    memory.tcrEl1.value = choose(0x8000'0000, 0xC000'4000, 0x4000'8000);
    memory.tcrEl2.value = 0x8080'0000 | tg0;
    memory.tcrEl3.value = 0x8080'0000 | tg0;
    memory.vtcrEl2.value = 0x8000'0000 | tg0;

    // Frees the granule bits even for a core with one granule. With 64K alone, controlMasks()
    // leaves out bits 30 and 14, and this step adds them.
    if (options.max32BitEL >= 1)
        memory.tcrEl1.writable |= memory.tcrEl1.value;
    if (options.max32BitEL >= 2)
        memory.tcrEl2.writable |= tg0;
    if (options.max32BitEL >= 3)
        memory.tcrEl3.writable |= memory.tcrEl3.value;
    // TCR_EL2 has two layouts here, so bits whose reset values differ between them must be
    // writable. For 64K alone, 0xC0004000 ^ 0x80804000 is 0x40800000, which adds bit 30.
    if (options.hasHostExtension)
        memory.tcrEl2.writable |= memory.tcrEl1.value ^ memory.tcrEl2.value;
}

}

void configureTranslationRegisters(const kq::ParameterMap &parameters, const ArchitectureOptions &options, UnknownBits &unknownBits,
                                   CoreMemoryConfiguration &memory)
{
    const ControlMasks control = controlMasks(options, memory);
    const std::uint64_t contextBit = memory.commonNotPrivate ? 1 : 0;
    // The field for 52-bit addresses reaches down to bit 2, so that bits 47 to 2 are writable with
    // it and 47 to 4 without.
    const std::uint64_t base = bits(47, 4) | (memory.tableBase52Bit ? bits(5, 2) : 0) | contextBit;
    const std::uint64_t baseWithAsid = base | bits(memory.asidBits == 16 ? 63 : 55, 48);
    const std::uint64_t baseWithVmid = base | bits(memory.vmidBits == 16 ? 63 : 55, 48);

    // Plain assignments, so they have to come before the additions for AArch32 and for the host
    // extension.
    memory.tcrEl1.writable = control.twoRanges;
    memory.tcrEl2.writable = control.oneRange;
    memory.tcrEl3.writable = control.oneRange | (memory.outputs52Bit ? bit(32) : 0);
    memory.vtcrEl2.writable = control.stage2;
    memory.ttbr0El1.writable = memory.ttbr1El1.writable = baseWithAsid;
    memory.ttbr0El2.writable = memory.ttbr0El3.writable = base;
    memory.vttbrEl2.writable = baseWithVmid;
    memory.ttbr1El2.writable = memory.ttbr1Secure.writable = 0;
    addAArch32Views(options.max32BitEL, memory);
    if (options.hasHostExtension) {
        memory.tcrEl2.writable |= control.twoRanges;
        memory.ttbr0El2.writable |= baseWithAsid;
        memory.ttbr1El2.writable |= baseWithAsid;
    }

    memory.par.writable = bits(options.physicalAddressBits - 1, 12) | bits(63, 56) | bit(11) | bits(9, 0)
        | (parameters.getBool("has_par_bit10_razwi") ? 0 : bit(10));
    if (options.max32BitEL >= 1) {
        memory.par.writable |= 0xFFFF'FFFF;
    } else {
        // Without realms, bit 11 is fixed at the 1 set below, since mark() is given the writable
        // bits only.
        if (!options.hasRealms)
            memory.par.writable &= ~bit(11);
        memory.par.value = bit(11);
    }
    memory.amair.writable = parameters.getUint64("amair_reg_rw_mask");
    // Has to come before the marking: it assigns whole reset values, which would wipe out random
    // ones, and it widens the masks that mark() is given.
    setGranuleResets(options, memory);

    // What software can write is UNKNOWN after a reset, and the user may have asked for other values there than those above.
    for (RegisterReset *reg : {&memory.tcrEl1, &memory.tcrEl2, &memory.tcrEl3, &memory.vtcrEl2, &memory.ttbr0El1, &memory.ttbr1El1,
                               &memory.ttbr0El2, &memory.ttbr1El2, &memory.ttbr0El3, &memory.vttbrEl2, &memory.ttbr1Secure,
                               &memory.par, &memory.mair, &memory.amair})
        unknownBits.mark(*reg, reg->writable);
}
