#pragma once

#include "Core/StateAR/SplitRegister.h"
#include "Features/ControlRegisterResets.h"

#include <cstdint>

// Registers that each reset gives their first values, all at once: none can be forgotten. Those of two security states are in
// the order of banks: Secure, which is EL3 in AArch64, and Non-secure, EL1.
struct RegistersOfEachReset {
    explicit RegistersOfEachReset(const ControlRegisterResets &resets)
        : hcrxWritten(resets.hcrx.value)
        , hvbar(static_cast<std::uint32_t>(resets.hvbar.value))
        , vbar{static_cast<std::uint32_t>(resets.vbar.value), static_cast<std::uint32_t>(resets.vbar.value)}
        , vbarEL{0, resets.vbarEL1.value, resets.vbarEL2.value, resets.vbarEL3.value}
        , faultAddress{resets.far.value, resets.far.value}
        , faultAddressEL3(resets.far.value)
        , hpfar(resets.hpfar.value)
        , tpidrurw{resets.threadIds.value, resets.threadIds.value}
        , tpidruro{resets.threadIds.value, resets.threadIds.value}
        , tpidrprw{resets.threadIds.value, resets.threadIds.value}
        , htpidr(resets.threadIds.value)
    {
    }

    // --- Hypervisors' controls
    std::uint64_t hcrxWritten;     // HCRX_EL2, which firmware can keep without effect
    std::uint64_t vncr = 0;        // VNCR_EL2
    SplitRegister hstr;            // HSTR_EL2, HSTR
    std::uint32_t maskOverrides = 0, monitorsInterrupts = 0; // VCR and VIR of cores without Hyp mode

    // --- Vector bases
    std::uint32_t hvbar, vbar[2];
    std::uint64_t vbarEL[4];       // entry 0 is no register

    // --- Syndromes and fault addresses
    SplitRegister dfsr[2];         // ESR_EL3 and ESR_EL1; the low halves are the DFSRs
    SplitRegister hsr;             // ESR_EL2, HSR
    std::uint32_t ifsr[2] = {};
    SplitRegister faultAddress[2]; // low half DFAR, high half IFAR: the Secure ones are HDFAR, HIFAR and FAR_EL2, too, the others FAR_EL1
    SplitRegister faultAddressEL3; // FAR_EL3
    std::uint64_t hpfar;
    std::uint64_t mfar = 0;        // the memory that a granule protection check refused
    std::uint64_t disr = 0, vdisr = 0, vsesr = 0; // deferred errors, and what a guest is told of its own

    // --- Thread registers
    std::uint64_t tpidrurw[2];     // TPIDR_EL0
    std::uint64_t tpidruro[2];     // TPIDRRO_EL0
    std::uint64_t tpidrprw[2];     // TPIDR_EL3 and TPIDR_EL1
    std::uint64_t htpidr;          // TPIDR_EL2
    PostponedRegister accData;     // ACCDATA_EL1
    std::uint64_t contextNumbers[4] = {}; // SCXTNUM_ELx
    std::uint32_t kestrixConfiguration = 0, kestrixHandlers = 0; // of version 7; kernels save them for their processes

    // --- For debuggers and trace tools
    std::uint64_t traceFilters[3] = {}; // TRFCR_ELx
    std::uint32_t sder = 0;        // SDER32_EL3, SDER: would let Secure User mode be debugged
};
