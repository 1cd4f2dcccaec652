#include "GIC/GICv3IRI.h"

#include "Core/Interrupts/Affinity.h"
#include "Framework/ParameterMap.h"

#include <algorithm>
#include <cstring>
#include <stdexcept>

namespace GICv3 {

namespace {

Distributor::Configuration distributorConfiguration(const kq::ParameterMap &parameters)
{
    return {
        .sharedInterrupts = std::min(parameters.getUint32("SPI-count"), endOfShared - firstShared),
        .priorityBits = parameters.getUint32("priority-bits"),
        .hasTwoSecurityStates = parameters.getBool("has-two-security-states"),
        .hasAffinity3 = parameters.getBool("A3-affinity-supported"),
        .identification = parameters.getUint32("IIDR"),
        .hasMessages = parameters.getUint32("ITS-count") != 0 || parameters.getBool("direct-lpi-support"),
        .hasDirectMessages = parameters.getBool("direct-lpi-support"),
        .idBits = std::clamp(parameters.getUint32("IRI-ID-bits"), 14u, 24u),
    };
}

}

// --- Building

std::vector<std::uint32_t> GICv3IRI::readAffinities(const kq::ParameterMap &parameters)
{
    constexpr std::size_t maxCores = 256;
    const std::string text = parameters.getString("CPU-affinities");
    const char *problem = "No affinity addresses for CPUs specified (CPU-affinities)";
    if (!text.empty()) {
        if (auto affinities = parseAffinities(text)) {
            if (affinities->size() > maxCores) {
                message("Too many CPU affinity addresses specified; truncating to first 256 entries.", Error);
                affinities->resize(maxCores);
            }
            return *affinities;
        }
        problem = "Could not parse affinity addresses for CPUs (CPU-affinities)";
    }
    message(std::string(problem) + "; assuming single CPU connected at 0.0.0.0.", Error);
    return {0};
}

// Returns the first address behind them, if they follow each other.
std::uint64_t GICv3IRI::placeRedistributors(const kq::ParameterMap &parameters)
{
    std::map<std::uint32_t, std::uint64_t> addresses;
    const std::string text = parameters.getString("reg-base-per-redistributor");
    if (const auto position = text.empty() ? std::nullopt : parseAddressesOfCores(text, addresses))
        throw std::runtime_error("cannot parse reg-base-per-redistributor values (provided from command line or file) for definition at character "
                                 + std::to_string(*position));

    constexpr std::uint64_t alignment = 0x10000;
    std::uint64_t next = base + Distributor::frameSize;
    for (const auto &redistributor : distributor.getRedistributors()) {
        const std::uint32_t affinity = redistributor->getAffinity();
        const std::uint64_t start = text.empty() ? next : addresses[affinity];
        if (start == 0 || start % alignment) {
            message("redistributor " + affinityText(affinity) + " does not have a a base address specified and will not appear in the memory map.", Error);
            continue;
        }
        redistributorFrames.push_back({start, redistributor.get()});
        next += Redistributor::frameSize;
    }
    for (const auto &[start, redistributor] : redistributorFrames)
        redistributor->setLast(!findFrame(redistributorFrames, start + Redistributor::frameSize));
    return next;
}

void GICv3IRI::createTranslationServices(const kq::ParameterMap &parameters, std::uint64_t address)
{
    const InterruptTranslationService::Configuration configuration{
        .eventBits = parameters.getUint32("ITS-ID-bits"),
        .deviceBits = parameters.getUint32("ITS-device-bits"),
        .identification = distributor.getConfiguration().identification,
    };
    const auto findCore = [this](std::uint64_t start) {
        const auto *const frame = findFrame(redistributorFrames, start);
        return frame ? frame->unit : nullptr;
    };
    for (std::uint32_t i = 0; i < parameters.getUint32("ITS-count"); ++i) {
        const auto &service = translationServices.emplace_back(std::make_unique<InterruptTranslationService>(configuration, memory, findCore));
        const std::uint64_t start = parameters.getUint64("ITS" + std::to_string(i) + "-base");
        translationFrames.push_back({start ? start : address, service.get()});
        address += InterruptTranslationService::frameSize;
    }
}

GICv3IRI::GICv3IRI(const std::string &instanceName, kq::SimulationContext *context, const kq::ParameterMap &parameters)
    : kq::Component(instanceName, context)
    , parameters(parameters)
    , base(parameters.getUint64("reg-base"))
    , distributor(distributorConfiguration(parameters), memory)
    , slave(colonQualifiedName("bus_decoder"), context, 0, 3)
{
    const std::vector<std::uint32_t> affinities = readAffinities(parameters);
    for (const std::uint32_t affinity : groupByCluster(affinities)) {
        const auto number = static_cast<std::uint32_t>(distributor.getRedistributors().size());
        const auto named = std::ranges::find(affinities.rbegin(), affinities.rend(), affinity).base() - affinities.begin();
        Redistributor &redistributor = distributor.addRedistributor(affinity, static_cast<std::uint32_t>(named - 1));
        publishPeerPortIndexed("redistributor_m", redistributor.comms, number);
        publishPeerPortIndexed("wake_request", redistributor.wakeRequest, number);
        for (unsigned input = 0; input < Redistributor::privateInputs; ++input)
            publishPeerPortIndexed("ppi_in_" + std::to_string(number), redistributor.inputs[input], input);
    }
    createTranslationServices(parameters, placeRedistributors(parameters));

    for (std::uint32_t input = 0; input < sharedInputs; ++input) {
        publishPeerPortIndexed("spi_in", sharedInterrupts[input], input);
        sharedInterrupts[input].setValue.addOwnedBehaviour<&GICv3IRI::setSharedInput>(this, input);
    }
    publishPeerPort("qxbus_s", slave.findPort("qxbus_s"));
    publishPeerPort("qxbus_m", memory.port);
    kq::connectPorts(slave.findPort("device"), device);
    device.read.addBehaviour<&GICv3IRI::read>(this);
    device.debugRead.addBehaviour<&GICv3IRI::read>(this);
    device.write.addBehaviour<&GICv3IRI::write>(this);
    device.debugWrite.addBehaviour<&GICv3IRI::write>(this);
    publishPeerPort("reset", resetInput);
    publishPeerPort("po_reset", powerOnResetInput);
    resetInput.setValue.addBehaviour<&GICv3IRI::onReset>(this);
    powerOnResetInput.setValue.addBehaviour<&GICv3IRI::onReset>(this);
    control.reset.addBehaviour<&GICv3IRI::reset>(this);
    control.populateOskiMap.addBehaviour<&GICv3IRI::populateOskiMap>(this);

    checkpoint.add(*this, nullptr, &savedParameters);
    interfaces.RegisterInterface("CheckpointInterface0", 0, &checkpoint);
    traces.setProvider(&interfaces);
    registerOskiInterface("", &traces);
    resetAll();
}

void GICv3IRI::resetAll()
{
    distributor.reset();
    for (const auto &service : translationServices)
        service->reset();
}

void GICv3IRI::onReset(kq::Signal::State level)
{
    if (level == kq::Signal::Set)
        resetAll();
}

void GICv3IRI::setSharedInput(std::uint32_t input, kq::Signal::State level)
{
    distributor.setSharedInput(firstShared + input, level == kq::Signal::Set);
}

// --- Registers

template <class Unit>
const GICv3IRI::Frame<Unit> *GICv3IRI::findFrame(const std::vector<Frame<Unit>> &frames, std::uint64_t address)
{
    const auto frame = std::ranges::find_if(frames, [address](const Frame<Unit> &f) { return address - f.start < Unit::frameSize; });
    return frame == frames.end() ? nullptr : &*frame;
}

bool GICv3IRI::hasRegisterAt(std::uint64_t address) const
{
    return address - base < Distributor::frameSize || findFrame(redistributorFrames, address) || findFrame(translationFrames, address);
}

std::uint32_t GICv3IRI::readWord(std::uint64_t address, bool nonSecure) const
{
    if (address - base < Distributor::frameSize)
        return distributor.read(static_cast<unsigned>(address - base), nonSecure);
    if (const auto *const core = findFrame(redistributorFrames, address))
        return core->unit->read(static_cast<unsigned>(address - core->start), nonSecure);
    const auto *const service = findFrame(translationFrames, address);
    return service ? service->unit->read(static_cast<unsigned>(address - service->start)) : 0;
}

void GICv3IRI::writeWord(std::uint64_t address, std::uint32_t value, unsigned bytes, const qx::MemoryAttributes &attributes)
{
    const bool nonSecure = attributes.attributes & qx::MemoryAttributes::NonSecure;
    if (address - base < Distributor::frameSize)
        return distributor.write(static_cast<unsigned>(address - base), value, bytes, nonSecure);
    if (const auto *const core = findFrame(redistributorFrames, address))
        return core->unit->write(static_cast<unsigned>(address - core->start), value, bytes, nonSecure);
    const auto *const service = findFrame(translationFrames, address);
    if (!service)
        return;
    const auto offset = static_cast<unsigned>(address - service->start);
    if (offset == InterruptTranslationService::translaterOffset)
        service->unit->translate(attributes.masterId, value);
    else
        service->unit->write(offset, value);
}

qx::Tx_Result GICv3IRI::read(qx::ReadTransaction transaction)
{
    const bool nonSecure = transaction.attributes && transaction.attributes->attributes & qx::MemoryAttributes::NonSecure;
    const std::uint64_t address = transaction.address, bytes = transaction.record->beatSize();
    std::uint64_t value = readWord(address & ~3ull, nonSecure) >> address % 4 * 8;
    if (bytes == 8)
        value |= std::uint64_t{readWord(address + 4, nonSecure)} << 32;
    std::memcpy(transaction.record->data, &value, bytes);
    return qx::Tx_Result::Ok;
}

qx::Tx_Result GICv3IRI::write(qx::WriteTransaction transaction)
{
    const qx::MemoryAttributes attributes = transaction.attributes ? *transaction.attributes : qx::MemoryAttributes{};
    const std::uint64_t address = transaction.address, bytes = transaction.record->beatSize();
    std::uint32_t words[2] = {};
    std::memcpy(words, transaction.record->data, bytes);
    writeWord(address, words[0], static_cast<unsigned>(std::min<std::uint64_t>(bytes, 4)), attributes);
    if (bytes == 8)
        writeWord(address + 4, words[1], 4, attributes);
    return qx::Tx_Result::Ok;
}

}
