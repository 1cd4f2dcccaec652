#include "Registry/Product.h"

#include "Core/Unpredictable/ArchitecturePolicy.h"
#include "Features/ControlRegisterBits.h"
#include "Features/CoreFeatures.h"
#include "Framework/EnvironmentVariables.h"
#include "Framework/ParameterMap.h"
#include "RAS/ErrorRecordSettings.h"
#include "Registry/ProductRegister.h"
#include "Registry/Products/Row.h"
#include "Registry/RewrittenInstructions.h"
#include "Translator/UnpredictableDecodeModifier.h"

#include <algorithm>
#include <initializer_list>
#include <deque>
#include <map>
#include <memory>
#include <mutex>

using namespace products;
using namespace registerTable;

namespace {

#include "Registry/Products/Registers.inc"
#include "Registry/Products/DebugLayout.inc"
#include "Registry/Products/SharedUnits.inc"
#include "Registry/Products/Common.inc"
// Designs can only refer to those above them.
#include "Registry/Products/Gadrel.inc"
#include "Registry/Products/Folby.inc"
#include "Registry/Products/Furno.inc"
#include "Registry/Products/Gumbra.inc"
#include "Registry/Products/Kelbin.inc"
#include "Registry/Products/Kiplo.inc"
#include "Registry/Products/Kaldo.inc"
#include "Registry/Products/Vindar.inc"
#include "Registry/Products/Jarlo.inc"
#include "Registry/Products/RealTime.inc"
#include "Registry/Products/Pravo32.inc"

}

std::span<const Product *const> getProducts()
{
    static const Product *const all[] = {
        &gadrel, &folby, &gorsk, &kiplo, &hestra, &hodra, &kuvra, &hurlo, &ivrel, &jubra, &halvo, &furno, &fiskel, &dornal, &fenwi, &kelbin, &gilvo, &gelmo,
        &gumbra, &hibbet, &gesmo, &izmo, &k4417, &vindar, &kaldo, &jentik, &jarlo, &korsi, &torvik, &pellin, &lurvo, &lysko, &obrin, &dimor, &delso, &dovra, &bofra,
        &dabroMP, &dabroUP, &bexilMP, &bexilUP, &bluvo, &lambro, EnvironmentVariables::is_env_present("KORVEX_V7_1_ENABLE_WALKCACHES") ? &leftoWithWalkCaches : &lefto,
        &lidvo, &lonka, &qualdo,
    };
    return all;
}

const Product *Product::find(std::string_view name)
{
    const auto found = std::ranges::find(getProducts(), name, &Product::name);
    return found == getProducts().end() ? nullptr : *found;
}

const CpuProfile &profileOf(const Product &product)
{
    static std::recursive_mutex access;
    static std::deque<CpuProfile> profiles; // a deque, since profiles refer to their parents
    static std::map<const Product *, const CpuProfile *> found;
    const std::lock_guard lock(access);
    const CpuProfile *&place = found[&product];
    if (!place) {
        const CpuProfile *parent = product.like ? &profileOf(*product.like) : nullptr;
        for (const auto &rows : product.parameters)
            parent = &profiles.emplace_back("", parent, rows);
        CpuProfile &own = profiles.emplace_back(product.name ? product.name : "", parent, std::span<const ParameterOverride>(), product.ports);
        own.isOfSingleCore = product.get(&Product::isSingleCore);
        place = &own;
    }
    return *place;
}

void chooseForProduct(const Product &product, ArchitectureChoices &choices)
{
    for (const auto &table : product.getAll(&Product::decoding))
        choices.decodeChoices.insert(choices.decodeChoices.end(), table.begin(), table.end());
    product.run(&Product::choose, choices);
}
