#pragma once

#include "Bus/RegisterFrame.h"

#include <array>

namespace cp {
class SerializationInterface;
}

namespace GICv3 {

constexpr std::uint8_t secure = 0, nonSecure = 1; // values of RegisterAccess::security

// Records invalid accesses to a unit's registers, which software finds in the unit's status register (STATUSR). There is one for each
// security state.
class InvalidAccessRecorder final : public qx::FrameObserver {
public:
    explicit InvalidAccessRecorder(bool isImplemented, bool recordsViolations = false)
        : isImplemented(isImplemented)
        , recordsViolations(recordsViolations)
    {
    }

    bool exists() const { return isImplemented; }
    void reset() { errors = {}; }
    void serialize(cp::SerializationInterface &serializer);
    void onAccess(const qx::FrameEvent &event) override;

    std::uint32_t read(const qx::RegisterAccess &access) const { return errors[access.security]; }
    void clear(std::uint32_t ones, const qx::RegisterAccess &access) { errors[access.security] &= ~ones; }

private:
    const bool isImplemented, recordsViolations; // violations are accesses to registers of the other security state
    std::array<std::uint32_t, 2> errors{};
};

}
