#include "Registry/TargetInfoProduct.h"

#include "Framework/Component.h"
#include "Framework/EnvironmentVariables.h"
#include "Registry/ParameterCompletion.h"

#include <algorithm>
#include <cstdio>

const char *TargetInfoProduct::getFamily() const
{
    if (product.get(&Product::isRProfile))
        return "R profile, version 8";
    switch (product.get(&Product::generation)) {
    case ProductGeneration::Version7: return "A and R profile, up to version 7";
    case ProductGeneration::Version8: return "A profile, version 8";
    case ProductGeneration::Version9: return "A profile, newest";
    }
    return "";
}

TargetInfoV8ABase::Texts TargetInfoProduct::getTexts() const
{
    if (!product.coreName)
        return TargetInfoV8ABase::getTexts();
    const std::string name = product.coreName, words = product.words;
    return {"Cluster_" + name, words + " Cluster JX model", name, words + " JX model"};
}

static constexpr VariableName coresOfTestBench("KORVEX_NUM_CORES");

bool TargetInfoProduct::asksForCores(const kq::ParameterMap &parameters) const
{
    return product.get(&Product::generation) == ProductGeneration::Version7 && product.get(&Product::maxCores) > 1 && parameters.isOn("IS_VALIDATION")
           && EnvironmentVariables::is_env_present(coresOfTestBench);
}

void TargetInfoProduct::completeParameters(ParameterCompletion &completion, const std::string &modelName) const
{
    TargetInfoV8ABase::completeParameters(completion, asksForCores(completion.parameters) ? getBaseName() : modelName);
}

std::unique_ptr<kq::Component> TargetInfoProduct::create(kq::SimulationContext *context, const std::string &instanceName, kq::ParameterMap &parameters) const
{
    std::uint32_t coreCount = parameters.getUint32("NUM_CORES");
    if (asksForCores(parameters)) {
        std::uint32_t wanted = product.get(&Product::testBenchCores) ? product.get(&Product::testBenchCores) : product.get(&Product::maxCores);
        getEnvUnsigned(coresOfTestBench, wanted, wanted);
        coreCount = std::clamp(wanted, 1u, product.get(&Product::maxCores));
        std::fprintf(product.get(&Product::warnsOfTestBench) ? stderr : stdout, "Running in validation mode with %u cores\n", coreCount);
    }
    const bool isOdd = product.get(&Product::hasLockStep) && coreCount % 2;
    if (isOdd)
        coreCount = product.get(&Product::defaultCores);
    else if (product.get(&Product::hasLockStep) && parameters.getBool("enable_lock_step"))
        coreCount /= 2;
    else if (product.get(&Product::joinsPairs) && coreCount == 2 && parameters.getUint32("LOCK_STEP") == 1)
        coreCount = 1;
    parameters.set("NUM_CORES", coreCount);
    if (!product.get(&Product::ofFirstRevision).empty() && parameters.getUint32("revision_number") == 0)
        for (const ParameterOverride &row : product.get(&Product::ofFirstRevision))
            parameters.set(row.name, row.valueText());
    auto component = TargetInfoV8ABase::create(context, instanceName, parameters);
    if (isOdd)
        component->message("NUM_CORES parameter cannot be odd, using default value", 0);
    return component;
}
