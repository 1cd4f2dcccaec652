#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

class BuiltinDisassembler;
class OvalinPrinter;
struct CoreFeatures;
struct velin_handle;
enum class InstructionSet : std::uint32_t;

// Prints the instructions of a core with the disassembler that it is configured for: the library, which leaves what it
// doesn't know to the built-in one, or that alone.
class InstructionPrinter {
public:
    explicit InstructionPrinter(const CoreFeatures &features);
    ~InstructionPrinter();

    // The opcode as manuals write it, with the first of two halfwords on top, and the IT state that it finds.
    void print(InstructionSet instructionSet, std::uint64_t address, std::uint32_t opcode, std::uint8_t itState,
               char *text, std::size_t size);

    // Those of the M profile that a plug-in replaces by instructions of its own, a bit for each
    void setCustomCoprocessors(std::uint8_t coprocessors);

    // What a program calls an address, shown with it; empty for nothing. A branch leads to a function.
    using Names = std::function<std::string(std::uint64_t address, bool isFunction)>;
    void setNames(Names newNames);

private:
    struct Instruction {
        InstructionSet set;
        std::uint64_t address;
        std::uint32_t opcode;
        std::uint8_t itState;

        bool operator==(const Instruction &) const = default;
        std::uint16_t first() const { return static_cast<std::uint16_t>(opcode >> 16 ? opcode >> 16 : opcode); }
        std::uint16_t second() const { return static_cast<std::uint16_t>(opcode >> 16 ? opcode : 0); }
        bool isHalfwords() const;
    };
    void write(const Instruction &instruction, char *text, std::size_t size);
    bool printVersion8_1(const Instruction &instruction, char *text, std::size_t size);
    bool printByLibrary(const Instruction &instruction, char *text, std::size_t size);
    void printBuiltin(const Instruction &instruction, char *text, std::size_t size);
    const char *nameOf(std::uint64_t address, bool isFunction);

    using Handle = std::unique_ptr<velin_handle, void (*)(velin_handle *)>;

    Handle libraryA64, library32; // null where the built-in one does all
    std::unique_ptr<BuiltinDisassembler> builtin;
    std::unique_ptr<OvalinPrinter> ofVersion8_1; // of the M profile: asked first
    Names names;
    std::string lastName;

    // Trace tools ask for the same instructions again and again.
    struct Line {
        Instruction instruction;
        std::size_t size = 0; // of the room that there was; 0 for no line
        std::string text;
    };
    std::vector<Line> lines{1024};
};
