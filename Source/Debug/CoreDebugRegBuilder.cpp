#include "Debug/CoreDebugRegBuilder.h"

#include "Core/Component/Core.h"
#include "Core/Debug/V8DebugBackend.h"
#include "Core/StateM/CoreStateM.h"
#include "Core/StateM/DebugUnitM.h"
#include "Core/StateM/SystemControlSpace.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Core/StateRuvel/Transactions.h"
#include "Core/SystemRegisters/SysCoproc.h"
#include "Debug/CoreOski.h"
#include "Debug/DebugAccess.h"
#include "Debug/External/DebugWindow.h"
#include "Debug/PeripheralView.h"
#include "Debug/RegisterWatch.h"
#include "Features/CoreCacheConfiguration.h"
#include "Features/CoreFeatures.h"
#include "Memory/CoreDebugMemoryInterface.h"
#include "Memory/MemoryInterface.h"
#include "Memory/VMSA/MaintenanceOperations.h"
#include "Memory/VMSA/MemoryVMSAInterface.h"

#include <algorithm>
#include <cstring>
#include <tuple>

using namespace zorvane;

namespace {

using State = CoreStateRuvel;
using Field = kq::OskiBase::RegisterField;

const Field cpsrFields[] = {
    {"N", "Negative condition code flag", 31, 1, ""},
    {"Z", "Zero condition code flag", 30, 1, ""},
    {"C", "Carry condition code flag", 29, 1, ""},
    {"V", "Overflow condition code flag", 28, 1, ""},
    {"SS", "Single step", 21, 1, ""},
    {"IL", "Illegal state flag", 20, 1, ""},
    {"D", "Debug event disable bit", 9, 1, ""},
    {"A", "Async abort disable bit", 8, 1, ""},
    {"I", "IRQ disable bit", 7, 1, ""},
    {"F", "FIQ disable bit", 6, 1, ""},
};

const Field spsrFields[] = {
    {"N", "Negative condition code flag", 31, 1, ""},
    {"Z", "Zero condition code flag", 30, 1, ""},
    {"C", "Carry condition code flag", 29, 1, ""},
    {"V", "Overflow condition code flag", 28, 1, ""},
    {"Q", "AArch32 Cumulative saturation flag", 27, 1, ""},
    {"J", "AArch32 Pomeru execution state flag", 24, 1, ""},
    {"SS", "Single step", 21, 1, ""},
    {"IL", "Illegal state flag", 20, 1, ""},
    {"GE", "AArch32 GE to flags for SIMD", 16, 4, ""},
    {"IT", "AArch32 If-Then execution state", 10, 6, ""},
    {"D/E", "Debug event disable bit / AArch32 Endianness bit", 9, 1, ""},
    {"A", "Async abort disable flag", 8, 1, ""},
    {"I", "IRQ disable flag", 7, 1, ""},
    {"F", "FIQ disable flag", 6, 1, ""},
    {"T", "Kesto execution state flag (32)", 5, 1, ""},
};

const Field fpcrFields[] = {
    {"FIZ", "v8.7 FIZ", 0, 1, ""},
    {"AH", "v8.7 AH", 1, 1, ""},
    {"NEP", "v8.7 NEP", 2, 1, ""},
    {"IOE", "Invalid Operation exception enable", 8, 1, ""},
    {"DZE", "Division by Zero exception enable", 9, 1, ""},
    {"OFE", "Overflow exception enable", 10, 1, ""},
    {"UFE", "Underflow exception enable", 11, 1, ""},
    {"IXE", "Inexact exception enable", 12, 1, ""},
    {"IDE", "Input subnormal exception enable", 15, 1, ""},
    {"STRIDE", "Stride", 20, 2, ""},
    {"RMODE", "Rounding mode", 22, 2, ""},
    {"FZ", "Flush-to-zero", 24, 1, ""},
    {"DN", "Default NaN", 25, 1, ""},
    {"AHP", "Alternative half precision flag", 26, 1, ""},
};

const Field fpsrFields[] = {
    {"IOC", "Invalid Operation cumulative", 0, 1, ""},
    {"DZC", "Division by Zero cumulative", 1, 1, ""},
    {"OFC", "Overflow cumulative", 2, 1, ""},
    {"UFC", "Underflow cumulative", 3, 1, ""},
    {"IXC", "Inexact cumulative", 4, 1, ""},
    {"IDC", "Input Subnormal cumulative flag", 7, 1, ""},
    {"QC", "Saturate cumulative", 27, 1, ""},
    {"AArch32 V", "Unordered (AArch32)", 28, 1, ""},
    {"AArch32 C", "Equal, greater than or unordered (AArch32)", 29, 1, ""},
    {"AArch32 Z", "Equal (AArch32)", 30, 1, ""},
    {"AArch32 N", "Less than (AArch32)", 31, 1, ""},
};

// Registers of the floating-point unit, by the numbers that debuggers have for them.
enum FpRegister : std::uint32_t { S0 = 0, D0 = 37, V0 = 102, Fpcr = 134, Fpsr = 135 };

// A quarter of them for each place that an exception can come from, in the order of the vector table.
constexpr struct {
    const char *name, *before, *behind;
} vectors[] = {
    {"_CURRENT_SP0_SYNC", "Synchronous exception within ", " with SP_EL0"},
    {"_CURRENT_SP0_IRQ", "IRQ within ", " with SP_EL0"},
    {"_CURRENT_SP0_FIQ", "FIQ within ", " with SP_EL0"},
    {"_CURRENT_SP0_ABORT", "Abort within ", " with SP_EL0"},
    {"_CURRENT_SPx_SYNC", "Synchronous exception within ", " with SP_ELx"},
    {"_CURRENT_SPx_IRQ", "IRQ within ", " with SP_ELx"},
    {"_CURRENT_SPx_FIQ", "FIQ within ", " with SP_ELx"},
    {"_CURRENT_SPx_ABORT", "Abort within ", " with SP_ELx"},
    {"_LOWER_64_SYNC", "Synchronous to ", " from Lower AArch64"},
    {"_LOWER_64_IRQ", "IRQ to ", " from Lower AArch64"},
    {"_LOWER_64_FIQ", "FIQ to ", " from Lower AArch64"},
    {"_LOWER_64_ABORT", "Abort to ", " from Lower AArch64"},
    {"_LOWER_32_SYNC", "Synchronous to ", " from Lower AArch32"},
    {"_LOWER_32_IRQ", "IRQ to ", " from Lower AArch32"},
    {"_LOWER_32_FIQ", "FIQ to ", " from Lower AArch32"},
    {"_LOWER_32_ABORT", "Abort to ", " from Lower AArch32"},
};

// System registers that debuggers show together, by what they are for. The first group has all others.
constexpr const char *systemGroups[] = {
    "AArch64 System", "AArch64 Cache Ops", "AArch64 TLB Ops", "AArch64 PERF", "AArch64 Prof", "AArch64 RAS regs", "AArch64 Mesko", "AArch64 BRB regs",
};
enum SystemGroup : std::uint32_t { Others, CacheOps, TlbOps, Performance, Profiling, Errors, Cluster, BranchRecords };

SystemGroup groupOf(const SysRegEncoding &e, const std::string &name)
{
    if (e.op0 == 1)
        return e.crn == 8 || e.crn == 9 ? TlbOps : CacheOps;
    if (e.op0 == 2)
        return e.op1 == 1 ? BranchRecords : Others;
    const bool isDeferredError = e.crn == 12 && e.crm == 1 && e.op2 == 1;
    if (name.starts_with("ER") || name == "VSESR_EL2" || isDeferredError)
        return Errors;
    if (e.crn == 9)
        return e.crm >= 12 ? Performance : Profiling;
    return e.crn == 14 && e.crm >= 8 ? Performance : name.starts_with("CLUSTER") ? Cluster : Others;
}

// What the simulation knows of a core beside its architecture. The identifier is the place in the table.
struct PseudoRegister {
    const char *name;
    std::uint32_t width;
    OskiAccess access;
    const char *description;
    std::uint64_t (*read)(Core &);
    void (*write)(Core &, std::uint64_t);
};

const PseudoRegister internalState[] = {
    {"SEV_STATE", 1, OskiAccess::ReadWrite, "SEV/WFE event state", [](Core &core) -> std::uint64_t { return core.getState().eventRegister; },
     [](Core &core, std::uint64_t value) { value & 1 ? core.getState().sendEvent(EventSource::Unspecified) : core.getState().clearEventRegister(); }},
    {"WFI_WAKEUP", 1, OskiAccess::ReadWrite, "WFI state", [](Core &core) -> std::uint64_t { return core.getState().wfiWakePending; },
     [](Core &core, std::uint64_t value) { core.getState().wfiWakePending = value & 1; }},
    {"WAKE_WFI_NOW", 1, OskiAccess::WriteOnly, "Command to wake the core from WFI state", nullptr,
     [](Core &core, std::uint64_t) { core.getState().signalWfiWakeup(0); }},
    {"FORCE_ISB", 1, OskiAccess::WriteOnly, "Any write executes an Instruction Synchronization Barrier.", nullptr,
     [](Core &core, std::uint64_t) { core.getState().instructionSynchronizationBarrier(); }},
    {"VAL_PA_SIZE", 8, OskiAccess::ReadOnly, "Get the PA size of the core.",
     [](Core &core) -> std::uint64_t { return core.getMemory().memorySpaces().back()->getAddressBits(); }, nullptr},
};

// The same, of cores with exception levels. Which register width and security state the highest level has is decided at reset.
struct LevelRegister {
    PseudoRegister reg;
    bool (*exists)(const CoreFeatures &);
    Field field{};
};

void invalidateTlbs(Core &core)
{
    for (const TlbiOperation::Target target : {TlbiOperation::El1AllVmids, TlbiOperation::El2, TlbiOperation::El3})
        for (const bool nonSecure : {false, true})
            core.getMemory().getVMSAInterface()->maintainTlb({"all", 0, 0, 0, TlbiOperation::Local, target, false, false, false, false}, 0, nonSecure, false);
}

const Field registerWidth{"RW", "Register Width", 0, 1, "AArch32,AArch64"}, securityState{"NS", "Secure or Nonsecure state", 0, 1, "SECURE,NON_SECURE"};
constexpr const char *configuredState = "Secure or Nonsecure state";
bool startsInEL2(const CoreFeatures &features) { return features.hasEL2 && !features.hasEL3; }
bool hasTransactions(const CoreFeatures &features) { return features.tmeImplementationType != 0; }
bool startsInEL1(const CoreFeatures &features) { return !features.hasEL2 && !features.hasEL3; }
std::uint64_t startsNonSecure(Core &core) { return core.getRuvelState().startsNonSecure(); }

const LevelRegister levelState[] = {
    {{"ANY_RESET", 1, OskiAccess::ReadOnly, "Any of the core's reset signals have been asserted.  They core may not yet have entered reset state.",
      [](Core &core) -> std::uint64_t { return core.getRuvelState().anyResetAsserted(); }, nullptr},
     [](const CoreFeatures &) { return true; }},
    {{"DCACHE_CLEAN_AND_INVALIDATE_ALL", 1, OskiAccess::WriteOnly, "Clean and invalidate all data caches attached to this processing element", nullptr,
      [](Core &core, std::uint64_t) {
          core.getMemory().getVMSAInterface()->maintainCaches({CacheOperation::Data, CacheOperation::CleanInvalidate, CacheOperation::All}, 0);
      }},
     [](const CoreFeatures &) { return true; }},
    {{"INVALIDATE_TLB", 1, OskiAccess::WriteOnly, "Invalidate all TLBs", nullptr, [](Core &core, std::uint64_t) { invalidateTlbs(core); }},
     [](const CoreFeatures &) { return true; }},
    {{"EL3_REGISTER_WIDTH", 1, OskiAccess::ReadOnly, "Register width of EL3", [](Core &core) -> std::uint64_t { return core.getRuvelState().isEL3AArch64(); }, nullptr},
     [](const CoreFeatures &features) { return features.hasEL3; }, registerWidth},
    {{"EL2_REGISTER_WIDTH", 1, OskiAccess::ReadOnly, "Register width of EL2", [](Core &core) -> std::uint64_t { return core.getRuvelState().isEL2AArch64(); }, nullptr},
     startsInEL2, registerWidth},
    {{"EL2_NONSECURE_CONFIGURATION", 1, OskiAccess::ReadOnly, configuredState, startsNonSecure, nullptr}, startsInEL2, securityState},
    {{"EL1_REGISTER_WIDTH", 1, OskiAccess::ReadOnly, "Register width of EL1", [](Core &core) -> std::uint64_t { return core.getRuvelState().isEL1AArch64(); }, nullptr},
     startsInEL1, registerWidth},
    {{"EL1_NONSECURE_CONFIGURATION", 1, OskiAccess::ReadOnly, configuredState, startsNonSecure, nullptr}, startsInEL1, securityState},
    {{"TME_FORCE_TX_FAIL", 64, OskiAccess::WriteOnly, "Force an active TME transaction to fail with the written status code.", nullptr,
      [](Core &core, std::uint64_t cause) {
          if (cause && core.getState().transactionDepth)
              core.getRuvelState().transactions->fail(cause, "Forced failure via Oski");
      }},
     hasTransactions},
    {{"TME_FORCE_TX_DEPTH", 8, OskiAccess::WriteOnly, "Force an active TME transaction to switch to written depth.", nullptr,
      [](Core &core, std::uint64_t depth) {
          if (const auto level = static_cast<std::uint8_t>(depth); level && core.getState().transactionDepth)
              core.getRuvelState().transactions->setDepth(level);
      }},
     hasTransactions},
    {{"TME_TX_DEPTH", 8, OskiAccess::ReadOnly, "Reads the current TME transactional depth.",
      [](Core &core) -> std::uint64_t { return core.getState().transactionDepth; }, nullptr},
     hasTransactions},
};

template <std::uint32_t level>
void addSyncUser(Core &core, std::uint64_t) { core.getState().syncLevel.addUser(level); }
template <std::uint32_t level>
void removeSyncUser(Core &core, std::uint64_t) { core.getState().syncLevel.removeUser(level); }
template <std::uint32_t level>
std::uint64_t syncUsers(Core &core) { return core.getState().syncLevel.getUsers()[level]; }

const PseudoRegister simulation[] = {
    {"memoryBptPC", 64, OskiAccess::ReadOnly, "read-only: last memory breakpoint hit PC",
     [](Core &core) { return core.getDebugger().lastWatchedAccess().pc; }, nullptr},
    {"memoryBptAccessVA", 64, OskiAccess::ReadOnly, "read-only: last memory breakpoint hit access virtual address",
     [](Core &core) { return core.getDebugger().lastWatchedAccess().address; }, nullptr},
    {"memoryBptAccessSize", 32, OskiAccess::ReadOnly, "read-only: last memory breakpoint hit access size in bytes",
     [](Core &core) -> std::uint64_t { return core.getDebugger().lastWatchedAccess().size; }, nullptr},
    {"memoryBptAccessRW", 32, OskiAccess::ReadOnly, "read-only: last memory breakpoint hit access type (1=read, 2=write, 3=rw, 0=none)",
     [](Core &core) -> std::uint64_t { return core.getDebugger().lastWatchedAccess().accesses; }, nullptr},
    {"coreRunState", 32, OskiAccess::ReadOnly,
     "read-only: core run state (0=Unknown, 1=running, 2=halted, 3=Standby WFE, 4=Standby WFI, 5=In Reset, 6=Dormant, 7=Shutdown, 8=Wait "
     "DSB/ISB)",
     [](Core &core) { return static_cast<std::uint64_t>(core.getState().getRunState()); }, nullptr},
    {"icount", 64, OskiAccess::ReadOnly, "read-only: instruction counter", [](Core &core) { return core.getInstructionCount(); }, nullptr},
    {"syncLevelSyncStateRegister", 32, OskiAccess::WriteOnly, "write-only: register a new user for syncLevel SL_SYNC_STATE", nullptr, addSyncUser<SyncLevel::ExactState>},
    {"syncLevelSyncStateUnregister", 32, OskiAccess::WriteOnly, "write-only: unregister a new user for syncLevel SL_SYNC_STATE", nullptr,
     removeSyncUser<SyncLevel::ExactState>},
    {"syncLevelPostInsnIORegister", 32, OskiAccess::WriteOnly, "write-only: register a new user for syncLevel SL_POST_INSN_IO", nullptr, addSyncUser<SyncLevel::EachAccess>},
    {"syncLevelPostInsnIOUnregister", 32, OskiAccess::WriteOnly, "write-only: unregister a new user for syncLevel SL_POST_INSN_IO", nullptr,
     removeSyncUser<SyncLevel::EachAccess>},
    {"syncLevelPostInsnAllRegister", 32, OskiAccess::WriteOnly, "write-only: register a new user for syncLevel SL_POST_INSN_ALL", nullptr,
     addSyncUser<SyncLevel::EachInstruction>},
    {"syncLevelPostInsnAllUnregister", 32, OskiAccess::WriteOnly, "write-only: unregister a new user for syncLevel SL_POST_INSN_ALL", nullptr,
     removeSyncUser<SyncLevel::EachInstruction>},
    {"syncLevel", 32, OskiAccess::ReadOnly, "read-only: current syncLevel (0-3)", [](Core &core) -> std::uint64_t { return core.getState().syncLevel.get(); }, nullptr},
    {"syncLevelSyncStateCount", 32, OskiAccess::ReadOnly, "current number of users for SL_SYNC_STATE (treat as read-only)", syncUsers<SyncLevel::ExactState>, nullptr},
    {"syncLevelPostInsnIOCount", 32, OskiAccess::ReadOnly, "current number of users for SL_POST_INSN_IO (treat as read-only)", syncUsers<SyncLevel::EachAccess>, nullptr},
    {"syncLevelPostInsnAllCount", 32, OskiAccess::ReadOnly, "current number of users for SL_POST_INSN_ALL (treat as read-only)", syncUsers<SyncLevel::EachInstruction>,
     nullptr},
    {"minSyncLevel", 32, OskiAccess::ReadWrite, "minimum syncLevel", [](Core &core) -> std::uint64_t { return core.getState().syncLevel.getMinimum(); },
     [](Core &core, std::uint64_t value) { core.getState().syncLevel.setMinimum(static_cast<std::uint32_t>(std::min<std::uint64_t>(value, SyncLevel::Count))); }},
};

kq::OskiBase::RegisterFunctions functionsOf(Core &core, std::span<const PseudoRegister> table)
{
    return {
        .read = [&core, table](std::uint32_t id, std::uint64_t *words) { return *words = table[id].read(core), OskiStatusOk; },
        .write = [&core, table](std::uint32_t id, const std::uint64_t *words) { return table[id].write(core, *words), OskiStatusOk; },
    };
}

} // namespace

