#pragma once

#include "Debug/OskiBase.h"

class Core;
class CoreOski;

// Describes the registers of a core to its debug interface: once, in groups, with their fields.
class CoreDebugRegBuilder {
public:
    CoreDebugRegBuilder(Core &core, CoreOski &target)
        : core(core)
        , target(target)
    {
    }

    void buildModelRegisterList();

private:
    using Access = zorvane::OskiAccess;
    using Functions = kq::OskiBase::RegisterFunctions;

    // The registers that follow belong to the group, and are read and written this way.
    void beginGroup(const char *name, Functions newFunctions);
    std::uint32_t addRegister(const std::string &name, std::uint32_t id, std::uint32_t width, const std::string &description,
                              Access access = Access::ReadWrite, std::uint32_t debugNumber = zorvane::oskiNone);
    std::uint32_t addStatusRegister(const std::string &name, std::uint32_t id);

    void buildAArch64CoreGroup();
    void buildVectorsGroup();
    void buildVectors(const std::string &level, const std::string &security, std::uint32_t firstNumber);
    void buildAArch64AdvSimdGroup();
    void buildAArch64SystemRegisters();
    void buildExtendedFeaturesGroup();
    void buildInternalStateGroup();
    void buildSimulationGroup();
    void buildPseudoRegisters();

    Core &core;
    CoreOski &target;
    std::string group;
    std::shared_ptr<const Functions> functions;
};
