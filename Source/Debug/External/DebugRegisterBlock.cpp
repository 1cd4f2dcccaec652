#include "Debug/External/DebugRegisterBlock.h"

#include "Core/Component/TraceUnitSlot.h"
#include "Core/State/CoreWarnings.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Core/SystemRegisters/SysCoproc.h"
#include "Debug/External/ClosedRegister.h"
#include "Features/CoreFeatures.h"
#include "Framework/SerializationInterface.h"
#include "Memory/VMSA/VMSA.h"

#include <algorithm>
#include <utility>

// The debug registers of cores from version 8 on, on the debug bus. External debuggers use them, and software, which alone has to open the
// software lock (EDLAR) before it writes. Debuggers of the host (isDebugger) also reach registers that the OS lock closes to the others.

namespace {

using Block = DebugRegisterBlock;
using Debug = V8DebugBackend;
using qx::constant, qx::get, qx::Merging;
template <auto member>
constexpr auto set = setIfUnlocked<member>;

bool isReachable(const Block &block, const qx::RegisterAccess &access) { return access.isDebugger || block.debug.isReachable(); }
// Whether a debugger may access registers: not while the operating system has locked them, to save or restore them.
bool isOpen(const Block &block, const qx::RegisterAccess &access) { return access.isDebugger || block.debug.isUnlocked(); }
// The same for breakpoints and watchpoints, which also need permission to debug the core.
bool isPointOpen(const Block &block, const qx::RegisterAccess &access)
{
    return access.isDebugger || (block.debug.isUnlocked() && block.debug.isOpenTo(Debug::Unit::Points, access.security));
}

// From version 8.2 on, and on some cores before, debuggers that aren't allowed to debug the core can't lock its registers either.
bool mayLock(const Block &block, const qx::RegisterAccess &access)
{
    constexpr std::uint32_t version82 = 5;
    const DebugFeatures &has = block.core.features.debug;
    const bool needsPermission = has.level >= version82 || has.locksNeedPermission;
    return access.isDebugger || (block.debug.isReachable() && (!needsPermission || block.debug.isOpenTo(Debug::Unit::Points, access.security)));
}

bool samples(const Block &block, unsigned) { return block.core.features.debug.samplesProgramCounter(); }
bool hasBreakpoint(const Block &block, unsigned number) { return number < block.core.features.breakpointCount; }
bool hasAuxiliaryControl(const Block &block, unsigned) { return block.core.features.debug.hasAuxiliaryControl; }
bool hasWatchpoint(const Block &block, unsigned number) { return number < block.core.features.watchpointCount; }

template <unsigned crm, unsigned op2 = 0>
constexpr auto identification = [](Block &block, const qx::RegisterAccess &) { return block.readSystemRegister(SysRegEncoding{3, 0, 0, crm, op2}.key()); };

constexpr auto peripheralByte = [](Block &block, const qx::RegisterAccess &access) { return block.readIdentification(access.index); };

constexpr auto componentByte = [](Block &, const qx::RegisterAccess &access) -> std::uint64_t { return 0xB105900D >> 8 * access.index & 0xFF; };

constexpr auto affinity = [](Block &block, const qx::RegisterAccess &) { return block.core.mpidr; };

bool isRealTimeWithAArch64(const CoreFeatures &has)
{
    constexpr std::uint32_t version84 = 6;
    return has.isVersion8R && has.hasAArch64 && has.debug.level >= version84;
}

constexpr auto architecture = [](Block &block, const qx::RegisterAccess &) -> std::uint64_t {
    constexpr std::uint32_t architect = 0x47700000, debugUnit = 0xA15, ofRealTimeCores = 0xA05, version8 = 6, version84 = 9;
    const CoreFeatures &has = block.core.features;
    if (has.isVersion8R)
        return architect | (isRealTimeWithAArch64(has) ? version84 : version8) << 12 | ofRealTimeCores;
    return architect | (has.debug.level + 3) << 12 | debugUnit;
};

// Whether the core has the register that tells which levels only use AArch32, and how real-time cores protect their memory.
bool describesAArch32(const Block &block, unsigned) { return !block.core.features.hasAArch64 || block.core.features.isVersion8R; }
constexpr auto aarch32Features = [](Block &block, const qx::RegisterAccess &access) -> std::uint64_t {
    const CoreFeatures &has = block.core.features;
    if (!has.isVersion8R)
        return has.hasEL3 << 12 | has.hasEL2 << 8;
    if (isRealTimeWithAArch64(has)) {
        const std::uint64_t memory = identification<7>(block, access);
        return (memory >> 48 & 0xF) | (memory >> 52 & 0xF) << 16;
    }
    return (identification<1, 4>(block, access) & 0xF) | 0x40 | has.hasEL2 << 8;
};

constexpr auto capabilities = [](Block &block, const qx::RegisterAccess &) -> std::uint64_t {
    const CoreFeatures &has = block.core.features;
    return (has.debug.samplesProgramCounter() ? 3 : 0) | block.debug.options.isOverPowerDown << 4 | has.debug.hasAuxiliaryControl << 24;
};

// On cores without AArch64, only the fields for floating point, vectors and the interrupt controller aren't zero.
constexpr auto processorFeatures = [](Block &block, const qx::RegisterAccess &access) -> std::uint64_t {
    constexpr std::uint64_t errorRecords = 15u << 28, realms = std::uint64_t{15} << 52, absent = 15;
    const CoreFeatures &has = block.core.features;
    if (!has.hasAArch64)
        return (has.hasFloatingPoint() ? 0 : absent << 16) | (has.advancedSimdVersion ? 0 : absent << 20) | (block.core.interruptInterface ? 1 << 24 : 0);
    return identification<4>(block, access) & ~(realms | (has.debug.hidesErrorRecords ? errorRecords : 0));
};

constexpr auto debugFeatures = [](Block &block, const qx::RegisterAccess &) -> std::uint64_t {
    const CoreFeatures &has = block.core.features;
    const TraceUnitSlot *const trace = block.core.find<TraceUnitSlot>();
    const std::uint64_t monitors = has.pmuVersion == 0 ? 0 : has.pmuVersion <= 3 ? 1 : std::min(has.pmuVersion, 7u), filtersTrace = std::uint64_t{1} << 40;
    return (trace && trace->hasRegisters()) << 4 | monitors << 8 | std::uint64_t{has.breakpointCount - 1} << 12 | std::uint64_t{has.watchpointCount - 1} << 20
           | std::uint64_t{std::max(has.contextBreakpointCount, 1u) - 1} << 28 | (has.hasSelfHostedTraceExtension ? filtersTrace : 0);
};

constexpr auto samplingFormat = [](Block &block, const qx::RegisterAccess &) -> std::uint64_t { return samples(block, 0) ? 2 : 0; };

// A debugger of the host only changes the register; a write on the bus sends the word to the program.
constexpr auto receive = [](Block &block, std::uint64_t value, const qx::RegisterAccess &access) {
    access.isDebugger ? block.debug.setReceived(value) : set<&Debug::giveWord>(block, value, access);
};

// Sets or clears the OS lock at once. When software on the core does that by its system register OSLAR_EL1, it can take effect later.
constexpr auto setOsLock = [](Block &block, std::uint64_t value, const qx::RegisterAccess &access) { set<&Debug::lock>(block, value & 1, access); };

constexpr std::uint32_t osLockAccess = 0x300;

constexpr qx::FrameRow<Block> rows[] = {
    {0x020, "EDESR", get<&Debug::getEDESR>, set<&Debug::clearEDESR>, {.merging = Merging::Zero, .isOpen = isReachable}},
    {0x024, "EDECR", get<&Debug::getEDECR>, set<&Debug::setEDECR>},
    {0x030, "EDWAR", get<&Debug::getEDWAR>, nullptr, {.bytes = 8, .isOpen = isOpen}},
    {0x080, "DBGDTRRX_EL0", get<&Debug::received>, receive, {.isOpen = isOpen}},
    {0x084, "EDITR", nullptr, set<&Debug::writeEDITR>, {.isOpen = isOpen}},
    {0x088, "EDSCR", get<&Debug::getEDSCR>, set<&Debug::setEDSCR>, {.isOpen = isOpen}},
    {0x08C, "DBGDTRTX_EL0", get<&Block::takeSentWord>, set<&Debug::setSent>, {.isOpen = isOpen}},
    {0x090, "EDRCR", nullptr, set<&Debug::writeEDRCR>, {.merging = Merging::Zero, .isOpen = isOpen}},
    {0x094, "EDACR", get<&Debug::auxiliaryControl>, set<&Debug::auxiliaryControl>, {.exists = hasAuxiliaryControl, .isOpen = isOpen}},
    {0x098, "EDECCR", get<&Debug::getEDECCR>, set<&Debug::setEDECCR>, {.isOpen = isOpen}},
    {0x0A0, "EDPCSRlo", get<&Block::sample>, nullptr, {.exists = samples, .isOpen = isOpen}},
    {0x0A4, "EDCIDSR", get<&Block::sampledContext>, nullptr, {.exists = samples, .isOpen = isOpen}},
    {0x0A8, "EDVIDSR", get<&Block::sampledMachine>, nullptr, {.exists = samples, .isOpen = isOpen}},
    {0x0AC, "EDPCSRhi", get<&Block::sampledHigh>, nullptr, {.exists = samples, .isOpen = isOpen}},
    {osLockAccess, "OSLAR_EL1", nullptr, setOsLock, {.merging = Merging::Zero, .isOpen = mayLock}},
    {0x310, "EDPRCR", get<&Block::readPowerControl>, set<&Block::writePowerControl>},
    {0x314, "EDPRSR", get<&Block::readStatus>, nullptr},
    {0x400, "DBGBVR#_EL1", get<&Debug::getDBGBVR>, set<&Debug::setDBGBVR>, {.count = 16, .bytes = 8, .stride = 16, .exists = hasBreakpoint, .isOpen = isPointOpen}},
    {0x408, "DBGBCR#_EL1", get<&Debug::getDBGBCR>, set<&Debug::setDBGBCR>, {.count = 16, .stride = 16, .exists = hasBreakpoint, .isOpen = isPointOpen}},
    {0x800, "DBGWVR#_EL1", get<&Debug::getDBGWVR>, set<&Debug::setDBGWVR>, {.count = 16, .bytes = 8, .stride = 16, .exists = hasWatchpoint, .isOpen = isPointOpen}},
    {0x808, "DBGWCR#_EL1", get<&Debug::getDBGWCR>, set<&Debug::setDBGWCR>, {.count = 16, .stride = 16, .exists = hasWatchpoint, .isOpen = isPointOpen}},
    {0xD00, "MIDR_EL1", identification<0>, nullptr},
    {0xD20, "EDPFR", processorFeatures, nullptr, {.bytes = 8}},
    {0xD28, "EDDFR", debugFeatures, nullptr, {.bytes = 8}},
    {0xD30, "ID_AA64ISAR0_EL1", identification<6>, nullptr, {.bytes = 8}},
    {0xD38, "ID_AA64MMFR0_EL1", identification<7>, nullptr, {.bytes = 8}},
    {0xD60, "EDAA32PFR", aarch32Features, nullptr, {.exists = describesAArch32}},
    {0xFA0, "DBGCLAIMSET_EL1", get<&Debug::getClaimSet>, set<&Debug::setClaimTags>, {.merging = Merging::Zero, .isOpen = isOpen}},
    {0xFA4, "DBGCLAIMCLR_EL1", get<&Debug::getClaimClear>, set<&Debug::clearClaimTags>, {.merging = Merging::Zero, .isOpen = isOpen}},
    {0xFA8, "EDDEVAFF", affinity, nullptr, {.bytes = 8}},
    {0xFB0, "EDLAR", nullptr, qx::set<&SoftwareLock::writeKey>, {.merging = Merging::Zero}},
    {0xFB4, "EDLSR", get<&SoftwareLock::readStatus>, nullptr},
    {0xFB8, "DBGAUTHSTATUS_EL1", get<&Debug::getAuthenticationStatus>, nullptr},
    {0xFBC, "EDDEVARCH", architecture, nullptr},
    {0xFC4, "EDDEVID1", samplingFormat, nullptr},
    {0xFC8, "EDDEVID", capabilities, nullptr},
    {0xFCC, "EDDEVTYPE", constant<0x15>, nullptr},
    {0xFD0, "EDPIDR#", peripheralByte, nullptr, {.count = 4, .first = 4}},
    {0xFE0, "EDPIDR#", peripheralByte, nullptr, {.count = 4}},
    {0xFF0, "EDCIDR#", componentByte, nullptr, {.count = 4}},
};

}

