/*
 * Models the memory-mapped registers that control and watch how partitions share the level 3
 * cache. The constructor reads the configuration into one bank for each security state, derives
 * from it which registers exist, and puts a window into the cluster's way to memory. route()
 * steers matching addresses to this window, access() turns each transaction into reads and writes
 * of whole registers, and the frame finds the row and its getter or setter. Setters change the
 * bank of the accessing security state or the cache's partitions, and errors drive that bank's
 * interrupt. The frame's events come back to onAccess(), which feeds the trace sources.
 */
#include "Models/Shared/PartitionRegisters.h"

#include "Cache/Cache.h"
#include "Framework/ComponentTrace.h"
#include "Framework/SerializedMap.h"
#include "Framework/SerializedObjects.h"
#include "Models/Cluster.h"
#include "Models/Configuration/OutputAttributes.h"
#include "Models/Shared/PYXModule.h"

#include <algorithm>
#include <cstring>
#include <utility>

using qx::get, qx::set;

namespace {

// `selectorBits` keeps bits 0 to 15, the number of a partition, and bits 24 to 27 of what is
// written to the partition selector.
constexpr std::uint64_t windowSize = 0x10000, selectorBits = 0x0F00FFFF;
constexpr std::uint32_t company = 0x43B;

// A mask of the lowest `width` bits: 3 gives 7. Zero is handled apart because a shift by 64 would
// be undefined, and widths above 64 count as 64.
constexpr std::uint64_t ones(std::uint32_t width)
{
    return width ? ~std::uint64_t{0} >> (64 - std::min(width, 64u)) : 0;
}

}

// --- Registers

using R = PartitionRegisters;

static constexpr qx::FrameRow<R>::Shape always{.bytes = 8};
// Registers that only exist if the cache has a feature.
template <std::uint32_t feature>
static constexpr qx::FrameRow<R>::Shape with{.bytes = 8, .exists = [](const R &unit, unsigned) { return unit.has(feature); }};

// Offsets count from the window's start, and each register takes 8 bytes. The row at 0x008 is open
// only if `security` is 0, which access() sets for transactions that aren't marked NonSecure.
// Setters that rely on `partitions` must stay behind a feature that findFeatures() adds only when
// it creates them.
const qx::FrameRow<R> R::rows[] = {
    {0x000, "MPAMF_IDR", get<&R::identification>, nullptr, always},
    {0x008, "MPAMF_SIDR", get<&R::readSecureIdentification>, nullptr, {.bytes = 8, .isOpen = [](const R &, const Access &access) { return !access.security; }}},
    {0x018, "MPAMF_IIDR", get<&R::implementer>, nullptr, always},
    {0x020, "MPAMF_AIDR", qx::constant<0x10>, nullptr, always},
    {0x030, "MPAMF_CPOR_IDR", get<&R::readPortionWidth>, nullptr, with<R::Portions>},
    {0x038, "MPAMF_CCAP_IDR", get<&R::readCapacityWidth>, nullptr, with<R::Capacities>},
    {0x040, "MPAMF_MBW_IDR", get<&R::readBandwidthFeatures>, nullptr, with<R::Strides>},
    {0x080, "MPAMF_MSMON_IDR", get<&R::readMonitorFeatures>, nullptr, with<R::Monitors>},
    {0x088, "MPAMF_CSUMON_IDR", get<&R::readMonitorCount>, nullptr, with<R::Monitors>},
    {0x090, "MPAMF_MBWUMON_IDR", get<&R::bandwidthMonitors>, nullptr, with<R::Monitors>},
    {0x0F0, "MPAMF_ECR", get<&R::readErrorControl>, set<&R::writeErrorControl>, always},
    {0x0F8, "MPAMF_ESR", get<&R::readErrorStatus>, set<&R::writeErrorStatus>, always},
    {0x100, "MPAMCFG_PART_SEL", get<&R::readPartition>, set<&R::writePartition>, with<R::Selection>},
    {0x108, "MPAMCFG_CMAX", get<&R::readCapacity>, set<&R::writeCapacity>, with<R::Capacities>},
    {0x500, "MPAMCFG_MBW_PROP", get<&R::readStride>, set<&R::writeStride>, with<R::Strides>},
    {0x800, "MSMON_CFG_MON_SEL", get<&R::readMonitor>, set<&R::writeMonitor>, with<R::MonitorSelection>},
    {0x810, "MSMON_CFG_CSU_FLT", get<&R::readFilter>, set<&R::writeFilter>, with<R::Usage>},
    {0x818, "MSMON_CFG_CSU_CTL", get<&R::readControl>, set<&R::writeControl>, with<R::Usage>},
    {0x840, "MSMON_CFG_CSU", get<&R::readUsage>, set<&R::writeUsage>, with<R::Usage>},
    {0x880, "MSMON_MBWU_L", get<&R::readBandwidthCount>, set<&R::writeBandwidthCount>, with<R::LongCounter>},
    {0x890, "MSMON_MBWU_L_CAPTURE", get<&R::readBandwidthCapture>, set<&R::writeBandwidthCapture>, with<R::LongCounter>},
    {0x1000, "MPAMCFG_CPBM", get<&R::readPortions>, set<&R::writePortions>, with<R::Bitmaps>},
};