void CoreDebugRegBuilder::beginGroup(const char *name, Functions newFunctions)
{
    group = name;
    functions = std::make_shared<const Functions>(std::move(newFunctions));
}

std::uint32_t CoreDebugRegBuilder::addRegister(const std::string &name, std::uint32_t id, std::uint32_t width, const std::string &description,
                                               Access access, std::uint32_t debugNumber)
{
    return target.AddRegister({
        .name = name,
        .description = description,
        .groups = group,
        .id = id,
        .width = width,
        .access = access,
        .debugNumber = debugNumber,
        .functions = functions,
    });
}

void CoreDebugRegBuilder::addNumberedRegisters(const std::string &prefix, std::uint32_t firstId, std::uint32_t count, std::uint32_t width,
                                               std::uint32_t firstDebugNumber)
{
    for (std::uint32_t n = 0; n < count; ++n) {
        const std::string name = prefix + std::to_string(n);
        addRegister(name, firstId + n, width, name, Access::ReadWrite, firstDebugNumber == oskiNone ? oskiNone : firstDebugNumber + n);
    }
}

void CoreDebugRegBuilder::buildModelRegisterList()
{
    if (core.getState().asCoreStateRuvel()) {
        target.getRegisterWatch().attach(core.getSystemRegisters());
        const bool hasAArch64 = core.getState().features.profile == CoreFeatures::SixtyFourBitProfile && core.getState().features.hasAArch64;
        if (hasAArch64)
            buildAArch64CoreGroup();
        buildVectorsGroup();
        if (hasAArch64) {
            buildAArch64AdvSimdGroup();
            buildAArch64SystemRegisters();
        }
        buildAArch32Groups();
        if (const auto *const debug = core.getRuvelState().find<V8DebugBackend>()) {
            buildDebugBusGroup("CTI", debug->windows.crossTriggers);
            buildDebugBusGroup("External Debug", debug->windows.debug);
        }
        buildPeripheralGroups();
    } else {
        buildMProfileGroup();
        buildPrivateBusGroups();
        buildMProfileVectors();
    }
    buildExtendedFeaturesGroup();
    buildInternalStateGroup();
    buildSimulationGroup();
    buildPseudoRegisters();
}

