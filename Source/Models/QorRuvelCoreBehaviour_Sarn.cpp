#include "Models/QorRuvelCoreBehaviour_Sarn.h"

#include "Core/Unpredictable/QORv8UnpredictablePolicy.h"
#include "Models/Configuration/UnpredictableConfiguration.h"
#include "Models/SystemRegisterProxy.h"

std::unique_ptr<UnpredictablePolicy> QorRuvelCoreBehaviour_Sarn_A::createUnpredictablePolicy(
    const CoreCacheConfiguration &caches, const CoreMemoryConfiguration &memory, const kq::ParameterMap &clusterParameters)
{
    return std::make_unique<QORv8UnpredictablePolicy>(buildUnpredictableConfiguration(caches, memory, clusterParameters));
}

std::unique_ptr<QorRuvelCoreBehaviour::SystemRegisterProxy> QorRuvelCoreBehaviour_Sarn_A::createRegisterProxy()
{
    return std::make_unique<SystemRegisterProxy>();
}
