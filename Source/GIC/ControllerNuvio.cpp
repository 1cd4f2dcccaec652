/*
 * Keeps one list of registers, made from the debuggers' view on first need, and answers clients'
 * requests from it. Reads and writes go through the view by register number, and those that fail
 * come back as pairs of a number and an error code. Events take two paths: onAccess gets accesses
 * from the unit's monitor and finds the number by the register's name, while read and write call
 * noteDebugger for the clients' own. The units' observers must exist before the list is made, as
 * its registers point to them.
 */
#include "GIC/ControllerNuvio.h"

#include "GIC/ControllerView.h"
#include "GIC/UnitMonitor.h"

#include <algorithm>
#include <cstring>

// Lets clients of the platform's message connection read and write the registers of an interrupt controller, and follow accesses to them.

using namespace nuvio::r0master;
using namespace zorvane;

namespace GICv3 {

// Sends clients an event for each access to a unit's registers.
class ControllerNuvio::Accesses final : public qx::FrameObserver {
public:
    // Hooks into the monitor in the body, when the emitters are ready for use. The monitor keeps
    // the address, so the object must stay where it is until the destructor takes it out again.
    Accesses(ControllerNuvio &owner, Unit given)
        : owner(owner)
        , unit(std::move(given))
    {
        unit.monitor->next = this;
    }
    ~Accesses() override { unit.monitor->next = nullptr; }

    // Only events for writes carry an old and a new value, so values need comparing only while a
    // client follows writes of either width.
    bool comparesValues() const override { return emitters[Narrow][Write].hasReceivers() || emitters[Wide][Write].hasReceivers(); }
    void onAccess(const qx::FrameEvent &event) override
    {
        if (event.refusal != qx::FrameRefusal::None)
            return;
        // The conditions serve as indexes, so Narrow and Read must be 0: a write to a 4-byte
        // register goes to emitters[0][1].
        NuvioEventEmitter &emitter = emitters[event.reg->bytes == 8][event.isWrite];
        // Leaves before the name is built and looked up, which would cost time at each access that
        // nobody follows.
        if (!emitter.hasReceivers())
            return;
        // Must give the same name as ControllerView::list, or the lookup fails and the event is
        // dropped: register R in the copy of core c1 is "R (c1)".
        const bool hasOwner = event.reg->isBanked && unit.ownerOf;
        const std::string name = event.reg->name() + (hasOwner ? " (" + unit.ownerOf(event.access.requester) + ")" : "");
        if (const auto found = ids().find(name); found != ids().end())
            tell(emitter, found->second, false, event.isWrite, event.before, event.isWrite ? event.after : event.value);
    }
    // Accesses by clients count as those of debuggers, which register frames don't report.
    void noteDebugger(const Register &reg, bool isWrite, std::uint64_t before, std::uint64_t value) { tell(emitters[reg.isWide][isWrite], reg.id, true, isWrite, before, value); }
    const std::string &groupName() const { return unit.group; }
    void listSources(std::vector<NuvioEventSource> &sources)
    {
        // Gives four sources: with the prefix X they are X_REG32_READ, X_REG32_WRITE, X_REG64_READ
        // and X_REG64_WRITE.
        for (const auto &[width, bits] : {std::pair{Narrow, "32"}, {Wide, "64"}})
            for (const auto &[direction, suffix] : {std::pair{Read, "READ"}, {Write, "WRITE"}}) {
                NuvioEventSource source{.name = unit.events + "_REG" + bits + "_" + suffix,
                                        .description = direction == Write ? "A register is written." : "A register is read.",
                                        .fields = {{"REGISTER", "uint", "The Nuvio rscId of the register accessed.", 8},
                                                   {"DEBUG", "bool", "True if the access originated from a debugger.", 1}},
                                        .subscribe = {}};
                if (direction == Write)
                    source.fields.insert(source.fields.end(), {{"OLD_VALUE", "uint", "The value that would have been read before the access was made.", 8},
                                                               {"NEW_VALUE", "uint", "The value that would be read after the access was made.", 8}});
                else
                    source.fields.push_back({"VALUE", "uint", "The value that was read.", 8});
                // Holds a reference to the emitter, so the streams must end before this object
                // goes.
                source.subscribe = [&emitter = emitters[width][direction]](const std::vector<std::string> &, NuvioEventReceiver receiver) { return emitter.subscribe(std::move(receiver)); };
                sources.push_back(std::move(source));
            }
    }

private:
    enum Width { Narrow, Wide };
    enum Direction { Read, Write };