// makeBank() looks its values up in `parameters`, so that member has to be initialised before
// `banks`. The bank at index 0 is the secure one, at index 1 the non-secure one, which matches the
// values of `security`.
PartitionRegisters::PartitionRegisters(Cluster &cluster)
    : base(cluster.getParameters().findNumber("l3cache-mpamf_base"))
    , parameters(cluster.getParameters().subset("l3cache-mpamf"))
    , level3(cluster.getSharedUnit().getCache())
    , banks{makeBank("_s"), makeBank("_ns")}
    , window(cluster.getSharedUnit().colonQualifiedName("mpam"), cluster.getSimulationContext(), windowSize, 3)
    , frame(*this, rows, this)
    , reads("MPAM_RegRead", "Register read.\nDISPLAY MPAM Register Offset: %{REG_OFFSET} Value: %{VALUE} RegName: %{REG_NAME}.",
            {{"REG_OFFSET", "The offset from mpamf_base of the register read."}, {"VALUE", "Read Value from the register."}, {"REG_NAME", "The name of the register read."}})
    , writes("MPAM_RegWrite",
             "Register write.\nDISPLAY MPAM Register Offset: %{REG_OFFSET} Updated: From value %{VALUE} To value %{UPDATED_VALUE} RegName: %{REG_NAME}.",
             {{"REG_OFFSET", "The offset from mpamf_base of the register updated."}, {"VALUE", "Old Value in the register."},
              {"UPDATED_VALUE", "New Value in the register."}, {"REG_NAME", "The name of the register updated."}})
    , restricted("MPAM_RestrictedAccessToRegister",
                 "Register access restricted and not allowed in current Security state.\nDISPLAY MPAM Register Offset: %{REG_OFFSET} Access Type: "
                 "%{READ:(WRITE|READ)} RegName: %{REG_NAME} Security State %{STATE: (Secure|NonSecure)}.",
                 {{"REG_OFFSET", "The address of the register accessed."}, {"READ", "Access type is read or write."},
                  {"REG_NAME", "The name of the register updated."}, {"STATE", "Security state."}})
    , writesToReadOnly("MPAM_WriteToReadOnlyRegister",
                       "Write to a read only register.\nDISPLAY MPAM Register Write to address: %{ADDR} ignored as the register is read-only.",
                       {{"ADDR", "Address of the accessed register."}})
    , readsOfWriteOnly("MPAM_ReadToWriteOnlyRegister",
                       "Read to a write only register.\nDISPLAY MPAM Register Read to address: %{ADDR} ignored as the register is write-only.",
                       {{"ADDR", "Address of the accessed register."}})
    , missing("MPAM_AccessToUnimplementedRegister",
              "Accessed an unimplemented register.\nDISPLAY MPAM Register %{READ:(WRITE|READ)} to address: %{ADDR} ignored as the register is unimplemented.",
              {{"READ", "Transaction type is read or write."}, {"ADDR", "Address of the accessed register."}})
    , errors("ArchMsg.Warning.MPAM_ErrorStatus",
             "Error raised by memory system component.\nDISPLAY MPAM memory system component error from %{NS:(S|NS)} address space: PARTID or monitor selector "
             "%{PARTID_MON}, PMG %{PMG}, code %{ERRCODE}.",
             {{"NS", "S or NS address space."}, {"PARTID_MON", "The PARTID or monitor selector if captured by the error."},
              {"PMG", "The PMG if captured by the error."}, {"ERRCODE", "The error code."}})
{
    // Debug accesses share the handlers of ordinary ones, so a debugger's write has the same
    // effects on banks, interrupts and partitions.
    window.control.remap.addBehaviour<&PartitionRegisters::route>(this);
    window.device.read.addBehaviour<&PartitionRegisters::read>(this);
    window.device.debugRead.addBehaviour<&PartitionRegisters::read>(this);
    window.device.write.addBehaviour<&PartitionRegisters::write>(this);
    window.device.debugWrite.addBehaviour<&PartitionRegisters::write>(this);
    // The order matters: identify() shows in its bits the features that findFeatures() has found.
    findFeatures(cluster.getParameters());
    identify();

    cluster.toMemory.insert(window.coreSide(), window.busSide());
    dxm::PYXModule &unit = cluster.getSharedUnit();
    // The interrupts are published by the shared unit, in the order of the banks, because
    // driveInterrupt() uses one index for both.
    unit.publishPeerPort("mpam_err_irq_s", errorInterrupts[0]);
    unit.publishPeerPort("mpam_err_irq_ns", errorInterrupts[1]);
    for (kq::EventSourceBase *const source : std::initializer_list<kq::EventSourceBase *>{
             &reads, &writes, &restricted, &writesToReadOnly, &readsOfWriteOnly, &missing, &errors})
        unit.getTraces().addTraceSource(source);
}

