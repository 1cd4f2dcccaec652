#include "Debug/SOski.h"

#include "Debug/OskiBase.h"

// Passes a tool's calls on to the target. It accesses memory on the calling thread, which must be the simulation's.

using namespace zorvane;

namespace kq {

CAInterface *SOski::ObtainInterface(const char *name, std::uint32_t revision, std::uint32_t *found)
{
    return target.ObtainInterface(name, revision, found);
}

OskiReturn_t SOski::OskiGetTargetFeatures(OskiTargetFeatures_t *features)
{
    return target.OskiGetTargetFeatures(features);
}

OskiReturn_t SOski::OskiXfaceGetError(std::uint32_t size, std::uint32_t *actual, char *buffer)
{
    return target.OskiXfaceGetError(size, actual, buffer);
}

OskiReturn_t SOski::OskiGetTargetInfo(OskiTargetInfo_t *info)
{
    return target.OskiGetTargetInfo(info);
}

OskiReturn_t SOski::OskiGetParameters(std::uint32_t start, std::uint32_t wanted, std::uint32_t *actual, OskiParameterInfo_t *infos)
{
    return target.OskiGetParameters(start, wanted, actual, infos);
}

OskiReturn_t SOski::OskiGetParameterInfo(const char *name, OskiParameterInfo_t *info)
{
    return target.OskiGetParameterInfo(name, info);
}

OskiReturn_t SOski::OskiGetParameterValues(std::uint32_t count, std::uint32_t *actual, OskiParameterValue_t *values)
{
    return target.OskiGetParameterValues(count, actual, values);
}

OskiReturn_t SOski::OskiSetParameters(std::uint32_t count, const OskiParameterValue_t *values, OskiFactoryErrorMessage_t *error)
{
    return target.OskiSetParameters(count, values, error);
}

OskiReturn_t SOski::OskiExecStop()
{
    target.RequestSimStop();
    return OskiStatusOk;
}

OskiReturn_t SOski::OskiGetInstructionCount(std::uint64_t *count)
{
    return target.OskiGetInstructionCount(count);
}

OskiReturn_t SOski::OskiRegGetGroups(std::uint32_t start, std::uint32_t wanted, std::uint32_t *actual, OskiRegGroup_t *groups)
{
    return target.OskiRegGetGroups(start, wanted, actual, groups);
}

OskiReturn_t SOski::OskiRegGetMap(std::uint32_t group, std::uint32_t start, std::uint32_t wanted, std::uint32_t *actual,
                                  OskiRegInfo_t *infos)
{
    return target.OskiRegGetMap(group, start, wanted, actual, infos);
}

OskiReturn_t SOski::OskiRegGetCompound(std::uint32_t number, std::uint32_t start, std::uint32_t wanted, std::uint32_t *actual,
                                       std::uint32_t *numbers)
{
    return target.OskiRegGetCompound(number, start, wanted, actual, numbers);
}

OskiReturn_t SOski::OskiRegWrite(std::uint32_t count, const OskiReg_t *values, std::uint32_t *actual)
{
    return target.OskiRegWrite(count, values, actual);
}

OskiReturn_t SOski::OskiRegRead(std::uint32_t count, OskiReg_t *values, std::uint32_t *actual)
{
    return target.OskiRegRead(count, values, actual);
}

std::uint64_t SOski::OskiGetPC()
{
    return target.OskiGetPC();
}

OskiReturn_t SOski::OskiMemGetSpaces(std::uint32_t start, std::uint32_t wanted, std::uint32_t *actual, OskiMemSpaceInfo_t *spaces)
{
    return target.OskiMemGetSpaces(start, wanted, actual, spaces);
}

OskiReturn_t SOski::OskiMemGetBlocks(std::uint32_t space, std::uint32_t start, std::uint32_t wanted, std::uint32_t *actual,
                                     OskiMemBlockInfo_t *blocks)
{
    return target.OskiMemGetBlocks(space, start, wanted, actual, blocks);
}

OskiReturn_t SOski::OskiMemWrite(const OskiAddress_t &address, std::uint32_t units, std::uint32_t unitSize, const std::uint8_t *data,
                                 std::uint32_t *actual)
{
    return data && actual ? target.OskiMemWriteImpl(address, units, unitSize, data, actual) : OskiStatusBadArgument;
}

OskiReturn_t SOski::OskiMemRead(const OskiAddress_t &address, std::uint32_t units, std::uint32_t unitSize, std::uint8_t *data,
                                std::uint32_t *actual)
{
    return data && actual ? target.OskiMemReadImpl(address, units, unitSize, data, actual) : OskiStatusBadArgument;
}

OskiReturn_t SOski::OskiBptGetList(std::uint32_t start, std::uint32_t wanted, std::uint32_t *actual, OskiBptDescription_t *breakpoints)
{
    return target.OskiBptGetList(start, wanted, actual, breakpoints);
}

OskiReturn_t SOski::OskiBptRead(std::uint32_t id, OskiBptRequest_t *request)
{
    return target.OskiBptRead(id, request);
}

OskiReturn_t SOski::OskiBptSet(OskiBptRequest_t *request, std::uint32_t *id)
{
    return target.OskiBptSet(request, id);
}

OskiReturn_t SOski::OskiBptClear(std::uint32_t id)
{
    return target.OskiBptClear(id);
}

OskiReturn_t SOski::OskiBptConfigure(std::uint32_t id, bool enable)
{
    return target.OskiBptConfigure(id, enable);
}

// The disassembler for debuggers only answers while the target is stopped. This one always does.
OskiDisassembler *SOski::OskiGetDisassembler()
{
    return static_cast<OskiDisassembler *>(target.ObtainInterface("zorvane.SOskiDisassembler2", 0, nullptr));
}

} // namespace kq
