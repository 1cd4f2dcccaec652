#include "Core/Performance/StatisticalProfilerUnit.h"
#include "Core/Performance/TraceBufferUnit.h"
#include "Core/SystemRegisters/Table/RegisterFields.h"

// The registers of statistical profiling, and of the trace buffer.
namespace registerTable {

namespace {

using Profiler = StatisticalProfilerUnit;
using TraceBuffer = TraceBufferUnit;

template <auto rule>
SystemRegisterAccessControl *profilerRule(const RegisterUnits &units)
{
    return (units.state.find<Profiler>()->*rule).get();
}
constexpr Rule *sampler = profilerRule<&Profiler::samplerAccess>, *buffer = profilerRule<&Profiler::bufferAccess>,
               *excludedEvents = profilerRule<&Profiler::excludedEventsAccess>;
SystemRegisterAccessControl *traceBuffer(const RegisterUnits &units) { return units.state.find<TraceBuffer>()->access.get(); }

template <Profiler::Register index>
constexpr Create *profiler = unit<&Profiler::read, &Profiler::write, index>;
template <TraceBuffer::Register index>
constexpr Create *trace = unit<&TraceBuffer::read, &TraceBuffer::write, index>;

constexpr char enabled[] = "disabled,enabled", sampled[] = "not sampled,sampled", ignored[] = "ignore,record", supported[] = "Not supported,Supported";
bool hasPlainCounters(const CoreFeatures &features) { return !features.enhancedCounterVirtualizationLevel; }
bool hasNoCounterVirtualization(const CoreFeatures &features) { return features.hasEL2 && hasPlainCounters(features); }
bool hasCounterVirtualization(const CoreFeatures &features) { return features.hasEL2 && features.enhancedCounterVirtualizationLevel; }

constexpr Field controlEL1Fields[] = {
    {"TS", 5, 1, "Timestamp select", enabled},
    {"PA", 4, 1, "PA select", sampled},
    {"CX", 3, 1, "CONTEXTIDR_EL1 select", sampled},
    {"E1SPE", 1, 1, "EL1 profiling", enabled},
    {"E0SPE", 0, 1, "EL0 profiling", enabled},
    {"PCT", 6, 1, "Physical Timestamp", "virtual counter,physical counter", hasNoCounterVirtualization},
    {"PCT", 6, 2, "Physical Timestamp", "virtual counter,physical counter,physical counter minus CNTPOFF_EL2", hasCounterVirtualization},
};
constexpr Field controlEL2Fields[] = {
    {"PCT", 6, 1, "Physical Timestamp", "virtual counter,physical counter", hasPlainCounters},
    {"PCT", 6, 2, "Physical Timestamp", "virtual counter,physical counter,physical counter minus CNTPOFF_EL2", has<&CoreFeatures::enhancedCounterVirtualizationLevel>},
    {"TS", 5, 1, "Timestamp select", enabled},
    {"PA", 4, 1, "PA select", sampled},
    {"CX", 3, 1, "CONTEXTID_EL2 select", sampled},
    {"E2SPE", 1, 1, "EL2 profiling", enabled},
    {"E0HSPE", 0, 1, "Host EL0 profiling", enabled},
};
constexpr Field intervalFields[] = {{"INTERVAL", 8, 24, "Interval reload value"}, {"RND", 0, 1, "Random interval", enabled}};
constexpr Field filterFields[] = {
    {"ST", 18, 1, "Store filter", ignored},
    {"LD", 17, 1, "Load filter", ignored},
    {"B", 16, 1, "Branch filter", ignored},
    {"FL", 2, 1, "Filter by latency", "ignore,enable"},
    {"FT", 1, 1, "Filter by type", "ignore,enable"},
    {"FE", 0, 1, "Filter by event", "ignore,enable"},
};
constexpr Field latencyFields[] = {{"MINLAT", 0, 16, "minimum total latency for filtered operations"}};
constexpr Field identificationFields[] = {
    {"FE", 0, 1, "Filter by events", supported},
    {"FT", 1, 1, "Filter by operation type", supported},
    {"FL", 2, 1, "Filter by latency", supported},
    {"ArchInst", 3, 1, "Architectural instruction profiling", "Micro-op sampling,Architectural instruction sampling"},
    {"LDS", 4, 1, "Load data source indicator", "not implemented,implemented"},
    {"Interval", 8, 4, "Recommended minimum sampling interval", "256,362,512,724,1024,1448,2048,2896,4096"},
    {"MaxSize", 12, 4, "log2 Largest size of record"},
    {"CountSize", 16, 4, "Size of counters", "Reserved,Reserved,12,16"},
    {"LLCID", 20, 4, "Last Level cache identifier",
     "Not implemented,2,3,4,5,6,7,Reserved,Reserved,Reserved,Reserved,Reserved,Reserved,Reserved,Reserved,Not described by CLIDR_EL1"},
};
constexpr Field limitFields[] = {
    {"LIMIT", 12, 52, "Buffer limit"},
    {"FM", 1, 2, "Fill mode", "Stop and interrupt,reserved,reserved,reserved"},
    {"E", 0, 1, "Buffer enable", enabled},
};
constexpr Field statusFields[] = {
    {"EC", 26, 6, "Exception class"},
    {"DL", 19, 1, "Partial data loss", "not asserted,asserted"},
    {"EA", 18, 1, "External abort", "not asserted,asserted"},
    {"S", 17, 1, "Service irq", "not asserted,asserted"},
    {"COLL", 16, 1, "Collision", "not detected,detected"},
    {"SC", 0, 6, "Buffer/fault status"},
};
constexpr Field bufferFields[] = {
    {"Align", 0, 4, "Log2 Minimum alignment"},
    {"P", 4, 1, "Prohibited", "Owned by lower or same EL,Owned by higher or other security EL"},
    {"F", 5, 1, "Hardware Flag updates", supported},
    {"C", 6, 1, "Coherent", "Software coherent,hardware coherent"},
};

// Translated code depends on the registers whose rows end with "true": a write to them ends the block.
constexpr Row profilingRegisters[] = {
    {"PMSCR_EL1", "EL1 sampling control", {3, 0, 9, 9, 0}, {el1, fineDebugTrap<26>, sampler}, profiler<Profiler::PMSCR_EL1>, nullptr, controlEL1Fields, true},
    {"PMSNEVFR_EL1", "Sampling event inverted filter", {3, 0, 9, 9, 1}, {el1, fineDebugTrapWhenClear<62>, sampler, excludedEvents}, profiler<Profiler::PMSNEVFR>,
     has<&CoreFeatures::statisticalProfilingLevel, 3>},
    {"PMSICR_EL1", "Sampling interval counter", {3, 0, 9, 9, 2}, {el1, fineDebugTrap<29>, sampler}, profiler<Profiler::PMSICR>},
    {"PMSIRR_EL1", "Sampling interval reload", {3, 0, 9, 9, 3}, {el1, fineDebugTrap<31>, sampler}, profiler<Profiler::PMSIRR>, nullptr, intervalFields},
    {"PMSFCR_EL1", "Sampling filter control", {3, 0, 9, 9, 4}, {el1, fineDebugTrap<28>, sampler}, profiler<Profiler::PMSFCR>, nullptr, filterFields},
    {"PMSEVFR_EL1", "Sampling event filter", {3, 0, 9, 9, 5}, {el1, fineDebugTrap<27>, sampler}, profiler<Profiler::PMSEVFR>},
    {"PMSLATFR_EL1", "Sampling latency filter", {3, 0, 9, 9, 6}, {el1, fineDebugTrap<32>, sampler}, profiler<Profiler::PMSLATFR>, nullptr, latencyFields},
    {"PMSIDR_EL1", "Sampling ID", {3, 0, 9, 9, 7}, {el1Read, fineDebugReadTrap<30>, sampler}, unit<&Profiler::readIdentification, nullptr>, nullptr, identificationFields},
    {"PMBLIMITR_EL1", "PM buffer limit address", {3, 0, 9, 10, 0}, {el1, fineDebugTrap<23>, buffer}, profiler<Profiler::PMBLIMITR>, nullptr, limitFields, true},
    {"PMBPTR_EL1", "PM buffer write pointer", {3, 0, 9, 10, 1}, {el1, fineDebugTrap<24>, buffer}, profiler<Profiler::PMBPTR>},
    {"PMBSR_EL1", "PM buffer status/syndrome", {3, 0, 9, 10, 3}, {el1, fineDebugTrap<25>, buffer}, profiler<Profiler::PMBSR>, nullptr, statusFields, true},
    {"PMBIDR_EL1", "PM Buffer ID", {3, 0, 9, 10, 7}, {el1Read, fineDebugReadTrap<63>}, unit<&Profiler::readBufferIdentification, nullptr>, nullptr, bufferFields},
    {"PMSCR_EL2", "EL2 sampling control", {3, 4, 9, 9, 0}, {el2, sampler}, profiler<Profiler::PMSCR_EL2>, hasEL2, controlEL2Fields, true},
    {"PMSCR_EL2", "EL2 sampling control", {3, 4, 9, 9, 0}, {el2, sampler}, constant<0>, hasNoEL2, controlEL2Fields},
};

constexpr Row traceBufferRegisters[] = {
    {"TRBLIMITR_EL1", "Trace Buffer Limit Address Register", {3, 0, 9, 11, 0}, {el1, fineDebugTrap<52>, traceBuffer}, trace<TraceBuffer::TRBLIMITR>, nullptr, {}, true},
    {"TRBPTR_EL1", "Trace Buffer Write Pointer Register", {3, 0, 9, 11, 1}, {el1, fineDebugTrap<54>, traceBuffer}, trace<TraceBuffer::TRBPTR>},
    {"TRBBASER_EL1", "Trace Buffer Base Address Registers", {3, 0, 9, 11, 2}, {el1, fineDebugTrap<50>, traceBuffer}, trace<TraceBuffer::TRBBASER>},
    {"TRBSR_EL1", "Trace Buffer Status/Syndrome Register", {3, 0, 9, 11, 3}, {el1, fineDebugTrap<55>, traceBuffer}, trace<TraceBuffer::TRBSR>, nullptr, {}, true},
    {"TRBMAR_EL1", "Trace Buffer Memory Attribute Register ID", {3, 0, 9, 11, 4}, {el1, fineDebugTrap<53>, traceBuffer}, trace<TraceBuffer::TRBMAR>},
    {"TRBTRG_EL1", "Trace Buffer Trigger Counter Register", {3, 0, 9, 11, 6}, {el1, fineDebugTrap<56>, traceBuffer}, trace<TraceBuffer::TRBTRG>},
    {"TRBIDR_EL1", "Trace Buffer ID Register", {3, 0, 9, 11, 7}, {el1Read, fineDebugReadTrap<51>}, unit<&TraceBuffer::readIdentification, nullptr>, nullptr, std::span(bufferFields).first(3)},
};

}

}

void StatisticalProfilerUnit::defineRegisters(const RegisterUnits &units)
{
    registerTable::defineRows(registerTable::profilingRegisters, units);
}

void TraceBufferUnit::defineRegisters(const RegisterUnits &units)
{
    registerTable::defineRows(registerTable::traceBufferRegisters, units);
}