// --- Registers of the architecture. Their numbers in debug information are those of the 64-bit instruction set.

std::uint32_t CoreDebugRegBuilder::addStatusRegister(const std::string &name, std::uint32_t id)
{
    const bool isCurrent = id == State::IndexPstate;
    const std::uint32_t number = addRegister(name, id, 64, isCurrent ? "Current Program Status Register" : "Saved Program Status Register");
    addStatusFields(number, isCurrent ? std::span<const Field>(cpsrFields) : spsrFields);
    return number;
}

void CoreDebugRegBuilder::addStatusFields(std::uint32_t reg, std::span<const Field> fields)
{
    for (const Field &field : fields)
        target.AddRegisterField(reg, field);
    target.AddRegisterField(reg, {
        "MODE", "Processor Mode", 0, 5,
        "EL0_SP0,Invalid_0x1,Invalid_0x2,Invalid_0x3,EL1_SP0,EL1_SP1,Invalid_0x6,Invalid_0x7,EL2_SP0,EL2_SP2,Invalid_0xa,Invalid_0xb,EL3_SP0,"
        "EL3_SP3,Invalid_0xe,Invalid_0xf,User,FIQ,IRQ,Supervisor,Invalid_0x14,Invalid_0x15,Monitor,Abort,Invalid_0x18,Invalid_0x19,Hyp,"
        "Undefined,Invalid_0x1c,Invalid_0x1d,Invalid_0x1e,System",
    });
}

