#pragma once

#include "Framework/SerializationInterface.h"
#include "Framework/Signal.h"
#include "Models/Products/RegisterCells.h"
#include "Registry/Product.h"

#include <functional>
#include <memory>
#include <string>
#include <vector>

class CoreUnit;
class PowerChannel;

// The registers of one core to which its product gives a meaning: the auxiliary control registers of the architecture, and
// IMPLEMENTATION DEFINED ones.
class ProductRegisters final : public cp::Serializable {
public:
    ProductRegisters(const Product &product, const kq::ParameterMap &parameters, const SharedCells &shared);
    ~ProductRegisters() override;

    void reset();
    // What the unit that joins the cores keeps for this one
    void resetWithCluster() { cells.reset(ProductRegister::UntilClusterReset); }
    // Before the architecture's own. Of some products a parameter says whether the core starts as a coherent one.
    void defineRegisters(const RegisterUnits &units, bool isCoherent);
    void serialize(const char *name, cp::SerializationInterface *serializer) override;

    // For what isn't the core, which finds the registers of shared units by any core. A register that the product lacks reads as zero.
    std::uint64_t readByName(std::string_view name) const;
    void writeByName(std::string_view name, std::uint64_t value);
    bool isWritable(std::string_view name) const;

    // Software on this core has read or written a register of the shared unit.
    struct UnitAccess {
        const char *name;
        bool isWrite, isIgnored;
        std::uint64_t value;
    };
    std::function<void(const UnitAccess &access)> onUnitAccess;

    // The register, if there is one, shows and changes this value from now on.
    void show(std::string_view name, std::uint64_t &value);
    // Nothing happens for a register that the product lacks.
    using Service = RegisterCells::Service;
    void serve(std::string_view name, Service service);

    // What is said about instructions that firmware patches.
    std::function<void(const char *text, bool isWarning)> report = [](const char *, bool) {};

    // What CBAR shows after the next reset.
    void setPeripheralBase(std::uint64_t address) { cells.setPeripheralBase(address); }

    // What is said about parameters of the unit that the cores share.
    std::function<void(const std::string &text, bool isError)> complain = [](const std::string &, bool) {};

    // The core takes part in coherency.
    kq::Signal coherency;

    using Cell = RegisterCells::Cell;
    // Null for a register that the product lacks.
    Cell *findCell(std::string_view name);
    const Cell *findCell(std::string_view name) const { return const_cast<ProductRegisters *>(this)->findCell(name); }
    std::uint64_t read(const Cell &cell) const;
    void write(const ProductRegister &row, Cell &cell, std::uint64_t value);
    // ACTLR_EL2 and ACTLR_EL3
    std::uint64_t gates(unsigned level) const { return level == 2 ? gatesOfEL2->values[0] : gatesOfEL3->values[0]; }
    const Product &getProduct() const { return product; }
    // EL0 may read the product's activity monitor.
    bool allowsMonitoring() const { return monitorPermission && monitorPermission->values[0] & 1; }

private:
    void defineAuxiliaryControl(const RegisterUnits &units);
    void define(const ProductRegister &row, const RegisterUnits &units, const ProductRegister::Context &context);
    // Where in the values the selected patch is; behind the last when there is no such patch.
    std::size_t selected(const Cell &cell) const;
    SystemRegisterAccessControl *gateFor(const ProductRegister &row, const CoreStateRuvel &state);
    void connectRandomNumbers(const RegisterUnits &units);
    void limitRealTimeRegisters(const CoreStateRuvel &state);
    // Views of the architecture's monitor, in ActivityMonitorViews.cpp.
    void defineMonitorViews(const RegisterUnits &units);
    SystemRegisterAccessControl *addMonitorGate(unsigned bit);
    void connectPatches(const RegisterUnits &units);
    void defineErrorViews(const RegisterUnits &units);
    void defineCacheInstruction(const RegisterUnits &units);

    const Product &product;
    const kq::ParameterMap &parameters;
    const SharedCells shared;
    CoreStateRuvel *core = nullptr; // whose registers they are, once they are defined
    RegisterCells cells;
    Cell *gatesOfEL2 = nullptr, *gatesOfEL3 = nullptr, *patchSelector = nullptr, *coherencyControl = nullptr, *monitorPermission = nullptr;
    std::size_t selectedPatch = 0; // what the selector says can count later than it is read
    std::vector<std::unique_ptr<SystemRegisterAccessControl>> gateRules;
    std::unique_ptr<SystemRegisterAccessControl> monitorUserRule;
    PowerChannel *powerChannel = nullptr;
    CoreUnit *patcher = nullptr;
};
