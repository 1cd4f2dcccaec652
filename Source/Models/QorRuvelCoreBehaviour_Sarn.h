#pragma once

#include "Models/QorRuvelCoreBehaviour.h"

// The architecture's own A-profile model. Products start from it and change what they do differently.
class QorRuvelCoreBehaviour_Sarn_A : public QorRuvelCoreBehaviour {
public:
    std::unique_ptr<UnpredictablePolicy> createUnpredictablePolicy(const CoreCacheConfiguration &caches,
                                                                   const CoreMemoryConfiguration &memory,
                                                                   const kq::ParameterMap &clusterParameters) override;

protected:
    std::unique_ptr<SystemRegisterProxy> createRegisterProxy() override;
};