PartitionRegisters::~PartitionRegisters() = default;

// The suffix selects the parameters of one security state. The number of monitors is fixed here,
// and later code takes the vector's size as the limit for monitor numbers.
PartitionRegisters::Bank PartitionRegisters::makeBank(const std::string &suffix) const
{
    Bank bank;
    bank.maxId = numberOf("max_partid" + suffix, 0xFFFF);
    bank.maxGroup = numberOf("max_pmg" + suffix, 0xFF);
    bank.portions = numberOf("cpbm_width" + suffix);
    bank.capacityBits = numberOf("cmax_width" + suffix);
    bank.bandwidthBits = numberOf("bwa_width" + suffix, 16);
    bank.hasStride = isSet("has_prop" + suffix);
    bank.monitors.resize(numberOf("csu_num_mon" + suffix));
    return bank;
}

// Only the architecture's own model partitions its cache. The registers of products keep settings at most, without effect.
void PartitionRegisters::findFeatures(const kq::ParameterMap &cluster)
{
    const auto add = [this](std::uint32_t feature, bool isThere) { features |= isThere ? feature : 0; };
    // One bank is enough to make a register exist, and it then exists for both. In a bank whose
    // own width is zero, ones() masks the values written to nothing.
    const auto either = [this](auto Bank::*member) { return banks[0].*member || banks[1].*member; };
    const bool hasMonitors = !banks[0].monitors.empty() || !banks[1].monitors.empty(), hasExtension = isSet("has_impl_idr") && isSet("has_mpamfidr_ext");
    const bool hasPortions = either(&Bank::portions), hasCapacities = either(&Bank::capacityBits), hasStrides = either(&Bank::hasStride);
    add(Portions, hasPortions);
    add(Capacities, hasCapacities);
    add(Strides, hasStrides);
    // The partition selector serves several kinds of settings, so any one of them brings it in,
    // even one that has no register of its own in the table.
    add(Selection, hasPortions || hasCapacities || hasStrides || isSet("has_priority_partioning") || isSet("has_partid_nrw") || (hasExtension && !isSet("no_impl_part")));
    add(Monitors, hasMonitors);
    add(MonitorSelection, hasMonitors || (hasExtension && !isSet("no_impl_msmon")));
    add(LongCounter, hasMonitors && isSet("has_mbwu_long_counter"));

    // After this return `partitions` stays null and neither Bitmaps nor Usage is set. That is why
    // readPortions(), writePortions() and readUsage() can use the pointer unchecked: their rows
    // exist only with these features.
    if (!cluster.getString("dxm_kind").starts_with('A') || !(hasPortions || hasMonitors))
        return;
    add(Bitmaps, hasPortions);
    add(Usage, hasMonitors);
    const std::uint32_t ways = cluster.getUint32("l3cache-ways");
    std::array<std::uint32_t, cache::Partitions::spaces> counts;
    for (std::uint32_t space = 0; space < counts.size(); ++space) {
        constexpr const char *names[] = {"cpbm_width_s", "cpbm_width_ns", "cpbm_width_rt", "cpbm_width_rl"};
        // A space without a configured width gets one portion for each way: with 16 ways and no
        // width, the count is 16.
        counts[space] = numberOf(names[space]) ? numberOf(names[space]) : ways;
    }
    // Labels are read only if there is a cache to describe and the configuration has output
    // attributes; otherwise the partitions start with empty labels.
    const bool hasLabels = level3 && cluster.contains("output_attributes"), hasRealms = cluster.isOn("has_rme");
    partitions = std::make_unique<cache::Partitions>(hasLabels ? readPartitionLabels(cluster, hasRealms, *level3) : qx::PartitionLabels(), counts);
    // The callback holds a pointer to this object and reads `partitions` at each call, so later
    // writes of portions take effect without telling the cache. It must not be called after this
    // object is gone.
    if (level3)
        level3->restrictWays([this](std::uint32_t, const qx::MemoryAttributes &attributes) { return partitions->waysFor(attributes); });
}

