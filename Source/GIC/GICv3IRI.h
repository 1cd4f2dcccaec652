#pragma once

#include "Bus/Bus.h"
#include "Bus/BusSlave.h"
#include "Framework/Component.h"
#include "Framework/Signal.h"
#include "GIC/Distributor.h"
#include "GIC/InterruptTranslationService.h"
#include "GIC/QXBusMaster.h"

#include <array>
#include <string>
#include <vector>

namespace kq {
class ParameterMap;
}

namespace GICv3 {

// The interrupt controller of a platform whose cores have a CPU interface of version 3. Ports:
//     qxbus_s              registers: the distributor's at the base, then those of each core and of each translation service
//     qxbus_m              to the tables that software keeps in memory
//     redistributor_m[n]   to the CPU interface of core n
//     spi_in[n]            shared interrupt 32 + n
//     ppi_in_<n>[i]        interrupt 16 + i of core n
//     wake_request[n]      while an interrupt waits for core n, which sleeps
//     reset, po_reset
class GICv3IRI : public kq::Component {
public:
    static constexpr std::uint64_t defaultBase = 0x2C010000;

    // Parameters, with their defaults:
    //     reg-base                  0x2C010000
    //     CPU-affinities            of all cores, as a.b.c.d and separated by commas; 0.0.0.0
    //     SPI-count                 224
    //     priority-bits             5
    //     has-two-security-states   true
    //     A3-affinity-supported     false
    //     IIDR                      0
    //     ITS-count                 0: services that translate the messages of devices
    //     direct-lpi-support        false: software sends such messages through the redistributors' registers
    //     IRI-ID-bits               16
    // Throws when it can't be built from them.
    GICv3IRI(const std::string &instanceName, kq::SimulationContext *context, const kq::ParameterMap &parameters);

    // Bytes of registers, from the base on.
    std::uint64_t getSize() const { return translationOffset() + translationServices.size() * InterruptTranslationService::frameSize; }

    // Affinities as they stand in packets and in MPIDR: the lowest level in the lowest byte.
    static std::vector<std::uint32_t> parseAffinities(const std::string &text);
    static std::string affinityText(std::uint32_t affinity);

private:
    static constexpr unsigned sharedInputs = 988;

    void reset(int) { resetAll(); }
    void onReset(kq::Signal::State level);
    void setSharedInput(std::uint32_t input, kq::Signal::State level);

    std::uint64_t translationOffset() const { return Distributor::frameSize + distributor.getRedistributors().size() * Redistributor::frameSize; }
    Redistributor *findCore(std::uint64_t address) const;
    std::uint32_t readWord(std::uint64_t offset, bool nonSecure) const;
    void writeWord(std::uint64_t offset, std::uint32_t value, unsigned bytes, const qx::MemoryAttributes &attributes);
    qx::Tx_Result read(qx::ReadTransaction transaction);
    qx::Tx_Result write(qx::WriteTransaction transaction);

    void resetAll();

    const std::uint64_t base;
    QXBusMaster memory;
    Distributor distributor;
    std::vector<std::unique_ptr<InterruptTranslationService>> translationServices;
    qx::BusSlave slave;
    qx::Device device;
    std::array<kq::Signal, sharedInputs> sharedInterrupts;
    kq::Signal resetInput, powerOnResetInput;
};

}
