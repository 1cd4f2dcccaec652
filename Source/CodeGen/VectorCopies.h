#pragma once

#include "HostCode/CodeGen.h"
#include "Translator/Reg.h"

#include <array>
#include <cstdint>
#include <initializer_list>
#include <optional>

class CoreState;
class FloatSeries;

// Copies of the guest's vector registers in host registers, for A64 code. Results are stored in the core state as well, but instructions
// that read them next needn't wait for that. A call of a host function ends all copies.
class VectorCopies {
public:
    static constexpr unsigned firstHost = 6, count = 10; // xmm6 to xmm15

    // code: the usual path; cold: rarely taken code. Results that the series has only in host registers aren't overwritten.
    VectorCopies(CodeGen &code, CodeGen &cold, const FloatSeries &series)
        : code(code)
        , cold(cold)
        , series(series)
    {
    }

    // hasCopies: false for AArch32, and for an instruction that is translated alone
    void beginTranslation(bool hasCopies) { isInUse = hasCopies; }

    std::optional<HostVector> find(Reg) const;
    // Whether all bytes of the copy above the first "bytes" are zeros
    bool hasZerosAbove(HostVector copy, unsigned bytes) const { return known.bytes[copy.number - firstHost] <= bytes; }
    // Chooses a host register for a result. The copy that was there is lost, so the registers that are still read have to be named.
    HostVector placeForResult(std::initializer_list<Reg> kept = {});
    // Notes that the guest register has this value from now on, with zeros above so many bytes.
    void keep(Reg, HostVector from, unsigned bytes = 16);
    void drop(Reg);
    void dropAll() { known = {}; }

    bool areValid() const { return known.callsInCode == code.hostCalls && known.callsInCold == cold.hostCalls; }
    // Writes code that loads all copies again, for rarely taken code after a call.
    void restore(CoreState &);

private:
    static constexpr std::uint8_t none = 32;
    static HostVector hostOf(std::size_t place) { return {static_cast<std::uint8_t>(firstHost + place)}; }
    void renew();

    CodeGen &code, &cold;
    const FloatSeries &series;
    bool isInUse = false;
    struct {
        std::array<std::uint8_t, count> registers{none, none, none, none, none, none, none, none, none, none};
        std::array<std::uint8_t, count> bytes{};
        unsigned next = 0;
        unsigned callsInCode = 0, callsInCold = 0; // number of calls in the code when the copies were valid
    } known;
};
