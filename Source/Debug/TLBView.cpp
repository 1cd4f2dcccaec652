#include "Debug/TLBView.h"

#include "Framework/Component.h"
#include "Framework/SimulationContext.h"
#include "Framework/Version.h"
#include "Memory/VMSA/TLBEntry.h"
#include "Memory/VMSA/TranslationRegisters.h"
#include "Memory/VMSA/VMSATLB.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <sstream>

using namespace zorvane;

NoTraces::NoTraces(const std::string &name)
    : traces(name, quorinVersion)
{
}

TLBView::TLBView(kq::Component &component, const std::string &name, const VMSATLB &tlb, bool hasStage2)
    : NoTraces(name)
    , OskiBase(component.getHierarchicalName() + "." + name, component.getSimulationContext() ? component.getSimulationContext()->getHostComponent() : nullptr, traces)
    , tlb(tlb)
    , hasStage2(hasStage2)
{
    copyText(features.targetName, name.c_str());
    values[Info] = tlb.getCapacity();
    addRegisters();
    constexpr std::uint64_t last = 0xFFFFFFFF;
    constexpr const char *space = "ByIndex", *contents = "Entries By Index";
    AddMemorySpace({.name = space, .description = contents, .maxAddress = last, .bitsPerUnit = 32, .blocks = {
        {.name = space, .description = contents, .start = 0, .end = last, .access = OskiAccess::ReadOnly},
    }});
    component.registerOskiInterface(name, this);
}

void TLBView::addRegisters()
{
    const auto functions = std::make_shared<RegisterFunctions>(RegisterFunctions{
        .read = [this](std::uint32_t id, std::uint64_t *value) {
            *value = values[id];
            return OskiStatusOk;
        },
        .write = [this](std::uint32_t, const std::uint64_t *value) { return select(*value); },
    });
    const auto add = [&](const char *name, const char *description, std::uint32_t id, std::initializer_list<RegisterField> fields) {
        const std::uint32_t number = AddRegister({.name = name, .description = description, .groups = "View", .id = id, .width = 64,
                                                  .access = id == Selection ? OskiAccess::ReadWrite : OskiAccess::ReadOnly, .functions = functions});
        for (const RegisterField &field : fields)
            AddRegisterField(number, field);
        return number;
    };
    add("TLB_INFO", "Basic attributes of the TLB model", Info, {{"TLB_INFO_MAX_INDEX", "The maximum index of the TLB entries", 0, 32, ""}});
    add("TLB_SEL", "TLB Selection", Selection, {
        {"TLB_SEL_INDEX", "Internal TLB index", 0, 32, ""},
        {"TLB_SEL_METHOD", "TLB selection method", 60, 4, "ByIndex"},
    });
    add("TLB_RET_TAG", "Returned TLB tags", Tag, {
        {"TLB_RET_STAGE", "Stage of TLB", 59, 2, ""},
        {"TLB_RET_NS", "NonSecure", 61, 1, ""},
        {"TLB_RET_NSHYP", "NonSecure Hypervisor", 62, 1, ""},
        {"TLB_RET_VALID", "Valid bit for the returned result", 63, 1, ""},
        {"TLB_RET_VMID", "VMID", 0, 8, ""},
        {"TLB_RET_ASID", "ASID", 16, 16, ""},
        {"TLB_RET_RANGE", "Range in log2(size)", 47, 6, ""},
        {"TLB_RET_EVICTRANGE", "Eviction Range in log2(size)", 53, 6, ""},
    });
    add("TLB_RET_VA", "Virtual base address", VirtualAddress, {});
    add("TLB_RET_PA", "Physical base address", PhysicalAddress, {
        {"TLB_RET_PA_BASE", "Base address", 0, 52, ""},
        {"TLB_RET_PA_NS", "NonSecure", 63, 1, ""},
    });
    if (hasStage2)
        add("TLB_RET_IPA", "Intermediate physical base address", IntermediateAddress, {});
    const std::uint32_t permissions = add("TLB_RET_PERM", "Permission register", Permissions, {
        {"TLB_RET_PERM_AP", "Access permission", 0, 2, ""},
        {"TLB_RET_PERM_APX", "Access permission", 2, 1, ""},
        {"TLB_RET_PERM_NX", "Execute never", 3, 1, ""},
        {"TLB_RET_PERM_PXN", "Privileged execute never", 4, 1, ""},
    });
    if (hasStage2) {
        AddRegisterField(permissions, {"TLB_RET_PERM_S2XN", "Stage 2 execute never", 5, 1, ""});
        AddRegisterField(permissions, {"TLB_RET_PERM_S2PXN", "Stage 2 privileged execute never", 6, 1, ""});
        AddRegisterField(permissions, {"TLB_RET_PERM_HAP", "Hypervisor access permission", 11, 2, ""});
    }
    AddRegisterField(permissions, {"TLB_RET_PERM_SIF", "Secure insturction fetch", 13, 1, ""});
    AddRegisterField(permissions, {"TLB_RET_PERM_WXN", "Write permission implies XN", 14, 1, ""});
    AddRegisterField(permissions, {"TLB_RET_PERM_UWXN", "Unprivileged write permission XN", 15, 1, ""});
    const std::uint32_t attributes = add("TLB_RET_DATA_ATTR", "Returned TLB data attribute", Attributes, {{"TLB_RET_STAGE1_SHARE", "Stage1 shareability", 0, 2, ""}});
    if (hasStage2)
        AddRegisterField(attributes, {"TLB_RET_STAGE2_SHARE", "Stage2 shareability", 2, 2, ""});
    AddRegisterField(attributes, {"TLB_RET_PERM_TEXCB", "TEXCB", 4, 5, ""});
    AddRegisterField(attributes, {"TLB_RET_MEMTYPE", "Memory type", 9, 4, ""});
}

