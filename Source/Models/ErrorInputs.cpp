// Lets the platform inject bus errors into cores: takes a fault status from the ports "ext_abt" or "imprec_abt", and raises the exception.

#include "Models/ErrorInputs.h"

#include "Bus/MemoryFaultInfo.h"
#include "Core/CoreUnit.h"
#include "Features/ClusterConfiguration.h"
#include "Framework/SerializedObjects.h"
#include "Memory/Processor/CoreCaches.h"
#include "Models/Cluster.h"
#include "RAS/ErrorRecord.h"

#include <algorithm>
#include <cstdio>
#include <iterator>
#include <string>
#include <utility>

namespace {

constexpr std::uint32_t isOfFetch = 1u << 31, isSyndrome = 1 << 30, isLong = 1 << 9;

constexpr struct {
    std::uint32_t longCode, shortCode;
    BusAbort abort, ofFixedType; // abort if the status has the external abort type bit, otherwise ofFixedType
} rows[] = {
    {0x10, 0x008, BusAbort::External, BusAbort::ExternalFixedType},
    {0x11, 0x406, BusAbort::AsyncExternal, BusAbort::AsyncExternalFixedType},
    {0x18, 0x409, BusAbort::Parity, BusAbort::Parity},
    {0x19, 0x408, BusAbort::AsyncParity, BusAbort::AsyncParity},
    {0x21, 0x001, BusAbort::Alignment, BusAbort::Alignment},
    {0x30, 0x400, BusAbort::TlbConflict, BusAbort::TlbConflict},
};

bool hasLongCode(std::uint32_t status) { return status & (isSyndrome | isLong); }

bool isWrite(std::uint32_t status) { return status >> (status & isSyndrome ? 6 : 11) & 1; }

bool isAsynchronous(BusAbort abort)
{
    return abort == BusAbort::AsyncExternal || abort == BusAbort::AsyncExternalFixedType || abort == BusAbort::AsyncParity;
}

// None where the status is no error that a platform can meet.
BusAbort findAbort(std::uint32_t status)
{
    const auto row = std::ranges::find_if(rows, [=](const auto &known) { return hasLongCode(status) ? known.longCode == (status & 0x3F) : known.shortCode == (status & 0x40F); });
    if (row == std::end(rows))
        return BusAbort::None;
    const unsigned typeBit = status & isSyndrome ? 9 : 12;
    return status >> typeBit & 1 ? row->abort : row->ofFixedType;
}

// Whether the error belongs to a translation table walk. Such status codes include the table's level.
bool isOfWalk(std::uint32_t status) { return hasLongCode(status) ? (status & 0x34) == 0x14 : (status & 0xD) == 0xC; }

std::uint32_t findDomain(std::uint32_t status) { return hasLongCode(status) ? 0 : status >> 4 & 15; }

FaultInfo describeWalk(std::uint32_t status)
{
    const bool isShort = !hasLongCode(status), hasSyndrome = status & isSyndrome;
    const bool isParity = status >> (isShort ? 10 : 3) & 1;
    constexpr std::uint32_t ofSameLevel = 1 << 26; // without it, the walk is one of a hypervisor's tables (stage 2)
    FaultInfo fault(isParity ? ABT_PARITY_WALK : ABT_EXTERN_WALK, hasSyndrome && !(status & ofSameLevel) ? 2 : 1,
                    static_cast<std::int32_t>(isShort ? 1 + (status >> 1 & 1) : status & 3));
    fault.extTypeFixed = (isShort && isParity) || !(status >> (hasSyndrome ? 9 : 12) & 1);
    fault.isCacheMaintenance = status >> (hasSyndrome ? 8 : 13) & 1;
    fault.s1ptw = hasSyndrome && status >> 7 & 1;
    fault.domain = findDomain(status);
    return fault;
}

// The severity of an error, which the status of an external abort contains
ras::ErrorType findType(std::uint32_t status, BusAbort abort)
{
    using enum ras::ErrorType;
    constexpr ras::ErrorType ofAsynchronous[] = {Uncontainable, Unrecoverable, Restartable, Recoverable, None, None, Corrected, None},
                             ofOthers[] = {Recoverable, Restartable, Uncontainable, Corrected};
    if (abort == BusAbort::AsyncExternal || abort == BusAbort::AsyncExternalFixedType)
        return ofAsynchronous[hasLongCode(status) ? status >> 10 & 7 : status >> 14 & 3];
    return hasLongCode(status) && (abort == BusAbort::External || abort == BusAbort::ExternalFixedType) ? ofOthers[status >> 11 & 3] : None;
}

// Every reset of the core discards an error that still waits for an instruction.
struct EndOfWaiting final : CoreUnit {
    explicit EndOfWaiting(std::uint32_t &waiting)
        : status(waiting)
    {
    }
    void reset(bool) override { status = 0; }
    std::uint32_t &status;
};

}

