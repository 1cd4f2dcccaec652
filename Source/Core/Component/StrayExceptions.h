#pragma once

#include "Core/CoreUnit.h"
#include "Core/State/CoreState.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

class CoreStateRuvel;

// Notices that a core has no handler for its exceptions, usually because the program isn't where the core starts. Such a core would execute
// exceptions for ever, and nobody would know why.
class StrayExceptions final : public CoreUnit, CoreState::AsyncCallback {
public:
    using Report = std::function<void(const std::string &text)>; // called with the reason, for people

    StrayExceptions(CoreStateRuvel &core, Report warn);
    ~StrayExceptions() override;

    // Called when the core has taken an exception whose handler is suspicious: it is the instruction that raised the exception, or lies in a
    // vector table at address 0, where the core looks while software has set none.
    void taken(std::uint64_t pc, std::uint64_t handler, std::uint32_t vectorOffset, bool isAArch64);

    // Called in place of the warning, for a platform that ends the program.
    Report noticed;

    void reset(bool powerOn) override;
    void serialize(cp::SerializationInterface &serializer) override;

private:
    struct Exception {
        std::uint64_t pc, handler;
        std::uint32_t vectorOffset;
        bool isAArch64; // of the handler
        std::uint32_t level; // that has taken it
        std::uint64_t syndrome;
        std::uint64_t count; // of instructions that the core had executed
    };

    void expectHandler(bool isNext);
    void run() override; // before the first instruction of the handler
    bool isHandler(const Exception &exception) const;
    std::uint32_t instructionSize() const;
    std::optional<std::uint32_t> readProgram(std::uint64_t address) const; // nothing if there is no memory
    bool hasFoundNoProgram(const Exception &exception) const;
    void report(const Exception &exception, const char *reason);

    CoreStateRuvel &core;
    const Report warn;
    bool hasVectors = false; // a handler was found at address 0
    bool isWarned = false;   // one warning is enough: the program may be right, and take many exceptions
    Exception first{};       // the last exception that led to such a table from elsewhere
    bool isHandlerNext = false; // run() looks at its handler
    std::uint32_t repetitions = 0; // exceptions in a row, each taken at the start of its own handler
    std::uint64_t lastRepetition = 0; // count of instructions
    std::uint64_t start = 0, countAtStart = 0; // where the core has begun after its reset
};
