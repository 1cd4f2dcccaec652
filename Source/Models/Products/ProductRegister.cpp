/*
 * Holds the table of registers that products add to the architecture's, together with the
 * vocabulary its rows are written in. The access lists say which rules guard a register, and the
 * row makers fill in what many rows have in common. Functions of a Context work out a reset value
 * from the model's parameters or decide whether a register exists. The included lists build the
 * constant table from these, and it leaves the file as one span.
 */
#include "Models/Products/ProductRegister.h"

#include "Framework/ParameterMap.h"

#include <algorithm>

using namespace registerTable;
using namespace product;

namespace {

using Context = ProductRegister::Context;
using Access = std::array<Rule *, 4>;

constexpr std::uint64_t all = ~0ull;
constexpr Products kiplosOwn = kiplos & ~hurlos & ~jubras, storedMonitors = kiplosOwn | Halvo;
// Who may access a register. A hypervisor can hide each from its guests.
constexpr Access level1{el1, tidcp}, read1{el1, tidcp, el1Read}, write1{el1, tidcp, el1Write}, level2{el1, tidcp, el2}, level3{el1, tidcp, el3},
    read3{el1, tidcp, el3Read}, write3{el1, tidcp, el3Write}, read2Write3{el1, tidcp, shared<&SharedAccessControls::readEL2WriteEL3>},
    translation{el1, tvm, trvm, tidcp}, onlyLevel3{el3}, gateFirst{tidcp, gateGoesHere, el1};
// Hypervisors hear of applications, too.
constexpr Access hiddenFromAll{tidcp, el1Read}, hiddenRead3{tidcp, el3Read}, hiddenWrite3{tidcp, el3Write},
    hiddenMonitor{tidcp, el1Read, trap<&RuvelAccessControls::mdcrEl2TpmTrap>, trap<&RuvelAccessControls::mdcrEl3TpmTrap>};

// The placeholders for gates and monitor users can't be real rules here, as the table is constant
// while those rules belong to one core. ProductRegisters::define puts that core's rules in their
// place.
constexpr Access monitorWrite{monitorUserGoesHere, tidcp, shared<&SharedAccessControls::readEL0WriteEL3>}, monitorRead{monitorUserGoesHere, tidcp, el0Read};

// A negative gate means that no permission bit guards the register. The mask has the bits that a
// write can change; the reset value isn't cut down to it.
constexpr ProductRegister row(Products products, const char *name, const char *description, SysRegEncoding encoding, Access access, int gate,
                              std::uint64_t mask, std::uint64_t reset = 0)
{
    return {.products = products, .name = name, .description = description, .encoding = encoding, .access = access,
            .gate = static_cast<std::int8_t>(gate), .mask = mask, .reset = reset};
}
// Reads as zero and ignores writes.
constexpr ProductRegister empty(Products products, const char *name, const char *description, SysRegEncoding encoding, Access access)
{
    // With a mask of 0, ProductRegisters::write returns before it stores anything.
    return row(products, name, description, encoding, access, -1, 0).showing("nothing").short32();
}

constexpr std::uint64_t word = 0xFFFFFFFF;
constexpr Access read2{el1, tidcp, el2Read}, write2{el1, tidcp, el2Write};
// What AArch64 doesn't know
constexpr ProductRegister classic(Products products, const char *name, Access access, int gate, std::uint64_t mask, std::uint64_t reset = 0)
{
    // The empty encoding leaves op0 at 0, which stands for having no AArch64 register. Such a row
    // still needs an mcr or mcrr encoding, because isDefined looks it up by one of them.
    return row(products, name, name, {}, access, gate, mask, reset);
}

constexpr std::uint32_t revisionOf(const Context &core) { return core.midr & 15; }
// True from variant 1 or revision 2 on: r0p2 and r1p0 count as revised, r0p1 doesn't. The variant
// is in bits 23 to 20 of MIDR.
constexpr bool isRevised(const Context &core) { return core.midr >> 20 & 15 || revisionOf(core) >= 2; }
// The field holds the number of cores less one in bits 25 and 24, so 4 cores give 0x3000000.
constexpr std::uint64_t coreCount(const Context &core) { return static_cast<std::uint64_t>((core.coresAtLevel2 - 1) & 3) << 24; }
bool hasTranslationControl(const Context &core) { return core.isSet("has_atcr_regs"); }
bool hasMutations(const Context &core) { return core.isSet("VAL_implement_mutation_registers"); }
// A core alone and without a level 3 cache has no unit that it shares.
bool isAlone(const Context &core) { return core.number("l3cache-size") == 0 && core.number("NUM_CORES") == 1; }
bool hasClusterRegisters(const Context &core) { return core.isSet("has_mesko_cluster_regs") && !isAlone(core); }

// Of the interrupt controller and other private units: a multiple of 256 KiB.
std::uint64_t peripheralBase(const Context &core)
{
    // Shifting by 64 would be undefined, so address sizes from 64 bits on get a mask of ones
    // instead.
    const std::uint64_t addressBits = core.number("PA_SIZE"), reachable = addressBits < 64 ? (1ull << addressBits) - 1 : ~0ull;
    // A PERIPHBASE of 0x2C050000 becomes 0x2C040000, for example.
    return core.number("PERIPHBASE") & reachable & ~0x3FFFFull;
}

std::uint64_t clusterRevision(const Context &core)
{
    // Revision 4 with patch level 1 gives 0x41.
    return (core.number("cluster_revision_number") & 15) << 4 | (core.number("cluster_patch_level") & 15);
}

// CLUSTERPMCR: how many counters there are
std::uint64_t monitorOfCluster(const Context &core) { return (core.number("cluster_pmu-num_counters") & 31) << 11 | 0x40; }
// With 6 counters, 6 << 11 is 0x3000 and the result 0x41413040.
std::uint64_t identifiedMonitorOfCluster(const Context &core) { return monitorOfCluster(core) | 0x41410000; }

std::uint64_t configurationOfMesko(const Context &core)
{
    // Four cores with a level 3 cache and an ACP, but no peripheral port, give 3 | 0x10 | 0x800 =
    // 0x813.
    return ((core.coresOfCluster - 1) & 7) | (core.number("l3cache-size") ? 1 << 4 : 0) | (core.isSet("has_acp") ? 1 << 11 : 0)
         | (core.isSet("has_peripheral_port") ? 1 << 12 : 0);
}

// Many fields are codes of what parameters say.
std::uint64_t configurationOfLirra(const Context &core)
{
    struct Code {
        std::uint64_t value, code;
    };
    // The default only stands in for a parameter that isn't given. A value without a code is
    // complained about, and if that returns, the field becomes 0.
    const auto encoded = [&](const char *parameter, std::uint64_t defaultValue, std::initializer_list<Code> codes) -> std::uint64_t {
        const std::uint64_t value = core.parameters.contains(parameter) ? core.number(parameter) : defaultValue;
        const auto found = std::ranges::find(codes, value, &Code::value);
        if (found != codes.end())
            return found->code;
        core.complain("Invalid value " + std::to_string(value) + " given for parameter " + parameter + ", so stop simulation here and exit\n", true);
        return 0;
    };
    // Unlike encoded, this cuts a value that is too large down to its lowest bits without a
    // complaint.
    const auto plain = [&](const char *parameter, std::uint64_t defaultValue, unsigned width) {
        return (core.parameters.contains(parameter) ? core.number(parameter) : defaultValue) & ((1u << width) - 1);
    };
    // Differs from the codes 0 and 1 of the port widths, and isn't written to the register: an
    // absent port leaves both its bits clear.
    constexpr std::uint64_t absent = 2;
    const std::uint64_t nodes = encoded("num_nodes", 1, {{0, 0}, {1, 1}, {2, 2}, {3, 3}, {4, 4}, {8, 5}});
    const std::uint64_t peripheralPort = encoded("periph_width_in_bits", 0, {{0, absent}, {64, 0}, {256, 1}});
    std::uint64_t acceleratorPort = encoded("acp_width_in_bits", 0, {{0, absent}, {128, 0}, {256, 1}});
    const std::string directly = "The parameter num_nodes value is indicating a Direct Connect configuration, but ";
    // Zero nodes mean Direct Connect, which has no ACP. Marking the port absent here keeps its
    // bits out of the value below.
    if (nodes == 0 && acceleratorPort != absent) {
        core.complain(directly + "acp_width_in_bits value is indicating that ACP is present, which is not possible in the Direct Connect configuration. "
                                 "Hence ACP will not be available. Please set num_nodes > 0 or acp_width_in_bits to a value other than 2 to remove this warning.\n", false);
        acceleratorPort = absent;
    }
    if (nodes == 0 && core.coresOfCluster > 1)
        core.complain(directly + "the number of cores in the cluster is > 1 which cannot support the Direct Connect configuration. "
                                 "Please set num_nodes > 0 to remove this warning, otherwise behaviour will be unpredictable.\n", false);
    const std::uint64_t masters = core.parameters.contains("num_master") ? core.number("num_master") : 1;
    const std::uint64_t cores = core.coresOfCluster - 1;
    // With the defaults, this line and the next give 0x2088000000000000: one node at bit 61, an
    // index of 1 at bit 55 and one slice at bit 51. Eight slices have the code 0.
    std::uint64_t value = nodes << 61 | encoded("num_sf_ways", 4, {{4, 0}, {6, 1}, {8, 2}, {12, 3}}) << 59 | plain("log2-num_sf_index", 1, 4) << 55
                        | encoded("num_l3_slices", 1, {{1, 1}, {2, 2}, {4, 4}, {8, 0}}) << 51;
    value |= plain("num_trans_reg_slices_vert", 0, 2) << 27 | plain("num_trans_reg_slices_horiz", 0, 2) << 25;
    // One bit says that the port exists, the bit below it how wide it is: 256 bits give 0xC00000.
    if (peripheralPort != absent)
        value |= 1 << 23 | peripheralPort << 22;
    if (acceleratorPort != absent)
        value |= 1 << 20 | acceleratorPort << 19;
    value |= plain("master_interface", 0, 1) << 17 | ((masters - 1) & 3) << 15 | plain("ECC_present", 0, 1) << 14 | plain("l3_dataram_reg_slice", 0, 1) << 13
           | encoded("l3_dataram_read_latency", 2, {{2, 0}, {3, 1}}) << 12 | encoded("l3_dataram_write_latency", 2, {{1, 0}, {2, 1}, {3, 3}}) << 10;
    // The number of cores less one appears twice, in bits 8 to 4 and in bits 3 to 0. Eight cores
    // with a level 3 cache give 0x277 here.
    return value | (core.number("l3cache-size") ? 1 << 9 : 0) | (cores & 31) << 4 | (cores & 15);
}

std::uint64_t protectsMemory(const Context &core)
{
    return core.isSet("ram_protection_enable_at_reset");
}
// This and the next function are exact opposites, so of two rows tied to them, one exists in each
// configuration.
bool hasProtectedMemory(const Context &core) { return protectsMemory(core) != 0; }
bool hasUnprotectedMemory(const Context &core) { return !hasProtectedMemory(core); }
bool protectsFlash(const Context &core)
{
    // The request for protection at reset counts only on a model that has flash protection.
    return core.isSet("flash_protection_enable_at_reset") && core.isSet("has_flash_protection");
}
std::uint64_t memoryProtectionOfLurvo(const Context &core)
{
    // Bit 0 is for memory and bit 1 for flash. With both protected the value is 0x33, without
    // flash protection 0x10 or 0x11.
    return protectsMemory(core) | protectsFlash(core) << 1 | (core.isSet("has_flash_protection") ? 0x30 : 0x10);
}
// What inputs of the product said at its reset
std::uint64_t pinsOfLurvo(const Context &core)
{
    // A base of 0x2F000000, a cluster_utid of 1 and both protections on give 0x2F3E0000.
    return (core.number("memory.ext_slave_base") & 0xFF000000) | (core.number("cluster_utid") & 3) << 21 | core.isSet("has_flash_protection") << 20 | 1 << 19
         | protectsFlash(core) << 18 | protectsMemory(core) << 17;
}
std::uint64_t slavePortOfObrin(const Context &core)
{
    return (core.number("memory.ext_slave_base") & 0xFFFF000000) | 0x35555;
}
bool isFirstRevision(const Context &core) { return core.number("revision_number") == 0; }
bool isLaterRevision(const Context &core) { return !isFirstRevision(core); }

std::uint64_t auxiliaryOfFolby(const Context &core)
{
    return (core.number("bus_type") == 1 ? 0x4008 : 0) | (isRevised(core) ? 0x80000000 : 0);
}
std::uint64_t auxiliaryOfFiskel(const Context &core)
{
    const std::uint64_t bus = core.number("bus_type");
    // Bus type 0 gives 0x80000000, type 1 gives 0x80004008 and others 0x80000008.
    return 0x80000000 | (bus == 1 ? 0x4000 : 0) | (bus != 0 ? 8 : 0);
}

}

// The lists are pasted in as initialisers, so they can use the helpers above. As the array is
// constexpr, what depends on parameters has to be a function in the row, called once a Context
// exists.
static constexpr ProductRegister rows[] = {
#include "Models/Products/SmallCores.inc"
#include "Models/Products/LargeCores.inc"
#include "Models/Products/Kiplo.inc"
#include "Models/Products/Kaldo.inc"
#include "Models/Products/Vindar.inc"
#include "Models/Products/Jarlo.inc"
#include "Models/Products/ActivityMonitors.inc"
#include "Models/Products/SharedUnits.inc"
#include "Models/Products/RealTime.inc"
};

// Register objects keep references to their rows, which a static array allows for as long as the
// program runs.
const std::span<const ProductRegister> productRegisters = rows;
