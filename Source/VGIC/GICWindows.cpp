/*
 * Puts the controller's register frames into the address space that each core sees. Each window
 * asks route whether an address belongs to the bus or to the registers; register accesses then go
 * through access, which finds the frame, makes the address relative to it and calls the controller
 * for the right core. All windows share one base, so moveTo has to tell each of them when it
 * changes.
 */
#include "VGIC/GICWindows.h"

#include "Bus/MasterNumber.h"
#include "Framework/ParameterMap.h"
#include "VGIC/VGIC_Component.h"

#include <algorithm>
#include <cstring>

GICWindows::GICWindows(const std::string &name, const kq::ParameterMap &parameters, const Kind &kind, VGIC_Component &controller)
    : name(name)
    , controller(controller)
    , kind(kind)
    , base(parameters.getUint64("PERIPHBASE"))
    , size(parameters.getUint64("gic.PERIPH-size"))
    , frames{{GIC::Frame::Distributor, parameters.getUint64("gic.GICD-offset"), 0x1000},
             {GIC::Frame::Interface, parameters.getUint64("gic.GICC-offset"), 0x2000},
             {GIC::Frame::Hypervisor, parameters.getUint64("gic.GICH-offset"), 0x1000},
             {GIC::Frame::Guest, parameters.getUint64("gic.GICV-offset"), 0x2000}}
{
    // The cores' windows come first and in order, because window(core) uses the core's number as
    // an index.
    for (unsigned core = 0; core < controller.getController().getStyle().cores; ++core)
        add(core);
}

qx::CoreWindow &GICWindows::add(std::uint32_t core)
{
    // The name is built before the window is added, so its number equals its index. Windows are
    // held by pointer, so the returned reference stays valid when the vector grows.
    qx::CoreWindow &window = *windows.emplace_back(std::make_unique<qx::CoreWindow>(name + std::to_string(windows.size()), controller.getSimulationContext(), size));
    window.control.remap.addBehaviour<&GICWindows::route>(this);
    window.device.read.addOwnedBehaviour<&GICWindows::read>(this, core);
    window.device.debugRead.addOwnedBehaviour<&GICWindows::debugRead>(this, core);
    window.device.write.addOwnedBehaviour<&GICWindows::write>(this, core);
    window.device.debugWrite.addOwnedBehaviour<&GICWindows::write>(this, core);
    return window;
}

std::uint32_t GICWindows::route(qx::RemapRequest &request)
{
    constexpr std::uint64_t pageSize = 0x1000;
    // The subtraction is unsigned: an address below the base wraps to a huge number, so one
    // comparison covers both sides. The answer then holds for everything up to the base, or from
    // the end of the registers on.
    if (request.address - base >= size) {
        request.allowDirectAccess = true;
        request.sameAnswer = request.address < base ? qx::AddressRange{0, base - 1} : qx::AddressRange{base + size, ~std::uint64_t{0}};
        return qx::CoreWindow::bus;
    }
    request.targetPage = (request.address - base) & ~(pageSize - 1);
    return qx::CoreWindow::registers;
}

void GICWindows::moveTo(std::uint64_t newBase)
{
    // Must precede the calls below, so that a window that asks again gets its answer from the new
    // base.
    base = newBase;
    for (const auto &window : windows)
        window->control.allBusMapChanging();
}

// Outside of the frames, writes do nothing, and reads return zeros or an error.
template <class Transaction, class Access>
qx::Tx_Result GICWindows::access(std::uint32_t core, Transaction transaction, const Access &access)
{
    // A shared window learns only from the transaction which core is meant, so this is settled
    // anew for each access.
    if (core == byMaster)
        core = qx::findCoreOfMaster(transaction.attributes, controller.getController().getStyle().cores);
    constexpr std::uint64_t ofOthers = 0x5000, sizeOfFrame = 0x200, frameCount = 8;
    if (kind.hasFramesOfOthers && transaction.address - ofOthers < frameCount * sizeOfFrame) {
        // Eight frames show four cores, twice in a row. Address 0x5610 lies in frame 43 counted
        // from 0, which is core 3, at offset 0x10.
        const auto other = static_cast<std::uint32_t>(transaction.address / sizeOfFrame % 4);
        transaction.address %= sizeOfFrame;
        return access(GIC::Frame::Hypervisor, other, transaction);
    }
    const auto frame = std::ranges::find_if(frames, [&](const Frame &candidate) { return transaction.address - candidate.start < candidate.size; });
    if (frame == frames.end()) {
        if (std::is_same_v<Transaction, qx::ReadTransaction> && kind.refusesReads)
            return qx::Tx_Result::DecodeError;
        // The data must be cleared before the read is reported as successful, or the reader would
        // take what was in the buffer before.
        if constexpr (std::is_same_v<Transaction, qx::ReadTransaction>)
            std::memset(transaction.record->data, 0, transaction.record->beatSize());
        return qx::Tx_Result::Ok;
    }
    transaction.address -= frame->start;
    return access(frame->frame, core, transaction);
}

qx::Tx_Result GICWindows::read(std::uint32_t core, qx::ReadTransaction transaction)
{
    return access(core, transaction, [&](GIC::Frame frame, std::uint32_t owner, const auto &moved) { return controller.read(frame, owner, moved, false); });
}

qx::Tx_Result GICWindows::debugRead(std::uint32_t core, qx::ReadTransaction transaction)
{
    return access(core, transaction, [&](GIC::Frame frame, std::uint32_t owner, const auto &moved) { return controller.read(frame, owner, moved, true); });
}

qx::Tx_Result GICWindows::write(std::uint32_t core, qx::WriteTransaction transaction)
{
    return access(core, transaction, [&](GIC::Frame frame, std::uint32_t owner, const auto &moved) { return controller.write(frame, owner, moved); });
}
