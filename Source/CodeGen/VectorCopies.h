#pragma once

#include "HostCode/CodeGen.h"
#include "Translator/Reg.h"

#include <array>
#include <cstdint>
#include <initializer_list>
#include <optional>

class CoreState;
class FloatSeries;

// Results of AArch64 code also stay in vector registers of the host for a while, so that the next reader needn't wait for memory, which
// has them too. Any call of the host ends that.
class VectorCopies {
public:
    static constexpr unsigned firstHost = 6, count = 10; // xmm6 to xmm15

    // Code is written to the first, and rarely taken code to the second. What a series still needs stays.
    VectorCopies(CodeGen &code, CodeGen &cold, const FloatSeries &series)
        : code(code)
        , cold(cold)
        , series(series)
    {
    }

    // Other code has none.
    void beginTranslation(bool hasCopies) { isInUse = hasCopies; }

    std::optional<HostVector> find(Reg) const;
    // In the copy, above so many bytes
    bool hasZerosAbove(HostVector copy, unsigned bytes) const { return known.bytes[copy.number - firstHost] <= bytes; }
    // Where a result is best calculated. What was there is lost, so name the registers that are still read.
    HostVector placeForResult(std::initializer_list<Reg> kept = {});
    // The register has this value from now on, with zeros above so many bytes.
    void keep(Reg, HostVector from, unsigned bytes = 16);
    void drop(Reg);
    void dropAll() { known = {}; }

    bool areValid() const { return known.callsInCode == code.hostCalls && known.callsInCold == cold.hostCalls; }
    // Loads them again, in rarely taken code behind a call.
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
        unsigned callsInCode = 0, callsInCold = 0; // of the host, when they were valid
    } known;
};