std::uint32_t PartitionRegisters::numberOf(const std::string &name, std::uint32_t otherwise) const
{
    return parameters.findNumber(name, otherwise);
}

bool PartitionRegisters::isSet(const std::string &name) const
{
    return parameters.isOn(name);
}

void PartitionRegisters::clusterResetChanged(bool isHeld)
{
    // The registers are cleared when reset begins; its release changes nothing here.
    if (isHeld)
        reset();
}

// --- What registers tell and do

// Computes what the identification registers show, which never changes.
void PartitionRegisters::identify()
{
    // The flag is widened before the shift, as some places lie above bit 31.
    const auto bit = [](bool isOn, unsigned place) { return std::uint64_t{isOn} << place; };
    // This is set before the value below uses it, and writeErrorStatus() depends on it later.
    hasInstances = isSet("has_ris");
    // The limits come from the non-secure bank. With a highest partition of 63, a highest group of
    // 1 and portions as the only feature, the value is 0x0201003F.
    identification = banks[1].maxId | std::uint64_t{banks[1].maxGroup} << 16 | bit(has(Capacities), 24) | bit(has(Portions), 25) | bit(has(Strides), 26)
           | bit(isSet("has_priority_partioning"), 27) | bit(isSet("has_mpamfidr_ext"), 28) | bit(isSet("has_impl_idr"), 29) | bit(has(Monitors), 30)
           | bit(isSet("has_partid_nrw"), 31) | bit(hasInstances, 32) | bit(isSet("no_impl_part"), 36) | bit(isSet("no_impl_msmon"), 37)
           | bit(isSet("has_extd_esr") || hasInstances, 38) | std::uint64_t{numberOf("ris_max") & 15} << 56;
    // Revision and variant are cut to four bits each so that they can't spill into their
    // neighbours. Revision 1, variant 2 and product 4 give 0x42143B.
    implementer = company | (numberOf("has_prod_rev") & 15) << 12 | (numberOf("has_prod_var") & 15) << 16 | numberOf("has_prod_id") << 20;
    const bool isLongest = numberOf("mbwu_long_counter_width") != 0;
    bandwidthMonitors = 1u << 31 | std::uint64_t{isSet("has_mbwu_long_counter")} << 30 | std::uint64_t{isLongest} << 29;
    // In a word of 64 bits, a shift by 20 leaves 44 bits for the count, and a shift by 1 leaves
    // 63.
    bandwidthBits = ~Word{0} >> (isLongest ? 20 : 1);
}

void PartitionRegisters::writeErrorControl(Word value, const Access &access)
{
    bankOf(access).errorControl = value & 1;
    // The interrupt depends on this bit too: enabling it while an error is still recorded raises
    // the signal at once, and disabling it lowers the signal.
    driveInterrupt(access.security);
}

