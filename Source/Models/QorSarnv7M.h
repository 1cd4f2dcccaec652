#pragma once

#include "Bus/Bus.h"
#include "Bus/BusSlave.h"
#include "Bus/QXBusMapper.h"
#include "Core/StateM/DebugUnitM.h"
#include "Core/StateM/SysTickTimer.h"
#include "Core/StateM/SystemControlSpace.h"
#include "Framework/ValuePort.h"
#include "Memory/PMSA/BitBand.h"
#include "Memory/PMSA/ZQ3_PMSA_PravoM.h"
#include "Registry/ProcessorComponent.h"

#include <memory>
#include <optional>
#include <vector>

// Which M-profile architecture a core has.
struct MProfileVariant {
    std::uint32_t architectureVersion; // ten times the version
    bool isBaseline = false;           // of version 8
    bool hasSecurityExtension = false;

    // Ports that not every core has: "fpudisable", "fpxxc", "mpudisable", "initvtor"
    bool hasFloatingPointSwitch = false, hasFloatingPointFlags = false, hasProtectionSwitch = false, hasVectorTableInput = false;

    DebugUnitM::Configuration debug{};
    RefusedWrites refusedWrites = RefusedWrites::PreciseIfStronglyOrdered;

    // Names of ports
    const char *interruptPort = "intisr", *nmiPort = "intnmi", *resetPort = "sysreset";
};

// The component of an M-profile core, with its interrupt controller and timers.
class QorSarnv7M final : public ProcessorComponent, private cp::Serializable {
public:
    using CoreFactory = std::unique_ptr<ProcessorCore> (*)(ProcessorComponent &owner, const std::string &instanceName,
                                                           const ClusterConfiguration::Core &records);

    // The parameters are those of the model. Its features come finished, but for what belongs to every core.
    QorSarnv7M(const std::string &instanceName, kq::SimulationContext *context, const kq::ParameterMap &parameters,
               const MProfileFeatures &features, const MProfileVariant &variant, CoreFactory makeCore);
    ~QorSarnv7M() override;

private:
    static constexpr std::uint32_t interruptInputs = 496;

    void configure(const kq::ParameterMap &parameters, const MProfileFeatures &features, const MProfileVariant &variant);
    void configureFloatingPoint();
    void connectPrivateBus();
    void publishPorts(const MProfileVariant &variant);
    void publishCalibration(const MProfileVariant &variant);
    void interconnectHook() override;
    void serialize(const char *name, cp::SerializationInterface *serializer) override;

    std::uint32_t route(qx::RemapRequest &request);
    qx::Tx_Result read(qx::ReadTransaction transaction);
    qx::Tx_Result debugRead(qx::ReadTransaction transaction);
    qx::Tx_Result write(qx::WriteTransaction transaction);
    qx::Tx_Result debugWrite(qx::WriteTransaction transaction);
    qx::Tx_Result read(const qx::ReadTransaction &transaction, bool isDebugger);
    qx::Tx_Result write(const qx::WriteTransaction &transaction, bool isDebugger);

    void onInterrupt(std::uint32_t number, kq::Signal::State level);
    void onNmi(kq::Signal::State level);
    void onReset(kq::Signal::State level);
    void onAttributionChange(std::uint64_t range);
    void onFloatingPointDisable(kq::Signal::State level);
    void onProtectionDisable(kq::Signal::State level);
    void onVectorTable(std::uint32_t address);

    qx::Bus busMaster;
    std::unique_ptr<kq::Signal[]> interrupts = std::make_unique<kq::Signal[]>(interruptInputs);
    kq::Signal nmi, systemReset, powerOnReset, sleeping, floatingPointDisable, protectionDisable;
    kq::ValuePort vectorTable;
    kq::ClockSignal tickClock;
    kq::ValuePort64 attributionChange; // the platform's attribution
    kq::ValuePort tickCalibrations[2]; // of the timers

    CoreStateM *core = nullptr; // belongs to the only core
    std::unique_ptr<ZQ3_PMSA_PravoM> memory;
    std::optional<BitBand> bitBand;
    std::unique_ptr<SysTickTimer> timers[2]; // of each security state, where it has one
    std::optional<SystemControlSpace> controlSpace;

    qx::QXBusMapper mapper;
    qx::QXBusMapperControl mapperControl;
    qx::BusSlave slave;
    qx::Device device;
};
