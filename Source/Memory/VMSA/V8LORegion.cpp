#include "Memory/VMSA/V8LORegion.h"

#include "Framework/PostponedCalls.h"
#include "Models/CoreMemoryConfiguration.h"

#include <bit>

namespace {

constexpr std::uint64_t enable = 1, valid = 1;
constexpr unsigned selectShift = 2;

// The bits that numbers below the count need.
std::uint64_t maskFor(std::uint32_t count)
{
    return std::bit_ceil(count) - 1;
}

} // namespace

V8LORegion::V8LORegion(const CoreMemoryConfiguration &configuration, std::uint32_t physicalAddressBits,
                       PostponedCalls &work)
    : addressMask(((std::uint64_t{1} << (physicalAddressBits > 48 ? 52 : 48)) - 1) & ~std::uint64_t{0xffff})
    , numberMask(maskFor(configuration.numberOfLORegions))
    , controlMask(maskFor(configuration.numberOfLORegionDescriptors) << selectShift | enable)
    , work(work)
    , descriptors(configuration.numberOfLORegionDescriptors)
{
}

void V8LORegion::reset()
{
    control = index = 0;
    descriptors.assign(descriptors.size(), {});
}

void V8LORegion::setLORC(std::uint64_t value)
{
    control = value & controlMask;
    constexpr std::uint32_t regionKey = 15;
    work.post(regionKey, [this] { index = control >> selectShift; });
}

void V8LORegion::write(std::uint64_t Descriptor::*field, std::uint64_t value)
{
    if (index < descriptors.size())
        descriptors[index].*field = value;
}

void V8LORegion::setLORSA(std::uint64_t value)
{
    write(&Descriptor::start, value & (addressMask | valid));
}

void V8LORegion::setLOREA(std::uint64_t value)
{
    write(&Descriptor::end, value & addressMask);
}

void V8LORegion::setLORN(std::uint64_t value)
{
    write(&Descriptor::number, value & numberMask);
}
