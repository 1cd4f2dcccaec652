#pragma once

#include "Core/State/Coprocessors.h"
#include "Features/SecurityStateM.h"
#include "Framework/ValuePort.h"

#include <cstdint>
#include <optional>
#include <string>

class CoreStateM;
class CustomDatapaths;

class CoprocessorsM final : public Coprocessors {
public:
    // A bit for each that there can be, and for those of the Non-secure state
    struct Configuration {
        std::uint32_t present = 0, nonSecure = 0;
        std::uint32_t custom = 0; // plug-ins can replace them
        std::string datapath{};   // by the one with this name
        bool preparesUnknown = true; // The floating-point unit gets ready also for custom instructions that don't exist.
        // MCR and MRC, then their second form, then MCRR and MRRC, then theirs: so many of them exist.
        std::uint32_t registerTransfers = 0;
        bool hasMemoryTransfers = false; // LDC and STC
        std::uint32_t shown = 0xFF;      // of which "cpenabled" and "cppwrsu" tell
    };

    CoprocessorsM(CoreStateM &core, const Configuration &configuration);

    const Configuration configuration;
    // A bit for each: those that code of the current state may use, and those whose state may be lost
    kq::ValueStatePort enabled, unpowered; // "cpenabled", "cppwrsu"
    // Fields of registers with two bits for each coprocessor
    std::uint32_t accessFields() const;

    enum class Outcome { Done, Absent, Undefined, Aborted, BelowStackLimit, Stopped };
    // The instruction where the core stands; for those whose access is denied, by whose registers.
    Outcome execute();
    bool isDenied();
    // Some coprocessor could have it.
    bool canHaveInstruction();
    msecurity::State deniedBy{};
    std::uint32_t stop = 0; // a VectorUnit::Stop
    CustomDatapaths *custom = nullptr;

private:
    void add(Coprocessor *coprocessor, std::uint32_t number) override;
    bool isPrivileged() override;
    bool isNonSecure() override;
    std::uint32_t currentInstruction();
    bool isAllocated(std::uint32_t word) const;
    bool movesStackBelowLimit(std::uint32_t word) const;
    std::uint32_t getEnabled();
    std::uint32_t getUnpowered();

    CoreStateM &core;
};