void CoreDebugRegBuilder::beginCoreGroup(const char *name)
{
    beginGroup(name, {
        .read = [&core = core](std::uint32_t id, std::uint64_t *words) { return *words = core.getState().readRegisterByIndex(id), OskiStatusOk; },
        .write = [&core = core](std::uint32_t id, const std::uint64_t *words) {
            core.getState().writeRegisterByIndex(id, *words);
            // Translated code looks again where the core is.
            core.getState().runFlags |= RunFlag::LookOnce;
            return OskiStatusOk;
        },
    });
}

void CoreDebugRegBuilder::buildMProfileGroup()
{
    constexpr std::uint32_t sp = 13, lr = 14, pcNumber = 15;
    beginCoreGroup("Core");
    addNumberedRegisters("R", 0, sp, 32, 0);
    addRegister("R13", sp, 32, "Stack pointer in use", Access::ReadWrite, sp);
    addRegister("R14", lr, 32, "Link register", Access::ReadWrite, lr);
    target.setPcRegister(addRegister("R15", CoreStateM::IndexPc, 32, "Program counter", Access::ReadWrite, pcNumber));
    addRegister("XPSR", CoreStateM::IndexXpsr, 32, "Program status");
    const CoreFeatures &features = core.getState().features;
    const auto addBanked = [&](std::uint32_t offset, const std::string &suffix) {
        const auto add = [&](const char *name, std::uint32_t index, std::uint32_t bits, const char *description) {
            addRegister(name + suffix, index + offset, bits, description);
        };
        add("MSP", CoreStateM::IndexMsp, 32, "Main stack pointer");
        add("PSP", CoreStateM::IndexPsp, 32, "Process stack pointer");
        if (features.hasStackLimits()) {
            add("MSPLIM", CoreStateM::IndexMspLimit, 32, "Limit of the main stack pointer");
            add("PSPLIM", CoreStateM::IndexPspLimit, 32, "Limit of the process stack pointer");
        }
        add("PRIMASK", CoreStateM::IndexPrimask, 1, "Masks all exceptions with a configurable priority");
        add("BASEPRI", CoreStateM::IndexBasepri, 8, "Masks exceptions from this priority on");
        add("FAULTMASK", CoreStateM::IndexFaultmask, 1, "Masks all exceptions but NMI");
        add("CONTROL", CoreStateM::IndexControl, 4, "Privilege and stack of Thread mode, use of the floating-point unit");
    };
    addBanked(0, "");
    if (features.hasSecurityExtension)
        addBanked(CoreStateM::IndexOfNonSecure, "_NS");
    if (!features.hasFloatingPoint())
        return;
    addNumberedRegisters("S", CoreStateM::IndexS0, 32, 32);
    addRegister("FPSCR", CoreStateM::IndexFpscr, 32, "Floating-point status and control");
}

