#pragma once

#include "Bus/Bus.h"
#include "Registry/ComponentRuntimeParameters.h"
#include "VGIC/VGIC_Component.h"

#include <array>
#include <cstdint>
#include <string>
#include <vector>

// An interrupt controller that a platform connects to its bus, at "qxbus_s". The master number of an access tells which core it comes
// from. The port "configuration" assigns masters to cores; until then, all accesses count as the first core's. It also assigns each
// core its place among the ports: outputs, and private inputs "ppi_core0" to "ppi_core7".
class v7_VGIC : public VGIC_Component, private kq::ComponentRuntimeParameters {
public:
    struct Size {
        std::uint32_t interrupts, listRegisters, cores, version;
    };
    v7_VGIC(const std::string &instanceName, const std::string &description, kq::SimulationContext *context, const Size &size, const kq::ParameterMap &parameters);

protected:
    static constexpr std::uint32_t places = 8, nobody = ~std::uint32_t{0}, placesPerGroup = 4; // place: a core's set of ports
    // Flag in the core number for mapMaster(): the core keeps the masters that it has.
    static constexpr std::uint32_t furtherMatch = 1u << 31;

    // Assigns masters to a core, and the core to a set of ports. False if one of these doesn't exist.
    bool mapMaster(std::uint32_t master, std::uint32_t mask, std::uint32_t core, std::uint32_t portGroup, std::uint32_t portNumber);

    std::array<Signals, outputCount> publishedOutputs; // in the order of outputNames
    std::array<std::array<kq::Signal, 16>, places> privateInputPorts;

private:
    struct Match {
        std::uint32_t mask, value;
        bool fits(std::uint32_t master) const { return (master & mask) == value; }
    };
    struct Masters {
        Match own;
        std::vector<Match> further;
    };
    struct ConfigurationPort : kq::Port {
        ConfigurationPort();
        kq::SlaveConnector<std::uint32_t()> getNumberOfCores;
        kq::SlaveConnector<bool(std::uint32_t, std::uint32_t, std::uint32_t, std::uint32_t, std::uint32_t)> setMasterIdToCoreNumberMapping;
    };

    std::uint32_t countCores() { return getController().getStyle().cores; }
    std::uint32_t findCore(std::uint32_t master) const;
    void onPlacesInput(std::uint32_t placeAndInput, kq::Signal::State level);
    void driveOutput(unsigned output, std::uint32_t core, bool level) override;

    template <class Transaction, class Access>
    qx::Tx_Result access(Transaction transaction, bool isSilent, const Access &access);
    qx::Tx_Result readBus(qx::ReadTransaction transaction);
    qx::Tx_Result debugReadBus(qx::ReadTransaction transaction);
    qx::Tx_Result writeBus(qx::WriteTransaction transaction);
    qx::Tx_Result debugWriteBus(qx::WriteTransaction transaction);

    bool isReported(GICSeverity severity) const override { return severity == GICSeverity::Error ? logsErrors : logsWarnings; }
    void passOn(GICSeverity severity, const std::string &text) override;
    std::string nameInPlatform() const;
    bool *findSwitch(const std::string &name);
    bool getRuntimeValue(const std::string &name, std::int64_t &number, std::string &text) override;
    bool setRuntimeValue(const std::string &name, std::int64_t number, const std::string &text) override;

    bool isEnabled = true, logsWarnings = false, logsErrors = false; // while it isn't enabled, registers read as 0 and ignore writes
    bool logsFatal = false; // has no effect, as fatal errors keep the controller from being made; but hosts expect the setting
    bool isMappingUsual = true; // until the first call of mapMaster(): each core has the place with its own number
    std::array<Masters, places> masters;
    std::array<std::uint32_t, places> coreOfPlace, placeOfCore;
    qx::Device device;
    ConfigurationPort configuration;
};
