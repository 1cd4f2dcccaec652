#pragma once

#include "Debug/OskiBase.h"

#include <map>
#include <memory>
#include <set>
#include <span>

class Core;
class CoreOski;
class CoreState;
class DebugWindow;
namespace qx {
struct FrameRegister;
}

// Describes the registers of a core to its debug interface, in groups, with their fields: all of them once, and later those that plug-ins
// have added.
class CoreDebugRegBuilder {
public:
    CoreDebugRegBuilder(Core &core, CoreOski &target)
        : core(core)
        , target(target)
    {
    }

    void buildModelRegisterList();
    void addLaterRegisters();

    // Makes delayed writes to system registers take effect before the debugger goes on. Not while a tool compares the core with a hardware
    // design.
    static void applyWrites(CoreState &state);
    // What the names of this system register's fields begin with.
    static std::string fieldPrefix(const std::string &name);

private:
    using Access = zorvane::OskiAccess;
    using Functions = kq::OskiBase::RegisterFunctions;

    // The registers that follow belong to the group, and are read and written this way.
    void beginGroup(const char *name, Functions newFunctions);
    void beginCoreGroup(const char *name);
    std::uint32_t addRegister(const std::string &name, std::uint32_t id, std::uint32_t width, const std::string &description,
                              Access access = Access::ReadWrite, std::uint32_t debugNumber = zorvane::oskiNone);
    void addRegister(const qx::FrameRegister &reg, std::uint32_t id);
    // Such as X0, X1 and so on.
    void addNumberedRegisters(const std::string &prefix, std::uint32_t firstId, std::uint32_t count, std::uint32_t width,
                              std::uint32_t firstDebugNumber = zorvane::oskiNone);
    std::uint32_t addStatusRegister(const std::string &name, std::uint32_t id);
    void addStatusFlags(std::uint32_t reg, bool isOfAArch64);
    // Adds these fields and the processor mode.
    void addStatusFields(std::uint32_t reg, std::span<const kq::OskiBase::RegisterField> fields);
    void addAArch32StatusRegister(const std::string &name, std::uint32_t id, std::uint32_t debugNumber);

    void buildAArch64CoreGroup();
    void addBankedStatusRegisters();
    void buildMProfileGroup();
    void buildMProfileDovoGroup(); // floating-point and vector registers
    void addFpscr(std::uint32_t id);
    void buildPrivateBusGroups();
    void buildInterruptPageGroups(); // the GIC's CPU interface, as memory-mapped registers
    void buildPeripheralGroups();
    void buildMProfileVectors();
    void buildMProfileInternals();
    void buildVectorsGroup();
    void buildVectors(const std::string &level, const std::string &security, std::uint32_t firstNumber);
    void buildAArch64AdvSimdGroup();
    void buildAArch64SystemRegisters();
    bool hasAArch32Mode(std::uint32_t mode) const;
    void buildAArch32Vectors();
    void buildAArch32Groups();
    void buildAArch32CoreGroup();
    void buildAArch32DovoGroup(); // floating-point and vector registers
    void buildAArch32SystemRegisters();
    template <class Value>
    void buildCoprocessorGroups();
    void buildClassicGroups();
    void buildProtectionRegions();
    // Adds a register with the place of its encoding. If the core has none there, it reads as zero.
    std::uint32_t addSystemRegister(std::uint32_t place, std::uint32_t width, std::uint32_t bank, const std::string &name, const std::string &description, Access access);
    bool isDescribed(std::uint32_t place) const { return describedPlaces.contains(place); }
    void noteDescribed();
    void addClassicFields(std::uint32_t number, const std::string &reg, std::uint32_t design);
    void buildCrossTriggerGroup(DebugWindow *window);
    void buildDebugBusGroup(const char *name, DebugWindow *window);
    void buildExceptionTraps();
    void buildExtendedFeaturesGroup();
    void buildInternalStateGroup();
    void buildSimulationGroups();
    void buildPseudoRegisters();

    Core &core;
    CoreOski &target;
    std::string group;
    std::shared_ptr<const Functions> functions;
    // The system registers that the core had when they were last described, and their number
    std::set<std::uint32_t> describedPlaces;
    std::size_t describedCount = 0;
    std::set<std::string> namesOfWords; // of 32-bit coprocessor registers: a 64-bit one with the same name gets a suffix
    std::map<std::string, std::uint32_t> hiddenWords; // places of 32-bit ones that debuggers see as part of a 64-bit one, by its name
};
