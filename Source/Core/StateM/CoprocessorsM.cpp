#include "Core/StateM/CoprocessorsM.h"

#include "Core/StateM/CoreStateM.h"
#include "Core/StateM/CustomDatapaths.h"
#include "Memory/DataSide/MemoryAccessInterface.h"
#include "Memory/MemoryInterface.h"

using msecurity::NonSecure;

static_assert(sizeof(Coprocessor) == 15 * sizeof(void *), "platforms fill it as a table");

namespace {

constexpr std::uint32_t field(std::uint32_t word, unsigned lowest, unsigned bits) { return word >> lowest & ((1u << bits) - 1); }

template <class Operation, class... Arguments>
std::uint32_t call(const Coprocessor &coprocessor, const Operation &operation, std::uint32_t word, Arguments... arguments)
{
    const std::uint32_t refusal = operation.check ? operation.check(coprocessor.context, word, Coprocessor::First) : +Coprocessor::Done;
    if (refusal != Coprocessor::Done)
        return refusal;
    return operation.perform ? operation.perform(coprocessor.context, word, arguments...) : +Coprocessor::Undefined;
}

}

CoprocessorBus::CoprocessorBus()
{
    registerBehaviour("addCoprocessor", addCoprocessor);
    registerBehaviour("removeCoprocessor", removeCoprocessor);
    registerBehaviour("accessIsPriv", accessIsPriv);
    registerBehaviour("accessIsNonSecure", accessIsNonSecure);
}

CoprocessorsM::CoprocessorsM(CoreStateM &core, const Configuration &configuration)
    : configuration(configuration)
    , core(core)
{
    enabled.getValue.addBehaviour<&CoprocessorsM::getEnabled>(this);
    unpowered.getValue.addBehaviour<&CoprocessorsM::getUnpowered>(this);
    port.addCoprocessor.addBehaviour<&CoprocessorsM::add>(this);
    port.removeCoprocessor.addBehaviour<&CoprocessorsM::remove>(this);
    port.accessIsPriv.addBehaviour<&CoprocessorsM::isPrivileged>(this);
    port.accessIsNonSecure.addBehaviour<&CoprocessorsM::isNonSecure>(this);
}

std::uint32_t CoprocessorsM::accessFields() const
{
    std::uint32_t fields = 0;
    for (std::uint32_t number = 0; number < mostCoprocessors; ++number)
        fields |= (configuration.present >> number & 1) * 3u << number * 2;
    return fields;
}

std::uint32_t CoprocessorsM::getEnabled()
{
    std::uint32_t numbers = 0;
    for (std::uint32_t number = 0; number < mostCoprocessors; ++number)
        numbers |= std::uint32_t{(core.banked[core.getSecurityState()].coprocessorAccess >> number * 2 & 3) != 0} << number;
    return numbers;
}

std::uint32_t CoprocessorsM::getUnpowered()
{
    std::uint32_t numbers = 0;
    for (std::uint32_t number = 0; configuration.present && number < mostCoprocessors; ++number)
        numbers |= (core.registers.coprocessorPower >> number * 2 & 1) << number;
    return numbers;
}

void CoprocessorsM::add(Coprocessor *coprocessor, std::uint32_t number)
{
    if (configuration.present >> number % 32 & 1)
        coprocessors[number % mostCoprocessors] = coprocessor;
}

bool CoprocessorsM::isPrivileged() { return core.isPrivileged(); }

bool CoprocessorsM::isNonSecure()
{
    return core.features.hasSecurityExtension ? core.getSecurityState() == NonSecure : core.features.isV8MProfile();
}

std::uint32_t CoprocessorsM::currentInstruction()
{
    const auto pc = static_cast<std::uint32_t>(core.pc);
    return core.peek(pc, 2) << 16 | core.peek(pc + 2, 2);
}

bool CoprocessorsM::isDenied()
{
    const std::uint32_t word = currentInstruction();
    const auto denialOf = [this](std::uint32_t number) { return core.whoDeniesCoprocessor(number, core.getSecurityState(), core.isPrivileged()); };
    const std::uint32_t number = field(word, 8, 4);
    auto denial = denialOf(number);
    // Custom instructions on vector registers need the floating-point unit too.
    constexpr std::uint32_t floatingPoint = 10, ofVectors = 0xEC000000;
    if (!denial && !coprocessors[number] && (word & 0xEE000800) == ofVectors)
        denial = denialOf(floatingPoint);
    deniedBy = denial.value_or(core.getSecurityState());
    return denial.has_value();
}

