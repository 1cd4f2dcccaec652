#include "GIC/GICv3IRI.h"

#include "Framework/ParameterMap.h"

#include <algorithm>
#include <cstring>
#include <sstream>
#include <stdexcept>

namespace GICv3 {

namespace {

bool isNonSecure(const qx::MemoryAttributes *attributes)
{
    return attributes && attributes->attributes & qx::MemoryAttributes::NonSecure;
}

Distributor::Configuration distributorConfiguration(const kq::ParameterMap &parameters)
{
    return {
        .sharedInterrupts = std::min(parameters.getUint32("SPI-count", 224), endOfShared - firstShared),
        .priorityBits = parameters.getUint32("priority-bits", 5),
        .hasTwoSecurityStates = parameters.getBool("has-two-security-states", true),
        .hasAffinity3 = parameters.getBool("A3-affinity-supported", false),
        .identification = parameters.getUint32("IIDR", 0),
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
    , distributor(distributorConfiguration(parameters))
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

    for (std::uint32_t input = 0; input < sharedInputs; ++input) {
        publishPeerPortIndexed("spi_in", sharedInterrupts[input], input);
        sharedInterrupts[input].setValue.addOwnedBehaviour<&GICv3IRI::setSharedInput>(this, input);
    }
    publishPeerPort("qxbus_s", slave.findPort("qxbus_s"));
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
    distributor.reset();
}

void GICv3IRI::onReset(kq::Signal::State level)
{
    if (level == kq::Signal::Set)
        distributor.reset();
}

void GICv3IRI::setSharedInput(std::uint32_t input, kq::Signal::State level)
{
    distributor.setSharedInput(firstShared + input, level == kq::Signal::Set);
}

// --- Registers

std::uint32_t GICv3IRI::readWord(std::uint64_t address, bool nonSecure)
{
    const std::uint64_t offset = address - base, behind = offset - Distributor::frameSize;
    if (offset < Distributor::frameSize)
        return distributor.read(static_cast<unsigned>(offset), nonSecure);
    const auto &redistributors = distributor.getRedistributors();
    const std::uint64_t core = behind / Redistributor::frameSize;
    return core < redistributors.size() ? redistributors[core]->read(static_cast<unsigned>(behind % Redistributor::frameSize), nonSecure) : 0;
}

void GICv3IRI::writeWord(std::uint64_t address, std::uint32_t value, unsigned bytes, bool nonSecure)
{
    const std::uint64_t offset = address - base, behind = offset - Distributor::frameSize;
    const auto &redistributors = distributor.getRedistributors();
    const std::uint64_t core = behind / Redistributor::frameSize;
    if (offset < Distributor::frameSize)
        distributor.write(static_cast<unsigned>(offset), value, bytes, nonSecure);
    else if (core < redistributors.size())
        redistributors[core]->write(static_cast<unsigned>(behind % Redistributor::frameSize), value, bytes, nonSecure);
}

qx::Tx_Result GICv3IRI::read(qx::ReadTransaction transaction)
{
    const bool nonSecure = isNonSecure(transaction.attributes);
    const std::uint64_t address = transaction.address, bytes = transaction.record->beatSize();
    std::uint64_t value = readWord(address & ~3ull, nonSecure) >> address % 4 * 8;
    if (bytes == 8)
        value |= std::uint64_t{readWord(address + 4, nonSecure)} << 32;
    std::memcpy(transaction.record->data, &value, bytes);
    return qx::Tx_Result::Ok;
}

qx::Tx_Result GICv3IRI::write(qx::WriteTransaction transaction)
{
    const bool nonSecure = isNonSecure(transaction.attributes);
    const std::uint64_t bytes = transaction.record->beatSize();
    std::uint32_t words[2] = {};
    std::memcpy(words, transaction.record->data, bytes);
    writeWord(transaction.address, words[0], static_cast<unsigned>(std::min<std::uint64_t>(bytes, 4)), nonSecure);
    if (bytes == 8)
        writeWord(transaction.address + 4, words[1], 4, nonSecure);
    return qx::Tx_Result::Ok;
}

}
