#include "Core/StateM/RegisterTraceM.h"

#include "Bus/TransactionAttributes.h"
#include "Core/State/CoreTraceSources.h"
#include "Core/StateM/CoreStateM.h"
#include "Core/StateM/SystemControlSpace.h"
#include "Features/CoreFeatures.h"
#include "Framework/ComponentTrace.h"

#include <algorithm>
#include <utility>

// Trace events for accesses to the registers of an M-profile core, and for changes of their values, whatever has caused them.

using kq::FieldKind;
using kq::TraceField;

namespace {

constexpr kq::EnumName answers[] = {
    {0, "REG_ACCESS_OK"}, {1, "REG_ACCESS_UNPRIVILEGED"}, {2, "REG_ACCESS_PRIVACY"}, {3, "REG_ACCESS_READ_ONLY"},
    {4, "REG_ACCESS_NOT_ALLOWED"}, {5, "REG_ACCESS_WRITE_IGNORE"}, {6, "REG_ACCESS_NOT_PRESENT"},
};
constexpr TraceField registerName{"REG_NAME", "Register number", FieldKind::Enumeration, 4};
constexpr TraceField readFields[] = {registerName, {"VALUE", "The value read.", FieldKind::Unsigned, 4}};
constexpr TraceField writeFields[] = {
    registerName,
    {"VALUE", "Value written to the register.", FieldKind::Unsigned, 4},
    {"UPDATED_VALUE", "Updated value of the register now it has been written.", FieldKind::Unsigned, 4},
    {"REG_ACCESS", "Register access status", FieldKind::Enumeration, 4, 0, answers},
};
constexpr kq::EnumName busResponses[] = {{0, "OK"}, {2, "SLVERR"}};
constexpr TraceField busFields[] = {
    {"PADDR", "Physical address of access", FieldKind::Unsigned, 8},
    {"ACCESS_SIZE", "Log2 of access size (i.e. 0=byte, 1=halfword, 2=word)", FieldKind::Unsigned, 1},
    {"BURST_LEN", "The number of data transfers in this burst", FieldKind::Unsigned, 2},
    {"MASTER_ID", "The master of the access", FieldKind::Unsigned, 4},
    {"LOCK", "Locked or exclusive", FieldKind::Boolean, 1},
    {"PRIV", "Privileged", FieldKind::Boolean, 1},
    {"INST", "Instruction fetch", FieldKind::Boolean, 1},
    {"OUTER_ATTRIBUTES", "Outer memory attributes", FieldKind::Unsigned, 1},
    {"INNER_ATTRIBUTES", "Inner memory attributes", FieldKind::Unsigned, 1},
    {"RESPONSE", "Whether the transaction was successful", FieldKind::Enumeration, 1, 0, busResponses},
    {"USER_FLAGS", "Core specific additional signals", FieldKind::Unsigned, 4},
    {"DATA", "The data transferred", FieldKind::Unsigned, 0, 4},
};

constexpr std::uint32_t toNonSecureView = SystemControlSpace::toNonSecureView;
constexpr std::uint32_t specialRegister = 1, ofNonSecure = 0x80;
constexpr std::uint32_t idOf(std::uint32_t special) { return special * 4 + specialRegister; }

// In the order in which the core numbers these registers for debuggers. Each key has four words.
constexpr struct {
    std::uint32_t number;
    const char *name;
} specialRegisters[] = {
    {8, "MSP"}, {9, "PSP"}, {10, "MSPLIM"}, {11, "PSPLIM"}, {16, "PRIMASK"}, {17, "BASEPRI"}, {19, "FAULTMASK"}, {20, "CONTROL"},
    {32, "PAC_KEY_P_0"}, {33, "PAC_KEY_P_1"}, {34, "PAC_KEY_P_2"}, {35, "PAC_KEY_P_3"},
    {36, "PAC_KEY_U_0"}, {37, "PAC_KEY_U_1"}, {38, "PAC_KEY_U_2"}, {39, "PAC_KEY_U_3"},
};

// Registers that change all the time, so that changes aren't reported.
constexpr bool isCounter(std::uint32_t offset)
{
    constexpr std::uint32_t currentTick = 0xE018, firstOfWatchpoints = 0x1004, lastOfWatchpoints = 0x101C, firstOfMonitors = 0x3000, lastOfMonitors = 0x307C;
    return (offset & ~toNonSecureView) == currentTick || (offset >= firstOfWatchpoints && offset <= lastOfWatchpoints)
        || (offset >= firstOfMonitors && offset <= lastOfMonitors);
}

}

