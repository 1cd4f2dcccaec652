#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

// The 32-bit products of Products.inc, a bit for each, for the tables that say which of them have something.
using Products = std::uint64_t;

enum class ProductNumber : unsigned {
#define PRODUCT(id, name) id,
#include "Features/Products.inc"
#undef PRODUCT
    Count
};

namespace product {

enum : Products {
#define PRODUCT(id, name) id = Products{1} << static_cast<unsigned>(ProductNumber::id),
#include "Features/Products.inc"
#undef PRODUCT
};

// Those that one design unites.
constexpr Products dimors = Dimor | Delso | Dovra | Bofra, dabros = DabroMP | DabroUP, bexils = BexilMP | BexilUP,
                   lambros = Lambro | Lefto, lidvos = Lidvo | Lonka, // of the R profile
                   rProfile = lambros | lidvos, withSnoopControl = DabroMP | BexilMP;

constexpr Products upToVersion7 = (Products{1} << static_cast<unsigned>(ProductNumber::Count)) - 1;

}

// None for a name that isn't one of theirs.
Products findProduct(std::string_view name);
const char *nameOf(Products product);

// A table with a row for each of the wanted products says so in a static_assert: a missing row doesn't compile, nor does a second one.
template <class Row, std::size_t size>
consteval bool coversEach(const Row (&rows)[size], Products Row::*product, Products wanted)
{
    Products found = 0;
    for (const Row &row : rows) {
        if (row.*product & (found | ~wanted))
            return false;
        found |= row.*product;
    }
    return found == wanted;
}
