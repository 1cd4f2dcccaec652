#include "Core/Interrupts/InterfacePages.h"

#include "Framework/ParameterMap.h"

#include <algorithm>
#include <cstring>

namespace GICv3 {

namespace {

constexpr std::uint64_t page = 0x1000;
constexpr unsigned log2FrameOfOther = 9; // each of the other cores has this much of the page

unsigned levelWithoutPages(const kq::ParameterMap &parameters)
{
    return parameters.getUint32("gicv3.cpuintf-mmap-access-level");
}

}

bool InterfacePages::areWanted(const kq::ParameterMap &parameters)
{
    return levelWithoutPages(parameters) < 2 && parameters.getUint64("gic.PERIPH-size") != 0;
}

InterfacePages::InterfacePages(const std::string &name, kq::SimulationContext *context, const kq::ParameterMap &parameters, std::vector<CPUInterface *> interfaces)
    : base(parameters.getUint64("PERIPHBASE"))
    , size(parameters.getUint64("gic.PERIPH-size"))
    , interfaces(std::move(interfaces))
{
    const bool isOwnThere = levelWithoutPages(parameters) == 0, isVersion2 = parameters.getBool("gicv3.gicv2-only");
    const auto ifThere = [&](Owner owner) { return isOwnThere ? owner : Owner::Bus; };
    const std::uint64_t guest = parameters.getUint64("gic.GICV-offset"), ofOthers = parameters.getUint64("gic.GICH-other-CPU-offset");
    const std::uint64_t alias = parameters.getUint64("gic.GICV-alias");
    areas = {{parameters.getUint64("gic.GICC-offset"), 2 * page, ifThere(Owner::Own)},
             {parameters.getUint64("gic.GICH-offset"), page, ifThere(Owner::Hypervisor)}};
    if (ofOthers)
        areas.push_back({ofOthers, page, ifThere(Owner::HypervisorOfOther)});
    areas.push_back({guest, 2 * page, Owner::Guest});
    if (alias || !isVersion2)
        areas.push_back({alias ? alias : guest + 0xF000, 2 * page, Owner::Guest});
    areas.push_back({parameters.getUint64("gic.GICD-offset"), page, Owner::Bus});

    for (std::uint32_t core = 0; core < this->interfaces.size(); ++core) {
        windows.push_back(std::make_unique<qx::CoreWindow>(name + std::to_string(core), context, size));
        qx::CoreWindow &window = *windows.back();
        window.control.remap.addBehaviour<&InterfacePages::route>(this);
        window.device.read.addOwnedBehaviour<&InterfacePages::read>(this, core);
        window.device.debugRead.addOwnedBehaviour<&InterfacePages::debugRead>(this, core);
        window.device.write.addOwnedBehaviour<&InterfacePages::write>(this, core);
        window.device.debugWrite.addOwnedBehaviour<&InterfacePages::debugWrite>(this, core);
    }
}

const InterfacePages::Area *InterfacePages::find(std::uint64_t offset) const
{
    const auto found = std::ranges::find_if(areas, [&](const Area &area) { return offset - area.start < area.size; });
    return found == areas.end() ? nullptr : &*found;
}

void InterfacePages::moveTo(std::uint64_t newBase)
{
    base = newBase;
    for (const auto &window : windows)
        window->control.allBusMapChanging();
}

std::uint32_t InterfacePages::route(qx::RemapRequest &request)
{
    const std::uint64_t offset = request.address - base;
    const Area *const area = offset < size ? find(offset) : nullptr;
    if (offset >= size || (area && area->owner == Owner::Bus)) {
        request.allowDirectAccess = true;
        return qx::CoreWindow::bus;
    }
    request.targetPage = offset & ~(page - 1);
    return area ? qx::CoreWindow::registers : qx::QXBusMapperControl::discard;
}

template <class Transaction>
qx::Tx_Result InterfacePages::access(std::uint32_t core, const Transaction &transaction, bool isWrite, bool isDebugger)
{
    const Area &area = *find(transaction.address);
    const std::uint32_t offset = static_cast<std::uint32_t>(transaction.address - area.start);
    CPUInterface::PageAccess pageAccess{offset, static_cast<unsigned>(transaction.record->beatSize()), isWrite, 0};
    if (isWrite)
        std::memcpy(&pageAccess.value, transaction.record->data, pageAccess.bytes);
    const bool isNonSecure = transaction.attributes && transaction.attributes->attributes & qx::MemoryAttributes::NonSecure;
    const qx::RegisterAccess accessor{.requester = core, .security = isNonSecure ? nonSecure : secure, .isDebugger = isDebugger};

    unsigned owner = core;
    if (area.owner == Owner::HypervisorOfOther) {
        owner = offset >> log2FrameOfOther & 3;
        pageAccess.offset &= (1u << log2FrameOfOther) - 1;
    }
    const CPUInterface::Page kind = area.owner == Owner::Own     ? CPUInterface::Page::Own
                                    : area.owner == Owner::Guest ? CPUInterface::Page::Guest
                                                                 : CPUInterface::Page::Hypervisor;
    if (owner < interfaces.size() && !interfaces[owner]->accessPage(kind, pageAccess, accessor))
        return qx::Tx_Result::DecodeError;
    if (!isWrite)
        std::memcpy(transaction.record->data, &pageAccess.value, pageAccess.bytes);
    return qx::Tx_Result::Ok;
}

}
