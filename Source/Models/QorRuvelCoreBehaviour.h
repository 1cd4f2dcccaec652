#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

class CoreFeatures;
class UnpredictablePolicy;
struct ArchitectureOptions;
struct CoreCacheConfiguration;
struct CoreMemoryConfiguration;

namespace kq {
class ParameterMap;
}

// Everything in which the product models of the 64-bit core family differ. Each core model object
// (QorRuvel) drives a group of equal cores and has one behaviour, chosen by the model's name. It creates
// the model's units for each core, and may adjust the records that the core model fills from its parameters.
class QorRuvelCoreBehaviour {
public:
    class SystemRegisterProxy;

    QorRuvelCoreBehaviour();
    virtual ~QorRuvelCoreBehaviour();
    QorRuvelCoreBehaviour(const QorRuvelCoreBehaviour &) = delete;
    QorRuvelCoreBehaviour &operator=(const QorRuvelCoreBehaviour &) = delete;

    // --- While the core model is built, in this order ----------------------------------------------

    // One for each core of the group.
    void createRegisterProxies(std::uint32_t cores);

    // Per core, after the core model filled the records.
    virtual void configureCoreRecord(CoreFeatures &, std::uint32_t /*core*/, const kq::ParameterMap &) {}
    virtual void configureCoreMemoryRecord(CoreCacheConfiguration &) {}
    virtual std::unique_ptr<UnpredictablePolicy> createUnpredictablePolicy(const CoreCacheConfiguration &caches,
                                                                           const CoreMemoryConfiguration &memory,
                                                                           const kq::ParameterMap &clusterParameters) = 0;
    // Once, after all cores.
    virtual void configureGroupRecord(CoreMemoryConfiguration &) {}

    // --- While it runs ---------------------------------------------------------------------------

    // The core is counted within the group.
    SystemRegisterProxy &getProxy(std::uint32_t core) const { return *proxies.at(core); }
    void resetAllProxies();

protected:
    virtual std::unique_ptr<SystemRegisterProxy> createRegisterProxy() = 0;

private:
    std::vector<std::unique_ptr<SystemRegisterProxy>> proxies;
};

// The behaviour of the model's name, or null for a name without a model.
std::unique_ptr<QorRuvelCoreBehaviour> createCoreBehaviourByModelName(const std::string &modelName, bool isProduct);
