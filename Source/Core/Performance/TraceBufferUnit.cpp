/*
 * Writes trace data to a buffer in guest memory and reports its condition through TRBSR and an
 * interrupt. Software's writes land in registers, and contextChanged derives the state from them.
 * On leaving Disabled it latches base, limit, pointer, trigger count and modes, and writeTraceData
 * works on these copies. For each piece written, advance moves the pointer, handles the end of the
 * buffer and counts towards a trigger. Events that stop collection hold until contextChanged finds
 * the stop bit clear. Units find each other through a shared registry, which the first one creates
 * and the last one deletes.
 */
#include "Core/Performance/TraceBufferUnit.h"

#include "Bus/MemoryFaultInfo.h"
#include "Core/Debug/V8DebugBackend.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Features/CoreFeatures.h"
#include "Framework/Bits.h"
#include "Framework/ComponentTrace.h"
#include "Framework/SerializationInterface.h"

#include <algorithm>
#include <string_view>
#include <utility>
#include <vector>

namespace {

constexpr char registryName[] = "TRBURegistryInterface";
constexpr std::uint32_t revision = 1;

// TRBLIMITR
constexpr unsigned isEnabled = 0, hasPhysicalAddresses = 5;
// TRBSR
constexpr unsigned isStopped = 17, externalAbort = 18, hasWrapped = 20, hasTrigger = 21, needsService = 22, exceptionClass = 26;
constexpr std::uint64_t statusBits = 0xFFFF, bufferFilled = 1, stoppedByTrigger = 2;
enum : std::uint64_t { GranuleFault = 0x1E, FirstStageFault = 0x24, SecondStageFault = 0x25 };

// Holds plain pointers and doesn't own the units, so each unit has to remove itself before it is
// destroyed.
class TRBURegistry final : public TRBE::TraceBufferRegistryInterface {
public:
    zorvane::CAInterface *ObtainInterface(const char *name, std::uint32_t wanted, std::uint32_t *found) override
    {
        const std::string_view asked = name;
        if (asked != registryName && asked != "zorvane.CAInterface")
            return nullptr;
        // The base interface counts as revision 0 and the registry as 1. Asking for the registry
        // with revision 2 stores 1 in found and returns null, so the caller can tell an old
        // revision from an unknown name, which leaves found untouched.
        const std::uint32_t offered = asked == registryName ? revision : 0;
        if (found)
            *found = offered;
        return wanted <= offered ? this : nullptr;
    }
    std::uint32_t getNumberOfUnits() override { return static_cast<std::uint32_t>(units.size()); }
    TRBE::TraceBufferInterface *getUnit(std::uint32_t index) override { return index < units.size() ? units[index] : nullptr; }
    void addUnit(TRBE::TraceBufferInterface *unit) override { units.push_back(unit); }
    // Later units move down by one index, so an index is only good until the next removal.
    void removeUnit(TRBE::TraceBufferInterface *unit) override { std::erase(units, unit); }

private:
    std::vector<TRBE::TraceBufferInterface *> units;
};

}

TraceBufferUnit::TraceBufferUnit(CoreStateRuvel &core, kq::SimulationContext *context)
    : core(core)
    , debug(*core.debugBackend)
    , ownership(core, {.isUsable = 24, .isOfRealm = 26, .isGuests = 24})
    , limitMask(~std::uint64_t{0} << core.features.log2SmallestGranule)
    , registry(context, registryName)
    , written("TRBU_WRITE", "DISPLAY PETU trace data has been written to the TRBU memory buffer at %{BUFFER_ADDRESS} with size %{SIZE} and data %{DATA}",
              {{"BUFFER_ADDRESS", "Virtual Address of start of buffer write"}, {"SIZE", "Size of sample written to buffer, in bytes"}, {"DATA", "Data written to the buffer"}})
    , wrapped("TRBU_BUFFER_WRAP", "DISPLAY Trace buffer current write pointer wrapped.")
    , triggered("TRBU_TRIGGER_EVENT", "DISPLAY Trace buffer Trigger Event.")
    , updates(core, 0x150, {"TRBLIMITR_EL1", "TRBPTR_EL1", "TRBBASER_EL1", "TRBSR_EL1", "TRBMAR_EL1", "TRBTRG_EL1", "TRBIDR_EL1"})
{
    access = ownership.makeRule(24, false);
    trigger.setValue.addBehaviour<&TraceBufferUnit::onTrigger>(this);
    triggerHandshake.setValue.addBehaviour<&TraceBufferUnit::onAcknowledge>(this);
    // This callback is where software's writes take effect: write() only stores the value, and
    // contextChanged then works out the state from it.
    core.lateRegisters.define(lateRegister::TraceBuffer, [this] {
        updates.reportWritten(registers);
        contextChanged();
    });
    // Without a registry the unit still works, but units stays null, and so getRegistry returns
    // null.
    if (!registry)
        return;
    units = static_cast<TRBE::TraceBufferRegistryInterface *>(registry->ObtainInterface(registryName, revision, nullptr));
    if (!units) {
        units = new TRBURegistry;
        registry->RegisterInterface(registryName, revision, units);
        registry->setErrorContext("You need a newer release of the tool to work with this TRBU implementation.\n");
    }
    units->addUnit(this);
}

