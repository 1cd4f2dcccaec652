#pragma once

#include "Bus/Bus.h"
#include "Bus/BusSlave.h"
#include "Bus/QXBusMapper.h"
#include "Core/StateM/DebugUnitM.h"
#include "Core/StateM/SysTickTimer.h"
#include "Core/StateM/SystemControlSpace.h"
#include "Core/Unpredictable/QORv8UnpredictablePolicy.h"
#include "Framework/ValuePort.h"
#include "Memory/PMSA/BitBand.h"
#include "Memory/PMSA/ZQ3_PMSA_PravoM.h"
#include "Models/PortRow.h"
#include "Registry/ProcessorComponent.h"

#include <array>
#include <memory>
#include <optional>
#include <span>
#include <vector>

class QorSarnv7M;

// What a model says of its core.
struct MProfileDescription {
    std::uint32_t architectureVersion; // ten times the version
    bool isBaseline = false;           // of version 8
    bool hasSecurityExtension = false;
    RefusedWrites refusedWrites = RefusedWrites::PreciseIfStronglyOrdered;
    MProfileFeatures features{};
    std::uint32_t dataCacheBytes = 0, instructionCacheBytes = 0;
    DebugUnitM::Configuration debug{};
    MProfileSettings settings{};
    std::optional<QORv8UnpredictableConfiguration> unpredictable{}; // none: instructions are executed as they are decoded
    std::vector<std::uint8_t> vectorChoices{};                      // see UnpredictableDecodeModifier
    std::vector<std::span<const PortRow<QorSarnv7M>>> ports{}; // besides those that every core has
};

// The component of an M-profile core, with its interrupt controller and timers.
class QorSarnv7M final : public ProcessorComponent, private cp::Serializable {
public:
    using CoreFactory = std::unique_ptr<ProcessorCore> (*)(ProcessorComponent &owner, const std::string &instanceName,
                                                           const ClusterConfiguration::Core &records);

    // The parameters are those of the model.
    QorSarnv7M(const std::string &instanceName, kq::SimulationContext *context, const kq::ParameterMap &parameters,
               const MProfileDescription &description, CoreFactory makeCore);
    ~QorSarnv7M() override;

    // Ports that not every model has, or not by the same name.
    struct ModelPorts {
        static constexpr std::uint32_t interruptInputs = 496;

        std::array<kq::Signal, interruptInputs> interrupts;
        kq::Signal nmi, reset, wait, floatingPointDisable, protectionDisable, bigEndian;
        std::array<kq::Signal, MProfileSettings::LockCount> locks;
        kq::ValuePort vectorTables[2];     // where those of each state are after a reset
        kq::ValuePort tickCalibrations[2]; // of the timers
        kq::ValuePort auxiliaryFaults;
    } ports;
    CoreStateMPorts &getCorePorts();
    kq::Port &getNonInvasiveDebug();

private:
    void configure(const kq::ParameterMap &parameters, const MProfileDescription &description);
    void configureFloatingPoint();
    void connectPrivateBus();
    void publishCommonPorts();
    void connectPorts();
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
    void onReset(std::uint32_t signal, kq::Signal::State level);
    void onAttributionChange(std::uint64_t range);
    void onFloatingPointDisable(kq::Signal::State level);
    void onProtectionDisable(kq::Signal::State level);
    void onVectorTable(std::uint32_t state, std::uint32_t address);
    void onWait(kq::Signal::State level);
    void onBigEndian(kq::Signal::State level);
    void onLock(std::uint32_t lock, kq::Signal::State level);
    void onAuxiliaryFaults(std::uint32_t faults);

    qx::Bus busMaster;
    kq::Signal powerOnReset, sleeping;
    kq::ClockSignal tickClock;
    kq::ValuePort64 attributionChange; // the platform's attribution

    CoreStateM *core = nullptr; // belongs to the only core
    std::unique_ptr<UnpredictablePolicy> policy;
    std::unique_ptr<ZQ3_PMSA_PravoM> memory;
    std::optional<BitBand> bitBand;
    std::unique_ptr<SysTickTimer> timers[2]; // of each security state, where it has one
    std::optional<SystemControlSpace> controlSpace;

    qx::QXBusMapper mapper;
    qx::QXBusMapperControl mapperControl;
    qx::BusSlave slave;
    qx::Device device;
};
