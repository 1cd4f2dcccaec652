#pragma once

#include <cstddef>
#include <cstdint>

// A set of 32-bit products, a bit for each, for tables that say which products have something
using Products = std::uint32_t;

namespace product {

enum : Products {
    Dimor = 1 << 0, Delso = 1 << 1, Dovra = 1 << 2, Bofra = 1 << 3, DabroMP = 1 << 4, DabroUP = 1 << 5, BexilMP = 1 << 6, BexilUP = 1 << 7,
    Bluvo = 1 << 8, Lambro = 1 << 9, Lefto = 1 << 10, Lidvo = 1 << 11, Lonka = 1 << 12, Qualdo = 1 << 13,
};

// Products with a common design.
constexpr Products dimors = Dimor | Delso | Dovra | Bofra, dabros = DabroMP | DabroUP, bexils = BexilMP | BexilUP,
                   lambros = Lambro | Lefto, lidvos = Lidvo | Lonka, // of the R profile
                   rProfile = lambros | lidvos, withSnoopControl = DabroMP | BexilMP;

constexpr Products upToVersion7 = 2 * Qualdo - 1;

}

// Whether a table has exactly one row for each of the wanted products. A static_assert after each table checks this.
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