TraceBufferUnit::~TraceBufferUnit()
{
    if (!units)
        return;
    // The unit leaves the list before the count is tested, so a count of zero means that it was
    // the last. The name is unregistered before the object behind it is deleted.
    units->removeUnit(this);
    if (units->getNumberOfUnits())
        return;
    registry->UnregisterInterface(registryName);
    delete units;
}

void TraceBufferUnit::publishTraceSources(kq::ComponentTrace &traceRegistry)
{
    for (kq::EventSourceBase *source : std::initializer_list<kq::EventSourceBase *>{&written, &wrapped, &triggered})
        traceRegistry.addTraceSource(source);
}

void TraceBufferUnit::reset(bool powerOn)
{
    if (powerOn) {
        // The reset pattern is masked with the writable bits, so reserved bits read as zero even
        // when unknown values are scrambled.
        const std::uint64_t unknown = core.features.scrambleUnknownsAtReset ? core.features.registerResetData : 0;
        for (unsigned index = 0; index < RegisterCount; ++index)
            update(static_cast<Register>(index), unknown & writableBits(static_cast<Register>(index)));
    }
    // Every reset clears the enable bit, not just a power-on. It has to happen before
    // contextChanged, which then disables the unit and lowers the enable signal.
    update(TRBLIMITR, registers[TRBLIMITR] & ~bit(isEnabled));
    contextChanged();
}

void TraceBufferUnit::serialize(cp::SerializationInterface &serializer)
{
    // Indexed by Register, so the order must match that enum.
    static constexpr const char *names[] = {"trblimitr", "trbptr", "trbbaser", "trbsr", "trbmar", "trbtrg"};
    serializer.start_object("trace_buffer");
    for (unsigned index = 0; index < RegisterCount; ++index)
        serializer.field(names[index], &registers[index]);
    serializer.field("state", &state);
    serializer.field("trigger_state", &triggerState);
    serializer.field("fill_mode", &fillMode);
    serializer.field("trigger_mode", &triggerMode);
    serializer.field("base", &base);
    serializer.field("limit", &limit);
    serializer.field("pointer", &pointer);
    serializer.field("trigger_count", &triggerCount);
    serializer.field("waits_for_acknowledgement", &waitsForAcknowledgement);
    // A saved state without this field gets the level from the TRBSR bit that the line follows.
    if (serializer.has("interrupt"))
        serializer.field("interrupt", &isInterruptRaised);
    else
        isInterruptRaised = hasBit(registers[TRBSR], needsService);
    serializer.end_object("trace_buffer");
    if (!serializer.is_saving())
        enable.drive(state != Disabled); // another trace unit may be connected than when the state was saved
}

// --- When it collects data

void TraceBufferUnit::contextChanged()
{
    // The line follows the service bit, so software lowers the interrupt by clearing that bit in
    // TRBSR.
    raiseInterrupt(hasBit(registers[TRBSR], needsService));
    // TRBIDR has no slot in registers. It is reported under RegisterCount, the index just past the
    // stored ones, and again on each context change because it depends on the owner.
    if (updates.isWatched())
        updates.reportComputed(RegisterCount, readIdentification());
    if (state == Disabled && !hasBit(registers[TRBLIMITR], isEnabled))
        return;
    waitsForAcknowledgement = false;
    if (!hasBit(registers[TRBLIMITR], isEnabled) || !ownership.isPresent(ownership.getOwner()) || !debug.isSelfHostedTraceEnabled()) {
        // The signal is driven only when the unit was on until now, so repeated context changes
        // cause no extra edges.
        if (std::exchange(state, Disabled) != Disabled)
            enable.drive(false);
        return;
    }
    // Latching happens only on the way out of Disabled. A new base, limit or mode written while
    // the unit is enabled has no effect until it has been disabled and enabled again.
    if (state == Disabled) {
        latchRegisters();
        enable.drive(true);
    }
    const bool isTriggered = hasBit(registers[TRBSR], hasTrigger), hasStopped = hasBit(registers[TRBSR], isStopped);
    // While collecting, advance keeps the pointer inside the buffer, so the range is checked only
    // when collection is about to start or resume. The limit is exclusive: with base 0x1000 and
    // limit 0x3000, a pointer of 0x3000 stops the unit at once.
    const bool isOutOfRange = state != Collecting && (pointer < base || pointer >= limit);
    state = hasStopped || isOutOfRange ? Stopped : Collecting;
    // Rebuilt from TRBSR, so clearing the trigger bit there makes the unit accept a new trigger,
    // and a countdown goes on with the bytes left in triggerCount.
    triggerState = !isTriggered ? NoTrigger : state == Collecting && triggerCount ? CountingDown : Triggered;
    // raiseEvent sets the stop bit, so the next context change sees hasStopped and doesn't report
    // the same event again.
    if (isOutOfRange && !hasStopped)
        raiseEvent(0, true, 0);
}