// What an M-profile core has in memory, by the offsets from the base of that. Registers that each security state has for itself
// are there twice.
void CoreDebugRegBuilder::buildPrivateBusGroups()
{
    using Space = SystemControlSpace;
    const auto &state = static_cast<const CoreStateM &>(core.getState());
    Space &space = *state.controlSpace;
    const Functions inSpace{
        .read = [&space](std::uint32_t id, std::uint64_t *words) {
            std::uint32_t value = 0;
            space.read(id, 4, value, Space::Source::Debugger, msecurity::Secure);
            *words = value;
            return OskiStatusOk;
        },
        .write = [&space](std::uint32_t id, const std::uint64_t *words) {
            space.write(id, 4, static_cast<std::uint32_t>(*words), Space::Source::Debugger, msecurity::Secure);
            return OskiStatusOk;
        },
    };
    space.forEachRegister([&](const char *name, const qx::FrameRegister &reg) {
        if (group != name)
            beginGroup(name, inSpace);
        const Access access = !reg.canWrite ? Access::ReadOnly : !reg.canRead ? Access::WriteOnly : Access::ReadWrite;
        const bool isTwofold = reg.isBanked && state.features.hasSecurityExtension;
        addRegister(reg.name() + (isTwofold ? "_S" : ""), reg.offset, 32, reg.description(), access);
        if (isTwofold)
            addRegister(reg.name() + "_NS", reg.offset + Space::toNonSecureView, 32, reg.description(), access);
    });
}

