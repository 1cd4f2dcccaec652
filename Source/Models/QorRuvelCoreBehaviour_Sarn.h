#pragma once

#include "Models/QorRuvelCoreBehaviour.h"

// The architecture's own A-profile model. Products start from it and change what they do differently.
class QorRuvelCoreBehaviour_Sarn_A : public QorRuvelCoreBehaviour {
public:
    void configure(const kq::ParameterMap &parameters) override;
    std::unique_ptr<UnpredictablePolicy> createUnpredictablePolicy(const CoreCacheConfiguration &caches,
                                                                   const CoreMemoryConfiguration &memory,
                                                                   const kq::ParameterMap &clusterParameters,
                                                                   const kq::ParameterMap &coreParameters) override;
    std::uint32_t getProfileKind() const override { return AProfile; }
    std::uint32_t getCoreType() const override { return 34; }
    // Any, except vector extensions when they are switched off.
    bool isExtensionAllowed(const std::string &name) const override;

protected:
    std::unique_ptr<SystemRegisterProxy> createRegisterProxy() override;

private:
    bool disableSvePlugin = false;
};
