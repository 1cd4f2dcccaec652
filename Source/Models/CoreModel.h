#pragma once

#include "Features/CoreIdentification.h"
#include "Features/CoreMemoryConfiguration.h"
#include "Framework/ComponentTrace.h"
#include "Framework/ParameterMap.h"
#include "Memory/Processor/ProcessorMemory.h"
#include "Models/ClusterView.h"
#include "Models/Configuration/ArchitectureOptions.h"
#include "Models/Configuration/UnknownBits.h"
#include "Models/Products/RegisterCells.h"
#include "Models/SharedCryptoManager.h"

#include <memory>
#include <vector>

class Pravo32Registers;
struct Pravo32Traits;
class Cluster;
class ProcessorCore;
class ProductRegisters;
struct IdentificationValues;
struct Product;
struct RegisterUnits;
class UnpredictablePolicy;

// The model of equal cores, side by side in a cluster; threads count as cores. It fills their configuration from the parameters, builds
// their memory system, and gives them their system registers; the cores themselves belong to the cluster.
class CoreModel {
public:
    // The constructor only numbers the cores; they are made afterwards. The model's parameters are those that begin with "subcluster" and
    // the index. A cluster without any of these uses its own for all cores.
    CoreModel(Cluster &cluster, const kq::ParameterMap &ofCluster, std::uint32_t index, std::uint32_t first);
    ~CoreModel();
    CoreModel(const CoreModel &) = delete;
    CoreModel &operator=(const CoreModel &) = delete;

    void buildCores();

    std::uint32_t getFirst() const { return first; } // in the cluster
    std::uint32_t getCount() const { return count; }
    const kq::ParameterMap &getParameters() const { return parameters; }
    // Null for the architecture's own model.
    ProductRegisters *getProductRegisters(std::uint32_t core) const { return core < productRegisters.size() ? productRegisters[core].get() : nullptr; }
    // Null for cores that aren't 32-bit products.
    Pravo32Registers *getPravo32Registers(std::uint32_t core) const { return core < pravo32Registers.size() ? pravo32Registers[core].get() : nullptr; }
    ProcessorMemory &getMemory() { return processorMemory; }
    // Registers of the level 2 cache that these cores share
    RegisterCells &getLevel2Registers() { return level2Registers; }

    // The cluster's number in the identification of cores that have no other. It shows after the next reset.
    void setClusterNumber(std::uint32_t number);

private:
    // R profile: EL1 can have tables or a protection unit.
    bool canTranslateAtEL1() const { return parameters.getBool("VMSA_supported"); }
    void numberCores();
    void describeForDebuggers(std::uint32_t index); // for clusters with several kinds of cores
    void configureCore(std::uint32_t core);
    void buildCore(std::uint32_t core);
    UnpredictablePolicy &createPolicy(const CoreCacheConfiguration &caches, const kq::ParameterMap &own);
    void addUnits(ProcessorCore &processor, std::uint32_t index, const kq::ParameterMap &own);
    IdentificationValues identify(const CoreFeatures &features, const CoreCacheConfiguration &caches) const;
    void defineRegisters(ProcessorCore &processor, std::uint32_t core, const RegisterUnits &units, const kq::ParameterMap &own);
    kq::ParameterMap coreParameters(std::uint32_t core) const;
    void forgetTranslations();

    Cluster &cluster;
    const kq::ParameterMap parameters;
    const std::uint32_t first, count;
    kq::ComponentTrace trace;
    std::unique_ptr<ClusterView> debugInterface; // null where all cores are equal
    ArchitectureOptions options;
    UnknownBits unknownBits;
    CoreIdentification identification;
    CoreMemoryConfiguration memoryConfiguration;
    SharedCryptoManager cryptoManager;
    RegisterCells level2Registers;
    std::vector<std::unique_ptr<ProductRegisters>> productRegisters; // of each core; none for the architecture's own model
    std::vector<std::unique_ptr<Pravo32Registers>> pravo32Registers; // the same for 32-bit products
    std::vector<std::unique_ptr<UnpredictablePolicy>> policies;
    const Product *const product; // whose choices the core makes; null for 32-bit products and where there is none
    const Pravo32Traits &pravo32; // its bit is 0 unless the cores are 32-bit products
    ProcessorMemory processorMemory;
};