DebugRegisterBlock::DebugRegisterBlock(CoreStateRuvel &core, SysCoproc &systemRegisters, std::uint64_t peripheralId, bool hasSoftwareLock)
    : debug(*core.debugBackend)
    , core(core)
    , systemRegisters(systemRegisters)
    , peripheralId(peripheralId)
    , lock(hasSoftwareLock)
    , frame(*this, rows, this)
{
}

void DebugRegisterBlock::onAccess(const qx::FrameEvent &event)
{
    // Debuggers can lack permission, or the operating system has locked its registers. Then it is also an error to read one that can only be written.
    const bool isLocked = event.offset == osLockAccess ? !debug.isReachable() : !debug.isUnlocked() && event.offset != SoftwareLock::accessOffset;
    const bool isClosed = ::isClosed<Block>(*this, rows, event) || (event.refusal == qx::FrameRefusal::WriteOnly && isLocked);
    metClosedRegister |= isClosed;
    if (isClosed && !isLocked && lock.isOpenTo(event.access))
        debug.noteRefusedAccess(Debug::Unit::Points);
    if (auto &source = event.isWrite ? debug.mappedWrites : debug.mappedReads; source.isActive())
        source.fire(event.offset, event.access.security != 0, event.access.requester == ExternalDebugger,
                    static_cast<std::uint32_t>(event.value), isClosed, core.coreNumber, event.reg ? event.reg->name().c_str() : "unknown");
}

