#pragma once

#include "Disassembler/velin.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>

class Core;
class CoreObjectLoader;

// Shows the instructions that a core would execute as text, with the names that its program gives to addresses.
class CoreDisassembler {
public:
    enum Mode : std::uint32_t { Current = 0, A32 = 1, T32 = 2, Kestrix = 3, A64 = 5, Unknown = 6 };
    struct ModeDescription {
        Mode number;
        const char *name, *description;
    };
    enum class Status { Done, UnknownMode, MemoryAbort };

    CoreDisassembler(Core &core, const CoreObjectLoader &objectLoader);

    static std::span<const ModeDescription> getModes();
    static Mode modeNumber(const std::string &name);
    static const char *modeName(Mode mode);
    // That of the instruction set that the core executes now.
    Mode getCurrentMode() const;

    // The instruction at the address, which moves behind it. A given instruction is taken in place of what memory holds, and
    // has no labels. Text that isn't known stays as it is.
    Status disassemble(std::uint64_t &address, std::string &opcode, std::string &text, Mode mode,
                       std::optional<std::uint32_t> given = {});

private:
    using Handle = std::unique_ptr<velin_handle, decltype(&velin_free)>;

    velin_handle *handleFor(Mode mode);
    static const char *lookUp(const velin_lookup_query *query, std::int64_t displacement, bool isCode);
    template <class Unit>
    bool read(std::uint64_t address, Unit &value) const;

    Core &core;
    const CoreObjectLoader &objectLoader;
    Handle a64{nullptr, velin_free}, aarch32{nullptr, velin_free}; // made when they are needed
    velin_callbacks callbacks;
    std::string symbolText; // the last that a callback gave
};