CoprocessorsM::Outcome CoprocessorsM::execute()
{
    const std::uint32_t word = currentInstruction(), number = field(word, 8, 4);
    if (custom && configuration.custom >> number & 1) {
        custom->reportMissing();
        if (custom->getCoprocessors() >> number & 1) {
            stop = custom->execute(word);
            return stop ? Outcome::Stopped : Outcome::Done;
        }
    }
    if (!coprocessors[number])
        return Outcome::Absent;

    constexpr std::uint32_t operations = 0xE, twoRegisters = 2; // bits 27 to 24, and 24 to 21
    const bool areRegisters = field(word, 24, 4) == operations || field(word, 21, 4) <= twoRegisters;
    switch (areRegisters ? transferRegisters(*coprocessors[number], word) : transferMemory(*coprocessors[number], word)) {
    case Coprocessor::Done:
    case Coprocessor::Nothing: return Outcome::Done;
    case Coprocessor::Aborted: return Outcome::Aborted;
    default: return Outcome::Undefined;
    }
}

std::uint32_t CoprocessorsM::transferRegisters(const Coprocessor &coprocessor, std::uint32_t word)
{
    constexpr std::uint32_t flags = 15;
    const std::uint32_t first = field(word, 12, 4), second = field(word, 16, 4);
    const bool reads = field(word, 20, 1);
    std::uint32_t values[2] = {};
    if (field(word, 25, 1)) {
        if (!field(word, 4, 1))
            return call(coprocessor, coprocessor.operate, word);
        if (!reads)
            return call(coprocessor, coprocessor.write, word, std::uint64_t{core.r[first]});
        const std::uint32_t status = call(coprocessor, coprocessor.read, word, &values[0]);
        if (status == Coprocessor::Done && first == flags)
            core.writeApsr(values[0], true, false);
        else if (status == Coprocessor::Done)
            core.r[first] = values[0];
        return status;
    }
    if (!field(word, 22, 1))
        return Coprocessor::Undefined;
    if (!reads)
        return call(coprocessor, coprocessor.writeTwo, word, core.r[first], core.r[second]);
    const std::uint32_t status = call(coprocessor, coprocessor.readTwo, word, &values[0], &values[1]);
    if (status == Coprocessor::Done) {
        core.r[first] = values[0];
        core.r[second] = values[1];
    }
    return status;
}

std::uint32_t CoprocessorsM::transferMemory(const Coprocessor &coprocessor, std::uint32_t word)
{
    constexpr std::uint32_t programCounter = 15;
    const std::uint32_t base = field(word, 16, 4), distance = field(word, 0, 8) * 4;
    const std::uint32_t start = base == programCounter ? (static_cast<std::uint32_t>(core.pc) + 4) & ~3u : core.r[base];
    const std::uint32_t moved = field(word, 23, 1) ? start + distance : start - distance;
    std::uint32_t address = field(word, 24, 1) ? moved : start, value = 0;

    MemoryAccessSlowInterface &memory = *core.memory->getSlowMemoryAccess();
    const bool isLoad = field(word, 20, 1);
    std::uint32_t status = isLoad ? call(coprocessor, coprocessor.load, word, std::uint64_t{0}, +Coprocessor::Nothing)
                                  : call(coprocessor, coprocessor.store, word, &value, +Coprocessor::First);
    if (status == Coprocessor::Undefined || status == Coprocessor::Nothing)
        return status;
    for (std::uint32_t phase = Coprocessor::First;; phase = Coprocessor::Next, address += 4) {
        if ((isLoad ? memory.read32(address, &value, 0) : memory.write32(address, &value, 0)) != 1)
            return Coprocessor::Aborted;
        if (isLoad)
            status = coprocessor.load.perform(coprocessor.context, word, value, phase);
        const bool goesOn = status == Coprocessor::More;
        if (goesOn && !isLoad)
            status = coprocessor.store.perform(coprocessor.context, word, &value, Coprocessor::Next);
        if (status == Coprocessor::Undefined)
            return status;
        if (!goesOn)
            break;
    }
    if (field(word, 21, 1) && base != programCounter)
        core.r[base] = moved;
    return Coprocessor::Done;
}
