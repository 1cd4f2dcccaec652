#include "GIC/MessageFrame.h"

#include "Framework/ParameterMap.h"
#include "GIC/Distributor.h"

#include <stdexcept>

namespace GICv3 {

std::unique_ptr<MessageFrame::Settings> MessageFrame::Settings::read(const kq::ParameterMap &parameters, unsigned number, bool isNonSecure, std::uint32_t endOfInterrupts)
{
    const std::string name = std::string("MSI_") + (isNonSecure ? "NS" : "S") + "-frame" + std::to_string(number);
    const Settings settings{number, isNonSecure, parameters.getUint32(name + "-min-SPI"), parameters.getUint32(name + "-max-SPI"), parameters.getUint64(name + "-base")};
    if (!settings.first && !settings.last)
        return nullptr;
    if (settings.first < firstShared || settings.last < settings.first || settings.last >= endOfInterrupts)
        throw std::runtime_error(name + "-min-SPI and/or " + name + "-max-SPI are out of range. MSI frame " + std::to_string(number) + " will not be present.");
    return std::make_unique<Settings>(settings);
}

std::string MessageFrame::Settings::text() const
{
    return std::string("MSI ") + (isNonSecure ? "non-secure" : "secure") + " frame " + std::to_string(number);
}

MessageFrame::MessageFrame(const Settings &settings, std::uint64_t product, std::uint32_t implementation, Distributor &distributor)
    : settings(settings)
    , identification(product ? product : Identification::designer)
    , implementation((implementation & ~0xF0FFFu) | (identification >> 32 & 15) << 8 | (identification >> 12 & 0x7F))
    , distributor(distributor)
    , frame(*this, registerRows(), &monitor)
{
}

std::span<const qx::FrameRow<MessageFrame>> MessageFrame::registerRows()
{
    using F = MessageFrame;
    using Access = qx::RegisterAccess;
    constexpr auto type = [](F &f, const Access &) -> std::uint64_t { return f.settings.first << 16 | (f.settings.last - f.settings.first + 1); };
    constexpr auto identification = [](F &f, const Access &access) -> std::uint64_t { return f.identification >> 8 * access.index & 0xFF; };
    constexpr auto isNonSecure = [](const F &f, unsigned) { return f.settings.isNonSecure; };
    constexpr auto isSecure = [](const F &f, unsigned) { return !f.settings.isNonSecure; };
    static constexpr qx::FrameRow<F> rows[] = {
        {0x008, "MSI_TYPER", type, nullptr},
        {0x040, "MSI_SETSPI_NS", nullptr, qx::set<&F::send>, {.merging = qx::Merging::Zero, .exists = isNonSecure}},
        {0x040, "MSI_SETSPI_S", nullptr, qx::set<&F::send>, {.merging = qx::Merging::Zero, .exists = isSecure}},
        {0xFCC, "MSI_IIDR", [](F &f, const Access &) -> std::uint64_t { return f.implementation; }, nullptr},
        {0xFD0, "MSI_PIDR#", identification, nullptr, {.count = 4, .first = 4}},
        {0xFE0, "MSI_PIDR#", identification, nullptr, {.count = 4}},
    };
    return rows;
}

void MessageFrame::send(std::uint32_t value)
{
    const std::uint32_t id = value & 0x3FF;
    const char *const reg = settings.isNonSecure ? "MSI_SETSPI_NS" : "MSI_SETSPI_S";
    if (id >= settings.first && id <= settings.last)
        distributor.setByMessage(id, true, true, reg);
    else
        monitor.fire(UnitEvent::MessageOutOfRange, id, reg);
}

}
