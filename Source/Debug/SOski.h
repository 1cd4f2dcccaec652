#pragma once

#include "Debug/Oski.h"

namespace kq {

class OskiBase;

// "zorvane.SOski2": the interface for tools that control the simulation by other means. Here they can read and change everything, but only
// stop the execution, not start it. Memory accesses are made on the calling thread, which must be the simulation's.
class SOski final : public zorvane::Oski {
public:
    using Status = zorvane::OskiReturn_t;

    explicit SOski(OskiBase &target) : target(target) {}

    CAInterface *ObtainInterface(const char *name, std::uint32_t revision, std::uint32_t *found) override;
    Status OskiGetTargetFeatures(zorvane::OskiTargetFeatures_t *features) override;
    Status OskiXfaceGetError(std::uint32_t size, std::uint32_t *actual, char *buffer) override;
    Status OskiGetTargetInfo(zorvane::OskiTargetInfo_t *info) override;
    Status OskiGetParameters(std::uint32_t start, std::uint32_t wanted, std::uint32_t *actual, zorvane::OskiParameterInfo_t *infos) override;
    Status OskiGetParameterInfo(const char *name, zorvane::OskiParameterInfo_t *info) override;
    Status OskiGetParameterValues(std::uint32_t count, std::uint32_t *actual, zorvane::OskiParameterValue_t *values) override;
    Status OskiSetParameters(std::uint32_t count, const zorvane::OskiParameterValue_t *values,
                             zorvane::OskiFactoryErrorMessage_t *error) override;
    Status OskiExecStop() override;
    Status OskiGetInstructionCount(std::uint64_t *count) override;
    Status OskiRegGetGroups(std::uint32_t start, std::uint32_t wanted, std::uint32_t *actual, zorvane::OskiRegGroup_t *groups) override;
    Status OskiRegGetMap(std::uint32_t group, std::uint32_t start, std::uint32_t wanted, std::uint32_t *actual,
                         zorvane::OskiRegInfo_t *infos) override;
    Status OskiRegGetCompound(std::uint32_t number, std::uint32_t start, std::uint32_t wanted, std::uint32_t *actual,
                              std::uint32_t *numbers) override;
    Status OskiRegWrite(std::uint32_t count, const zorvane::OskiReg_t *values, std::uint32_t *actual) override;
    Status OskiRegRead(std::uint32_t count, zorvane::OskiReg_t *values, std::uint32_t *actual) override;
    std::uint64_t OskiGetPC() override;
    Status OskiMemGetSpaces(std::uint32_t start, std::uint32_t wanted, std::uint32_t *actual, zorvane::OskiMemSpaceInfo_t *spaces) override;
    Status OskiMemGetBlocks(std::uint32_t space, std::uint32_t start, std::uint32_t wanted, std::uint32_t *actual,
                            zorvane::OskiMemBlockInfo_t *blocks) override;
    Status OskiMemWrite(const zorvane::OskiAddress_t &address, std::uint32_t units, std::uint32_t unitSize, const std::uint8_t *data,
                        std::uint32_t *actual) override;
    Status OskiMemRead(const zorvane::OskiAddress_t &address, std::uint32_t units, std::uint32_t unitSize, std::uint8_t *data,
                       std::uint32_t *actual) override;
    Status OskiBptGetList(std::uint32_t start, std::uint32_t wanted, std::uint32_t *actual,
                          zorvane::OskiBptDescription_t *breakpoints) override;
    Status OskiBptRead(std::uint32_t id, zorvane::OskiBptRequest_t *request) override;
    Status OskiBptSet(zorvane::OskiBptRequest_t *request, std::uint32_t *id) override;
    Status OskiBptClear(std::uint32_t id) override;
    Status OskiBptConfigure(std::uint32_t id, bool enable) override;
    zorvane::OskiDisassembler *OskiGetDisassembler() override;

private:
    OskiBase &target;
};

} // namespace kq