    static void tell(NuvioEventEmitter &emitter, std::uint64_t id, bool isDebugger, bool isWrite, std::uint64_t before, std::uint64_t value)
    {
        Value::Object fields{{"REGISTER", id}, {"DEBUG", isDebugger}};
        if (isWrite)
            fields.insert(fields.end(), {{"OLD_VALUE", before}, {"NEW_VALUE", value}});
        else
            fields.push_back({"VALUE", value});
        emitter.emit({}, fields);
    }
    const std::map<std::string, std::uint64_t> &ids()
    {
        // Waits for the first event that a client follows. From this class's constructor,
        // listGroups would run before all units are in accesses, and would leave registers without
        // their follower for good.
        if (idsByName.empty())
            for (const Group &group : owner.listGroups())
                if (group.name == unit.group)
                    for (const Register &reg : group.registers)
                        idsByName[reg.name] = reg.id;
        return idsByName;
    }

    ControllerNuvio &owner;
    const Unit unit;
    std::array<std::array<NuvioEventEmitter, 2>, 2> emitters;
    std::map<std::string, std::uint64_t> idsByName;
};

std::unique_ptr<ControllerNuvio> ControllerNuvio::create(ControllerView &view, const std::string &instanceName, kq::SimulationContext *context, std::vector<Unit> units)
{
    NuvioConnectionInterface *const connection = findConnection(context);
    return std::unique_ptr<ControllerNuvio>(connection ? new ControllerNuvio(view, *connection, "component." + instanceName, std::move(units)) : nullptr);
}

ControllerNuvio::ControllerNuvio(ControllerView &view, NuvioConnectionInterface &connection, const std::string &name, std::vector<Unit> units)
    : view(view)
    , instance(connection, name)
    , events(instance, [this] { return listEvents(); })
{
    // Each observer has its own allocation, because the monitor, the event sources and the
    // registers keep its address, while the vector moves its elements as it grows.
    for (Unit &unit : units)
        accesses.push_back(std::make_unique<Accesses>(*this, std::move(unit)));
    instance.setProperty("componentName", "GICv3IRI");
    instance.setProperty("componentType", "Peripheral");
    const NuvioFunction::Argument ids{"rscIds", "NumberU64[]"};
    add("resource_getListOfResourceGroups", "The groups of registers.", {}, "ResourceGroupInfo[]", &ControllerNuvio::getGroups);
    add("resource_getList", "All registers, or those of a group.", {{"group", "String", true}}, "ResourceInfo[]", &ControllerNuvio::getRegisters);
    add("resource_getResourceInfo", "The one of that name in a group.", {{"name", "String"}, {"group", "String"}}, "ResourceInfo", &ControllerNuvio::getRegister);
    add("resource_read", "The values, in the order that is asked for.", {ids}, "ResourceReadResult", &ControllerNuvio::read);
    add("resource_write", "Writes values that come in the same order.", {ids, {"data", "NumberU64[]"}}, "ResourceWriteResult", &ControllerNuvio::write);
}

ControllerNuvio::~ControllerNuvio()
{
    // The functions hold this, and the subscriptions refer to emitters within accesses, so both
    // are cut off while the members still exist.
    instance.disconnect();
    events.endStreams();
}

void ControllerNuvio::add(const char *name, const char *description, std::vector<NuvioFunction::Argument> arguments, const char *result,
                          Value (ControllerNuvio::*function)(const Arguments &))
{
    instance.addFunction({name, description, std::move(arguments), result, [this, function](const Arguments &given) { return (this->*function)(given); }});
}

std::vector<NuvioEventSource> ControllerNuvio::listEvents()
{
    std::vector<NuvioEventSource> sources;
    for (const auto &unit : accesses)
        unit->listSources(sources);
    return sources;
}

// --- Registers

const std::vector<ControllerNuvio::Group> &ControllerNuvio::listGroups()
{
    // Runs once, and threads that come meanwhile wait for the result. All units must therefore be
    // in the view before the first request, as later ones would not show up here.
    std::call_once(listed, [this] {
        constexpr std::uint32_t most = 4096, atOnce = 64;
        std::vector<OskiRegGroup_t> all(most);
        std::vector<OskiRegInfo_t> infos(atOnce);
        std::uint32_t count = 0;
        view.OskiRegGetGroups(0, most, &count, all.data());
        all.resize(count);
        for (const OskiRegGroup_t &each : all) {
            Group &group = groups.emplace_back(Group{each.name, {}});
            // A group whose name matches no unit has no follower: clients can read and write its
            // registers, but get no events for them.
            const auto unit = std::ranges::find(accesses, group.name, [](const auto &one) { return one->groupName(); });
            Accesses *const follower = unit == accesses.end() ? nullptr : unit->get();
            // count is what the last request gave: 150 registers come as 64, 64 and 22, from the
            // starts 0, 64 and 128.
            for (std::uint32_t start = 0; start < each.registers; start += count) {
                view.OskiRegGetMap(each.id, start, atOnce, &count, infos.data());
                for (std::uint32_t i = 0; i < count; ++i) {
                    const OskiRegInfo_t &info = infos[i];
                    Value::Object members{{"rscId", info.number}, {"name", info.name}, {"cname", identifierOf(info.name)}, {"bitWidth", info.width}};
                    if (info.access != OskiAccess::ReadWrite)
                        members.push_back({"rwMode", info.access == OskiAccess::ReadOnly ? "r" : "w"});
                    members.push_back({"registerInfo", Value::Object{{"addressOffset", view.offsetOf(info.number)}}});
                    group.registers.push_back({info.number, info.name, std::move(members), info.width == 64, info.access != OskiAccess::WriteOnly, info.access != OskiAccess::ReadOnly, follower});
                }
                // With nothing returned, start would stay the same and the loop would not end.
                if (count == 0)
                    break;
            }
        }
        // Takes the pointers only now, because the vectors could still move their elements while
        // registers were being added. Nothing may be added to the groups from here on.
        for (const Group &group : groups)
            for (const Register &reg : group.registers)
                registers[reg.id] = &reg;
    });
    return groups;
}

const ControllerNuvio::Group &ControllerNuvio::group(const Arguments &arguments)
{
    const auto name = arguments.get<std::string>("group");
    const auto found = std::ranges::find(listGroups(), name, &Group::name);
    if (found == groups.end())
        throw NuvioErrorException(E_unknown_resource_group, "Unknown resource group.");
    return *found;
}

ControllerNuvio::Value ControllerNuvio::getGroups(const Arguments &)
{
    Value::Array result;
    for (const Group &group : listGroups()) {
        Value::Words members;
        std::ranges::transform(group.registers, std::back_inserter(members), &Register::id);
        result.push_back(Value::Object{{"name", group.name}, {"cname", identifierOf(group.name)}, {"resourceList", std::move(members)}});
    }
    return result;
}

ControllerNuvio::Value ControllerNuvio::getRegisters(const Arguments &arguments)
{
    Value::Array result;
    const auto addAll = [&](const Group &group) { std::ranges::transform(group.registers, std::back_inserter(result), &Register::description); };
    if (arguments.find<std::string>("group"))
        addAll(group(arguments));
    else
        std::ranges::for_each(listGroups(), addAll);
    return result;
}

ControllerNuvio::Value ControllerNuvio::getRegister(const Arguments &arguments)
{
    const auto &registers = group(arguments).registers;
    // The copies of a banked register differ only by the owner in the name, so the client must
    // give it in full, like "R (c1)".
    const auto found = std::ranges::find(registers, arguments.get<std::string>("name"), &Register::name);
    if (found == registers.end())
        throw NuvioErrorException(E_unknown_resource_name, "Unknown resource name.");
    return found->description;
}

// Throws if no register has this number.
const ControllerNuvio::Register &ControllerNuvio::registerOf(std::uint64_t id)
{
    // Called to fill the map, since a client can send a number before it asks for any list.
    listGroups();
    const auto found = registers.find(id);
    if (found == registers.end())
        throw NuvioErrorException(E_unknown_resource_id, "Unknown resource id.");
    return *found->second;
}

std::uint64_t ControllerNuvio::valueOf(std::uint64_t id, bool &isDone)
{
    // Bytes that the view doesn't fill stay zero, so the value is defined even if the read fails.
    OskiReg_t reg{};
    // Callers look the number up with registerOf first, in all 64 bits. Otherwise 0x100000005
    // would be cut to 5 and reach another register.
    reg.number = static_cast<std::uint32_t>(id);
    std::uint32_t done = 0;
    isDone = view.OskiRegRead(1, &reg, &done) == OskiStatusOk;
    std::uint64_t value;
    std::memcpy(&value, reg.bytes, sizeof value);
    return value;
}

ControllerNuvio::Value ControllerNuvio::read(const Arguments &arguments)
{
    Value::Words data, errors;
    for (const std::uint64_t id : arguments.get<Value::Words>("rscIds")) {
        const Register &reg = registerOf(id);
        bool isDone = false;
        // Adds a value for a failed read too, so that data keeps the order of rscIds.
        data.push_back(valueOf(id, isDone));
        // The errors are a flat list of pairs: if 5 and 9 fail, it holds 5, a code, 9, a code. A
        // write-only register counts as an error even if the view returns a value for it.
        if (!isDone || !reg.canRead)
            errors.insert(errors.end(), {id, static_cast<std::uint64_t>(reg.canRead ? E_error_reading_resource : E_error_reading_write_only_resource)});
        else if (reg.accesses)
            reg.accesses->noteDebugger(reg, false, 0, data.back());
    }
    Value::Object result{{"data", std::move(data)}};
    if (!errors.empty())
        result.push_back({"error", std::move(errors)});
    return result;
}

ControllerNuvio::Value ControllerNuvio::write(const Arguments &arguments)
{
    const auto ids = arguments.get<Value::Words>("rscIds"), data = arguments.get<Value::Words>("data");
    // Checked before the first write, so that a list that is too short changes nothing. Extra
    // values are ignored.
    if (data.size() < ids.size())
        throw NuvioErrorException(E_data_size_error, "Not enough data for specified resources.");
    Value::Words errors;
    for (std::size_t i = 0; i < ids.size(); ++i) {
        // An unknown number ends the request here, and the writes before it stand.
        const Register &wanted = registerOf(ids[i]);
        bool isReadable = false;
        // Has to come before the write, to give OLD_VALUE. NEW_VALUE is read back afterwards,
        // since a register may hold something other than what was written.
        const std::uint64_t before = valueOf(ids[i], isReadable);
        OskiReg_t reg{};
        reg.number = static_cast<std::uint32_t>(ids[i]);
        std::memcpy(reg.bytes, &data[i], sizeof data[i]);
        std::uint32_t done = 0;
        if (view.OskiRegWrite(1, &reg, &done) != OskiStatusOk)
            errors.insert(errors.end(), {ids[i], static_cast<std::uint64_t>(wanted.canWrite ? E_error_writing_resource : E_error_writing_read_only_resource)});
        else if (wanted.accesses)
            wanted.accesses->noteDebugger(wanted, true, before, valueOf(ids[i], isReadable));
    }
    return errors.empty() ? Value::Object() : Value::Object{{"error", std::move(errors)}};
}

}
