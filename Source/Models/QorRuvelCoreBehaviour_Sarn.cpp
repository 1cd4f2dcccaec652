#include "Models/QorRuvelCoreBehaviour_Sarn.h"

#include "Core/Unpredictable/QORv8UnpredictablePolicy.h"
#include "Framework/ParameterMap.h"
#include "Models/Configuration/UnpredictableConfiguration.h"
#include "Models/SystemRegisterProxy.h"

void QorRuvelCoreBehaviour_Sarn_A::configure(const kq::ParameterMap &parameters)
{
    disableSvePlugin = parameters.getBool("disable_sve_plugin", false);
}

std::unique_ptr<UnpredictablePolicy> QorRuvelCoreBehaviour_Sarn_A::createUnpredictablePolicy(
    const CoreCacheConfiguration &caches, const CoreMemoryConfiguration &memory, const kq::ParameterMap &clusterParameters,
    const kq::ParameterMap &coreParameters)
{
    return std::make_unique<QORv8UnpredictablePolicy>(
        buildUnpredictableConfiguration(caches, memory, clusterParameters, coreParameters));
}

bool QorRuvelCoreBehaviour_Sarn_A::isExtensionAllowed(const std::string &name) const
{
    return !disableSvePlugin || name != "ScalableVectorExtension";
}

std::unique_ptr<QorRuvelCoreBehaviour::SystemRegisterProxy> QorRuvelCoreBehaviour_Sarn_A::createRegisterProxy()
{
    return std::make_unique<SystemRegisterProxy>();
}
