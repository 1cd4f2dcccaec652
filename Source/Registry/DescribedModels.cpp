#include "Registry/DescribedModels.h"

#include "Registry/SubUnitEntries.h"

#include <algorithm>
#include <stdexcept>
#include <string_view>

// Each model is described by its differences from "QOR_Qualdo": additional and missing parameters.

static constexpr ParameterRow memories(const char *name, std::int64_t maximum, std::int64_t size, const char *description)
{
    return number(name, size, 0, maximum, description);
}

static constexpr const char *ofQuesko[] = {"dovo-present", "UBITINIT", "dovo-enable_at_reset"}, *ofQuilby[] = {"dovo-present", "UBITINIT", "dovo-enable_at_reset", "device-accurate-tlb"};
static constexpr ParameterRow queskoRows[] = {
    flag("device-accurate-tlb", false, "Specify whether all TLBs are modeled."),
    memories("itcm0_size", 1024, 8, "Size of ITCM in KB, 0 disables"),
    memories("dtcm0_size", 1024, 8, "Size of DTCM in KB, 0 disables"),
    flag("dcache-state_modelled", false, "Set whether D-cache has stateful implementation", RunTime),
    flag("icache-state_modelled", false, "Set whether I-cache has stateful implementation", RunTime),
    number("icache-size", 0x20000, 0x1000, 0x20000, "Set I-cache size in bytes"),
    number("dcache-size", 0x20000, 0x1000, 0x20000, "Set D-cache size in bytes"),
};
static constexpr ParameterRow quilbyRows[] = {
    memories("itcm0_size", 4096, 8, "Size of ITCM in KB, 0 disables"),
    memories("dtcm0_size", 4096, 8, "Size of DTCM in KB, 0 disables"),
    number("master_id", 0, 0, 0xFFFFFFFF, "Master ID presented in bus transactions"),
};
static constexpr ParameterRow quivroRows[] = {flag("CP15SDISABLE", false, "Initialize to disable access to some CP15 registers")};

ModelParts DescribedModel::getParts(const std::string &, std::uint32_t) const
{
    const std::string relative = "QOR_Qualdo";
    ModelPart core = TargetInfoRegistry::findByName(relative)->getParts(relative, 1).front();
    core.component.name = facts.name;
    core.component.description = facts.description;
    std::erase_if(core.parameters, [&](const ParameterRow &row) {
        return std::ranges::any_of(facts.without, [&](std::string_view name) { return name == row.name; });
    });
    for (const ParameterRow &row : facts.more) {
        const auto same = std::ranges::find_if(core.parameters, [&](const ParameterRow &own) { return std::string_view(own.name) == row.name; });
        if (same == core.parameters.end())
            core.parameters.push_back(row);
        else
            *same = row;
    }
    ModelParts parts{std::move(core)};
    for (const auto &[name, component] : facts.units)
        parts.push_back({*component, name, {}});
    return parts;
}

std::unique_ptr<kq::Component> DescribedModel::create(kq::SimulationContext *, const std::string &, kq::ParameterMap &) const
{
    throw std::runtime_error(getBaseName() + " is not supported");
}

std::span<const DescribedModel> getDescribedModels()
{
    static constexpr DescribedModel::Unit unitsOfQuesko[] = {{"icache", &cacheDescription}, {"dcache", &cacheDescription}, {"itcm", &coupledMemoryDescription}, {"dtcm", &coupledMemoryDescription}, {"utlb", &tlbDescription}},
                                          unitsOfQuilby[] = {{"itcm", &coupledMemoryDescription}, {"dtcm", &coupledMemoryDescription}}, unitsOfQuivro[] = {{"cpu0.utlb", &tlbDescription}};
    static const DescribedModel models[] = {
        DescribedModel({"QOR_Quesko", "Tessik JX model", ofQuesko, queskoRows, unitsOfQuesko}),
        DescribedModel({"QOR_Quilby", "Tessik JX model", ofQuilby, quilbyRows, unitsOfQuilby}),
        DescribedModel({"QOR_Quivro", "Umbrel JX model", {}, quivroRows, unitsOfQuivro}),
    };
    return models;
}
