#pragma once

#include <cstdint>
#include <string_view>

namespace Icodec {

// The kinds of instructions; see Categories.inc.
enum Category : std::uint8_t {
#define CATEGORY(name, gimop, operationSet, operations) name,
#include "Codec/Categories.inc"
#undef CATEGORY
    categoryCount
};

// The returned texts stay valid until the program ends. For numbers without a name, the text says so.
const char *categoryName(unsigned category); // the name of its major opcode, such as "gimop_dp_imm"
const char *genericEnumName(unsigned category, unsigned operation); // the mnemonic, in lower case

// The number of the operation with this name; -1 if there is none.
int findOperation(Category category, std::string_view name);

} // namespace Icodec
