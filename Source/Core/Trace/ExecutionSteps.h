#pragma once

#include "Framework/EventSource.h"
#include "Framework/TraceListener.h"

#include <array>
#include <cstdint>
#include <functional>
#include <initializer_list>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

class CoreState;

// Tells trace tools in steps what a core does: an instruction with the registers and the memory that it has changed, the exception that
// ended it, and where the core went on. Steps are put together from the core's other trace sources, which are only used while a tool wants
// steps.
class ExecutionSteps {
public:
    // Adds the sources of the steps to the registry, which owns them.
    ExecutionSteps(kq::ComponentTrace &registry, CoreState &core);
    ~ExecutionSteps();
    ExecutionSteps(const ExecutionSteps &) = delete;
    ExecutionSteps &operator=(const ExecutionSteps &) = delete;

private:
    class Source;
    // Blob stands for a binary form of the whole step. It is always empty.
    enum SourceId { Instruction, Exception, Access, Register, Branch, StepEnd, Blob, SourceCount };

    // A change to 64 bits of a register, or to all of a smaller one
    struct RegisterUpdate {
        std::string name;
        std::uint32_t part;  // which 64 bits of a wide register
        std::uint32_t width; // of the whole register
        std::uint64_t value;
        std::uint64_t preserved = 0; // a mask of the bits that weren't written
    };
    // The part of a memory access within 16 aligned bytes
    struct AccessPiece {
        bool isLoad, isUnknown; // unknown: the data is what an atomic operation has stored, which steps don't tell
        std::uint64_t address, physicalAddress;
        std::uint32_t attributes;
        std::uint8_t isNonSecure;
        std::vector<std::uint8_t> data;
    };
    struct Step {
        bool hasInstruction = false, hasException = false, isRaised = false; // raised: the instruction causes an exception, which belongs to its step
        bool isFetched = false, failsCondition = false, failsExclusive = false, isPreload = false, branches = false;
        std::uint32_t instructionSet = 0, mode = 0, opcode = 0, size = 4, exceptionType = 0, targetSet = 0;
        std::int32_t vector = 0;
        std::uint8_t isNonSecure = 0;
        std::uint64_t pc = 0, target = 0;
        std::optional<std::uint64_t> count; // of instructions so far, including this one
        std::string text;
        std::vector<AccessPiece> accesses;
        std::vector<RegisterUpdate> registers;
    };

    // --- Subscriptions
    void subscriptionsChanged();
    void listen();
    void listenToInstructions();
    void listenToExceptions();
    void listenToRegisters();
    void listenToVectorRegisters();
    using Handler = std::function<void(const kq::TraceEvent &)>;
    // Adds a handler for a source, if the core has it.
    void on(const char *source, std::initializer_list<const char *> fields, Handler handler);
    // The source's name for a value of one of its fields.
    std::string nameOf(const char *source, const char *field, std::uint64_t value) const;
    // Steps have their own numbers for modes, instruction sets and so on. This is the one for a value that other sources call by this name.
    struct Number {
        const char *name;
        std::uint32_t value;
    };
    static const Number instructionSets[5];
    std::vector<std::uint32_t> numbersOf(const char *source, const char *field, std::span<const Number> numbers) const;

    // --- The step
    bool isOpen() const { return step.hasInstruction || step.hasException; }
    // Ends the trace because events came in an impossible order. Until a whole step has been seen, only the step is dropped, as it may be half of one.
    void refuse(const char *reason);
    void finish(); // reports the step, at the end of its instruction or of the exception that this has caused
    void report();
    void takeException(const kq::TraceEvent &event, std::uint32_t targetSet);
    void addRegister(std::string name, std::uint64_t value, std::uint32_t width, std::uint32_t part = 0, std::uint64_t written = ~std::uint64_t{0});
    void addAccess(const kq::TraceEvent &event, bool isLoad, std::uint32_t kind);

    kq::ComponentTrace &registry;
    CoreState &core;
    std::array<Source *, SourceCount> sources{};
    kq::EventSourceBase *warning = nullptr;
    std::vector<std::unique_ptr<kq::TraceListener>> listeners;
    Step step;
    std::uint64_t time = 0; // of the last instruction
    bool isReporting = false;
    bool hasBegun = false;  // a whole step has been seen
    bool isLost = false;
};
