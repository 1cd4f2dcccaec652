#include "GIC/GICv3IRI.h"

#include "Framework/ParameterMap.h"

#include <algorithm>
#include <cstring>
#include <sstream>
#include <stdexcept>

namespace GICv3 {

namespace {

Distributor::Configuration distributorConfiguration(const kq::ParameterMap &parameters)
{
    return {
        .sharedInterrupts = std::min(parameters.getUint32("SPI-count", 224), endOfShared - firstShared),
        .priorityBits = parameters.getUint32("priority-bits", 5),
        .hasTwoSecurityStates = parameters.getBool("has-two-security-states", true),
        .hasAffinity3 = parameters.getBool("A3-affinity-supported", false),
        .identification = parameters.getUint32("IIDR", 0),
        .hasMessages = parameters.getUint32("ITS-count", 0) != 0 || parameters.getBool("direct-lpi-support", false),
        .hasDirectMessages = parameters.getBool("direct-lpi-support", false),
        .idBits = std::clamp(parameters.getUint32("IRI-ID-bits", 16), 14u, 24u),
    };
}

}

std::vector<std::uint32_t> GICv3IRI::parseAffinities(const std::string &text)
{
    std::vector<std::uint32_t> affinities;
    std::istringstream list(text);
    for (std::string item; std::getline(list, item, ',');) {
        unsigned levels[4];
        char rest;
        if (std::sscanf(item.c_str(), " %u . %u . %u . %u %c", &levels[0], &levels[1], &levels[2], &levels[3], &rest) != 4
            || std::ranges::any_of(levels, [](unsigned level) { return level > 255; }))
            throw std::runtime_error("Parameter 'CPU-affinities': a core's affinity is four numbers up to 255, as in 0.0.1.0, not '" + item + "'");
        affinities.push_back(levels[0] << 24 | levels[1] << 16 | levels[2] << 8 | levels[3]);
    }
    return affinities;
}

std::string GICv3IRI::affinityText(std::uint32_t affinity)
{
    std::string text;
    for (unsigned lsb : {24, 16, 8, 0})
        text += std::to_string(affinity >> lsb & 0xFF) + (lsb ? "." : "");
    return text;
}

GICv3IRI::GICv3IRI(const std::string &instanceName, kq::SimulationContext *context, const kq::ParameterMap &parameters)
    : kq::Component(instanceName, context)
    , base(parameters.getUint64("reg-base", defaultBase))
    , distributor(distributorConfiguration(parameters), memory)
    , slave(colonQualifiedName("bus_decoder"), context, 0, 3)
{
    for (const std::uint32_t affinity : parseAffinities(parameters.getString("CPU-affinities", "0.0.0.0"))) {
        const auto number = static_cast<std::uint32_t>(distributor.getRedistributors().size());
        Redistributor &redistributor = distributor.addRedistributor(affinity, number);
        publishPeerPortIndexed("redistributor_m", redistributor.comms, number);
        publishPeerPortIndexed("wake_request", redistributor.wakeRequest, number);
        for (unsigned input = 0; input < Redistributor::privateInputs; ++input)
            publishPeerPortIndexed("ppi_in_" + std::to_string(number), redistributor.inputs[input], input);
    }
    if (distributor.getRedistributors().empty())
        throw std::runtime_error("Parameter 'CPU-affinities': there must be at least one core");
    distributor.getRedistributors().back()->setLast(true);
    for (std::uint32_t i = 0; i < parameters.getUint32("ITS-count", 0); ++i)
        translationServices.push_back(std::make_unique<InterruptTranslationService>(
            InterruptTranslationService::Configuration{.eventBits = std::min(distributor.getConfiguration().idBits, 16u), .identification = distributor.getConfiguration().identification},
            memory, [this](std::uint64_t address) { return findCore(address); }));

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

Redistributor *GICv3IRI::findCore(std::uint64_t address) const
{
    const auto &redistributors = distributor.getRedistributors();
    const std::uint64_t core = (address - base - Distributor::frameSize) / Redistributor::frameSize;
    return core < redistributors.size() ? redistributors[core].get() : nullptr;
}

std::uint32_t GICv3IRI::readWord(std::uint64_t offset, bool nonSecure) const
{
    if (offset < Distributor::frameSize)
        return distributor.read(static_cast<unsigned>(offset), nonSecure);
    if (offset < translationOffset())
        return findCore(base + offset)->read(static_cast<unsigned>((offset - Distributor::frameSize) % Redistributor::frameSize), nonSecure);
    const std::uint64_t behind = offset - translationOffset(), service = behind / InterruptTranslationService::frameSize;
    return service < translationServices.size() ? translationServices[service]->read(static_cast<unsigned>(behind % InterruptTranslationService::frameSize)) : 0;
}

void GICv3IRI::writeWord(std::uint64_t offset, std::uint32_t value, unsigned bytes, const qx::MemoryAttributes &attributes)
{
    const bool nonSecure = attributes.attributes & qx::MemoryAttributes::NonSecure;
    if (offset < Distributor::frameSize)
        return distributor.write(static_cast<unsigned>(offset), value, bytes, nonSecure);
    if (offset < translationOffset())
        return findCore(base + offset)->write(static_cast<unsigned>((offset - Distributor::frameSize) % Redistributor::frameSize), value, bytes, nonSecure);
    const std::uint64_t behind = offset - translationOffset(), service = behind / InterruptTranslationService::frameSize;
    const auto inFrame = static_cast<unsigned>(behind % InterruptTranslationService::frameSize);
    if (service >= translationServices.size())
        return;
    if (inFrame == InterruptTranslationService::translaterOffset)
        translationServices[service]->translate(attributes.masterId, value);
    else
        translationServices[service]->write(inFrame, value);
}

qx::Tx_Result GICv3IRI::read(qx::ReadTransaction transaction)
{
    const bool nonSecure = transaction.attributes && transaction.attributes->attributes & qx::MemoryAttributes::NonSecure;
    const std::uint64_t offset = transaction.address - base, bytes = transaction.record->beatSize();
    std::uint64_t value = readWord(offset & ~3ull, nonSecure) >> offset % 4 * 8;
    if (bytes == 8)
        value |= std::uint64_t{readWord(offset + 4, nonSecure)} << 32;
    std::memcpy(transaction.record->data, &value, bytes);
    return qx::Tx_Result::Ok;
}

qx::Tx_Result GICv3IRI::write(qx::WriteTransaction transaction)
{
    const qx::MemoryAttributes attributes = transaction.attributes ? *transaction.attributes : qx::MemoryAttributes{};
    const std::uint64_t offset = transaction.address - base, bytes = transaction.record->beatSize();
    std::uint32_t words[2] = {};
    std::memcpy(words, transaction.record->data, bytes);
    writeWord(offset, words[0], static_cast<unsigned>(std::min<std::uint64_t>(bytes, 4)), attributes);
    if (bytes == 8)
        writeWord(offset + 4, words[1], 4, attributes);
    return qx::Tx_Result::Ok;
}

}
