#include "Core/Interrupts/InvalidAccessRecorder.h"

namespace GICv3 {

void InvalidAccessRecorder::onAccess(const qx::FrameEvent &event)
{
    if (!isImplemented)
        return;
    constexpr std::uint32_t readReserved = 1, writeReserved = 2, readWriteOnly = 4, writeReadOnly = 8, violation = 16;
    std::uint32_t &recorded = errors[event.access.security];
    if (event.refusal == qx::FrameRefusal::NoRegister)
        recorded |= event.isWrite ? writeReserved : readReserved;
    else if (event.refusal == qx::FrameRefusal::WriteOnly)
        recorded |= readWriteOnly;
    else if (event.refusal == qx::FrameRefusal::ReadOnly)
        recorded |= writeReadOnly;
    else if (event.refusal == qx::FrameRefusal::NotOpen && recordsViolations)
        recorded |= violation;
}

}
