/*
 * Sets up the trace sources of the shared unit, with their texts and fields, and adds them to the
 * unit's traces. The accesses that cores make to the unit's registers reach them through a handler
 * that is placed in each core's registers. The other events come from the peripheral port and the
 * utility bus, which fire the public sources directly; the utility bus also fires those for
 * registers.
 */
#include "Models/Shared/UnitTraces.h"

#include "Models/Cluster.h"
#include "Models/Products/ProductRegisters.h"
#include "Models/Shared/PYXModule.h"

static constexpr const char *debugText = "true if this transaction is debug one, false otherwise";

// Each list of fields must agree in number and order with the template arguments in the header and
// with the arguments of every fire. The order differs between sources: registerRead has is_debug
// before value, registerWritten has value before is_debug. In the texts, a flag selects the part
// before the bar when false and the part after it when true. So setStart, which fires with isStart
// true, gives "ASTARTMP", and setEnd gives "AENDMP".
UnitTraces::UnitTraces(Cluster &cluster)
    : peripheralRange("pyx.set_peripheral_range",
                      "DISPLAY %{isStart:AENDMP|ASTARTMP}[%{index}] is set to %{isStart:%{end_address}|%{start_address}}, "
                      "so that valid peripheral address range becomes [%{start_address), %{end_address}).",
                      {{"isStart", "If ASTARTMP is set, true, false otherwise"}, {"index", "Index of ASTARTMP/AENDMP peripheral port. Can be between 0 and 3"},
                       {"start_address", "Start address of this peripheral region"}, {"end_address", "End address of this peripheral region"}})
    , inversion("pyx.set_defaultmp", "DISPLAY DEFAULTMP port is set to %{value}", {{"value", "Value driven on DEFAULTMP pin"}})
    , registerRead("pyx.register_read",
                   "DISPLAY Core %{core} makes %{is_debug:normal|debug} read access to PYX register %{reg_name}, and value %{value} is returned.",
                   {{"reg_name", "Name of the register to which this read access is made"}, {"core", "core from which this read access comes from"},
                    {"is_debug", debugText}, {"value", "register value which is returned"}})
    , registerWritten("pyx.register_write",
                      "DISPLAY Core %{core} makes %{is_debug:normal|debug} write access to PYX register %{reg_name}, with value %{value} and write mask %{mask}.",
                      {{"reg_name", "Name of the register to which this write access is made"}, {"core", "core from which this write access comes from"},
                       {"value", "register value to be written"}, {"is_debug", debugText}, {"mask", "mask applied to the value"}})
    , writeIgnored("pyx.register_write_ignored", "DISPLAY Write access to %{reg_name} is made, which has been ignored.",
                   {{"reg_name", "Name of the register to which this write access is made"}})
    , utilityRefused("pyx.utility_bus.access_is_razwi",
                     "DISPLAY %{is_read:Write|Read} access has been made to UtilityBus with offset %{offset}, but this access results in RAZWI because %{msg}",
                     {{"offset", "Offset to the base address of utility bus used to identify which register is being accessed"},
                      {"is_read", "true if the access is a read one, false otherwise"}, {"msg", "the reason why this access is RAZWI"}})
    , utilityAccess("pyx.utility_bus.access",
                    "DISPLAY %{is_debug:Normal|Debug} %{is_read:write|read} access has been made to UtilityBus to access %{component_accessed} "
                    "%{access_is_to_cluster_reg:to %{target_core} core|}.",
                    {{"offset", "Offset to the utility bus base address used to identify which register is being accessed"},
                     {"is_read", "true if the access is a read one, false otherwise"}, {"is_debug", "true if the access is a debug one, false otherwise"},
                     {"component_accessed", "component to which this transaction is made"},
                     {"access_is_to_cluster_reg", "true if this access is against cluster registers, false otherwise"},
                     {"target_core", "is the target core if the transaction is to core register"}})
{
    // The traces get pointers to members of this object, so it must stay in place as long as they
    // are in use. A new source has to be added to this list as well.
    for (kq::EventSourceBase *const source : std::initializer_list<kq::EventSourceBase *>{
             &peripheralRange, &inversion, &registerRead, &registerWritten, &writeIgnored, &utilityRefused, &utilityAccess})
        cluster.getSharedUnit().getTraces().addTraceSource(source);
    // The handler keeps this object's address and its own copy of the core's number, because the
    // loop's variable is gone by the time an access happens.
    for (const ClusterCore &core : cluster.getMembers())
        core.registers->onUnitAccess = [this, number = core.number](const ProductRegisters::UnitAccess &access) {
            // Accesses reported here count as whole 64-bit writes, hence the full mask. The
            // utility bus passes a narrower one for 4 bytes.
            constexpr std::uint64_t everything = ~0ull;
            // Does not end the handler: an ignored write fires this source and then
            // registerWritten too.
            if (access.isIgnored)
                writeIgnored.fire(access.name);
            if (access.isWrite)
                registerWritten.fire(access.name, number, access.value, false, everything);
            else
                registerRead.fire(access.name, number, false, access.value);
        };
}
