/*
 * Drives the second core's power-on reset according to the mode and to what the platform requests.
 * A level on the split input counts only while the reset input is asserted, and waits in
 * isRequested. resetReleased() then copies it to split, drives the line to match and reports the
 * result through onChange.
 */
#include "Models/Pravo32/SplitLock.h"

#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Framework/Component.h"
#include "Framework/ParameterMap.h"
#include "Framework/SerializationInterface.h"

SplitLock::SplitLock(kq::Component &cluster, const kq::ParameterMap &parameters, CoreStateRuvel &second)
    : mode(parameters.getUint32("LOCK_STEP"))
    , second(second)
    , isRequested(parameters.getBool("SLSPLIT"))
    , split(isRequested)
{
    cluster.publishPeerPort("slsplit", splitInput);
    cluster.publishPeerPort("slreset", resetInput);
    splitInput.setValue.addBehaviour<&SplitLock::onSplit>(this);
    resetInput.setValue.addBehaviour<&SplitLock::onReset>(this);
}

void SplitLock::onSplit(kq::Signal::State level)
{
    if (isResetAsserted)
        isRequested = level == kq::Signal::Set;
}

void SplitLock::reset()
{
    if (mode == Locked || (mode == Switchable && !isRequested))
        second.inputs.drive(CoreSignal::SystemPowerOnReset, true);
}

void SplitLock::resetReleased()
{
    // In the other modes the line stays as reset() left it, and onChange isn't called.
    if (mode != Switchable)
        return;
    split = isRequested;
    second.inputs.drive(CoreSignal::SystemPowerOnReset, !split);
    onChange(split);
}

void SplitLock::serialize(cp::SerializationInterface &serializer)
{
    serializer.start_object("split_lock");
    serializer.field("is_requested", &isRequested);
    serializer.field("is_split", &split);
    serializer.field("is_reset_asserted", &isResetAsserted);
    serializer.end_object("split_lock");
    // Needs onChange to be set before a load, since calling an empty std::function throws.
    if (!serializer.is_saving())
        onChange(split);
}
