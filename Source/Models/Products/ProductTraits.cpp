#include "Models/Products/ProductTraits.h"

#include <algorithm>
#include <iterator>

using namespace product;

static constexpr ProductTraits products[] = {
    {"QOR_Pravo-Gadrel", Gadrel, 0x73},
    {"QOR_Pravo-Gorsk", Gorsk, 0x73},
    {"QOR_Pravo-Folby", Folby, 0x73, true},
    {"QOR_Pravo-Fiskel", Fiskel, 0x73, true},
    {"QOR_Pravo-Fenwi", Fenwi, 0x73, true},
    {"QOR_Dornal", Dornal, 0x73, true},
    {"QOR_Pravo-Gumbra", Gumbra, 0x73},
    {"QOR_Pravo-Halvo", Halvo, 0x1CB3, false, true},
    {"QOR_Pravo-Furno", Furno, 0x1CA3, true},
    {"QOR_Kavlo-Kiplo", Kiplo, 0x1CB3},
    {"QOR_Pravo-Hestra", Hestra, 0x1CB3},
    {"QOR_Pravo-Hibbet", Hibbet, 0x1CB3},
    {"QOR_Pravo-Hodra", Hodra, 0x1CB3},
    {"QOR_Pravo-Hurlo", Hurlo, 0x40001CA3},
    {"QOR_Pravo-Ivrel", Ivrel, 0x40001CE3},
    {"QOR_Pravo-Izmo", Izmo, 0x40001CA3},
    {"QOR_Pravo-Jubra", Jubra, 0x40001CA3},
    {"QOR_Gesmo", Gesmo, 0x40001CA3},
    {"QOR_Kavlo-Kuvra", Kuvra, 0x40001CA3},
    {"QOR_Kavlo-Kelbin", Kelbin, 0x1CA3, true},
    {"QOR_Pravo-Gelmo", Gelmo, 0x1CA3, true},
    {"QOR_Pravo-Gilvo", Gilvo, 0x1CA3, true},
    {"QOR_Pravo-Kaldo", Kaldo, 0x1D83},
    {"QOR_Pravo-Jentik", Jentik, 0x1D83},
    {"QOR_Kavlo-Korsi", Korsi, 0x1D83},
    {"QOR_Vindar", Vindar, 0x1983, false, true},
    {"QOR_Torvik", Torvik, 0x1F83, false, true},
    {"QOR_Pellin", Pellin, 0x1F83, false, true},
    {"QOR_Pravo-Jarlo", Jarlo, 0x1883},
};

const ProductTraits *findProductTraits(std::string_view name)
{
    const auto found = std::ranges::find(products, name, &ProductTraits::name);
    return found == std::end(products) ? nullptr : found;
}
