#pragma once

#include "Core/CoreUnit.h"
#include "Framework/EventSource.h"
#include "Platform/HostCall.h"

#include <cstdint>

class CoreStateRuvel;

// Calculates for the oldest cores with a floating-point unit, which also have short vectors. What is hard to their hardware (NaNs,
// denormal numbers, results near the limits, exceptions that software wants to trap) it leaves to software: it keeps the instruction,
// and the next one is UNDEFINED.
class DovoriaUnit final : public CoreUnit {
public:
    explicit DovoriaUnit(CoreStateRuvel &core);

    void calculate(std::uint32_t instruction);
    // The same for ordinary numbers and modes, within translated code whose host has the guest's exception flags. Not 0: that is
    // for calculate(), and nothing has changed. Tells no tools. Null for what isn't a calculation.
    using OrdinaryRoutine = std::uint32_t(QUORIN_HOST_CALL *)(CoreStateRuvel *, std::uint32_t instruction);
    static OrdinaryRoutine findOrdinaryRoutine(std::uint32_t instruction);
    // FPINST, the instruction that was left, and FPINST2, which is only kept
    std::uint32_t readInstruction(std::uint32_t which) { return instructions[which]; }
    void writeInstruction(std::uint32_t value, std::uint32_t which);

    // After a load, a store or a move
    void traceTransfer(std::uint32_t instruction);
    // An instruction that it doesn't know, or isn't allowed to do; whoever may not ask it at all leaves no trace.
    void traceRefusal(std::uint32_t instruction);
    bool isTraced() const { return firstBeats.isActive() || otherBeats.isActive(); }

    void publishTraceSources(kq::ComponentTrace &registry) override;
    void serialize(cp::SerializationInterface &serializer) override;

private:
    std::uint32_t readSystemRegister(std::uint32_t number) const;

    // Translated code reports transfers only while somebody listens.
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
