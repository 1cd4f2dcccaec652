#include "Models/Pravo32/OldDebugRegisters.h"

#include "Core/SystemRegisters/Table/AArch32Row.h"

#include <cstdint>
#include <memory>

using namespace registerTable;

namespace {

using Register = SystemRegister<std::uint32_t>;
using Stored = SystemRegisterStored<std::uint32_t>;

constexpr Rule *userReads = shared<&SharedAccessControls::readEL0WriteEL1>;
constexpr unsigned debugCoprocessor = 14;

// What software sends is never fetched, and nothing comes.
class Status final : public Register {
public:
    using Register::Register;
    std::uint32_t getValue(std::uint32_t) override { return value; }
    AccessOutcome setValue(std::uint32_t, std::uint32_t) override { return AccessOutcome::Allowed; }
    AccessOutcome pokeValue(std::uint32_t newValue, std::uint32_t) override
    {
        value |= newValue & sent;
        return AccessOutcome::Allowed;
    }
    void noteSent() { value |= sent; }

private:
    static constexpr std::uint32_t sent = 1u << 29;
    std::uint32_t value = 2;
};

class Channel final : public Register {
public:
    Channel(const SystemRegisterAccessList &access, std::shared_ptr<Status> status)
        : Register(access, access)
        , status(std::move(status))
    {
    }
    std::uint32_t getValue(std::uint32_t) override { return 0; }
    AccessOutcome setValue(std::uint32_t, std::uint32_t) override
    {
        status->noteSent();
        return AccessOutcome::Allowed;
    }

private:
    const std::shared_ptr<Status> status;
};

}

std::vector<std::shared_ptr<Register>> defineOldDebugRegisters(const RegisterUnits &units)
{
    const auto accessBy = [&](Rule *rule) { return accessList(units, std::array{rule}); };
    const SystemRegisterAccessList user = accessBy(el0), userRead = accessBy(userReads), kernel = accessBy(el1);
    const auto add = [&](const char *name, unsigned crm, unsigned opc2, std::shared_ptr<Register> reg) {
        units.registers.addRegister32(name, {0, 0, crm, opc2, debugCoprocessor}, std::move(reg));
    };
    std::vector<std::shared_ptr<Register>> changing;
    const auto stored = [&] { return changing.emplace_back(std::make_shared<Stored>(kernel, kernel, 0, false)); };
    const auto empty = [&]() -> std::shared_ptr<Register> { return std::make_shared<Stored>(kernel, kernel, 0, true); };

    for (unsigned crn = 0; crn < 16; ++crn)
        for (unsigned crm = 0; crm < 16; ++crm)
            for (unsigned opc2 = 0; opc2 < 8; ++opc2)
                units.registers.removeRegister32({crn, 0, crm, opc2, debugCoprocessor});
    const SystemRegisterAccessList identification = accessBy(el0Read);
    const auto status = std::make_shared<Status>(userRead, userRead);
    add("DIDR", 0, 0, std::make_shared<Stored>(identification, identification, 0x26221140, true));
    add("DSCR", 1, 0, changing.emplace_back(status));
    add("DTR", 5, 0, std::make_shared<Channel>(user, status));
    add("WFAR", 6, 0, stored());
    add("VCR", 7, 0, stored());
    add("DSCCR", 10, 0, empty());
    add("SMCR", 11, 0, stored());

    // Of an instruction set that these cores lack
    using State = CoreStateRuvel;
    const SystemRegisterAccessList handlers = accessList(units, std::array{el0, trap<&RuvelAccessControls::kestrixHandlerAccess>});
    units.registers.addRegister32("KestrixCR", {0, 6, 0, 0, debugCoprocessor}, view<&State::kestrixConfiguration, &State::writeKXECR>(userRead, units));
    units.registers.addRegister32("KestrixHBR", {1, 6, 0, 0, debugCoprocessor}, view<&State::kestrixHandlers, &State::kestrixHandlers>(handlers, units));

    constexpr struct {
        const char *name;
        unsigned opc2, count;
    } points[] = {{"BVR", 4, 6}, {"BCR", 5, 6}, {"WVR", 6, 2}, {"WCR", 7, 2}};
    for (const auto &[name, opc2, count] : points)
        for (unsigned number = 0; number < 16; ++number)
            add(name, number, opc2, number < count ? stored() : empty());
    return changing;
}
