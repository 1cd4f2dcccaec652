/*
 * Registers the connectors of the two execution control protocols with their ports, each under its
 * member's name.
 */
#include "Debug/OskiExecutionControl.h"

namespace kq {

OskiExecutionControlProtocolPlexor::OskiExecutionControlProtocolPlexor()
{
    registerBehaviour("run", run);
    registerBehaviour("stepCycle", stepCycle);
    registerBehaviour("stop", stop);
    registerBehaviour("reset", reset);
    registerBehaviour("getSystemProperty", getSystemProperty);
    registerBehaviour("getTargetInfo", getTargetInfo);
    registerBehaviour("getExecMode", getExecMode);
    registerBehaviour("runRunnable", runRunnable);
    registerBehaviour("getProxyingOK", getProxyingOK);
    // From here on the direction is reversed: the host calls these, and the debug interface
    // receives them.
    registerBehaviour("callbackModeChangeRun", callbackModeChangeRun);
    registerBehaviour("callbackModeChangeStop", callbackModeChangeStop);
    registerBehaviour("callbackReset", callbackReset);
    registerBehaviour("callbackKillInterface", callbackKillInterface);
    registerBehaviour("callbackMessage", callbackMessage);
}

SimExecutionControlProtocolPlexor::SimExecutionControlProtocolPlexor()
{
    // Separate from the other protocol's connector of the same name, which returns a status; this
    // one returns nothing.
    registerBehaviour("stop", stop);
    registerBehaviour("simShutdown", simShutdown);
}

} // namespace kq
