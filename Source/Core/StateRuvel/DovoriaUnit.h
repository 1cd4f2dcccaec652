#pragma once

#include "Core/CoreUnit.h"
#include "Framework/EventSource.h"
#include "Platform/HostCall.h"

#include <cstdint>

class CoreStateRuvel;

// The floating-point unit of the oldest cores that have one, with short vectors. Its hardware leaves difficult calculations to software
// (with NaNs, denormal numbers, results near the limits, or exceptions that software wants to trap): FPINST keeps the instruction, and the
// next floating-point instruction is UNDEFINED.
class DovoriaUnit final : public CoreUnit {
public:
    explicit DovoriaUnit(CoreStateRuvel &core);

    void calculate(std::uint32_t instruction);
    // Calculates ordinary numbers in ordinary modes, called by translated code while the host's exception flags are the guest's. A result
    // other than 0 means that nothing has changed, and calculate() has to do it. Tools hear nothing. Null for other instructions.
    using OrdinaryRoutine = std::uint32_t(QUORIN_HOST_CALL *)(CoreStateRuvel *, std::uint32_t instruction);
    static OrdinaryRoutine findOrdinaryRoutine(std::uint32_t instruction);
    // FPINST (0), the instruction that is left to software, and FPINST2 (1), which only keeps what software writes
    std::uint32_t readInstruction(std::uint32_t which) { return instructions[which]; }
    void writeInstruction(std::uint32_t value, std::uint32_t which);

    // Reports a load, a store or a move that has been done.
    void traceTransfer(std::uint32_t instruction);
    // Reports an instruction that the unit doesn't know or refuses, except while the core denies access to the unit.
    void traceRefusal(std::uint32_t instruction);
    bool isTraced() const { return firstBeats.isActive() || otherBeats.isActive(); }

    void publishTraceSources(kq::ComponentTrace &registry) override;
    void serialize(cp::SerializationInterface &serializer) override;

private:
    std::uint32_t readSystemRegister(std::uint32_t number) const;

    // Trace source. Translated code has calls that report transfers only while a source is active.
    class Trace final : public kq::EventSourceBase {
    public:
        Trace(CoreStateRuvel &core, const char *name, const char *description);

    private:
        void activationChanged(bool isActive) override;
        CoreStateRuvel &core;
    };

    template <class Format>
    void calculateElements(std::uint32_t instruction);

    CoreStateRuvel &core;
    std::uint32_t instructions[2] = {0xE0000000, 0};
    Trace firstBeats, otherBeats;
};