void CoreDebugRegBuilder::buildPeripheralGroups()
{
    const PeripheralView *const view = core.getState().find<PeripheralView>();
    for (std::size_t i = 0; view && i < view->groups.size(); ++i) {
        const PeripheralView::Group &unit = view->groups[i];
        beginGroup(unit.name, {
            .read = [&unit](std::uint32_t id, std::uint64_t *words) { return *words = unit.read(id - unit.firstId), OskiStatusOk; },
            .write = [&unit](std::uint32_t id, const std::uint64_t *words) { return unit.write(id - unit.firstId, static_cast<std::uint32_t>(*words)), OskiStatusOk; },
        });
        for (const qx::FrameRegister &reg : unit.registers)
            addRegister(reg.name(), unit.firstId + reg.offset, 32, reg.description(),
                        !reg.canWrite ? Access::ReadOnly : !reg.canRead ? Access::WriteOnly : Access::ReadWrite);
    }
}

// Where debuggers can have the core stop when it takes an exception or returns from one.
void CoreDebugRegBuilder::buildMProfileVectors()
{
    constexpr const char *names[] = {"INTERRUPT", "NMI", "HARDFAULT", "MEMMANAGE", "BUSFAULT", "USAGEFAULT", "SECUREFAULT", "SVCALL", "DEBUGMONITOR", "PENDSV", "SYSTICK"};
    const bool hasStates = core.getState().features.hasSecurityExtension;
    for (const auto &[first, prefix, text] : {std::tuple(DebugUnitM::Entries, "", "Entry to "), {DebugUnitM::Returns, "RETURN_FROM_", "Return from "}}) {
        std::uint32_t number = first, nonSecure = first + DebugUnitM::OfNonSecure;
        for (const std::string name : names) {
            const bool isSecureFault = name == "SECUREFAULT";
            if (!isSecureFault || hasStates)
                target.addExceptionRegister(prefix + name + (hasStates && !isSecureFault ? "_S" : ""), text + name, number);
            if (hasStates && !isSecureFault)
                target.addExceptionRegister(prefix + name + "_NS", text + name, nonSecure);
            ++number;
            nonSecure += !isSecureFault;
        }
    }
    target.addExceptionRegister("LOCKUP", "The core locks up", DebugUnitM::LockupEntry);
    target.addExceptionRegister("LOCKUP_EXIT", "The core leaves a lock-up", DebugUnitM::LockupExit);
    target.addExceptionRegister("RESET", "A reset is requested", DebugUnitM::ResetRequest);
    for (std::uint32_t interrupt = 0; interrupt < core.getState().features.mProfile.interruptCount; ++interrupt)
        target.addExceptionRegister("EXT_INT" + std::to_string(interrupt), "Entry to external interrupt " + std::to_string(interrupt), DebugUnitM::InterruptEntries + interrupt);
}

void CoreDebugRegBuilder::buildAArch64CoreGroup()
{
    constexpr std::uint32_t spNumber = 31, elrNumber = 33;
    const CoreFeatures &features = core.getState().features;
    const bool hasEL3 = features.hasEL3, hasEL2 = features.hasEL2 || hasEL3;
    beginCoreGroup("AArch64 Core");
    for (std::uint32_t n = 0; n < 31; ++n) {
        const std::string name = "X" + std::to_string(n);
        addRegister(name, n, 64, n == 29 ? "X29 (Frame pointer)" : n == 30 ? "X30 / LR (Procedure link register)" : name, Access::ReadWrite, n);
    }
    addRegister("SP", State::IndexSp, 64, "Stack pointer", Access::ReadWrite, spNumber);
    target.setPcRegister(addRegister("PC", State::IndexPc, 64, "Program counter"));
    addRegister("ELR", State::IndexElr, 64, "Exception link register", Access::ReadWrite, elrNumber);
    addStatusRegister("CPSR", State::IndexPstate);
    addStatusRegister("SPSR", State::IndexSpsr);
    const auto isImplemented = [&](std::uint32_t level) { return level == 3 ? hasEL3 : level < 2 || hasEL2; };
    for (std::uint32_t level = 0; level <= 3; ++level)
        if (isImplemented(level))
            addRegister("SP_EL" + std::to_string(level), State::IndexSpEL0 + level, 64, "Stack pointer (EL" + std::to_string(level) + ")");
    for (std::uint32_t level = 1; level <= 3; ++level)
        if (isImplemented(level))
            addRegister("ELR_EL" + std::to_string(level), State::IndexElrEL1 + level - 1, 64,
                        "Exception link register (EL" + std::to_string(level) + ")");
    for (std::uint32_t level = 1; level <= 3; ++level)
        if (isImplemented(level))
            addStatusRegister("SPSR_EL" + std::to_string(level), State::IndexSpsrEL1 + level - 1);
    if (features.hasVirtualizationHostExtensions) {
        addRegister("ELR_EL12", State::IndexElrEL1, 64, "ELR_EL1 alias");
        addStatusRegister("SPSR_EL12", State::IndexSpsrEL1);
    }
    addBankedStatusRegisters();
}

