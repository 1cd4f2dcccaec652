#pragma once

#include "Features/ControlRegisterResets.h"

#include <array>
#include <cstdint>

// Registers of a 64-bit core that each reset gives their first values, all at once: none can be forgotten.
struct RegistersOfEachReset {
    explicit RegistersOfEachReset(const ControlRegisterResets &resets)
        : hcrxWritten(resets.hcrx.value)
        , accData(resets.accdata.value)
        , disr(resets.disr.value)
        , vdisr(resets.vdisr.value)
        , vsesr(resets.vsesr.value)
        , mfar(resets.mfar.value)
        , sder(static_cast<std::uint32_t>(resets.sder.value))
    {
    }

    std::uint64_t hcrxWritten;                      // HCRX_EL2, which firmware can keep without effect
    std::uint64_t vncr = 0;                         // VNCR_EL2
    std::uint64_t accData;                          // ACCDATA_EL1
    std::uint64_t disr, vdisr, vsesr;               // deferred errors, and what a guest is told of its own
    std::uint64_t mfar;                             // the memory that a granule protection check refused
    std::array<std::uint64_t, 4> contextNumbers{};  // SCXTNUM_ELx
    std::array<std::uint64_t, 3> traceFilters{};    // TRFCR_ELx
    std::uint32_t sder;                             // SDER32_EL3, SDER: would let Secure User mode be debugged
};