void PartitionRegisters::writeErrorStatus(Word value, const Access &access)
{
    // Software clears an error by writing a status with code 0, which also lowers the interrupt.
    // Bits 28 to 30 are never kept, and bits 32 to 35 only if there are resource instances.
    bankOf(access).errorStatus = value & (hasInstances ? 0xF'8FFF'FFFF : 0x8FFF'FFFF);
    driveInterrupt(access.security);
}

void PartitionRegisters::writePartition(Word value, const Access &access)
{
    const auto id = static_cast<std::uint32_t>(value & 0xFFFF);
    // The number is checked before anything is stored, so a refused write leaves the former
    // selection in place. With a highest partition of 63, writing 64 only reports an error.
    if (id > bankOf(access).maxId)
        return reportError(access, id, 0, PartitionOutOfRange);
    // Bits 16 to 23 are lost here: 0x01FF0005 is stored as 0x01000005.
    bankOf(access).partition = value & selectorBits;
}

std::uint64_t PartitionRegisters::readPortions(const Access &access)
{
    // The mask is needed because the partitions may have more portions than this bank's register
    // shows, namely where the cache's ways stand in for a width of zero.
    return partitions->getPortions(access.security, partitionOf(access)) & ones(bankOf(access).portions);
}

void PartitionRegisters::writePortions(Word value, const Access &access)
{
    // Bits beyond the bank's width are dropped without an error: with a width of 4, 0xFF sets
    // portions 0 to 3.
    partitions->setPortions(access.security, partitionOf(access), static_cast<std::uint32_t>(value & ones(bankOf(access).portions)));
}

void PartitionRegisters::writeCapacity(Word value, const Access &access)
{
    // Values are kept by partition in a map, so the range of partition numbers needs no storage up
    // front. reset() empties it.
    bankOf(access).capacities[partitionOf(access)] = value & ones(bankOf(access).capacityBits);
}

void PartitionRegisters::writeStride(Word value, const Access &access)
{
    const Bank &bank = bankOf(access);
    // Bit 31 is kept beside the stride itself: with a width of 16, 0x8001FFFF becomes 0x8000FFFF.
    // A bank without strides stores zero, as the register may exist only for the other bank's
    // sake.
    bankOf(access).strides[partitionOf(access)] = bank.hasStride ? value & (ones(bank.bandwidthBits) | 1u << 31) : 0;
}

// --- Monitors

PartitionRegisters::Monitor *PartitionRegisters::monitorOf(const Access &access, bool isWrite)
{
    Bank &bank = bankOf(access);
    const auto number = static_cast<std::uint32_t>(bank.monitor & 0xFFFF);
    // In a bank without monitors this fails even for number 0, so callers must be ready for null.
    if (number < bank.monitors.size())
        return &bank.monitors[number];
    // Only writes record an error. Reads of a monitor that isn't there give zero and leave the
    // status as it was.
    if (isWrite)
        reportError(access, number, 0, MonitorOutOfRange);
    return nullptr;
}

std::uint64_t PartitionRegisters::readFilter(const Access &access)
{
    const Monitor *const monitor = monitorOf(access, false);
    // The group stands above the partition's number: group 2 and partition 5 read as 0x20005.
    return monitor ? monitor->filter.group << 16 | monitor->filter.id : 0;
}

void PartitionRegisters::writeFilter(Word value, const Access &access)
{
    Monitor *const monitor = monitorOf(access, true);
    if (!monitor)
        return;
    monitor->filter.id = value & 0xFFFF;
    monitor->filter.group = value >> 16 & 0xFF;
    // The filter is already stored at this point. If either part is beyond the bank's limits, both
    // are set to zero below, while the matching flags and the enable bit stay.
    if (monitor->filter.id <= bankOf(access).maxId && monitor->filter.group <= bankOf(access).maxGroup)
        return;
    // The report has to come before the clearing, as it passes on the values that were refused.
    reportError(access, monitor->filter.id, monitor->filter.group, FilterOutOfRange);
    monitor->filter.id = monitor->filter.group = 0;
}

std::uint64_t PartitionRegisters::readControl(const Access &access)
{
    constexpr std::uint64_t type = 0x43;
    const Monitor *const monitor = monitorOf(access, false);
    // The type is constant and can't be written. An enabled monitor that matches only the
    // partition reads as 0x80010043.
    return monitor ? type | monitor->filter.matchesId << 16 | monitor->filter.matchesGroup << 17 | std::uint64_t{monitor->isEnabled} << 31 : 0;
}

void PartitionRegisters::writeControl(Word value, const Access &access)
{
    if (Monitor *const monitor = monitorOf(access, true)) {
        // Other bits of the value are ignored, so software may write back what it read, type
        // included.
        monitor->filter.matchesId = value >> 16 & 1;
        monitor->filter.matchesGroup = value >> 17 & 1;
        monitor->isEnabled = value >> 31 & 1;
    }
}

// The bytes that a partition uses, counted when software asks, so that caches needn't keep count.
std::uint64_t PartitionRegisters::readUsage(const Access &access)
{
    const Monitor *const monitor = monitorOf(access, false);
    // A disabled monitor keeps its filter but reads as zero, and the cache's lines aren't walked
    // for it.
    if (!monitor || !monitor->isEnabled || !level3)
        return 0;
    // The product is formed before the mask: 3 matching lines of 64 bytes give 192. The result is
    // cut to 31 bits, so bit 31 always reads as zero.
    return partitions->countLines(level3->getLines(), access.security, monitor->filter) * level3->getLines().getGeometry().lineLength & 0x7FFFFFFF;
}

// --- Errors

void PartitionRegisters::reportError(const Access &access, std::uint32_t id, std::uint32_t group, Error error)
{
    constexpr std::uint64_t codeBits = 15u << 24, overwritten = 1u << 31;
    Word &status = bankOf(access).errorStatus;
    // A new error replaces the former one in the lower half, while the upper half is kept. Bit 31
    // is set if the old status still had a code other than 0, which tells software that an error
    // was lost. The old code is tested before the assignment, so this has to remain one expression
    // or save the old status first.
    status = (status & ~std::uint64_t{0xFFFF'FFFF}) | id | group << 16 | error << 24 | (status & codeBits ? overwritten : 0);
    driveInterrupt(access.security);
    errors.fire(access.security != 0, static_cast<std::uint16_t>(id), static_cast<std::uint16_t>(group), static_cast<std::uint8_t>(error));
}

bool PartitionRegisters::wantsInterrupt(std::uint32_t bank) const
{
    // The signal is a level: it stays up as long as the error is enabled and bits 24 to 27 hold a
    // code, whatever bit 31 says.
    return banks[bank].errorControl && banks[bank].errorStatus >> 24 & 15;
}

void PartitionRegisters::driveInterrupt(std::uint32_t bank)
{
    const bool isWanted = wantsInterrupt(bank);
    // The port is driven only when the level changes, so callers can call this after every write.
    // The new level is stored in the same step.
    if (std::exchange(isAsserted[bank], isWanted) != isWanted)
        errorInterrupts[bank].drive(isWanted);
}

void PartitionRegisters::reset()
{
    for (std::uint32_t index = 0; index < banks.size(); ++index) {
        Bank &bank = banks[index];
        bank.partition = bank.monitor = bank.errorControl = bank.errorStatus = bank.bandwidthCount = bank.bandwidthCapture = 0;
        bank.capacities.clear();
        bank.strides.clear();
        // The monitors are cleared in place, so their number, like the bank's limits and widths,
        // outlasts a reset.
        std::ranges::fill(bank.monitors, Monitor{});
        // This comes after the bank is cleared, so an interrupt that was up is lowered now.
        driveInterrupt(index);
    }
    if (partitions)
        partitions->resetPortions();
}

// --- Accesses

std::uint32_t PartitionRegisters::route(qx::RemapRequest &request)
{
    request.allowDirectAccess = true;
    // The subtraction is unsigned, so an address below `base` wraps to a huge value and one
    // comparison covers both ends. With a base of 0x10000000, 0x1000FFF8 belongs to the registers
    // and 0x10010000 goes on to the bus.
    if (request.address - base >= windowSize)
        return qx::CoreWindow::bus;
    // From here on addresses are offsets from the base, which is what access() and the rows
    // expect.
    request.targetPage = request.address - base;
    return qx::CoreWindow::registers;
}

// Registers are read and written whole; halves of them are cut out here.
template <class Transaction>
qx::Tx_Result PartitionRegisters::access(const Transaction &transaction, bool isWrite)
{
    const std::uint64_t bytes = transaction.record->beatSize();
    // Only aligned accesses of 4 or 8 bytes get through: 4 bytes at 0x104 do, but 4 at 0x102 or 8
    // at 0x104 end in an error before a register is touched.
    if ((bytes != 4 && bytes != 8) || transaction.address % bytes)
        return qx::Tx_Result::SlaveError;
    const auto offset = static_cast<std::uint32_t>(transaction.address & ~std::uint64_t{7});
    // An access of 4 bytes at 0x104 becomes register 0x100 with a shift of 32, so it takes the
    // upper half.
    const unsigned shift = transaction.address % 8 * 8;
    // A transaction without attributes counts as secure and so reaches bank 0.
    const bool isNonSecure = transaction.attributes && transaction.attributes->attributes & qx::MemoryAttributes::NonSecure;
    const Access by{.security = isNonSecure};
    std::uint64_t value = 0;
    // Writing half a register needs the other half first. That read takes the same path through
    // the frame as one that software asks for. A write of 8 bytes goes without it.
    if (!isWrite || bytes == 4)
        frame.read(offset, 8, value, by);
    if (!isWrite) {
        value >>= shift;
        std::memcpy(transaction.record->data, &value, bytes);
        return qx::Tx_Result::Ok;
    }
    std::uint64_t written = 0;
    std::memcpy(&written, transaction.record->data, bytes);
    // Only the addressed half is replaced: 0xAABBCCDD written at offset 4 over 0x1111111122222222
    // gives 0xAABBCCDD22222222. The setter sees the merged value and applies its own masks.
    frame.write(offset, 8, bytes == 8 ? written : (value & ~(0xFFFF'FFFFull << shift)) | written << shift, by);
    // The bus gets Ok whatever the frame made of the access; refusals show only in the traces.
    return qx::Tx_Result::Ok;
}

qx::Tx_Result PartitionRegisters::read(qx::ReadTransaction transaction)
{
    return access(transaction, false);
}

qx::Tx_Result PartitionRegisters::write(qx::WriteTransaction transaction)
{
    return access(transaction, true);
}

void PartitionRegisters::onAccess(const qx::FrameEvent &event)
{
    const std::uint64_t offset = event.offset;
    // Trace events carry the lower 32 bits of values, so a change in the upper half alone shows
    // equal values before and after.
    const auto low = [](std::uint64_t value) { return static_cast<std::uint32_t>(value); };
    // Each refusal returns from the switch, so the events at the end stand for accesses that were
    // carried out. An event for NoRegister is reported without `event.reg`, as no row belongs to
    // it.
    switch (event.refusal) {
    case qx::FrameRefusal::NoRegister:
        if (offset % 8 == 0) // both words of an access to 64 bits are reported: one is enough
            missing.fire(!event.isWrite, offset);
        return;
    case qx::FrameRefusal::ReadOnly:
        return writesToReadOnly.fire(offset);
    case qx::FrameRefusal::WriteOnly:
        return readsOfWriteOnly.fire(offset);
    case qx::FrameRefusal::NotOpen:
        // The state can be constant because the only row with an access condition refuses
        // non-secure accesses. A row that refuses secure ones would need the real state here.
        return restricted.fire(offset, !event.isWrite, event.reg->name().c_str(), true);
    default:
        break;
    }
    if (!event.isWrite)
        reads.fire(offset, low(event.value), event.reg->name().c_str());
    else
        writes.fire(offset, low(event.before), low(event.after), event.reg->name().c_str());
}

void PartitionRegisters::serialize(cp::SerializationInterface &serializer)
{
    // The same code saves and restores, with the names as keys. Limits, widths and features aren't
    // stored: they come from the parameters, so a checkpoint fits only a model configured alike.
    objectsField(serializer, "partition_registers", banks, [&](Bank &bank) {
        serializer.field("partition", &bank.partition);
        serializer.field("monitor", &bank.monitor);
        serializer.field("error_control", &bank.errorControl);
        serializer.field("error_status", &bank.errorStatus);
        serializer.field("bandwidth_count", &bank.bandwidthCount);
        serializer.field("bandwidth_capture", &bank.bandwidthCapture);
        cp::mapField(serializer, "capacities", bank.capacities);
        cp::mapField(serializer, "strides", bank.strides);
        objectsField(serializer, "monitors", bank.monitors, [&](Monitor &monitor) {
            serializer.field("id", &monitor.filter.id);
            serializer.field("group", &monitor.filter.group);
            serializer.field("matches_id", &monitor.filter.matchesId);
            serializer.field("matches_group", &monitor.filter.matchesGroup);
            serializer.field("is_enabled", &monitor.isEnabled);
        });
    });
    if (partitions)
        partitions->serialize(serializer);
    // After a restore the levels are worked out from the restored banks without driving the ports.
    // With stale levels, the next driveInterrupt() could miss a change or signal one that didn't
    // happen.
    if (!serializer.is_saving())
        for (std::uint32_t index = 0; index < banks.size(); ++index)
            isAsserted[index] = wantsInterrupt(index); // the receiver's own checkpoint has the signal's level
}
