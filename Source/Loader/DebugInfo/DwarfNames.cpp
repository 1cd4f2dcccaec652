#include "Loader/DebugInfo/DwarfNames.h"

#include <cstdio>
#include <span>

namespace {

constexpr const char *tags[] = {
    nullptr, "array_type", "class_type", "entry_point", "enumeration_type", "formal_parameter", nullptr, nullptr,
    "imported_declaration", nullptr, "label", "lexical_block", nullptr, "member", nullptr, "pointer_type",
    "reference_type", "compile_unit", "string_type", "structure_type", nullptr, "subroutine_type", "typedef",
    "union_type", "unspecified_parameters", "variant", "common_block", "common_inclusion", "inheritance",
    "inlined_subroutine", "module", "ptr_to_member_type", "set_type", "subrange_type", "with_stmt",
    "access_declaration", "base_type", "catch_block", "const_type", "constant", "enumerator", "file_type", "friend",
    "namelist", "namelist_item", "packed_type", "subprogram", "template_type_param", "template_value_param",
    "thrown_type", "try_block", "variant_part", "variable", "volatile_type", "dwarf_procedure", "restrict_type",
    "interface_type", "namespace", "imported_module", "unspecified_type", "partial_unit", "imported_unit",
    "mutable_type", "condition", "shared_type", "type_unit", "rvalue_reference_type", "template_alias",
};

constexpr const char *attributes[] = {
    nullptr, "sibling", "location", "name", nullptr, nullptr, nullptr, nullptr, nullptr, "ordering", nullptr,
    "byte_size", "bit_offset", "bit_size", nullptr, nullptr, "stmt_list", "low_pc", "high_pc", "language", nullptr,
    "discr", "discr_value", "visibility", "import", "string_length", "common_reference", "comp_dir", "const_value",
    "containing_type", "default_value", nullptr, "inline", "is_optional", "lower_bound", nullptr, nullptr, "producer",
    nullptr, "prototyped", nullptr, nullptr, "return_addr", nullptr, "start_scope", nullptr, "stride_size",
    "upper_bound", nullptr, "abstract_origin", "accessibility", "address_class", "artificial", "base_types",
    "calling_convention", "count", "data_member_location", "decl_column", "decl_file", "decl_line", "declaration",
    "discr_list", "encoding", "external", "frame_base", "friend", "identifier_case", "macro_info", "namelist_item",
    "priority", "segment", "specification", "static_link", "type", "use_location", "variable_parameter", "virtuality",
    "vtable_elem_location", "allocated", "associated", "data_location", "stride", "entry_pc", "use_UTF8", "extension",
    "ranges", "trampoline", "call_column", "call_file", "call_line", "description", "binary_scale", "decimal_scale",
    "small", "decimal_sign", "digit_count", "picture_string", "mutable", "threads_scaled", "explicit",
    "object_pointer", "endianity", "elemental", "pure", "recursive", "signature", "main_subprogram", "dat_bit_offset",
    "const_expr", "enum_class", "linkage_name",
};

constexpr const char *forms[] = {
    nullptr, "addr", nullptr, "block2", "block4", "data2", "data4", "data8", "string", "block", "block1", "data1",
    "flag", "sdata", "strp", "udata", "ref_addr", "ref1", "ref2", "ref4", "ref8", "ref_udata", "indirect",
    "sec_offset", "exprloc", "flag_present", nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, "ref_sig8",
};

// Codes in the range for users are shown as distances from its start.
std::string nameOf(const char *vocabulary, std::span<const char *const> names, std::uint32_t code,
                   std::uint32_t firstOfUser, std::uint32_t lastOfUser)
{
    if (code < names.size() && names[code])
        return std::string(vocabulary) + "_" + names[code];
    const bool isOfUser = code >= firstOfUser && code <= lastOfUser;
    char text[48];
    std::snprintf(text, sizeof text, isOfUser ? "%s_lo_user + 0x%04X" : "%s_\?\?\? (0x%04X)", vocabulary,
                  isOfUser ? code - firstOfUser : code);
    return text;
}

} // namespace

std::string DwarfTagName(std::uint32_t code)
{
    return nameOf("DW_TAG", tags, code, 0x4080, 0xffff);
}

std::string DwarfAttributeName(std::uint32_t code)
{
    return code == 0x2007 ? "DW_AT_MIPS_linkage_name" : nameOf("DW_AT", attributes, code, 0x2000, 0x3fff);
}

std::string DwarfFormName(std::uint32_t code)
{
    return nameOf("DW_FORM", forms, code, 1, 0);
}
