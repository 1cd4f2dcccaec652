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

// Tells trace tools what a core does in steps: an instruction with the registers and the memory that it changed, the
// exception that ended it, and where the core went. Steps are put together from what the core's other sources report, to
// which this listens only while somebody wants steps.
class ExecutionSteps {
public:
    // The registry keeps the sources of the steps.
    ExecutionSteps(kq::ComponentTrace &registry, CoreState &core);
    ~ExecutionSteps();
    ExecutionSteps(const ExecutionSteps &) = delete;
    ExecutionSteps &operator=(const ExecutionSteps &) = delete;

private:
    class Source;
    enum SourceId { Instruction, Exception, Access, Register, Branch, StepEnd, Blob, SourceCount };

    // 64 bits of a register, or all of a smaller one
    struct RegisterUpdate {
        std::string name;
        std::uint32_t part;  // of a wide register: which 64 bits
        std::uint32_t width; // of the register
        std::uint64_t value;
        std::uint64_t preserved = 0; // the bits that weren't written
    };
    // What an access moved within 16 aligned bytes
    struct AccessPiece {
        bool isLoad, isUnknown;
        std::uint64_t address, physicalAddress;
        std::uint32_t attributes;
        std::uint8_t isNonSecure;
        std::vector<std::uint8_t> data;
    };
    struct Step {
        bool hasInstruction = false, hasException = false, isRaised = false;
        bool isFetched = false, failsCondition = false, failsExclusive = false, isPreload = false, branches = false;
        std::uint32_t instructionSet = 0, mode = 0, opcode = 0, size = 4, exceptionType = 0, targetSet = 0;
        std::int32_t vector = 0;
        std::uint8_t isNonSecure = 0;
        std::uint64_t pc = 0, target = 0;
        std::optional<std::uint64_t> count; // of instructions, with this one
        std::string text;
        std::vector<AccessPiece> accesses;
        std::vector<RegisterUpdate> registers;
    };

    // --- Who listens
    void subscriptionsChanged();
    void listen();
    void listenToInstructions();
    void listenToExceptions();
    void listenToRegisters();
    void listenToVectorRegisters();
    using Handler = std::function<void(const kq::TraceEvent &)>;
    // Cores lack some of the sources.
    void on(const char *source, std::initializer_list<const char *> fields, Handler handler);
    // The name that a source gives to the value of its field.
    std::string nameOf(const char *source, const char *field, std::uint64_t value) const;
    // The numbers that steps have for a source's values, by name.
    struct Number {
        const char *name;
        std::uint32_t value;
    };
    static const Number instructionSets[5];
    std::vector<std::uint32_t> numbersOf(const char *source, const char *field, std::span<const Number> numbers) const;

    // --- The step
    bool isOpen() const { return step.hasInstruction || step.hasException; }
    // Events in an order that makes no sense end the trace, but for those at its beginning: it may begin within a step.
    void refuse(const char *reason);
    void finish();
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
