#pragma once

#include "Bus/RegisterFrame.h"
#include "Debug/OskiBase.h"
#include "Registry/ComponentRuntimeParameters.h"

#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace GICv3 {

// Shows the registers of an interrupt controller to debuggers, in one group for each unit.
class ControllerView final : public kq::OskiBase {
public:
    // A core that has its own copy of some registers, and its number on the bus
    struct Owner {
        std::uint32_t requester;
        std::string name;
    };

    ControllerView(const std::string &instanceName, kq::Component *host, kq::ComponentTrace &trace, const char *targetName = "GICv3IRI");

    // Tells debuggers which model the component is, and the values of its parameters.
    void describeAs(const ModelPart &model, const kq::ParameterMap &values, kq::Component &component);

    // Adds a unit's registers. They are listed when a debugger first asks: large controllers have tens of thousands.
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

    // The offset of a listed register in its unit's frame
    std::uint32_t offsetOf(std::uint32_t number) const { return offsets[number]; }

    Status OskiRegGetGroups(std::uint32_t start, std::uint32_t wanted, std::uint32_t *actual, zorvane::OskiRegGroup_t *groups) override;
    Status OskiRegGetMap(std::uint32_t group, std::uint32_t start, std::uint32_t wanted, std::uint32_t *actual, zorvane::OskiRegInfo_t *infos) override;

private:
    using Access = std::function<bool(bool isWrite, std::uint32_t offset, unsigned bytes, std::uint64_t &value, const qx::RegisterAccess &access)>;
    void list(const std::string &group, std::vector<qx::FrameRegister> registers, const Access &access, const std::vector<Owner> &owners);
    void listAll();

    std::vector<std::function<void()>> units; // list the units that were added since the last listing
    std::vector<std::uint32_t> offsets; // by the register's number
    std::mutex listing;
    std::unique_ptr<kq::ComponentRuntimeParameters> shownParameters; // null within a cluster
};

}
