#pragma once

#include <cstdint>
#include <string_view>

namespace Icodec {

// What kind of instruction a record holds; see Categories.inc.
enum Category : std::uint8_t {
#define CATEGORY(name, gimop, operationSet, extensionClass, operations) name,
#include "Codec/Categories.inc"
#undef CATEGORY
    categoryCount
};

// Texts are constant and outlive everything. Numbers without a name get a text that says so.
const char *categoryName(unsigned category); // "gimop_dp_imm"
const char *genericEnumName(unsigned category, unsigned operation); // the mnemonic, in lower case

// The number of the operation that has this name, -1 without one.
int findOperation(Category category, std::string_view name);

} // namespace Icodec
