#include "Core/Component/Core.h"
#include "Registry/DescribedModels.h"
#include "Registry/MixedCluster.h"
#include "Registry/TargetInfoGICv3IRI.h"
#include "Registry/TargetInfoProduct.h"
#include "Registry/TargetInfoSarn.h"
#include "Registry/TargetInfoVGIC.h"

#include <deque>
#include <span>

// If two models accept a name, the first one is used.
static std::span<const TargetInfoRegistryObject *const> processors()
{
    static const TargetInfoSarn sarnv8A(Core::create, ProductGeneration::Version8), sarnA(Core::create, ProductGeneration::Version9);
    static const TargetInfoSarnR sarnv8R(Core::create);
    static std::deque<TargetInfoProduct> products;
    static const auto all = [] {
        std::vector<const TargetInfoRegistryObject *> list{&sarnv8A, &sarnA, &sarnv8R};
        for (const Product *const product : getProducts())
            list.push_back(&products.emplace_back(Core::create, *product));
        list.insert(list.end(), getMixedClusters().begin(), getMixedClusters().end());
        list.insert(list.end(), getMProfileModels().begin(), getMProfileModels().end());
        return list;
    }();
    return all;
}

const TargetInfoRegistryObject *TargetInfoRegistry::findByName(const std::string &modelName)
{
    for (const auto *model : processors())
        if (model->matchName(modelName))
            return model;
    for (const TargetInfoGICv3IRI &controller : getInterruptControllers())
        if (controller.matchName(modelName))
            return &controller;
    for (const auto &peripherals : {getControllersOfVersion2(), getInterruptUnits(), getDebugUnits(), getBusUnits(), getSharedUnits(), getClocks(), getPowerUnits()})
        for (const TargetInfoPeripheral &peripheral : peripherals)
            if (peripheral.matchName(modelName))
                return &peripheral;
    for (const DescribedModel &model : getDescribedModels())
        if (model.matchName(modelName))
            return &model;
    return nullptr;
}

std::vector<std::string> TargetInfoRegistry::listNames()
{
    std::vector<std::string> names;
    for (const auto *model : processors())
        names.push_back(model->getBaseName());
    return names;
}
