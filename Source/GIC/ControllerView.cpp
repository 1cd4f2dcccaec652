/*
 * Gives debuggers a numbered list of registers and carries their reads and writes to the register
 * frames. Units wait as functions until a debugger asks for groups or a map; listAll then runs and
 * drops them, and list adds their rows. A row's functions split its identifier into owner and
 * offset, and access the frame as a debugger with the owner's number on the bus. The offsets grow
 * in step with the rows, so offsetOf works only for registers already listed.
 */
#include "GIC/ControllerView.h"

#include "Framework/Version.h"
#include "Registry/TargetInfo.h"

#include <algorithm>
#include <utility>

namespace GICv3 {

namespace {

// A register's identifier: the index of the core that owns it, above the register's offset.
constexpr unsigned ownerShift = 24;
// Owner 2's copy of the register at 0x100 gets 0x2000100, from which the mask takes 0x100 and the
// shift 2. Offsets must stay below 0x1000000, or they would run into the owner.
constexpr std::uint32_t offsetMask = (1u << ownerShift) - 1;

}

ControllerView::ControllerView(const std::string &instanceName, kq::Component *host, kq::ComponentTrace &trace, const char *targetName)
    : OskiBase(instanceName, host, trace)
{
    zorvane::copyText(features.targetName, targetName);
    zorvane::copyText(features.targetVersion, quorinVersion);
}

void ControllerView::describeAs(const ModelPart &model, const kq::ParameterMap &values, kq::Component &component)
{
    describe(model);
    shownParameters = std::make_unique<kq::ComponentRuntimeParameters>(model.parameters, values, getComponentPort(), component);
}

void ControllerView::listAll()
{
    // A second caller waits here until the list is complete. The exchange empties units, so each
    // is listed once, and one that is added later comes with the next request.
    const std::lock_guard guard(listing);
    for (const auto &listUnit : std::exchange(units, {}))
        listUnit();
}

void ControllerView::list(const std::string &group, std::vector<qx::FrameRegister> registers, const Access &access, const std::vector<Owner> &owners)
{
    const auto functionsFor = [&](unsigned bytes) {
        const auto describe = [owners](std::uint32_t id) {
            // A register without copies gives owner 0 here, so it is accessed as the first core,
            // or as requester 0 if the unit has no owners.
            const std::uint32_t owner = id >> ownerShift;
            return qx::RegisterAccess{.requester = owner < owners.size() ? owners[owner].requester : 0, .isDebugger = true};
        };
        auto functions = std::make_shared<RegisterFunctions>();
        // Captures copies, because the rows keep these functions after list returns.
        functions->read = [=](std::uint32_t id, std::uint64_t *words) {
            return access(false, id & offsetMask, bytes, *words, describe(id)) ? zorvane::OskiStatusOk : zorvane::OskiStatusError;
        };
        functions->write = [=](std::uint32_t id, const std::uint64_t *words) {
            std::uint64_t value = *words;
            return access(true, id & offsetMask, bytes, value, describe(id)) ? zorvane::OskiStatusOk : zorvane::OskiStatusError;
        };
        return functions;
    };
    const std::shared_ptr<const RegisterFunctions> narrow = functionsFor(4), wide = functionsFor(8);
    std::ranges::stable_sort(registers, {}, &qx::FrameRegister::offset);
    for (const qx::FrameRegister &reg : registers) {
        Register row{.name = reg.name(), .description = reg.description(), .groups = group, .id = reg.offset, .width = reg.bytes * 8,
                     .access = !reg.canWrite ? zorvane::OskiAccess::ReadOnly : !reg.canRead ? zorvane::OskiAccess::WriteOnly : zorvane::OskiAccess::ReadWrite,
                     .functions = reg.bytes == 8 ? wide : narrow};
        if (!reg.isBanked || owners.empty()) {
            AddRegister(row);
            // Goes with each AddRegister, in the same order, because offsetOf uses the register's
            // number as the index.
            offsets.push_back(reg.offset);
            continue;
        }
        for (std::uint32_t owner = 0; owner < owners.size(); ++owner) {
            row.name = reg.name() + " (" + owners[owner].name + ")";
            row.id = owner << ownerShift | reg.offset;
            AddRegister(row);
            offsets.push_back(reg.offset);
        }
    }
}

ControllerView::Status ControllerView::OskiRegGetGroups(std::uint32_t start, std::uint32_t wanted, std::uint32_t *actual, zorvane::OskiRegGroup_t *groups)
{
    listAll();
    return OskiBase::OskiRegGetGroups(start, wanted, actual, groups);
}

ControllerView::Status ControllerView::OskiRegGetMap(std::uint32_t group, std::uint32_t start, std::uint32_t wanted, std::uint32_t *actual, zorvane::OskiRegInfo_t *infos)
{
    listAll();
    return OskiBase::OskiRegGetMap(group, start, wanted, actual, infos);
}

}
