#pragma once

#include "FloatingPoint/Rounding.h"
#include "Platform/HostCall.h"
#include "Translator/VectorOperations.h"

#include <cstddef>
#include <cstdint>

class CoreState;

// Operands of a vector instruction, packed into one host register.
struct VectorOperands {
    enum Second : std::uint8_t {
        Vector,
        Element,  // the element "index" of m, for all elements of n
        Constant, // "index" itself
    };

    std::uint8_t d = 0, n = 0, m = 0; // places of registers, see CoreRegisters::vectorPlace
    std::uint8_t operation = 0;       // a VectorOneSource or VectorTwoSource; the rounding mode of conversions
    std::uint8_t count = 0;           // this and most of the following come from a VectorForm
    std::int8_t index = 0;
    std::uint8_t element : 2 = 0, size : 2 = 0, shape : 2 = 0, clearsRest : 1 = 0, upperHalf : 1 = 0;
    std::uint8_t second : 2 = Vector, merge : 2 = 0; // a Second; a MergeRegister, for the bits above a scalar floating-point result

    VectorOperands() = default;
    VectorOperands(const VectorForm &form, unsigned operation, unsigned d, unsigned n, unsigned m = 0)
        : d(static_cast<std::uint8_t>(d))
        , n(static_cast<std::uint8_t>(n))
        , m(static_cast<std::uint8_t>(m))
        , operation(static_cast<std::uint8_t>(operation))
        , count(static_cast<std::uint8_t>(form.count))
        , element(static_cast<std::uint8_t>(form.element) & 3)
        , size(form.size & 3)
        , shape(static_cast<std::uint8_t>(form.shape) & 3)
        , clearsRest(form.clearsRest)
        , upperHalf(form.upperHalf)
    {
    }

    VectorShape getShape() const { return static_cast<VectorShape>(shape); }
    static constexpr std::uint8_t currentRounding = 0xff;
    Rounding rounding(Rounding current) const { return operation == currentRounding ? current : static_cast<Rounding>(operation); }
    bool isSigned() const { return static_cast<VectorElement>(element) == VectorElement::SignedInteger; }
    bool widensResult() const { return getShape() == VectorShape::Long || getShape() == VectorShape::Wide; }
};
static_assert(sizeof(VectorOperands) == 8);

// Executes an instruction. A result other than 0 means that a floating-point exception traps, and that nothing was written.
using VectorRoutine = std::uint32_t(QUORIN_HOST_CALL *)(CoreState *, VectorOperands);

// Routines for all vector instructions, with elements of any kind. Translated code calls them where the host has no instruction that does
// the same.
namespace vector {

extern const VectorRoutine oneSource, twoSource, acrossLanes, saturatingAccumulate; // for elements that are integers
// A faster routine that does the same as the general one for such operands, with the host's vector instructions; null if there is none.
VectorRoutine findFasterIntegerRoutine(VectorRoutine general, const VectorOperands &operands);
VectorRoutine findFasterIntegerRoutineForAvx2(VectorRoutine general, const VectorOperands &operands);

extern const VectorRoutine floatOneSource, floatTwoSource, floatAcrossLanes;
// Conversions: VectorForm's element says whether the integers have a sign, "index" how many fraction bits they have.
extern const VectorRoutine floatToFixed, fixedToFloat;
extern const VectorRoutine roundBounded; // "index" is the number of bits that results must fit
extern const VectorRoutine convertPrecision, convertToBFloat16;
// Finds a faster routine for floating-point numbers, to be used while the guest rounds to nearest; null if there is none. If the routine
// doesn't return 0, it has written nothing, and the general one must be called; the host may have raised flags by then. flushes: the guest
// flushes tiny results to zero, so that operations that can have such results need the general routine.
VectorRoutine findFasterFloatRoutine(VectorRoutine general, const VectorOperands &operands, bool flushes);

// Each of "count" bytes comes from where the selector says: 0 to 15 in n, 16 to 31 in m, others are zero.
void QUORIN_HOST_CALL shuffle(CoreState *, VectorOperands, const std::uint8_t *selector);
// Replaces both d and n by bytes from the two.
void QUORIN_HOST_CALL shuffleBoth(CoreState *, VectorOperands, const std::uint8_t *first, const std::uint8_t *second);
// Looks the bytes of m up in "count" registers from n on. What lies beyond them gives zero, or with an "index" leaves the
// byte of d alone.
void QUORIN_HOST_CALL lookUp(CoreState *, VectorOperands);
// Move structures between memory, where the elements of their members take turns, and "count" registers from d on, one for each member.
void QUORIN_HOST_CALL loadStructures(CoreState *, VectorOperands, std::byte *memory);
void QUORIN_HOST_CALL storeStructures(CoreState *, VectorOperands, std::byte *memory);
// The quickest routine on this host that moves structures of so many members, of 2^size bytes each
using StructureRoutine = void(QUORIN_HOST_CALL *)(CoreState *, VectorOperands, std::byte *memory);
StructureRoutine findStructureRoutine(bool isLoad, unsigned members, unsigned size);

// Writes the elements of a result to their half of the register, or to its start, and clears the rest if it has to.
void writeResult(CoreState &, const VectorOperands &, const std::byte *elements, unsigned bytes);

}
