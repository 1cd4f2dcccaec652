#include "Core/Component/Core.h"
#include "Registry/TargetInfoSarnv8A.h"

// When two models accept a name, the first one wins.
const TargetInfoRegistryObject *TargetInfoRegistry::findByName(const std::string &modelName)
{
    static const TargetInfoSarnv8A sarnv8A(Core::create);

    static const TargetInfoRegistryObject *const models[] = {
        &sarnv8A,
    };
    for (const auto *model : models)
        if (model->matchName(modelName))
            return model;
    return nullptr;
}
