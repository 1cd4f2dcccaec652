#pragma once

#include "Framework/Port.h"

#include <array>
#include <cstdint>

class CoreState;

// A coprocessor that a platform attaches to a core: a function for each kind of instruction, and one that is asked before;
// either may be missing. They get the context and the instruction, whose first halfword is the upper one.
struct Coprocessor {
    enum Status : std::uint32_t {
        Done = 0, Undefined = 1, Aborted = 2, More = 3, First = 4, Next = 5,
        TrapToEL1 = 7, TrapToEL2 = 8, TrapToEL3 = 9, DebugTrap = 11, // exceptions in place of the instruction
        Nothing = 12,
    };
    template <class... Arguments>
    struct Operation {
        std::uint32_t (*perform)(void *context, std::uint32_t instruction, Arguments...) = nullptr;
        std::uint32_t (*check)(void *context, std::uint32_t instruction, std::uint32_t phase) = nullptr;
    };

    void *context = nullptr;
    Operation<> operate{}; // CDP, about which nobody is asked before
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

// Those of one core, and what their instructions do. Each profile has its own rules about who may use them.
class Coprocessors {
public:
    static constexpr std::uint32_t mostCoprocessors = 16;

    CoprocessorBus port;

protected:
    explicit Coprocessors(CoreState &core);
    ~Coprocessors() = default;

    virtual void add(Coprocessor *coprocessor, std::uint32_t number) { coprocessors[number % mostCoprocessors] = coprocessor; }
    virtual void remove(Coprocessor *, std::uint32_t number) { coprocessors[number % mostCoprocessors] = nullptr; }
    virtual bool isPrivileged() = 0;
    virtual bool isNonSecure() = 0;

    static std::uint32_t numberIn(std::uint32_t instruction) { return instruction >> 8 & 15; }
    // MCRR and MRRC, where loads and stores would have no address
    static bool isTwoRegisterTransfer(std::uint32_t instruction) { return !(instruction & 0x03A00000); }
    // Done, or the exception that the core has to take. The coprocessor that the instruction names must be there.
    Coprocessor::Status transfer(std::uint32_t instruction);

    std::array<Coprocessor *, mostCoprocessors> coprocessors{};

private:
    std::uint32_t transferRegisters(const Coprocessor &coprocessor, std::uint32_t instruction);
    std::uint32_t transferMemory(const Coprocessor &coprocessor, std::uint32_t instruction);
    std::uint32_t loadWords(const Coprocessor &coprocessor, std::uint32_t instruction, std::uint32_t address);
    std::uint32_t storeWords(const Coprocessor &coprocessor, std::uint32_t instruction, std::uint32_t address);
    bool accessWord(std::uint32_t address, std::uint32_t &value, bool isLoad, bool isFirst);
    std::uint32_t valueOf(std::uint32_t reg) const;

    CoreState &core;
};
