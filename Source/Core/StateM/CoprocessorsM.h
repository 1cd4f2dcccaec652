#pragma once

#include "Features/SecurityStateM.h"
#include "Framework/Port.h"
#include "Framework/ValuePort.h"

#include <array>
#include <cstdint>
#include <optional>
#include <string>

class CoreStateM;
class CustomDatapaths;

// A coprocessor that a platform attaches to an M-profile core: a function for each kind of instruction, and one that is asked
// before; either may be missing. They get the context and the instruction, whose first halfword is the upper one.
struct Coprocessor {
    enum Status : std::uint32_t { Done = 0, Undefined = 1, Aborted = 2, More = 3, First = 4, Next = 5, Nothing = 12 };
    template <class... Arguments>
    struct Operation {
        std::uint32_t (*perform)(void *context, std::uint32_t instruction, Arguments...) = nullptr;
        std::uint32_t (*check)(void *context, std::uint32_t instruction, std::uint32_t phase) = nullptr;
    };

    void *context = nullptr;
    Operation<> operate{}; // CDP
    Operation<std::uint64_t> write{}; // MCR
    Operation<std::uint32_t *> read{}; // MRC
    // Once for each word, as long as the answer is More. The first call for a load is made before anything is read.
    Operation<std::uint64_t, std::uint32_t> load{}; // LDC: the word, and First, Next or Nothing
    Operation<std::uint32_t *, std::uint32_t> store{}; // STC
    Operation<std::uint32_t, std::uint32_t> writeTwo{}; // MCRR
    Operation<std::uint32_t *, std::uint32_t *> readTwo{}; // MRRC
};

class CoprocessorBus : public kq::Port {
public:
    CoprocessorBus();

    kq::SlaveConnector<void(Coprocessor *, std::uint32_t number)> addCoprocessor, removeCoprocessor;
    // How the core accesses them now
    kq::SlaveConnector<bool()> accessIsPriv, accessIsNonSecure;
};

class CoprocessorsM {
public:
    static constexpr std::uint32_t mostCoprocessors = 16;
    // A bit for each that there can be, and for those of the Non-secure state
    struct Configuration {
        std::uint32_t present = 0, nonSecure = 0;
        std::uint32_t custom = 0; // plug-ins can replace them
        std::string datapath{};   // by the one with this name
    };

    CoprocessorsM(CoreStateM &core, const Configuration &configuration);

    CoprocessorBus port;
    const Configuration configuration;
    // A bit for each: those that code of the current state may use, and those whose state may be lost
    kq::ValueStatePort enabled, unpowered; // "cpenabled", "cppwrsu"
    // Fields of registers with two bits for each coprocessor
    std::uint32_t accessFields() const;

    enum class Outcome { Done, Absent, Undefined, Aborted, Stopped };
    // The instruction where the core stands; for those whose access is denied, by whose registers.
    Outcome execute();
    bool isDenied();
    msecurity::State deniedBy{};
    std::uint32_t stop = 0; // a VectorUnit::Stop
    CustomDatapaths *custom = nullptr;

private:
    void add(Coprocessor *coprocessor, std::uint32_t number);
    void remove(Coprocessor *, std::uint32_t number) { coprocessors[number % mostCoprocessors] = nullptr; }
    std::uint32_t currentInstruction();
    std::uint32_t getEnabled();
    std::uint32_t getUnpowered();
    bool isPrivileged();
    bool isNonSecure();
    std::uint32_t transferRegisters(const Coprocessor &coprocessor, std::uint32_t word);
    std::uint32_t transferMemory(const Coprocessor &coprocessor, std::uint32_t word);

    CoreStateM &core;
    std::array<Coprocessor *, mostCoprocessors> coprocessors{};
};