void TraceBufferUnit::latchRegisters()
{
    constexpr std::uint32_t reserved = 2;
    base = registers[TRBBASER];
    // The low bits of TRBLIMITR hold the enable bit and modes, so they are masked off the address.
    limit = registers[TRBLIMITR] & limitMask;
    pointer = registers[TRBPTR];
    triggerCount = registers[TRBTRG];
    fillMode = registers[TRBLIMITR] >> 1 & 3;
    triggerMode = registers[TRBLIMITR] >> 3 & 3;
    // Value 2 is reserved in both mode fields. It acts as Fill here and as IgnoreTrigger below.
    if (fillMode == reserved)
        fillMode = Fill;
    if (triggerMode == reserved)
        triggerMode = IgnoreTrigger;
}

// --- Data

std::size_t TraceBufferUnit::writeTraceData(const std::uint8_t *data, std::size_t size)
{
    // Dropped data is still reported as taken, so the trace unit doesn't offer it again.
    if (state != Collecting)
        return size;
    constexpr std::uint64_t pageSize = 4096;
    const bool wasTriggered = triggerState == Triggered;
    for (std::size_t done = 0; done < size && state == Collecting;) {
        // A chunk ends at a 4 KB boundary, so one write never spans two pages. With the pointer at
        // 0x1FF0 and 0x40 bytes to write, the chunks are 0x10 and 0x30 bytes.
        const auto chunk = static_cast<std::uint32_t>(std::min<std::uint64_t>(pageSize - pointer % pageSize, size - done));
        CoreMemory::BufferOwner owner = ownership.getOwner().inMemory();
        owner.isIntermediate = hasBit(registers[TRBLIMITR], hasPhysicalAddresses);
        owner.attributes = static_cast<std::uint16_t>(registers[TRBMAR]);
        // The rest of the data is lost after a fault. Chunks before it stay written and counted.
        if (const auto fault = core.memory->writeBuffer(owner, pointer, data + done, chunk)) {
            reportFault(*fault);
            break;
        }
        // Fired before advance, which changes the pointer, so that the event shows where the chunk
        // went.
        written.fire(pointer, chunk, {chunk, data + done});
        done += chunk;
        advance(chunk);
    }
    // Registers catch up with the private copies once per call, also after a fault or a full
    // buffer.
    update(TRBPTR, pointer);
    update(TRBTRG, triggerCount);
    // Announced only after the data is written and the registers are up to date, and only in the
    // call in which the countdown ends.
    if (triggerState == Triggered && !wasTriggered)
        triggerDue();
    return size;
}

void TraceBufferUnit::advance(std::uint64_t bytes)
{
    // Reaching the limit exactly already counts as a wrap. With base 0x1000, limit 0x3000 and
    // pointer 0x2FF0, 0x10 bytes give room 0x10 and excess 0, and the pointer returns to 0x1000.
    // The pointer is below the limit here, so the modulo further down never divides by zero.
    if (pointer + bytes < limit) {
        pointer += bytes;
        return countToTrigger(bytes);
    }
    const std::uint64_t room = limit - pointer, excess = bytes - room;
    update(TRBSR, registers[TRBSR] | bit(hasWrapped));
    core.events.add(CountedEvent::TraceBufferWrapped);
    if (fillMode == Fill) {
        pointer = base;
        countToTrigger(room);
        raiseEvent(0, true, bufferFilled);
    } else {
        pointer = base + excess % (limit - base);
        countToTrigger(bytes);
        // Wrap raises an interrupt but keeps collecting. Circular only leaves the wrap flag in
        // TRBSR.
        if (fillMode == Wrap)
            raiseEvent(0, false, 0);
    }
    wrapped.fire();
}

void TraceBufferUnit::reportFault(const FaultInfo &fault)
{
    // A granule fault with any status but ABT_GRANULE_PROTECTION_FAULT gets its own class and
    // status 0. Other faults are classed by stage and carry the low six bits of the syndrome.
    const bool isOfTable = fault.isGranuleFault() && fault.status != ABT_GRANULE_PROTECTION_FAULT;
    // writeTraceData copies this to TRBPTR, where software finds the address that failed.
    pointer = fault.address;
    // Stored without a report, because raiseEvent updates the same register right after it.
    registers[TRBSR] = (registers[TRBSR] & ~bit(externalAbort)) | std::uint64_t{fault.isExternalAbort()} << externalAbort;
    constexpr std::uint32_t faultStatus = 0x3F;
    raiseEvent(isOfTable ? GranuleFault : fault.stage == 2 ? SecondStageFault : FirstStageFault, true, isOfTable ? 0 : fault.getSyndrome(0) & faultStatus);
}

