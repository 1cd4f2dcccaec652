/*
 * Records operations as text, so that tests can compare what a decoder emits with a string. The
 * list in Operations.inc is expanded into overrides that pass their name and arguments to record,
 * which prints the arguments by type and appends the result to one string. That string grows until
 * take hands it out and empties it.
 */
#pragma once

#include "Translator/OpEmitter.h"

#include <bit>
#include <sstream>
#include <string>
#include <tuple>
#include <type_traits>
#include <utility>

// Writes the operations that a decoder wants as text, with "; " between them, instead of translating them. For example, "add x4, x3, #1"
// becomes "addImmediate64(0, x4, x3, 1)". The arguments are those of Operations.inc: here, the first one says that no flags are set.
class RecordingEmitter : public OpEmitter {
public:
    // Leaves an empty string behind, so the next operation is written without a separator before
    // it.
    std::string take() { return std::exchange(text, {}); }
    // The bracket marks the end of the name: "add" isn't found in "addImmediate64(".
    bool contains(const std::string &operation) const { return text.find(operation + "(") != std::string::npos; }

    void unsupportedOperation(const char *) override {}

// The arguments come with their own brackets, which is why none stand after forward_as_tuple. The
// tuple holds references, which is enough because record has finished with them before the
// override returns.
#define OPERATION(name, parameters, arguments) \
    void name parameters override { record(#name, std::forward_as_tuple arguments); }
#include "Translator/Operations.inc"
#undef OPERATION

private:
    template <class Arguments> void record(const char *name, const Arguments &arguments)
    {
        std::ostringstream stream;
        stream << (text.empty() ? "" : "; ") << name << '(';
        const char *separator = "";
        // The fold over the comma operator prints from left to right. The exchange gives an empty
        // string for the first argument and ", " for those after it.
        std::apply([&](const auto &...values) { ((stream << std::exchange(separator, ", "), print(stream, values)), ...); },
            arguments);
        text += stream.str() + ')';
    }

    template <class Value> static void print(std::ostream &stream, const Value &value)
    {
        // The types with a form of their own are told apart first, then enumerations, which appear
        // as numbers. Unsigned values go through printNumber, so a byte is written as a number and
        // not as a character, and true as 1. Signed values keep their sign, as in "-8". Labels all
        // read "label", so the text can't tell two of them apart.
        if constexpr (std::is_same_v<Value, Reg>)
            printRegister(stream, value);
        else if constexpr (std::is_same_v<Value, VectorForm>)
            printForm(stream, value);
        else if constexpr (std::is_same_v<Value, ShifterOperand>)
            printOperand(stream, value);
        else if constexpr (std::is_same_v<Value, GuestAddress>)
            printAddress(stream, value);
        else if constexpr (std::is_same_v<Value, StructureTransfer>)
            printStructures(stream, value);
        else if constexpr (std::is_same_v<Value, MemoryBlockInstruction>)
            stream << (value.isCopy ? "copy " : "set ") << value.kind();
        else if constexpr (std::is_same_v<Value, CGLabel>)
            stream << "label";
        else if constexpr (std::is_enum_v<Value>)
            stream << static_cast<unsigned>(value);
        else if constexpr (std::is_unsigned_v<Value>)
            printNumber(stream, value);
        else
            stream << value;
    }

    static void printNumber(std::ostream &stream, std::uint64_t number)
    {
        // 4095 is still written in decimal, 4096 as 0x1000. The base sticks to the stream, so it
        // must be set back for the arguments that follow.
        if (number > 0xFFF)
            stream << "0x" << std::hex << number << std::dec;
        else
            stream << number;
    }

    // For example "u8x16": sixteen unsigned bytes.
    static void printForm(std::ostream &stream, const VectorForm &form)
    {
        constexpr const char *shapes[] = {"", " long", " wide", " narrow"};
        // The element and the shape are used as indexes, so the order of the letters and words
        // must match the enumerations. A size of 0 gives 8 bits, 1 gives 16, and so on.
        stream << "usf"[static_cast<unsigned>(form.element)] << (8u << form.size) << 'x' << form.count
               << shapes[static_cast<unsigned>(form.shape)] << (form.upperHalf ? " upper" : "") << (form.clearsRest ? " clear" : "");
    }

    // For example "load 2x16 [1] /2 :4": loads a structure of two halfwords to element 1 of every other register, from an address that is a
    // multiple of 4.
    static void printStructures(std::ostream &stream, const StructureTransfer &transfer)
    {
        stream << (transfer.load ? "load " : "store ") << transfer.members << 'x' << (8u << transfer.size);
        if (transfer.kind == StructureTransfer::OneElement)
            stream << " [" << transfer.index << ']';
        else
            stream << (transfer.kind == StructureTransfer::EveryElement ? " all" : " whole") << transfer.repetitions;
        // A spacing or an alignment of 1 is the plain case and is left out.
        if (transfer.spacing > 1)
            stream << " /" << transfer.spacing;
        if (transfer.alignment > 1)
            stream << " :" << transfer.alignment;
    }

    // For example "r1 lsr 5", "r1 lsr r2" or "0x3f0".
    static void printOperand(std::ostream &stream, const ShifterOperand &operand)
    {
        // No register means a constant, which is stored unrotated together with the number of bits
        // to turn it right. printNumber chooses its base by the result.
        if (operand.rm.id == guest::zero)
            return printNumber(stream, std::rotr(operand.value, static_cast<int>(operand.amount)));
        printRegister(stream, operand.rm);
        constexpr const char *shifts[] = {"", " lsl ", " lsr ", " asr ", " ror ", " rrx "};
        // A shift by a register takes precedence. Otherwise a constant amount is written unless it
        // is 0, so an unshifted register stands alone.
        if (operand.rs.id != guest::zero)
            printRegister(stream << shifts[operand.shift], operand.rs);
        else if (operand.amount)
            stream << shifts[operand.shift] << operand.amount;
    }

    // For example "[r1, 4]!" or "[r1], -r2".
    static void printAddress(std::ostream &stream, const GuestAddress &address)
    {
        // The bracket closes before the offset if the base is used unchanged, and after it
        // otherwise. A constant offset carries its own sign, while the sign of an index register
        // comes from add. Writeback is shown just for the form with the offset inside the
        // brackets.
        printRegister(stream << '[', address.base);
        stream << (address.before ? ", " : "], ");
        if (address.index.id == guest::zero)
            stream << address.offset;
        else
            printRegister(stream << (address.add ? "" : "-"), address.index);
        stream << (address.before ? "]" : "") << (address.before && address.writeback ? "!" : "");
    }

    // For example "r1" in AArch32, "x1" in AArch64.
    static void printRegister(std::ostream &stream, Reg reg)
    {
        // These registers have names instead of numbers, and must be dealt with before the ranges
        // below could claim them.
        switch (reg.id) {
        case guest::sp: stream << "sp"; return;
        case guest::zero: stream << "zr"; return;
        case guest::pc32: stream << "pc"; return;
        case guest::elr: stream << "elr"; return;
        case guest::temporary0: stream << "t0"; return;
        }
        // The first bound above the id decides, so this relies on the ids being ordered as x0, z0,
        // v0, d0, s0, with those of AArch32 before x0.
        const char *prefix = reg.id < guest::x0 ? "r" : reg.id < guest::z0 ? "x" : reg.id < guest::v0 ? "z"
            : reg.id < guest::d0 ? "q" : reg.id < guest::s0 ? "d" : "s";
        stream << prefix << reg.number();
    }

    std::string text;
};