void CoreDebugRegBuilder::buildAArch64AdvSimdGroup()
{
    constexpr std::uint32_t firstVectorNumber = 64;
    if (!core.getState().features.hasFloatingPoint())
        return;
    beginGroup("AArch64 AdvSIMD", {
        .read = [&core = core](std::uint32_t id, std::uint64_t *words) {
            State &state = core.getRuvelState();
            if (id == Fpcr)
                *words = state.fpscrControl | state.fpcrExtension;
            else if (id == Fpsr) {
                constexpr std::uint32_t ofFpsr = 0xF800009F;
                state.flushFpExceptionFlags();
                *words = state.fpscrStatus & ofFpsr;
            } else if (id >= V0)
                std::memcpy(words, state.vectorRegister(id - V0), 16);
            else
                std::memcpy(words, state.vectorRegister(id < D0 ? id : id - D0), id < D0 ? 4 : 8);
            return OskiStatusOk;
        },
        .write = [&core = core](std::uint32_t id, const std::uint64_t *words) {
            State &state = core.getRuvelState();
            if (id == Fpcr)
                state.writeFpcr(*words);
            else if (id == Fpsr)
                state.writeFpsr(*words);
            else if (id >= V0)
                std::memcpy(state.vectorRegister(id - V0), words, 16);
            else
                std::memcpy(state.vectorRegister(id < D0 ? id : id - D0), words, id < D0 ? 4 : 8);
            return OskiStatusOk;
        },
    });
    addNumberedRegisters("S", S0, 32, 32);
    addNumberedRegisters("D", D0, 32, 64);
    addNumberedRegisters("V", V0, 32, 128, firstVectorNumber);
    const std::uint32_t control = addRegister("FPCR", Fpcr, 64, "Floating-Point Control");
    for (const Field &field : fpcrFields)
        target.AddRegisterField(control, field);
    const std::uint32_t status = addRegister("FPSR", Fpsr, 64, "Floating-Point Status");
    for (const Field &field : fpsrFields)
        target.AddRegisterField(status, field);
}

void CoreDebugRegBuilder::buildAArch64SystemRegisters()
{
    RegisterWatch &watch = target.getRegisterWatch();
    const Functions access{
        .read = [&core = core, &watch](std::uint32_t key, std::uint64_t *words) {
            const DebugAccess access(core.getState());
            SysCoproc &registers = core.getSystemRegisters();
            if (!registers.debugReadRegister(key, *words))
                return OskiStatusError;
            if (watch.isActive())
                watch.report(registers.findRuvelRegister(key), 0, false, true, *words, *words);
            return OskiStatusOk;
        },
        .write = [&core = core, &watch](std::uint32_t key, const std::uint64_t *words) {
            const DebugAccess access(core.getState());
            core.getState().runFlags |= RunFlag::LookOnce;
            SysCoproc &registers = core.getSystemRegisters();
            std::uint64_t before = 0, now = 0;
            if (watch.isActive())
                registers.debugReadRegister(key, before);
            if (!registers.debugWriteRegister(key, *words))
                return OskiStatusError;
            if (watch.isActive() && registers.debugReadRegister(key, now))
                watch.report(registers.findRuvelRegister(key), 0, true, true, before, now);
            return OskiStatusOk;
        },
    };
    for (std::uint32_t group = 0; group < std::size(systemGroups); ++group) {
        beginGroup(systemGroups[group], access);
        core.getSystemRegisters().forEachRuvelRegister([&](std::uint32_t key, RuvelSystemRegister &reg) {
            const std::string &name = reg.getName();
            if (name == "Reserved" || name == "Undefined" || groupOf(SysRegEncoding::fromKey(key), name) != group)
                return;
            const std::uint32_t number = addRegister(name, key, reg.getWidth(), reg.getDescription(),
                                                     !reg.isWritable() ? Access::ReadOnly : !reg.isReadable() ? Access::WriteOnly : Access::ReadWrite);
            watch.add(&reg, 0, number);
            for (const RuvelSystemRegister::Field &field : reg.getFields())
                target.AddRegisterField(number, {fieldPrefix(name) + field.name, field.description, field.lsb, field.width, field.values});
        });
    }
}

// Fields of some registers begin with the name of those.
std::string CoreDebugRegBuilder::fieldPrefix(const std::string &name)
{
    constexpr const char *registers[] = {"CCSIDR", "CLIDR", "CSSELR", "CTR", "GCR", "HAFGRTR", "HDFGRTR", "HDFGWTR", "HFGITR", "HFGRTR", "HFGWTR", "RGSR", "SCTLR"};
    if (name == "MIDR_EL1" || name == "CTR_EL0")
        return name + "_";
    if (name.starts_with("TFSR"))
        return "TFSR_";
    const std::string first = name.substr(0, name.find('_'));
    return std::ranges::find(registers, first) == std::end(registers) ? "" : first + "_";
}

// --- Those on the debug bus, as the simulation's debuggers see them: without the effects of accesses