RegisterTraceM::RegisterTraceM(CoreStateM &core)
    : core(core)
    , reads("SYSREG_READ", "Trace reads from system registers.", readFields)
    , writes("SYSREG_WRITE", "Trace write to system registers.", writeFields)
    , busReads("PPB_READ_ACCESS", "Trace reads from the core to memory mapped registers in the PPB (private peripheral bus) address range.", busFields)
    , busWrites("PPB_WRITE_ACCESS", "Trace writes from the core to memory mapped registers in the PPB (private peripheral bus) address range.", busFields)
{
    reads.addActiveFlag(&isReadTraced);
    writes.addActiveFlag(&isWriteTraced);
}

void RegisterTraceM::registerTraceSources(kq::ComponentTrace &registry)
{
    for (kq::EventSourceBase *const source : {&reads, &writes, &busReads, &busWrites})
        registry.addTraceSource(source);
}

void RegisterTraceM::addName(std::uint32_t id, std::string name, bool isWatched)
{
    const char *const text = names.emplace(id, std::move(name)).first->second.c_str();
    for (kq::EventSourceBase *const source : {&reads, &writes, (*core.traces)[CoreTrace::SysregUpdate32]})
        source->addFieldEnumValue(0, id, text);
    if (isWatched)
        watched.push_back({id, 0});
}

void RegisterTraceM::nameRegisters()
{
    const bool hasStates = core.features.hasSecurityExtension;
    core.controlSpace->forEachRegister([&](const char *, const qx::FrameRegister &reg) {
        const bool isTwofold = reg.isBanked && hasStates, isWatched = reg.canRead && reg.canWrite && !isCounter(reg.offset);
        addName(reg.offset, reg.name() + (isTwofold ? "_S" : ""), isWatched);
        if (isTwofold)
            addName(reg.offset + toNonSecureView, reg.name() + "_NS", isWatched);
    });
    if (core.vectors)
        addName(predicates, "VPR", false);
    constexpr std::uint32_t masterControl = 0xE000, basePriorityMaximum = 18;
    addName(masterControl, "MASTER_CTRL", false);
    if (core.isMainline()) {
        addName(idOf(basePriorityMaximum), hasStates ? "BASEPRI_MAX_S" : "BASEPRI_MAX", false);
        if (hasStates)
            addName(idOf(basePriorityMaximum | ofNonSecure), "BASEPRI_MAX_NS", false);
    }
    constexpr std::uint32_t firstOfMainline = 17, lastOfMainline = 19, firstKey = 32, firstLimit = 10, lastLimit = 11;
    for (const auto &[number, name] : specialRegisters) {
        const bool isThere = number >= firstKey ? core.features.mProfile.signsReturnAddresses
            : number >= firstOfMainline && number <= lastOfMainline ? core.isMainline()
            : number >= firstLimit && number <= lastLimit ? core.features.hasStackLimits() : true;
        if (!isThere)
            continue;
        addName(idOf(number), std::string(name) + (hasStates ? "_S" : ""), true);
        if (hasStates)
            addName(idOf(number | ofNonSecure), std::string(name) + "_NS", true);
    }
}

// --- Registers in memory

void RegisterTraceM::onAccess(const qx::FrameEvent &event)
{
    if (!event.reg)
        return;
    const std::uint32_t id = event.reg->offset + (event.reg->isBanked && event.access.security == msecurity::NonSecure ? toNonSecureView : 0);
    if (event.isWrite)
        writes.fire(id, event.value, event.after, event.refusal == qx::FrameRefusal::None ? Done : Ignored);
    else
        reads.fire(id, event.value);
}

std::optional<std::uint32_t> RegisterTraceM::registerAt(std::uint32_t offset, std::uint8_t security) const
{
    const std::uint32_t own = offset & ~3u, ofNonSecureState = own + toNonSecureView;
    if (security == msecurity::NonSecure && names.contains(ofNonSecureState))
        return ofNonSecureState;
    return names.contains(own) ? std::optional(own) : std::nullopt;
}

