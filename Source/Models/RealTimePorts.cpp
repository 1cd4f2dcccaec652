// Sends the accesses of a version 8-R core to its device ports, fast RAM or flash if their address is in the window of one of these.

#include "Models/RealTimePorts.h"

#include "Bus/RemapTransactionIntermediary.h"
#include "Framework/SerializedObjects.h"
#include "Memory/VMSA/BusAttributes.h"
#include "Models/FastMemoryAtomics.h"

using Attributes = qx::MemoryAttributes;
using Control = qx::QXBusMapperControl;

static constexpr std::uint32_t commonMemory = 0, toController = 1 + RealTimePorts::WindowCount; // outputs of the mapper that belong to no window

// Ports take exclusive accesses to one word at most.
static struct final : qx::RemapTransactionIntermediary {
    static qx::Tx_Result check(std::uint64_t address, qx::TransactionRecord &record, Continuation &next)
    {
        return record.length() > 4 ? qx::Tx_Result::SlaveError : next.forward(address, record);
    }
    qx::Tx_Result interceptRead(std::uint64_t address, qx::TransactionRecord &record, Continuation &next) override { return check(address, record, next); }
    qx::Tx_Result interceptWrite(std::uint64_t address, qx::TransactionRecord &record, Continuation &next) override { return check(address, record, next); }
} exclusiveWords;

RealTimePorts::RealTimePorts(kq::Component &owner, const std::string &core, const Places &places)
    : places(places)
{
    for (Way &way : ways) {
        const std::string name = core + (&way == ways ? ".mapper_iside" : ".mapper_dside");
        way.mapper = new qx::QXBusMapper(owner.colonQualifiedName(name), owner.getSimulationContext(), 2 + WindowCount, {});
        owner.addChild(way.mapper);
        kq::connectPorts(way.mapper->findPort("control"), way.control);
        way.control.remap.addBehaviour<&RealTimePorts::route>(this);
        for (std::uint32_t window = 0; window < WindowCount; ++window)
            kq::connectPorts(way.mapper->findPort("qxbus_m", 1 + window), ports[window]);
        kq::connectPorts(way.mapper->findPort("qxbus_m", toController), controllerPort);
    }
    reset();
}

std::uint32_t RealTimePorts::route(qx::RemapRequest &request)
{
    const bool isHypervisor = AccessContext::of(request.attributes.userWord).exceptionLevel == 2;
    if (const std::uint64_t offset = request.address - controllerBase; offset < controllerSize) {
        constexpr std::uint64_t inPage = 0xFFF;
        request.targetPage = offset & ~inPage;
        return toController;
    }
    request.allowDirectAccess = true; // direct reads open the page to direct writes, too, and the other way round
    for (unsigned index = 0; index < WindowCount; ++index)
        if (request.address - places[index].base < places[index].size) {
            const bool isEnabled = isHypervisor ? enables[index].hypervisor : enables[index].guest;
            // A disabled window at address 0, where programs begin, hides no memory: the platform hasn't chosen a place for it.
            if (!isEnabled && places[index].base == 0)
                break;
            return routeTo(static_cast<Window>(index), isEnabled, request);
        }
    return commonMemory;
}

