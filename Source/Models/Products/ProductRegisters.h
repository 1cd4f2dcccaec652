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
// IMPLEMENTATION DEFINED ones. Cores of the architecture's own models and of 32-bit products have none.
class ProductRegisters final : public cp::Serializable {
public:
    ProductRegisters(const Product &product, const kq::ParameterMap &parameters, const SharedCells &shared);
    ~ProductRegisters() override;

    void reset();
    // Resets what the shared unit keeps for this core.
    void resetWithCluster() { cells.reset(ProductRegister::UntilClusterReset); }
    // Called before the architecture's own registers are defined. isCoherent: on some products, a parameter says whether the core starts as
    // a coherent one.
    void defineRegisters(const RegisterUnits &units, bool isCoherent);
    void serialize(const char *name, cp::SerializationInterface *serializer) override;

    // For other parts of the cluster. Any core gives access to the registers of shared units. A register that the product lacks reads as
    // zero.
    std::uint64_t readByName(std::string_view name) const;
    void writeByName(std::string_view name, std::uint64_t value);
    bool isWritable(std::string_view name) const;

    // An access by software on this core to a register of the shared unit.
    struct UnitAccess {
        const char *name;
        bool isWrite, isIgnored;
        std::uint64_t value;
    };
    std::function<void(const UnitAccess &access)> onUnitAccess;

    // The register, if there is one, shows and changes this value from now on.
    void show(std::string_view name, std::uint64_t &value);
    // Functions to be called when software accesses the register. Nothing happens for a register that the product lacks.
    using Service = RegisterCells::Service;
    void serve(std::string_view name, Service service);

    // Receives messages about instructions that firmware patches.
    std::function<void(const char *text, bool isWarning)> report = [](const char *, bool) {};

    // What CBAR shows after the next reset.
    void setPeripheralBase(std::uint64_t address) { cells.setPeripheralBase(address); }

    // Receives messages about parameters of the unit that the cores share.
    std::function<void(const std::string &text, bool isError)> complain = [](const std::string &, bool) {};

    // The core takes part in coherency.
    kq::Signal coherency;

    using Cell = RegisterCells::Cell;
    // Null for a register that the product lacks.
    Cell *findCell(std::string_view name);
    const Cell *findCell(std::string_view name) const { return const_cast<ProductRegisters *>(this)->findCell(name); }
    std::uint64_t read(const Cell &cell) const;
    void write(const ProductRegister &row, Cell &cell, std::uint64_t value);
    // ACTLR_EL2 or ACTLR_EL3, whose bits permit lower levels to access other registers
    std::uint64_t gates(unsigned level) const { return level == 2 ? gatesOfEL2->values[0] : gatesOfEL3->values[0]; }
    const Product &getProduct() const { return product; }
    // EL0 may read the product's activity monitor.
    bool allowsMonitoring() const { return monitorPermission && monitorPermission->values[0] & 1; }

private:
    void defineAuxiliaryControl(const RegisterUnits &units);
    void define(const ProductRegister &row, const RegisterUnits &units, const ProductRegister::Context &context);
    // The index of the selected patch in the register's values, which can be beyond the last one; 0 for registers with one value.
    std::size_t selected(const Cell &cell) const;
    SystemRegisterAccessControl *gateFor(const ProductRegister &row, const CoreStateRuvel &state);
    void connectRandomNumbers(const RegisterUnits &units);
    void limitRealTimeRegisters(const CoreStateRuvel &state);
    // Defines other names for the architecture's monitor, in ActivityMonitorViews.cpp.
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
    std::size_t selectedPatch = 0; // the selector's value, which can take effect later than software reads it back
    std::vector<std::unique_ptr<SystemRegisterAccessControl>> gateRules;
    std::unique_ptr<SystemRegisterAccessControl> monitorUserRule;
    PowerChannel *powerChannel = nullptr;
    CoreUnit *patcher = nullptr;
};
