#include "Models/QorRuvelCoreBehaviour.h"

#include "Models/ModelNames.h"
#include "Models/QorRuvelCoreBehaviour_Sarn.h"
#include "Models/SystemRegisterProxy.h"

QorRuvelCoreBehaviour::QorRuvelCoreBehaviour() = default;
QorRuvelCoreBehaviour::~QorRuvelCoreBehaviour() = default;

void QorRuvelCoreBehaviour::createRegisterProxies(std::uint32_t cores)
{
    while (proxies.size() < cores)
        proxies.push_back(createRegisterProxy());
}

std::unique_ptr<QorRuvelCoreBehaviour> createCoreBehaviourByModelName(const std::string &modelName, bool isProduct)
{
    // What products do in ways of their own isn't built yet.
    if (isEnvelopeModel(modelName) || isProduct)
        return std::make_unique<QorRuvelCoreBehaviour_Sarn_A>();
    return nullptr;
}
