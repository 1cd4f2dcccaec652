#pragma once

#include "Registry/ComponentRuntimeParameters.h"

class Core;

// The parameters of one core, for its debuggers. Those that can change act on its scheduler.
class CoreParameters final : public kq::ComponentRuntimeParameters {
public:
    CoreParameters(Core &core, std::span<const ParameterRow> descriptions, const kq::ParameterMap &initValues,
                   kq::Port &debugPort, kq::Component &owner);

    // False when there is none of that name.
    static bool set(Core &core, const std::string &name, std::uint64_t value);

private:
    bool getRuntimeValue(const std::string &name, std::int64_t &number, std::string &text) override;
    bool setRuntimeValue(const std::string &name, std::int64_t number, const std::string &text) override;

    Core &core;
};
