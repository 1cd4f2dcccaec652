#pragma once

#include "Framework/CorePlugins.h"

#include <cstdint>

// What a plug-in needs to define CX1 to CX3 and VCX1 to VCX3, which M-profile cores have in place of some coprocessors (parameters
// "has_cde" and "CDEMAPPEDONCP"). It hands over a CorePlugin<CustomDatapath> as Framework/CorePlugins.h describes. Each core uses
// the one that its parameter "cde_impl_name" names.
namespace kq {

struct CustomOperation {
    // A pair of general registers has the lower one in its lower half. Vectors are calculated by words.
    enum Registers : std::uint8_t { General, GeneralPair, Single, Double, VectorWord };

    std::uint8_t coprocessor;
    std::uint8_t sources; // number of source registers: 0 for CX1 and VCX1, up to 2
    Registers registers;  // of the destination; general sources are always single ones
    bool accumulates;
    std::uint32_t immediate;
    std::uint8_t destination = 0, source[2] = {}; // numbers of the registers
    std::uint64_t oldValue = 0, operand[2] = {};  // general register 15 means the flags: N, Z, C and V in the uppermost bits
    std::uint8_t word = 0, bytes = 0xF;           // which word of the vectors, and which of its bytes will change
};

class CustomDatapath {
public:
    static constexpr const char *interfaceName = "CDERegistryInterface";

    virtual ~CustomDatapath() = default;
    // A bit for each coprocessor that the datapath replaces
    virtual std::uint8_t getCoprocessors() = 0;
    // False when the instruction is UNDEFINED.
    virtual bool compute(const CustomOperation &operation, std::uint64_t &result) = 0;
};

template <>
class CorePlugin<CustomDatapath> {
public:
    virtual const char *getName() = 0;
    virtual const char *getSource() = 0; // where the plug-in comes from, for messages
    virtual CustomDatapath *create(const char *coreName) = 0;
    virtual void destroy(CustomDatapath *datapath) = 0;

protected:
    ~CorePlugin() = default;
};

} // namespace kq