// Where the window is disabled, the common memory answers accesses to the fast RAM, and fetches of code at device ports. Others are
// refused then.
std::uint32_t RealTimePorts::routeTo(Window window, bool isEnabled, qx::RemapRequest &request)
{
    std::uint32_t &word = request.attributes.attributes;
    const bool isExclusive = word & Attributes::Exclusive;
    word &= ~std::uint32_t{Attributes::Exclusive};
    const bool isAtomic = request.attributes.getTransactionClass() == Attributes::TransactionClass::FarAtomic;
    if (window == FastMemory) {
        if (!isEnabled)
            return commonMemory;
        // Masters outside share only memory that caches of the cluster can't hold.
        constexpr std::uint32_t allocations = Attributes::ReadAllocate | Attributes::WriteAllocate;
        const bool isDevice = (word & Attributes::OuterMask) <= Attributes::OuterDevice, isCacheable = !isDevice && word & (allocations | allocations << Attributes::outerShift);
        const bool isForOthers = (word & Attributes::ShareabilityMask) == Attributes::OuterShareable && !isCacheable;
        if (isAtomic && !places[window].takesAtomics && isForOthers)
            return Control::refuse;
        const bool isLeftToMemory = places[window].isShared && isForOthers;
        if (atomics && (isAtomic ? !isLeftToMemory : atomics->isWatched())) // also prevents direct access to host memory
            request.intermediary = atomics;
        const auto error = errors.at(request.address - places[window].base);
        if (error != qx::ErrorRanges::None && onError)
            onError(error == qx::ErrorRanges::Uncorrectable);
        return error == qx::ErrorRanges::Uncorrectable ? Control::refuse : 1 + window;
    }
    if (window == Flash) {
        request.allowDirectAccess = false; // direct reads mustn't open the page to direct writes
        if (!isEnabled || isExclusive || (!request.isRead && !(word & Attributes::Debug)))
            return Control::refuse;
        word &= ~std::uint32_t{Attributes::ShareabilityMask};
        return 1 + window;
    }
    if (word & Attributes::Instruction) {
        if (!isEnabled)
            return commonMemory;
        request.completion = qx::Tx_Result::DecodeError;
        return Control::refuse;
    }
    if (!isEnabled || ((isExclusive || isAtomic) && !(places[window].takesAtomics && (allowsAtomics || isExclusive))))
        return Control::refuse;
    request.allowDirectAccess = false; // the same: atomics and exclusives would be direct, too
    if (isExclusive)
        request.intermediary = &exclusiveWords;
    // These are devices, whatever memory type the program gives the address.
    constexpr std::uint32_t device = Attributes::OuterDevice | Attributes::Bufferable | Attributes::OuterShareable;
    word &= ~(Attributes::InnerMask | Attributes::OuterMask | Attributes::ShareabilityMask | Attributes::DeviceReordering | Attributes::DeviceGathering);
    word |= device;
    return 1 + window;
}

void RealTimePorts::placeController(std::uint64_t base, std::uint32_t size)
{
    controllerBase = base;
    controllerSize = size;
    routesChanged();
}

void RealTimePorts::setEnables(Window window, Enables newEnables)
{
    if (enables[window] == newEnables)
        return;
    enables[window] = newEnables;
    routesChanged();
}

void RealTimePorts::setErrors(std::uint64_t offset, std::uint64_t length, qx::ErrorRanges::Error error)
{
    const std::uint64_t size = places[FastMemory].size;
    if (offset >= size || length > size - offset)
        return;
    errors.set(offset, length, error);
    routesChanged();
}

void RealTimePorts::clearErrors()
{
    errors.clear();
    routesChanged();
}

void RealTimePorts::routesChanged()
{
    for (Way &way : ways)
        way.control.allBusMapChanging();
}

void RealTimePorts::reset()
{
    for (unsigned window = 0; window < WindowCount; ++window)
        setEnables(static_cast<Window>(window), {places[window].isEnabledAtReset, places[window].isEnabledAtReset});
}

void RealTimePorts::resetDevicePorts()
{
    for (const Window window : {LowLatencyPort, SharedPort})
        setEnables(window, {places[window].isEnabledAtReset, places[window].isEnabledAtReset});
}

// RealTimeMemoryPorts saves the errors, since older checkpoints lack them.
void RealTimePorts::serialize(cp::SerializationInterface &serializer)
{
    objectsField(serializer, nullptr, enables, [&](Enables &enable) {
        serializer.field("enabled", &enable.guest);
        serializer.field("enabled_el2", &enable.hypervisor);
    });
    if (!serializer.is_saving())
        routesChanged();
}