// Called after an access. False if it met a register that is closed now.
bool DebugRegisterBlock::wasOpen()
{
    return !std::exchange(metClosedRegister, false);
}

void DebugRegisterBlock::serialize(cp::SerializationInterface &serializer)
{
    serializer.field("edlar", &lock.key);
    serializer.field("edpcsrhi", &sampledHigh);
    serializer.field("edcidsr", &sampledContext);
    serializer.field("edvidsr", &sampledMachine);
}

// While it lives, the debug logic shows its registers as whoever makes the access sees them: a write on the bus that waits for a
// synchronization isn't visible to software yet, nor the other way round. Debuggers of the host see what software does.
class DebugRegisterBlock::Viewer {
public:
    Viewer(V8DebugBackend &debug, const Access &access)
        : debug(debug)
    {
        using enum V8DebugBackend::View;
        debug.view = access.isDebugger ? Software : debug.options.hasViewOfEachState && access.security ? NonSecureBus : Bus;
    }
    ~Viewer() { debug.view = V8DebugBackend::View::Software; }

private:
    V8DebugBackend &debug;
};

bool DebugRegisterBlock::read(std::uint32_t offset, unsigned bytes, std::uint64_t &value, const Access &access)
{
    const Viewer viewer(debug, access);
    warnDuringReset(false, offset);
    const bool isAccepted = warnIfTooWide(frame.read(offset, bytes, value, access)) && wasOpen();
    if (!isAccepted)
        value = refusedRead(offset);
    return isAccepted;
}

