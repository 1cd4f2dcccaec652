#include "Models/ExternalBus.h"

#include "Bus/QXBusMapperControl.h"

#include <utility>

using Attributes = qx::MemoryAttributes;

void ExternalBus::setSharing(const Sharing &newSharing)
{
    sharing = newSharing;
    conversionChanged();
}

std::uint32_t ExternalBus::convert(Attributes &attributes)
{
    if (const std::function<void()> told = std::exchange(onNextRoute, nullptr))
        told();
    if (!std::exchange(isChecked, true) && sharing.inner && !sharing.outer)
        message("Invalid configuration:\n  broadcastinner=1\n  broadcastouter=0\n"
                "if broadcastouter is deasserted, broadcastinner must also be deasserted\n", Error);
    if (attributes.getTransactionClass() == Attributes::TransactionClass::FarAtomic && !sharing.takesAtomics)
        return qx::QXBusMapperControl::refuse;
    std::uint32_t &word = attributes.attributes;
    constexpr std::uint32_t hints = Attributes::ReadAllocate | Attributes::WriteAllocate, cacheable = hints | hints << Attributes::outerShift;
    const std::uint32_t level = sharing.inner && sharing.outer ? 1 : sharing.inner || sharing.outer ? 2 : 3;
    if (word & cacheable && !(word & Attributes::CacheMaintenance) && level > (word & Attributes::ShareabilityMask) / Attributes::InnerShareable)
        word &= ~(Attributes::ShareabilityMask | Attributes::Exclusive);
    return 0;
}