ErrorInputs::ErrorInputs(Cluster &cluster, Products product)
{
    using namespace product;
    const bool hasAddress = !product || product & dimors;
    if (!hasAddress && !(product & (DabroMP | lidvos)))
        return;
    const std::string name = cluster.nameOfPort(hasAddress ? "ext_abt" : "imprec_abt");
    const std::uint32_t count = product ? 4 : ClusterConfiguration::maxCores;
    for (std::uint32_t core = 0; core < count; ++core)
        cluster.publishPeerPortIndexed(name, inputs.emplace_back().port, core);
    for (const ClusterCore &core : cluster.getMembers()) {
        Input &input = inputs[core.number];
        input.owner = this;
        input.state = &core.state;
        input.memory = &core.memory.getVmsa();
        input.port.setValue.addBehaviour<&Input::onStatus>(&input);
        core.state.addUnit<EndOfWaiting>(input.status);
    }
    if (!hasAddress)
        return;
    cluster.publishPeerPort(cluster.nameOfPort("ext_abt_addr"), shortAddress);
    shortAddress.setValue.addBehaviour<&ErrorInputs::onShortAddress>(this);
    if (product)
        return;
    cluster.publishPeerPort(cluster.nameOfPort("ext_abt_addr64"), longAddress);
    longAddress.setValue.addBehaviour<&ErrorInputs::onLongAddress>(this);
}

void ErrorInputs::Input::onStatus(std::uint32_t newStatus)
{
    const BusAbort abort = findAbort(newStatus);
    if (isAsynchronous(abort)) {
        if (newStatus & isOfFetch)
            return; // fetches have no asynchronous errors
        memory->describeError({static_cast<std::uint32_t>(findType(newStatus, abort))});
        memory->recordAsyncAbort(abort, owner->address, isWrite(newStatus));
    } else if (abort != BusAbort::None || isOfWalk(newStatus)) {
        if (!status)
            state->postponeAsyncCallback(this);
        status = newStatus;
        address = owner->address;
    } else if (newStatus) {
        std::fprintf(stderr, "Could not resolve %s fault_type: 0x%x in CoreState\n", hasLongCode(newStatus) ? "LPAE" : "VMSA", newStatus);
    }
}

void ErrorInputs::Input::run()
{
    if (!status)
        return;
    if (state->getRunState() != CoreRunState::Running)
        return state->postponeAsyncCallback(this);
    const std::uint32_t met = std::exchange(status, 0);
    const bool isData = !(met & isOfFetch);
    if (isOfWalk(met)) {
        memory->reportFault(isData, address, describeWalk(met), isWrite(met));
    } else {
        const BusAbort abort = findAbort(met);
        memory->describeError({static_cast<std::uint32_t>(findType(met, abort))});
        if (isData)
            memory->reportDataAbort(abort, address, isWrite(met));
        else
            memory->reportInstructionAbort(abort, address, isWrite(met));
        memory->faultInfo().domain = findDomain(met);
    }
    if (isData)
        state->raiseDataAbort(0, 0);
    else
        state->raisePrefetchAbort();
}

// --- State

void ErrorInputs::serialize(cp::SerializationInterface &serializer)
{
    if (inputs.empty() || !serializer.has("error_inputs")) // older checkpoints
        return;
    serializer.start_object("error_inputs");
    serializer.field("address", &address);
    objectsField(serializer, "waiting", inputs, [&](Input &input) {
        const bool hasWaited = input.status;
        serializer.field("status", &input.status);
        serializer.field("address", &input.address);
        if (input.state && input.status && !hasWaited)
            input.state->postponeAsyncCallback(&input);
    });
    serializer.end_object("error_inputs");
}
