#pragma once

#include "Framework/Port.h"

#include <array>
#include <cstdint>

class CoreState;

// A coprocessor that a platform attaches to a core. For each kind of instruction it has a function that executes it, and one that is called
// before to check it; either may be missing. The upper half of "instruction" is the first halfword.
struct Coprocessor {
    enum Status : std::uint32_t { // results; First, Next and Nothing are also phases, which the core passes
        Done = 0, Undefined = 1, Aborted = 2, More = 3, First = 4, Next = 5,
        TrapToEL1 = 7, TrapToEL2 = 8, TrapToEL3 = 9, DebugTrap = 11, // exceptions in place of the instruction
        Nothing = 12,
    };
    template <class... Arguments>
    struct Operation {
        std::uint32_t (*perform)(void *context, std::uint32_t instruction, Arguments...) = nullptr;
        std::uint32_t (*check)(void *context, std::uint32_t instruction, std::uint32_t phase) = nullptr; // always First
    };

    void *context = nullptr;
    Operation<> operate{}; // CDP, which isn't checked
    Operation<std::uint64_t> write{}; // MCR
    Operation<std::uint32_t *> read{}; // MRC
    // Called for each word, as long as it returns More. For a load, the first call comes before a word is read.
    Operation<std::uint64_t, std::uint32_t> load{}; // LDC: the word, and First, Next or Nothing
    Operation<std::uint32_t *, std::uint32_t> store{}; // STC
    Operation<std::uint32_t, std::uint32_t> writeTwo{}; // MCRR
    Operation<std::uint32_t *, std::uint32_t *> readTwo{}; // MRRC
};

// The port at which a platform adds its coprocessors to a core, and removes them.
class CoprocessorBus : public kq::Port {
public:
    CoprocessorBus();

    kq::SlaveConnector<void(Coprocessor *, std::uint32_t number)> addCoprocessor, removeCoprocessor;
    // How the core makes its current access
    kq::SlaveConnector<bool()> accessIsPriv, accessIsNonSecure;
};

// The coprocessors of one core, and how it executes their instructions. Derived classes have each profile's rules for who can use them.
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
    // Whether the instruction is MCRR or MRRC: these are encoded as loads and stores without an address.
    static bool isTwoRegisterTransfer(std::uint32_t instruction) { return !(instruction & 0x03A00000); }
    // Executes the instruction, whose coprocessor must exist. Returns Done, or the exception that the core has to take.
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
