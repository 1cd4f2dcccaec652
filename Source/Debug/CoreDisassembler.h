#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>

class Core;
class CoreObjectLoader;
class InstructionPrinter;

// Shows the instructions that a core would execute as text, with the names that its program gives to addresses.
class CoreDisassembler {
public:
    enum Mode : std::uint32_t { Current = 0, A32 = 1, T32 = 2, Kestrix = 3, Pomeru = 4, A64 = 5, Unknown = 6 };
    struct ModeDescription {
        Mode number;
        const char *name, *description;
    };
    enum class Status { Done, UnknownMode, MemoryAbort };

    CoreDisassembler(Core &core, const CoreObjectLoader &objectLoader);
    ~CoreDisassembler();

    // 32-bit cores have older names for their instruction sets.
    std::span<const ModeDescription> getModes() const;
    Mode modeNumber(const std::string &name) const;
    const char *modeName(Mode mode) const;
    // The mode for the instruction set that the core executes now
    Mode getCurrentMode() const;

    // Forgets the last IT instruction, which makes those after it conditional.
    void startOver() { itState = 0; }
    // Shows the instruction at the address, and moves the address to the next one. If an instruction is given, that one is shown, without
    // labels, and the address stays; a 16-bit one is in the lower half. If this fails, "text" stays as it is.
    Status disassemble(std::uint64_t &address, std::string &opcode, std::string &text, Mode mode,
                       std::optional<std::uint32_t> given = {});

private:
    template <class Unit>
    bool read(std::uint64_t address, Unit &value) const;

    Core &core;
    const CoreObjectLoader &objectLoader;
    std::unique_ptr<InstructionPrinter> printer; // made when it is needed
    std::uint8_t itState = 0;
};
