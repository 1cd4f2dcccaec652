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

// Disassembles the instructions of a core. Depending on its configuration, a disassembler for version 8.1 of the M profile and the library
// "velin" are asked first. The built-in disassembler prints what they don't know, or everything.
class InstructionPrinter {
public:
    explicit InstructionPrinter(const CoreFeatures &features);
    ~InstructionPrinter();

    // The opcode of a 32-bit T32 instruction has its first halfword on top. itState is the IT state before the instruction.
    void print(InstructionSet instructionSet, std::uint64_t address, std::uint32_t opcode, std::uint8_t itState,
               char *text, std::size_t size);

    // Sets the coprocessors of the M profile whose instructions a plug-in defines, a bit for each.
    void setCustomCoprocessors(std::uint8_t coprocessors);

    // Returns the name of an address, which is added to the text, or nothing. For the target of a branch, isFunction is true.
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

    Handle libraryA64, library32; // null if only the built-in disassembler is used
    std::unique_ptr<BuiltinDisassembler> builtin;
    std::unique_ptr<OvalinPrinter> ofVersion8_1; // for version 8.1 of the M profile; null if the core doesn't have or use it
    std::uint8_t customCoprocessors = 0;
    Names names;
    std::string lastName;

    // The last lines are kept, since trace tools ask for the same instructions again and again.
    struct Line {
        Instruction instruction;
        std::size_t size = 0; // size of the caller's buffer; 0: no line is stored here
        std::string text;
    };
    std::vector<Line> lines{1024};
};
