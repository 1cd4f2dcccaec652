#pragma once

#include "Bus/Bus.h"
#include "Bus/BusSlave.h"
#include "Debug/Checkpoint/CheckpointVector.h"
#include "Debug/Checkpoint/SavedParameters.h"
#include "Framework/CAInterfaceRegistry.h"
#include "Framework/Component.h"
#include "Framework/ComponentTrace.h"
#include "Framework/ParameterMap.h"
#include "Framework/Signal.h"
#include "Framework/Version.h"
#include "GIC/Distributor.h"
#include "GIC/InterruptTranslationService.h"
#include "GIC/QXBusMaster.h"

#include <array>
#include <string>
#include <vector>

namespace GICv3 {

// The interrupt controller of a platform whose cores have a CPU interface of version 3. Ports:
//     qxbus_s              registers
//     qxbus_m              to the tables that software keeps in memory
//     redistributor_m[n]   to the CPU interface of core n
//     spi_in[n]            shared interrupt 32 + n
//     ppi_in_<n>[i]        interrupt 16 + i of core n
//     wake_request[n]      while an interrupt waits for core n, which sleeps
//     reset, po_reset
class GICv3IRI : public kq::Component, private cp::Serializable {
public:
    // The parameters are those that Registry/TargetInfoGICv3IRI.cpp lists. Throws when it can't be built from them.
    GICv3IRI(const std::string &instanceName, kq::SimulationContext *context, const kq::ParameterMap &parameters);

    // Whether it answers accesses to this address.
    bool hasRegisterAt(std::uint64_t address) const;

private:
    static constexpr unsigned sharedInputs = 988;

    void serialize(const char *name, cp::SerializationInterface *serializer) override;
    void reset(int) { resetAll(); }
    void onReset(kq::Signal::State level);
    void setSharedInput(std::uint32_t input, kq::Signal::State level);

    std::vector<std::uint32_t> readAffinities(const kq::ParameterMap &parameters);
    std::uint64_t placeRedistributors(const kq::ParameterMap &parameters);
    void createTranslationServices(const kq::ParameterMap &parameters, std::uint64_t address);

    std::uint32_t readWord(std::uint64_t address, bool nonSecure) const;
    void writeWord(std::uint64_t address, std::uint32_t value, unsigned bytes, const qx::MemoryAttributes &attributes);
    qx::Tx_Result read(qx::ReadTransaction transaction);
    qx::Tx_Result write(qx::WriteTransaction transaction);

    void resetAll();

    // Where the registers of a unit lie
    template <class Unit>
    struct Frame {
        std::uint64_t start;
        Unit *unit;
    };
    template <class Unit>
    static const Frame<Unit> *findFrame(const std::vector<Frame<Unit>> &frames, std::uint64_t address);

    const kq::ParameterMap parameters;
    const std::uint64_t base;
    QXBusMaster memory;
    Distributor distributor;
    std::vector<std::unique_ptr<InterruptTranslationService>> translationServices;
    std::vector<Frame<Redistributor>> redistributorFrames;
    std::vector<Frame<InterruptTranslationService>> translationFrames;
    qx::BusSlave slave;
    qx::Device device;
    std::array<kq::Signal, sharedInputs> sharedInterrupts;
    kq::Signal resetInput, powerOnResetInput;

    kq::ComponentTrace traces{"GICv3IRI", quorinVersion};
    zorvane::CAInterfaceRegistry interfaces{"GICv3IRI"};
    SavedParameters savedParameters{parameters};
    CheckpointVector checkpoint{traces};
};

}
