#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

class UnpredictablePolicy;
struct CoreCacheConfiguration;
struct CoreMemoryConfiguration;

namespace kq {
class ParameterMap;
}

// Everything in which the product models of the 64-bit core family differ. Each core model object
// (QorRuvel) drives a group of equal cores and has one behaviour, chosen by the model's name. It creates
// the model's units for each core.
class QorRuvelCoreBehaviour {
public:
    class SystemRegisterProxy;

    QorRuvelCoreBehaviour();
    virtual ~QorRuvelCoreBehaviour();
    QorRuvelCoreBehaviour(const QorRuvelCoreBehaviour &) = delete;
    QorRuvelCoreBehaviour &operator=(const QorRuvelCoreBehaviour &) = delete;

    // One for each core of the group, before anything else.
    void createRegisterProxies(std::uint32_t cores);
    virtual std::unique_ptr<UnpredictablePolicy> createUnpredictablePolicy(const CoreCacheConfiguration &caches,
                                                                           const CoreMemoryConfiguration &memory,
                                                                           const kq::ParameterMap &clusterParameters) = 0;
    // The core is counted within the group.
    SystemRegisterProxy &getProxy(std::uint32_t core) const { return *proxies.at(core); }

protected:
    virtual std::unique_ptr<SystemRegisterProxy> createRegisterProxy() = 0;

private:
    std::vector<std::unique_ptr<SystemRegisterProxy>> proxies;
};

// The behaviour of the model's name, or null for a name without a model.
std::unique_ptr<QorRuvelCoreBehaviour> createCoreBehaviourByModelName(const std::string &modelName, bool isProduct);