void RegisterTraceM::refused(std::uint32_t offset, std::uint32_t value, std::uint8_t security, Answer answer)
{
    if (!isWriteTraced)
        return;
    if (const auto id = registerAt(offset, security))
        writes.fire(*id, value, valueOf(*id), answer);
}

void RegisterTraceM::hidden(std::uint32_t offset, std::uint8_t security)
{
    if (!isReadTraced)
        return;
    if (const auto id = registerAt(offset, security))
        reads.fire(*id, 0);
}

void RegisterTraceM::busAccessed(bool isWrite, std::uint64_t address, const qx::TransactionRecord &record, const qx::MemoryAttributes *attributes, bool isDone)
{
    using Attributes = qx::MemoryAttributes;
    constexpr std::uint8_t okay = 0, slaveError = 2;
    kq::EventSourceBase &source = isWrite ? busWrites : busReads;
    if (!source.isActive())
        return;
    const Attributes none, &own = attributes ? *attributes : none;
    const auto has = [&own](std::uint32_t bits) { return (own.attributes & bits) != 0; };
    source.fire(SystemControlSpace::base + address, record.log2Size, record.count, own.masterId, has(Attributes::Locked | Attributes::Exclusive),
                has(Attributes::Privileged), has(Attributes::Instruction), (own.attributes & Attributes::OuterMask) >> Attributes::outerShift,
                own.attributes & Attributes::InnerMask, isDone ? okay : slaveError, own.getUserFlags(),
                kq::TraceBytes{record.data, static_cast<std::uint32_t>(record.beatSize())});
}

// --- Registers that instructions name

void RegisterTraceM::specialRead(std::uint32_t number, std::uint32_t value)
{
    reads.fire(idOf(number), value);
}

void RegisterTraceM::specialWritten(std::uint32_t number, std::uint32_t value, std::uint32_t newValue, Answer answer)
{
    writes.fire(idOf(number), value, newValue, answer);
    lookForChanges();
}

bool RegisterTraceM::hearsWrites() const
{
    return isWriteTraced || core.traces->isActive(CoreTrace::SysregUpdate32);
}

// --- Changes

std::uint32_t RegisterTraceM::valueOf(std::uint32_t id) const
{
    if (id & specialRegister) {
        const std::uint32_t number = id / 4;
        const auto row = std::ranges::find(specialRegisters, number & ~ofNonSecure, [](const auto &reg) { return reg.number; });
        const auto place = static_cast<std::uint32_t>(row - std::begin(specialRegisters));
        return static_cast<std::uint32_t>(core.readRegisterByIndex(CoreStateM::IndexMsp + place + (number & ofNonSecure ? +CoreStateM::IndexOfNonSecure : 0)));
    }
    std::uint32_t value = 0;
    core.controlSpace->read(id, sizeof value, value, SystemControlSpace::Source::Debugger, msecurity::Secure);
    return value;
}

// CONTROL.FPCA and SFPA, and FPCCR.S
std::uint32_t RegisterTraceM::currentFloatingPointUse() const
{
    return core.getFloatingPointUse() | std::uint32_t{core.floatingPointOwner()} << 2;
}

void RegisterTraceM::lookAtFloatingPointUse()
{
    if (currentFloatingPointUse() != floatingPointUse)
        lookForChanges();
}

void RegisterTraceM::lookForChanges()
{
    floatingPointUse = currentFloatingPointUse();
    if (!core.traces->isActive(CoreTrace::SysregUpdate32))
        return;
    for (auto &[id, known] : watched) {
        const std::uint32_t value = valueOf(id);
        const bool isNonSecure = id & specialRegister ? id / 4 & ofNonSecure : id & toNonSecureView;
        if (std::exchange(known, value) != value)
            core.traces->fire(CoreTrace::SysregUpdate32, id, value, 0, isNonSecure);
    }
}

void RegisterTraceM::stackPointerTold(std::uint32_t state, bool isOfProcess, std::uint32_t value)
{
    constexpr std::uint32_t ofMain = 8, ofProcess = 9;
    const auto found = std::ranges::find(watched, idOf((isOfProcess ? ofProcess : ofMain) | (state ? ofNonSecure : 0)), &Known::id);
    if (found != watched.end())
        found->value = value;
}

void RegisterTraceM::rememberValues()
{
    for (auto &[id, value] : watched)
        value = valueOf(id);
}