bool DebugRegisterBlock::write(std::uint32_t offset, unsigned bytes, std::uint64_t value, const Access &access)
{
    const Viewer viewer(debug, access);
    warnDuringReset(true, offset);
    return warnIfTooWide(frame.write(offset, bytes, value, access)) && wasOpen();
}

void DebugRegisterBlock::warnDuringReset(bool isWrite, std::uint32_t offset) const
{
    if (core.anyResetAsserted())
        warn(core, UnpredictableWarning::DebugAccessDuringReset, isWrite, offset);
}

// Warns of an access that is too wide.
bool DebugRegisterBlock::warnIfTooWide(bool isAccepted) const
{
    if (!isAccepted)
        warn(core, UnpredictableWarning::UnsupportedRegisterAccess);
    return isAccepted;
}

std::uint64_t DebugRegisterBlock::readSystemRegister(std::uint32_t key) const
{
    std::uint64_t value = 0;
    if (RuvelSystemRegister *const reg = systemRegisters.findRuvelRegister(key))
        reg->debugRead(core, value, key);
    return value;
}

std::uint64_t DebugRegisterBlock::sample(const Access &access)
{
    constexpr std::uint32_t notAllowed = ~0u;
    if (!debug.maySampleProgramCounter()) {
        if (!onlyLooks(access))
            sampledHigh = sampledContext = sampledMachine = 0;
        return notAllowed;
    }
    if (!onlyLooks(access))
        sampleState();
    return static_cast<std::uint32_t>(core.getCurrentPC());
}

void DebugRegisterBlock::sampleState()
{
    constexpr std::uint32_t ofEL1 = 1, ofEL2 = 2;
    const std::uint32_t isNonSecure = core.nonSecure ? 1u << 31 : 0, level = core.exceptionLevel;
    sampledHigh = static_cast<std::uint32_t>(core.getCurrentPC() >> 32);
    sampledContext = core.mmu->readContextId(ofEL1);
    if (debug.choosesExtendedSamples()) {
        sampledHigh = isNonSecure | level << 29 | (sampledHigh & 0xFFFFFF);
        sampledMachine = core.mmu->readContextId(ofEL2);
        return;
    }
    const std::uint32_t machine = core.isBelowEnabledEL2() ? core.mmu->getVirtualisation().getVmid() : 0;
    sampledMachine = isNonSecure | (level == 2) << 30 | (level == 3) << 29 | core.isAArch64State() << 28 | machine;
}