void CoreDebugRegBuilder::buildDebugBusGroup(const char *name, DebugWindow *window)
{
    beginGroup(name, {
        .read = [window](std::uint32_t offset, std::uint64_t *words) { return window->read(offset, 4, *words, {.isDebugger = true}) ? OskiStatusOk : OskiStatusError; },
        .write = [window](std::uint32_t offset, const std::uint64_t *words) { return window->write(offset, 4, *words, {.isDebugger = true}) ? OskiStatusOk : OskiStatusError; },
    });
    if (window)
        window->forEachRegister([this](const qx::FrameRegister &reg) {
            for (std::uint32_t part = 0; part < reg.bytes; part += 4)
                addRegister(reg.name() + (reg.bytes == 4 ? "" : part ? "hi" : "lo"), reg.offset + part, 32, reg.description(),
                            !reg.canWrite ? Access::ReadOnly : !reg.canRead ? Access::WriteOnly : Access::ReadWrite);
        });
}

// --- Exceptions

void CoreDebugRegBuilder::buildVectors(const std::string &level, const std::string &security, std::uint32_t firstNumber)
{
    const std::string prefix = security.empty() ? "" : security[0] == 'S' ? "S_" : "NS_";
    for (std::uint32_t i = 0; i < std::size(vectors); ++i)
        target.addExceptionRegister(prefix + level + vectors[i].name, vectors[i].before + security + level + vectors[i].behind, firstNumber + i);
}

void CoreDebugRegBuilder::buildVectorsGroup()
{
    const CoreFeatures &features = core.getState().features;
    const auto addReturn = [this](std::uint32_t level) {
        const std::string name = "EL" + std::to_string(level);
        target.addExceptionRegister("RETURN_TO_" + name, "Exception return to " + name, DebuggerImpl::ReturnToEL0 + level);
    };
    buildAArch32Vectors();
    addReturn(0);
    buildVectors("EL1", "Secure ", DebuggerImpl::SecureEL1Vectors);
    buildVectors("EL1", "Non-secure ", DebuggerImpl::EL1Vectors);
    addReturn(1);
    if (features.hasEL2) {
        if (features.hasSecureEL2)
            buildVectors("EL2", "Secure ", DebuggerImpl::SecureEL2Vectors);
        buildVectors("EL2", features.hasSecureEL2 ? "Non-secure " : "", DebuggerImpl::EL2Vectors);
        addReturn(2);
    }
    if (features.hasEL3) {
        buildVectors("EL3", "", DebuggerImpl::EL3Vectors);
        addReturn(3);
    }
}

// --- Of the simulation

void CoreDebugRegBuilder::buildExtendedFeaturesGroup()
{
    beginGroup("Extended Features", {
        .readText = [&target = target](std::uint32_t, std::string &text) { return text = target.getTargetFeatures(), OskiStatusOk; },
    });
    target.setExtendedFeaturesRegister(target.AddRegister({
        .name = "ExtendedTargetFeatures",
        .description = "ExtendedTargetFeatures",
        .groups = group,
        .access = Access::ReadOnly,
        .display = OskiDisplay::Text,
        .functions = functions,
    }));
    beginGroup("Extended Features", {
        .read = [&core = core](std::uint32_t, std::uint64_t *words) { return *words = core.getScheduler().isClockStopped(), OskiStatusOk; },
        .write = [&core = core](std::uint32_t, const std::uint64_t *words) { return core.getScheduler().setClockStopped(*words != 0), OskiStatusOk; },
    });
    target.addTargetFeature("HALT_CORE=" + std::to_string(addRegister("HALT_CORE", 0, 32, "HALT_CORE")));
}

void CoreDebugRegBuilder::buildInternalStateGroup()
{
    beginGroup("Internal State", functionsOf(core, internalState));
    for (std::uint32_t id = 0; id < std::size(internalState); ++id)
        addRegister(internalState[id].name, id, internalState[id].width, internalState[id].description, internalState[id].access);
    if (!core.getState().asCoreStateRuvel())
        return;
    beginGroup("Internal State", {
        .read = [&core = core](std::uint32_t id, std::uint64_t *words) { return *words = levelState[id].reg.read(core), OskiStatusOk; },
        .write = [&core = core](std::uint32_t id, const std::uint64_t *words) { return levelState[id].reg.write(core, *words), OskiStatusOk; },
    });
    for (std::uint32_t id = 0; id < std::size(levelState); ++id) {
        const auto &[reg, exists, field] = levelState[id];
        if (!exists(core.getState().features))
            continue;
        const std::uint32_t number = addRegister(reg.name, id, reg.width, reg.description, reg.access);
        if (!field.name.empty())
            target.AddRegisterField(number, field);
    }
}

void CoreDebugRegBuilder::buildSimulationGroup()
{
    beginGroup("Simulation", functionsOf(core, simulation));
    for (std::uint32_t id = 0; id < std::size(simulation); ++id)
        addRegister(simulation[id].name, id, simulation[id].width, simulation[id].description, simulation[id].access);
}

void CoreDebugRegBuilder::buildPseudoRegisters()
{
    beginGroup("Pseudo registers", {
        .read = [&target = target](std::uint32_t, std::uint64_t *words) { return *words = target.currentMemorySpace(), OskiStatusOk; },
    });
    const std::string number = std::to_string(addRegister("PC_MEMSPACE", 0, 32, "Current memory space", Access::ReadOnly));
    target.addTargetFeature("PC_MEMSPACE_REGNUM=" + number);
    target.addTargetFeature("STACK_MEMSPACE_REGNUM=" + number);
}
