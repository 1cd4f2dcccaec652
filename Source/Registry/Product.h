#pragma once

#include "Features/Products.h"
#include "Registry/CpuProfile.h"
#include "Registry/ImplementationProfile.h"
#include "Registry/TargetInfoV8ABase.h"

#include <cstdint>
#include <span>
#include <string>
#include <vector>

// A processor that exists as a product: the architecture's model with the product's values, offering only what the product
// lets its users choose.
class Product final : public TargetInfoV8ABase {
public:
    struct Facts {
        Products product;
        std::uint32_t sizes = 0b1111; // bit n: there is a fixed size of n + 1 cores
        std::uint32_t defaultCores = 4, maxCores = 8;
        std::uint32_t fewestCores = 0;
        bool hasSharedUnit = false;   // which joins the cores, each with a level 2 cache of its own
        std::uint8_t subUnits = Caches | SeparateTlbs; // that debuggers see
        std::span<const char *const> lacks = {}; // parameters of the cluster that its profile would offer
        bool isSingleCore = false;    // rather than a cluster
        bool isRProfile = false;      // of version 8
        bool isProfile = true;        // the architecture's model can take its choices
        bool isListed = true;         // among those that users are told of
        bool hasLockStep = false;     // two cores can work as one
        bool joinsPairs = false;      // a cluster of two can, too, by another parameter
        std::uint32_t threadsPerCore = 0; // when there are several
        ProductGeneration generation = ProductGeneration::Version8;
        const char *coreName = nullptr, *words = nullptr; // for hosts, where they don't follow from the name
        std::span<const ParameterOverride> ofFirstRevision = {}; // values that "revision_number" 0 brings
    };

    Product(QorRuvelCluster::CoreFactory makeCore, const Facts &facts, const CpuProfile &profile)
        : TargetInfoV8ABase(makeCore), facts(facts), profile(profile)
    {
    }

    std::string getBaseName() const override { return nameOf(facts.product); }
    const char *getFamily() const override;
    const CpuProfile *getProfile() const override { return &profile; }
    std::unique_ptr<kq::Component> create(kq::SimulationContext *context, const std::string &instanceName, kq::ParameterMap &parameters) const override;
    bool isProfile() const { return facts.isProfile; }
    bool isListed() const { return facts.isListed; }
    std::uint32_t getThreadsPerCore() const override { return facts.threadsPerCore; }
    ProductGeneration getGeneration() const { return facts.generation; }
    bool hasSharedUnit() const override { return facts.hasSharedUnit; }
    std::uint8_t getSubUnits() const override { return facts.subUnits; }
    bool isRProfile() const override { return facts.isRProfile; }
    bool hasTransportNodes() const override { return facts.hasSharedUnit && facts.generation == ProductGeneration::Version9; }
    std::span<const char *const> getMissingParameters() const override { return facts.lacks; }
    bool hasClassicParameters() const override { return facts.generation == ProductGeneration::Version7; }

private:
    Texts getTexts() const override;
    bool hasSize(std::uint32_t cores) const override { return cores <= 32 && facts.sizes >> (cores - 1) & 1; }
    std::uint32_t getDefaultCores() const override { return facts.defaultCores; }
    CoreRange getCoreRange() const override { return facts.hasLockStep ? CoreRange{2, facts.maxCores, 2} : CoreRange{facts.fewestCores, facts.maxCores, 1}; }

    const Facts facts;
    const CpuProfile &profile;
};

// All that are built, in the order in which users are told of them.
const std::vector<const Product *> &getProducts();
