#include "Core/StateM/CoreStateM.h"
#include "Core/StateM/SysTickTimer.h"
#include "Core/StateM/SystemControlSpace.h"

#include "Framework/SerializationInterface.h"
#include "Memory/MemoryInterface.h"
#include "Memory/PMSA/MemoryPMSAInterfaceM.h"

#include <span>
#include <vector>

// What an M-profile core writes into checkpoints.

using cp::SerializationInterface;

void CoreStateM::serialize(SerializationInterface &serializer)
{
    const CoreTraceSources::Silence silence(*traces);
    if (serializer.is_saving()) {
        // What waits for the next instruction can't be written down.
        runAsyncCallbacks();
        runPostponedCalls();
    }
    std::uint32_t programStatus = getProgramStatus();
    if (serializer.is_saving())
        stackPointers[activeStack] = r[13];
    arrayField(serializer, "gpr", std::span(r, 15));
    serializer.field("pc", &pc);
    arrayField(serializer, "stack_pointers", stackPointers);
    serializer.field("xpsr", &programStatus);
    serializer.field("control", &control);
    exceptions.serialize(serializer);

    serializer.start_object("system_control");
    serializer.field("vtor", &registers.vectorTable);
    serializer.field("scr", &registers.systemControl);
    serializer.field("ccr", &registers.configuration);
    serializer.field("actlr", &registers.auxiliaryControl);
    serializer.field("cfsr", &registers.faultStatus);
    serializer.field("hfsr", &registers.hardFaultStatus);
    serializer.field("dfsr", &registers.debugFaultStatus);
    serializer.field("mmfar", &registers.memManageAddress);
    serializer.field("bfar", &registers.busFaultAddress);
    serializer.field("afsr", &registers.auxiliaryFaultStatus);
    serializer.end_object("system_control");

    serializeBaseState(serializer);
    serializer.field("sev_state", &eventRegister);
    serializer.field("wfi_wakeup", &wfiWakePending);
    serializer.field("deferred_return", &sleepingReturn);
    serializer.field("locked_up", &lockedUp);
    serializer.field("reset_held", &resetHeld);
    serializer.field("reset_pending", &resetPending);
    serializer.field("vectors_pending", &vectorsPending);
    serializer.field("sp_given", &stackPointerGiven);
    serializer.field("pc_given", &pcGiven);
    if (serializer.is_saving())
        return;

    constexpr std::uint32_t numberBits = 0x1FF;
    exceptionNumber = programStatus & numberBits;
    activeStack = isHandlerMode() || !(control & 2) ? Main : Process;
    r[13] = stackPointers[activeStack];
    writeRegisterByIndex(IndexXpsr, programStatus);
    writeConfiguration(registers.configuration);
    protection->setNegativePriority(exceptions.isPriorityNegative());
    updatePrivilege();
    runFlags |= RunFlag::LookOnce | RunFlag::ContextChanged | RunFlag::FlushCodeCache;
}

void ExceptionStateM::serialize(SerializationInterface &serializer)
{
    serializer.start_array("exceptions", nullptr);
    for (Entry &entry : entries) {
        serializer.start_object(nullptr);
        serializer.field("enabled", &entry.enabled);
        serializer.field("pending", &entry.pending);
        serializer.field("active", &entry.active);
        serializer.field("input", &entry.inputAsserted);
        serializer.field("priority", &entry.priority);
        serializer.end_object(nullptr);
    }
    serializer.end_array("exceptions");
    for (auto &[name, numbers] : {std::pair("pending", &pending), std::pair("active", &active)}) {
        std::size_t size = numbers->size();
        serializer.start_array(name, &size);
        numbers->resize(size);
        for (std::uint32_t &number : *numbers)
            serializer.field(nullptr, &number);
        serializer.end_array(name);
    }
    serializer.field("primask", &primask);
    serializer.field("faultmask", &faultmask);
    serializer.field("basepri", &basepri);
    fieldBy(serializer, "prigroup", grouping, [this](std::uint32_t value) { setPriorityGrouping(value); });
}

void SystemControlSpace::serialize(SerializationInterface &serializer)
{
    serializer.field("reset_requested", &resetRequested);
    serializer.field("demcr", &debugControl);
    serializer.field("counts_cycles", &countsCycles);
    serializer.field("cycle_offset", &cycleOffset);
}

void SysTickTimer::serialize(SerializationInterface &serializer)
{
    coreCounter.serialize("core_counter", &serializer);
    referenceCounter.serialize("reference_counter", &serializer);
    serializer.field("csr", &control);
    serializer.field("rvr", &reload);
    serializer.field("calib", &calibration);
    serializer.field("held", &held);
    serializer.field("running", &running);
    serializer.field("zero_count", &zeroCount);
}
