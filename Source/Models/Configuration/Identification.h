#pragma once

#include <cstdint>

namespace kq {
class ParameterMap;
}
struct CoreIdentification;

// Reads the identification values and delays that the cores of a cluster have in common.
void configureIdentification(const kq::ParameterMap &parameters, CoreIdentification &identification);

// "MIDR" as the parameters revise it.
std::uint32_t revisedMidr(const kq::ParameterMap &parameters, std::uint32_t midr);
// The value of the debug peripheral identification registers that goes with a MIDR.
std::uint64_t debugPeripheralId(std::uint32_t midr);
