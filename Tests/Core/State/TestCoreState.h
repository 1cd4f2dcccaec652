/*
 * Gives CoreState the overrides it needs to be created on its own, so that tests can drive the
 * shared registers, flags, events and callbacks directly. The methods that raise exceptions store
 * a text in "raised" and leave the program counter and the level as they were; a later exception
 * replaces the text of an earlier one. Queries return fixed values, and waiting instructions
 * return at once without a change of the run state.
 */
#pragma once

#include "Core/State/CoreState.h"

// The part of a core's state that all profiles share, for tests of it. It only notes which exception was raised last.
struct TestCoreState : CoreState {
    explicit TestCoreState(const CoreFeatures &features)
        : CoreState("core", features)
    {
        // Done here so that tests find the trace sources in "traces" without a call of their own.
        registerTraceSources();
    }

    CoreStateContext *getTranslationContext() override { return nullptr; }
    std::uint32_t getInstructionSetState() const override { return 0; }
    std::uint64_t getCurrentPC() const override { return pc; }
    std::uint32_t getTracedStatus() const override { return cpsrWord; }
    // Sets the field and nothing else.
    void setPC(std::uint64_t address) override { pc = address; }

    void raiseUndefinedInstruction(std::uint32_t) override { raised = "undefined instruction"; }
    void raiseSupervisorCall(std::uint32_t, std::uint32_t) override { raised = "supervisor call"; }
    void raiseIllegalState(std::uint32_t) override { raised = "illegal state"; }
    std::uint32_t trapsDivisionByZero() override { return 0; }
    void raiseDivideByZero(std::uint32_t) override { raised = "division by zero"; }
    void endSoftwareStep() override {}
    void raiseBreakpoint(std::uint32_t, std::uint32_t) override { raised = "breakpoint"; }
    void raiseFPAccessTrap(std::uint32_t, std::uint32_t, std::uint32_t) override { raised = "floating-point trap"; }
    void raiseDataAbort(std::uint32_t, std::uint32_t) override { raised = "data abort"; }
    void raisePrefetchAbort() override { raised = "prefetch abort"; }
    std::uint64_t readRegisterByIndex(std::uint32_t) override { return 0; }
    void writeRegisterByIndex(std::uint32_t, std::uint64_t) override {}
    void serialize(cp::SerializationInterface &) override {}
    void signalAsyncAbort() override { raised = "asynchronous abort"; }
    bool takePendingEvent() override { return false; }
    std::uint32_t executeWFI() override { return 1; }
    std::uint32_t executeWFE() override { return 1; }

    std::string raised;
};
