#include "Core/Interrupts/Comms.h"

namespace GICv3 {

Comms::Comms()
{
    registerBehaviour("sendTowardsCPU", sendTowardsCPU);
    registerBehaviour("sendTowardsTopLevel", sendTowardsTopLevel);
    registerBehaviour("setAXIMasterID", setAXIMasterID);
    registerBehaviour("getGICv3Settings", getGICv3Settings);
    registerBehaviour("getAffinity", getAffinity);
}

void Comms::send(const Command &command)
{
    auto &way = command.isTowardsCPU() ? sendTowardsCPU : sendTowardsTopLevel;
    if (!way.isUnconnected())
        way(command.length(), command.data());
}

}
