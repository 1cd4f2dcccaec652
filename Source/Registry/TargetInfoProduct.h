/*
 * Answers the questions of TargetInfoV8ABase from one Product record. Most overrides just read a
 * field through product.get(), and the base class uses the answers to match names, list parts and
 * complete parameters. Objects hold no state of their own beyond the reference to that record.
 */
#pragma once

#include "Registry/Product.h"
#include "Registry/TargetInfoV8ABase.h"

#include <cstdint>
#include <span>
#include <string>
#include <vector>

// A product: the architecture's model with the product's values. Users can only set the parameters that the product offers.
class TargetInfoProduct final : public TargetInfoV8ABase {
public:
    TargetInfoProduct(Cluster::CoreFactory makeCore, const Product &product) : TargetInfoV8ABase(makeCore), product(product) {}

    std::string getBaseName() const override { return product.name; }
    const char *getFamily() const override;
    const CpuProfile *getProfile() const override { return &profileOf(product); }
    std::unique_ptr<kq::Component> create(kq::SimulationContext *context, const std::string &instanceName, kq::ParameterMap &parameters) const override;
    void completeParameters(ParameterCompletion &completion, const std::string &modelName) const override;
    std::uint32_t getThreadsPerCore() const override { return product.get(&Product::threadsPerCore); }
    bool hasSharedUnit() const override { return product.get(&Product::unit) != SharedUnit::None; }
    std::uint8_t getSubUnits() const override { return product.get(&Product::subUnits); }
    bool isRProfile() const override { return product.get(&Product::isRProfile); }
    bool hasTransportNodes() const override { return product.get(&Product::unit) == SharedUnit::Lirra; }
    std::span<const char *const> getMissingParameters() const override { return product.get(&Product::lacks); }
    bool hasClassicParameters() const override { return product.get(&Product::generation) == ProductGeneration::Version7; }

private:
    // Whether a test bench chooses the number of cores by an environment variable, whatever the model's name says.
    bool asksForCores(const kq::ParameterMap &parameters) const;
    Texts getTexts() const override;
    // Bit n - 1 of sizes stands for a cluster of n cores: 0b1011 allows 1, 2 and 4. The comparison
    // keeps the shift below 32 bits, and cores must be at least 1, as in matchName().
    bool hasSize(std::uint32_t cores) const override { return cores <= 32 && product.get(&Product::sizes) >> (cores - 1) & 1; }
    std::uint32_t getDefaultCores() const override { return product.get(&Product::defaultCores); }
    // The values are minimum, maximum and default. With lock step, both the minimum and the
    // default are 2.
    CoreRange getCoreRange() const override { return product.get(&Product::hasLockStep) ? CoreRange{2, product.get(&Product::maxCores), 2} : CoreRange{product.get(&Product::fewestCores), product.get(&Product::maxCores), 1}; }

    // Only a reference is kept, so the product must outlive this object.
    const Product &product;
};
