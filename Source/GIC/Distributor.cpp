#include "GIC/Distributor.h"

#include <algorithm>
#include <utility>

namespace GICv3 {

namespace {

constexpr unsigned partNumber = 0x492;
constexpr unsigned routers = 0x6000, endOfRouters = 0x8000;
enum Register : unsigned {
    CTLR = 0x00,
    TYPER = 0x04,
    IIDR = 0x08,
    SETSPI_NSR = 0x40,
    CLRSPI_NSR = 0x48,
    SETSPI_SR = 0x50,
    CLRSPI_SR = 0x58,
};
constexpr std::uint32_t toAnyCore = 1u << 31; // GICD_IROUTER.IRM

std::uint8_t priorityMask(unsigned bits)
{
    return static_cast<std::uint8_t>(0xFF << (8 - std::clamp(bits, 4u, 8u)));
}

}

Distributor::Distributor(const Configuration &configuration, QXBusMaster &memory)
    : configuration(configuration)
    , memory(memory)
    , interrupts(firstShared, configuration.sharedInterrupts, priorityMask(configuration.priorityBits), [this](std::uint32_t id) { offerInterrupt(id); })
    , routes(configuration.sharedInterrupts)
    , control(affinityRouting | (configuration.hasTwoSecurityStates ? 0 : +securityDisabled))
{
}

Redistributor &Distributor::addRedistributor(std::uint32_t affinity, std::uint32_t number)
{
    return *redistributors.emplace_back(std::make_unique<Redistributor>(*this, affinity, number, priorityMask(configuration.priorityBits)));
}

void Distributor::reset()
{
    control = affinityRouting | (configuration.hasTwoSecurityStates ? 0 : +securityDisabled);
    for (std::uint32_t id = interrupts.begin(); id != interrupts.end(); ++id)
        withdrawInterrupt(id);
    interrupts.reset();
    std::ranges::fill(routes, Route{});
    for (const auto &redistributor : redistributors)
        redistributor->reset();
}

// --- Where interrupts go

GroupFlags Distributor::enabledGroups() const
{
    return {(control & EnableGroup0) != 0, (control & EnableGroup1Secure) != 0, (control & EnableGroup1NonSecure) != 0};
}

void Distributor::offerInterrupt(std::uint32_t id)
{
    const DistributorInterrupt &interrupt = interrupts[id];
    const Group group = interrupt.group(hasSecurity());
    if (!interrupt.isReady() || !enabledGroups()[group])
        return withdrawInterrupt(id);
    Route &route = routeOf(id);
    if (!route.offeredTo)
        route.offeredTo = chooseCore(route, group);
    if (route.offeredTo)
        route.offeredTo->offer(route.toAny && redistributors.size() > 1 ? Redistributor::Type::Ask : Redistributor::Type::Set,
                               {id, group, interrupt.priority});
}

void Distributor::withdrawInterrupt(std::uint32_t id)
{
    if (Redistributor *const core = std::exchange(routeOf(id).offeredTo, nullptr))
        core->withdraw(id);
}

// A given core gets its interrupts even if it sleeps. Others go round among those that would take them.
Redistributor *Distributor::chooseCore(const Route &route, Group group) const
{
    if (!route.toAny) {
        const auto core = std::ranges::find(redistributors, route.affinity, [](const auto &r) { return r->getAffinity(); });
        return core == redistributors.end() ? nullptr : core->get();
    }
    if (redistributors.size() == 1)
        return redistributors.front().get();
    const auto last = std::ranges::find(redistributors, route.lastTaker, [](const auto &r) -> const Redistributor * { return r.get(); });
    const std::size_t first = last == redistributors.end() ? 0 : last - redistributors.begin() + 1;
    for (std::size_t i = 0; i < redistributors.size(); ++i) {
        Redistributor &core = *redistributors[(first + i) % redistributors.size()];
        if (!core.isAsleep() && core.groupsOfCPU()[group])
            return &core;
    }
    return nullptr;
}

void Distributor::coreChanged()
{
    for (std::uint32_t id = interrupts.begin(); id != interrupts.end(); ++id)
        if (interrupts[id].isPending() && !routeOf(id).offeredTo)
            offerInterrupt(id);
}

void Distributor::activated(std::uint32_t id, const Redistributor &core)
{
    if (!interrupts.contains(id))
        return;
    interrupts[id].isActive = true;
    interrupts[id].isLatched = false;
    routeOf(id).offeredTo = nullptr;
    routeOf(id).lastTaker = &core;
}

void Distributor::released(std::uint32_t id, const Redistributor &core)
{
    if (!interrupts.contains(id) || routeOf(id).offeredTo != &core)
        return;
    routeOf(id).offeredTo = nullptr;
    routeOf(id).lastTaker = &core;
    offerInterrupt(id);
}

void Distributor::deactivated(std::uint32_t id, GroupFlags allowed)
{
    if (!interrupts.contains(id) || !allowed[interrupts[id].group(hasSecurity())])
        return;
    interrupts[id].isActive = false;
    offerInterrupt(id);
}

void Distributor::setSharedInput(std::uint32_t id, bool level)
{
    if (!interrupts.contains(id))
        return;
    interrupts[id].setLine(level);
    offerInterrupt(id);
}

void Distributor::setByMessage(std::uint32_t id, bool on, bool nonSecure)
{
    if (!interrupts.contains(id))
        return;
    DistributorInterrupt &interrupt = interrupts[id];
    if (nonSecure && !interrupt.isGroup1 && interrupt.nonSecureAccess < (on ? 1 : 2))
        return;
    (interrupt.isEdgeTriggered ? interrupt.isLatched : interrupt.isHeldByMessage) = on;
    offerInterrupt(id);
}

void Distributor::sendSGI(const Redistributor &source, const Command &request)
{
    const bool toAllOthers = request.get(7);
    const std::uint32_t targets = request.get(31, 16), firstTarget = request.get(59, 56) * 16;
    const std::uint32_t cluster = request.get(39, 32) << 8 | request.get(47, 40) << 16 | request.get(55, 48) << 24;
    for (const auto &core : redistributors) {
        const std::uint32_t affinity = core->getAffinity(), target = (affinity & 0xFF) - firstTarget;
        const bool isTarget = toAllOthers ? core.get() != &source : (affinity & ~0xFFu) == cluster && target < 16 && targets >> target & 1;
        if (isTarget)
            core->receiveSGI(request.get(15, 12), request.get(5, 4), request.get(6));
    }
}

// --- Registers

std::uint32_t Distributor::readIdentification(unsigned offset, unsigned part)
{
    constexpr std::uint8_t architecture = 3, usesJedecCode = 8;
    const std::uint8_t bytes[] = {
        0x40, 0, 0, 0, static_cast<std::uint8_t>(part), static_cast<std::uint8_t>(part >> 8), architecture << 4 | usesJedecCode, 0, 0x0D, 0xF0, 0x05, 0xB1,
    };
    return bytes[(offset - identificationOffset) / 4];
}

std::uint32_t Distributor::readControl(bool nonSecure) const
{
    constexpr std::uint32_t visibleRouting = 1 << 4;
    if (!configuration.hasTwoSecurityStates)
        return (control & (securityDisabled | EnableGroup0 | EnableGroup1NonSecure)) | visibleRouting;
    return nonSecure ? visibleRouting | (control & EnableGroup1NonSecure) : control;
}

void Distributor::writeControl(std::uint32_t value, bool nonSecure)
{
    if (nonSecure)
        value = (control & ~EnableGroup1NonSecure) | (value & EnableGroup1NonSecure);
    control = (value & (EnableGroup0 | EnableGroup1NonSecure | EnableGroup1Secure | securityDisabled)) | (control & securityDisabled) | affinityRouting;
    if (control & securityDisabled)
        control &= ~EnableGroup1Secure;
    for (const auto &redistributor : redistributors)
        redistributor->settingsChanged();
    for (std::uint32_t id = interrupts.begin(); id != interrupts.end(); ++id)
        offerInterrupt(id);
}

std::uint32_t Distributor::readType() const
{
    constexpr std::uint32_t sharedByMessage = 1 << 16;
    const unsigned idBits = configuration.hasMessages ? configuration.idBits : 10;
    return (configuration.sharedInterrupts + 31) / 32 | hasSecurity() << 10 | sharedByMessage | configuration.hasMessages << 17 | (idBits - 1) << 19 | configuration.hasAffinity3 << 24;
}

bool Distributor::mayRoute(std::uint32_t id, bool nonSecure) const
{
    return interrupts.contains(id) && (!nonSecure || interrupts[id].isGroup1 || interrupts[id].nonSecureAccess == 3);
}

std::uint32_t Distributor::read(unsigned offset, bool nonSecure) const
{
    nonSecure &= hasSecurity();
    if (DistributorInterruptSet::hasRegister(offset))
        return interrupts.read(offset, nonSecure);
    if (offset >= identificationOffset)
        return readIdentification(offset, partNumber);
    if (offset >= routers && offset < endOfRouters) {
        const std::uint32_t id = (offset - routers) / 8;
        if (!mayRoute(id, nonSecure))
            return 0;
        const Route &route = routes[id - firstShared];
        return offset % 8 ? route.affinity >> 24 : (route.affinity & 0xFFFFFF) | (route.toAny ? toAnyCore : 0);
    }
    return offset == CTLR ? readControl(nonSecure) : offset == TYPER ? readType() : offset == IIDR ? configuration.identification : 0;
}

void Distributor::write(unsigned offset, std::uint32_t value, unsigned bytes, bool nonSecure)
{
    nonSecure &= hasSecurity();
    if (DistributorInterruptSet::hasRegister(offset))
        return interrupts.write(offset, value, bytes, nonSecure);
    if (offset >= routers && offset < endOfRouters) {
        const std::uint32_t id = (offset - routers) / 8;
        if (!mayRoute(id, nonSecure))
            return;
        Route &route = routeOf(id);
        if (offset % 8) {
            route.affinity = (route.affinity & 0xFFFFFF) | (configuration.hasAffinity3 ? value << 24 : 0);
        } else {
            route.affinity = (route.affinity & ~0xFFFFFFu) | (value & 0xFFFFFF);
            route.toAny = value & toAnyCore;
        }
        withdrawInterrupt(id);
        return offerInterrupt(id);
    }
    switch (offset) {
    case CTLR:
        return writeControl(value, nonSecure);
    case SETSPI_NSR:
    case CLRSPI_NSR:
        return setByMessage(value, offset == SETSPI_NSR, nonSecure);
    case SETSPI_SR:
    case CLRSPI_SR:
        if (!nonSecure && hasSecurity())
            setByMessage(value, offset == SETSPI_SR, false);
    }
}

}
