#pragma once

#include "Core/SystemRegisters/Cp15Registers.h"

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <utility>
#include <vector>

// Tells debuggers of accesses to a core's system registers, by the numbers that debuggers have for these. Without subscriptions, accesses
// take no longer. Only used on the simulation's thread.
class RegisterWatch {
public:
    // To be called before the first subscription.
    void attach(const Cp15Registers &registers) { observer = registers.accessObserver; }

    // AnyBank: the copy that an instruction would access now.
    enum Bank : std::uint32_t { Secure, NonSecure, AnyBank };
    void add(std::uint32_t place, std::uint32_t bank, std::uint32_t number); // places are those of Cp15Registers
    // For each register, by its number, whether it is one of AArch32.
    const std::map<std::uint32_t, bool> &getRegisters() const { return known; }

    struct Access {
        std::vector<std::uint32_t> numbers; // one register can have several numbers
        bool isOfAArch32, isWrite, isByDebugger;
        std::uint64_t before, value;
    };
    using Receiver = std::function<void(const Access &)>;
    // The receiver is called until the result is destroyed.
    std::shared_ptr<void> subscribe(Receiver receiver);
    bool isActive() const { return !receivers.empty(); }
    void report(std::uint32_t place, std::uint32_t bank, bool isWrite, bool isByDebugger, std::uint64_t before, std::uint64_t value);

private:
    std::shared_ptr<Cp15Registers::AccessObserver> observer;
    std::multimap<std::pair<std::uint32_t, std::uint32_t>, std::uint32_t> numbers; // by place and bank
    std::map<std::uint32_t, bool> known;
    std::vector<Receiver *> receivers;
};
