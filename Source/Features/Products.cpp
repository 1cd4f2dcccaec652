#include "Features/Products.h"

#include <algorithm>
#include <bit>
#include <iterator>

static constexpr std::string_view names[] = {
#define PRODUCT(id, name) name,
#include "Features/Products.inc"
#undef PRODUCT
};

Products findProduct(std::string_view name)
{
    const auto found = std::ranges::find(names, name);
    return found == std::end(names) ? 0 : Products{1} << (found - names);
}

const char *nameOf(Products product)
{
    return names[std::countr_zero(product)].data();
}