void TraceBufferUnit::raiseEvent(std::uint64_t reason, bool stops, std::uint64_t status)
{
    constexpr std::uint64_t classBits = std::uint64_t{0x3F} << exceptionClass;
    // Replaces class, stop bit and status but keeps the wrap, trigger and abort flags. For class
    // 0x24, a stop and status 7, the new bits are 0x90420007.
    update(TRBSR, (registers[TRBSR] & ~(classBits | bit(isStopped) | statusBits)) | reason << exceptionClass | std::uint64_t{stops} << isStopped | bit(needsService) | status);
    if (stops)
        state = Stopped;
    raiseInterrupt(true);
}

// --- Triggers

void TraceBufferUnit::countToTrigger(std::uint64_t bytes)
{
    if (triggerState != CountingDown)
        return;
    // Clamped, so that a chunk larger than the remaining count ends at 0 instead of wrapping
    // around.
    triggerCount -= std::min(triggerCount, bytes);
    if (triggerCount == 0)
        triggerState = Triggered;
}

void TraceBufferUnit::triggerDue()
{
    if (state == Collecting && triggerMode != IgnoreTrigger) {
        // Set before the signal is driven, since the trace unit may clear the handshake from
        // within that call and onAcknowledge would otherwise ignore it.
        waitsForAcknowledgement = true;
        triggerHandshake.drive(true);
    }
    core.events.add(CountedEvent::TraceBufferTriggered);
    triggered.fire();
}

void TraceBufferUnit::onTrigger(kq::Signal::State level)
{
    // Further triggers are ignored until the trigger bit in TRBSR has been cleared and the state
    // worked out again.
    if (level != kq::Signal::Set || state == Disabled || triggerState != NoTrigger)
        return;
    update(TRBSR, registers[TRBSR] | bit(hasTrigger));
    // With a count of 0 the trigger is due at once; with 256 it is due after 256 more bytes.
    triggerState = state == Collecting && triggerCount ? CountingDown : Triggered;
    if (triggerState == Triggered)
        triggerDue();
}

void TraceBufferUnit::onAcknowledge(kq::Signal::State level)
{
    // The exchange uses up the wait, so a second falling edge, or one without a request, does
    // nothing.
    if (level != kq::Signal::Clear || !std::exchange(waitsForAcknowledgement, false))
        return;
    if (triggerMode == StopOnTrigger) {
        raiseEvent(0, true, stoppedByTrigger);
    } else if (triggerMode == InterruptOnTrigger) {
        // Collection goes on, and unlike raiseEvent this leaves class and status as they are.
        update(TRBSR, registers[TRBSR] | bit(needsService));
        raiseInterrupt(true);
    }
}

void TraceBufferUnit::synchronize()
{
    synchronization.drive(true);
    synchronization.drive(false);
}

void TraceBufferUnit::raiseInterrupt(bool on)
{
    // Drives the line only when its level changes.
    if (std::exchange(isInterruptRaised, on) != on)
        interrupt.drive(on);
}

// --- Registers

void TraceBufferUnit::update(Register index, std::uint64_t value)
{
    // Stores the value unmasked and doesn't work out the state again, so callers set state
    // themselves or call contextChanged.
    registers[index] = value;
    updates.report(index, value);
}

std::uint64_t TraceBufferUnit::writableBits(Register index) const
{
    // In the order of Register. TRBLIMITR takes the address and its six control bits; TRBSR takes
    // the class, the five flags named at the top and the status.
    const std::uint64_t writable[RegisterCount] = {limitMask | 0x3F, ~std::uint64_t{0}, limitMask, 0xFC76FFFF, 0x3FF, 0xFFFFFFFF};
    return writable[index];
}

void TraceBufferUnit::write(std::uint64_t value, Register index)
{
    core.lateRegisters.write(lateRegister::TraceBuffer, [&] {
        registers[index] = mergeBits(registers[index], value, writableBits(index));
        updates.softwareWrote(index);
    });
}

std::uint64_t TraceBufferUnit::readIdentification() const
{
    const BufferFeatures &buffer = core.features.traceBuffer;
    // Alignment is in bits 0 to 3, so it must stay below 16. An alignment of 6 with a prohibited
    // owner and no flag management gives 0x16.
    return buffer.log2Alignment | std::uint64_t{ownership.isProhibited()} << 4 | std::uint64_t{buffer.managesFlags} << 5;
}
