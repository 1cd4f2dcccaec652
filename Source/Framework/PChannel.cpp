#include "Framework/PChannel.h"

namespace kq {

PChannel::PChannel()
{
    registerBehaviour("prequest", prequest);
    registerBehaviour("pactive", pactive);
    prequest.addDefaultBehaviour<[](PChannel *, std::uint32_t) { return Deny; }>(this);
    pactive.addDefaultBehaviour<[](PChannel *, std::uint32_t) {}>(this);
}

} // namespace kq