kq::OskiBase::Status TLBView::select(std::uint64_t value)
{
    constexpr std::uint64_t bothStages = 2;
    values[Selection] = value;
    if (value >> 60)
        return OskiStatusUnknownCommand;
    std::fill(values + Tag, std::end(values), 0);
    const TLBEntry *const entry = tlb.entryAt(static_cast<std::uint32_t>(value));
    if (!entry)
        return OskiStatusBadArgument;

    const auto flag = [](bool isSet, unsigned lsb) { return std::uint64_t{isSet} << lsb; };
    const auto regime = static_cast<unsigned>(entry->regime);
    values[Tag] = flag(entry->accessFault.status == NO_FAULT, 63) | flag(entry->regime == TranslationRegime::El2NonSecure, 62) | flag(regime > 3, 61)
                  | (hasStage2 ? bothStages << 59 : 0) | std::uint64_t(std::bit_width(entry->s1Mask)) << 53 | std::uint64_t{entry->sizeLog2} << 47
                  | std::uint64_t(entry->asid & 0xFFFF) << 16 | (entry->vmid & 0xFF);
    values[VirtualAddress] = entry->vaBase;
    values[PhysicalAddress] = flag(static_cast<unsigned>(entry->pas) & 1, 63) | entry->paBase;
    values[IntermediateAddress] = entry->ipaBase;
    values[Permissions] = entry->accessBits() | flag(entry->xn, 3) | flag(entry->pxn, 4) | flag(entry->s2UnprivilegedXn, 5) | flag(entry->s2PrivilegedXn, 6)
                          | (hasStage2 ? std::uint64_t{entry->s2Access} << 11 : 0) | flag(entry->registers->secureNoExecFromNs, 13)
                          | flag(entry->registers->writeImpliesXn, 14) | flag(entry->registers->userWriteImpliesPxn(), 15);
    const MemoryAttributes &attributes = entry->getAttributes();
    values[Attributes] = entry->getStage1Attributes().shareability | std::uint64_t{entry->s2Shareability} << 2 | std::uint64_t{entry->texcb} << 4
                         | std::uint64_t{attributes.type} << 9;
    return OskiStatusOk;
}

// --- All entries

CAInterface *TLBView::Lister::ObtainInterface(const char *name, std::uint32_t revision, std::uint32_t *found)
{
    if (revision > 0 || (std::strcmp(name, "zorvane.OskiDisassembler2") && std::strcmp(name, "zorvane.CAInterface")))
        return nullptr;
    if (found)
        *found = 0;
    return this;
}

void TLBView::Lister::EnumerateModes(Receiver &receiver)
{
    receiver.receiveMode(ByIndex, "entries by index");
    receiver.receiveMode(ByAddress, "entries by MVA");
}

const TLBEntry *TLBView::Lister::findFrom(std::uint32_t &address) const
{
    const TLBEntry *first = nullptr;
    view.tlb.forEachEntry([&](const TLBEntry &entry) {
        const bool isAhead = entry.vaBase <= 0xFFFFFFFF && entry.vaBase + entry.vaMask >= address;
        if (isAhead && (!first || entry.vaBase < first->vaBase))
            first = &entry;
    });
    address = first ? static_cast<std::uint32_t>(first->vaBase + first->vaMask + 1) : 0;
    return first;
}

kq::OskiBase::Status TLBView::Lister::DisassembleRange(Receiver &receiver, const OskiAddress_t &address, OskiAddress_t *next, std::uint32_t mode, std::uint32_t)
{
    if (view.isRunning())
        return OskiStatusBadArgument;
    std::ostringstream descriptors, text;
    auto position = static_cast<std::uint32_t>(address.address);
    view.inSimulation([&] {
        const TLBEntry *const entry = mode == ByAddress ? findFrom(position) : mode == ByIndex ? view.tlb.entryAt(position++) : nullptr;
        if (entry) {
            descriptors << std::hex << entry->firstDescriptor << ' ' << entry->secondDescriptor;
            text << *entry;
        } else {
            text << "No entry";
        }
        return OskiStatusOk;
    });
    receiver.receiveLine(address, descriptors.str().c_str(), text.str().c_str());
    if (next) // 0 would mean the beginning
        *next = {0, position ? 0u : 1u, position};
    return OskiStatusOk;
}
