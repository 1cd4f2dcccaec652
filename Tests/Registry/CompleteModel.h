#pragma once

#include "Registry/ParameterCompletion.h"
#include "Registry/TargetInfoRegistryObject.h"

#include <string>

// All parameters of the general model, with default values except for those that are given, as its components get them.
inline kq::ParameterMap modelParameters(const kq::ParameterMap &given = {})
{
    const std::string name = "QOR_Sarnv8-A_MP";
    return completeParameters(*TargetInfoRegistry::findByName(name), name, given);
}

// The same for the parameters of one of its cores.
inline kq::ParameterMap coreParameters(const kq::ParameterMap &given = {})
{
    kq::ParameterMap model;
    model.setChildParameters("cpu0", given);
    return modelParameters(model).subset("cpu0");
}
