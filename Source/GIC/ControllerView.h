#pragma once

#include "Bus/RegisterFrame.h"
#include "Debug/OskiBase.h"
#include "Registry/ComponentRuntimeParameters.h"

#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace GICv3 {

// What debuggers see of an interrupt controller: the registers of its units, a group for each.
class ControllerView final : public kq::OskiBase {
public:
    // A core that has some registers for itself
    struct Owner {
        std::uint32_t requester;
        std::string name;
    };

    ControllerView(const std::string &instanceName, kq::Component *host, kq::ComponentTrace &trace, const char *targetName = "GICv3IRI");

    // The model that the component was made as, and what the parameters of that are.
    void describeAs(const ModelPart &model, const kq::ParameterMap &values, kq::Component &component);

    // The registers are listed when a debugger asks for the first time: large controllers have tens of thousands.
    template <class Unit>
    void addUnit(const std::string &group, qx::RegisterFrame<Unit> &frame, std::function<std::vector<Owner>()> owners = {})
    {
        units.push_back([this, group, &frame, owners = std::move(owners)] {
            const auto access = [&frame](bool isWrite, std::uint32_t offset, unsigned bytes, std::uint64_t &value, const qx::RegisterAccess &by) {
                return isWrite ? frame.write(offset, bytes, value, by) : frame.read(offset, bytes, value, by);
            };
            std::vector<qx::FrameRegister> registers;
            frame.forEachRegister([&](const char *, const qx::FrameRegister &reg) { registers.push_back(reg); });
            list(group, registers, access, owners ? owners() : std::vector<Owner>{});
        });
    }

    // Of a register that has been listed, in its unit's frame
    std::uint32_t offsetOf(std::uint32_t number) const { return offsets[number]; }

    Status OskiRegGetGroups(std::uint32_t start, std::uint32_t wanted, std::uint32_t *actual, zorvane::OskiRegGroup_t *groups) override;
    Status OskiRegGetMap(std::uint32_t group, std::uint32_t start, std::uint32_t wanted, std::uint32_t *actual, zorvane::OskiRegInfo_t *infos) override;

private:
    using Access = std::function<bool(bool isWrite, std::uint32_t offset, unsigned bytes, std::uint64_t &value, const qx::RegisterAccess &access)>;
    void list(const std::string &group, std::vector<qx::FrameRegister> registers, const Access &access, const std::vector<Owner> &owners);
    void listAll();

    std::vector<std::function<void()>> units; // that aren't listed yet
    std::vector<std::uint32_t> offsets; // by the register's number
    std::mutex listing;
    std::unique_ptr<kq::ComponentRuntimeParameters> shownParameters; // null within a cluster
};

}
