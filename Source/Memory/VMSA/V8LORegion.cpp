#include "Memory/VMSA/V8LORegion.h"

#include "Features/CoreMemoryConfiguration.h"
#include "Framework/LateRegisters.h"

#include <bit>
#include <string>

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
                       LateRegisters &lateRegisters)
    : addressMask(((std::uint64_t{1} << (physicalAddressBits > 48 ? 52 : 48)) - 1) & ~std::uint64_t{0xffff})
    , numberMask(maskFor(configuration.numberOfLORegions))
    , controlMask(maskFor(configuration.numberOfLORegionDescriptors) << selectShift | enable)
    , lateRegisters(lateRegisters)
    , descriptors(configuration.numberOfLORegionDescriptors)
{
    lateRegisters.define(selection, [this] { index = control >> selectShift; });
}

void V8LORegion::reset()
{
    control = index = 0;
    descriptors.assign(descriptors.size(), {});
}

void V8LORegion::setLORC(std::uint64_t value)
{
    lateRegisters.write(selection, [&] { control = value & controlMask; });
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

void V8LORegion::serialize(const char *name, cp::SerializationInterface *serializer)
{
    std::size_t count = descriptors.size();
    serializer->start_object(name);
    serializer->start_array("descriptors", &count);
    if (count < descriptors.size()) {
        const std::string saved = std::to_string(count);
        serializer->message(("Warning: Model configured for " + std::to_string(descriptors.size()) + " limited ordering descriptors, but " + saved
                             + " found in checkpoint. Restoring first " + saved + " descriptors.")
                                .c_str());
        descriptors.assign(descriptors.size(), {});
    }
    for (std::size_t number = 0; number < count; ++number) {
        Descriptor surplus;
        Descriptor &descriptor = number < descriptors.size() ? descriptors[number] : surplus;
        serializer->start_object(nullptr);
        serializer->field("start_address", &descriptor.start);
        serializer->field("end_address", &descriptor.end);
        serializer->field("region_number", &descriptor.number);
        serializer->end_object(nullptr);
    }
    serializer->end_array("descriptors");
    fieldBy(*serializer, "lorc_el1", index << selectShift | (control & enable), [this](std::uint64_t value) { index = value >> selectShift; });
    serializer->field("lorc_el1_unsynchronized", &control);
    serializer->end_object(name);
}
