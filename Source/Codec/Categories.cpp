#include "Codec/Categories.h"

#include <cstdio>
#include <string>
#include <vector>

namespace Icodec {

namespace {

constexpr struct {
    const char *gimop;
    std::string_view operationSet;
    std::string_view operations;
} categories[] = {
#define CATEGORY(name, gimop, operationSet, extensionClass, operations) {"gimop_" gimop, operationSet, operations},
#include "Codec/Categories.inc"
#undef CATEGORY
};

std::vector<std::string> split(std::string_view text)
{
    std::vector<std::string> parts;
    while (!text.empty()) {
        const std::size_t bar = text.find('|');
        parts.emplace_back(text.substr(0, bar));
        text.remove_prefix(bar == text.npos ? text.size() : bar + 1);
    }
    return parts;
}

// Hints are numbers of which a few have names.
std::vector<std::string> hintNames()
{
    constexpr struct {
        unsigned number;
        const char *name;
    } named[] = {
        {0, "nop"},        {1, "yield"},     {2, "wfe"},        {3, "wfi"},        {4, "sev"},        {5, "sevl"},
        {7, "xpaclri"},    {8, "pacia1716"}, {10, "pacib1716"}, {12, "autia1716"}, {14, "autib1716"}, {16, "esb"},
        {17, "psb csync"}, {20, "csdb"},     {24, "paciaz"},    {25, "paciasp"},   {26, "pacibz"},    {27, "pacibsp"},
        {28, "autiaz"},    {29, "autiasp"},  {30, "autibz"},    {31, "autibsp"},
    };
    std::vector<std::string> names(256, "???");
    char text[16];
    for (unsigned number = 0; number < 256; number++) {
        if (number >= 128 && number < 240)
            continue;
        std::snprintf(text, sizeof text, number < 128 ? "hint #0x%x" : "dbg #0x%x",
                      number < 128 ? number : number - 240);
        names[number] = text;
    }
    for (const auto &hint : named)
        names[hint.number] = hint.name;
    return names;
}

struct OperationNames {
    std::vector<std::string> names;
    std::string beyond; // for numbers after the last name
};

std::vector<OperationNames> makeOperationNames()
{
    std::vector<OperationNames> result;
    for (const auto &category : categories) {
        const std::string set(category.operationSet);
        result.push_back({split(category.operations), set.empty() ? "???" : "*Illegal*Generic" + set + "Operation"});
    }
    result[Hint].names = hintNames();
    result[Unrecognised].beyond = result[Unrecognised].names[0];
    return result;
}

const std::vector<OperationNames> &operationNames()
{
    static const std::vector<OperationNames> names = makeOperationNames();
    return names;
}

template <std::size_t count> const char *nameOf(const char *const (&names)[count], unsigned number, const char *beyond)
{
    return number < count ? names[number] : beyond;
}

} // namespace

const char *categoryName(unsigned category)
{
    return category < categoryCount ? categories[category].gimop : "*Illegal*GenericMajorOpcode";
}

const char *genericEnumName(unsigned category, unsigned operation)
{
    if (category >= categoryCount)
        return "*Illegal*MajorOpcodeForMinorOpcode";
    const OperationNames &operations = operationNames()[category];
    return (operation < operations.names.size() ? operations.names[operation] : operations.beyond).c_str();
}

int findOperation(Category category, std::string_view name)
{
    const std::vector<std::string> &names = operationNames()[category].names;
    for (std::size_t operation = 0; operation < names.size(); operation++)
        if (names[operation] == name)
            return static_cast<int>(operation);
    return -1;
}

const char *conditionName(unsigned condition)
{
    constexpr const char *names[]
        = {"gice_eq", "gice_ne", "gice_cs", "gice_cc", "gice_mi", "gice_pl", "gice_vs", "gice_vc",         "gice_hi",
           "gice_ls", "gice_ge", "gice_lt", "gice_gt", "gice_le", "gice_al", "gice_nv", "gice_explicit_al"};
    return nameOf(names, condition, "*Illegal*GenericConditionalExecution");
}

const char *shiftKindName(unsigned kind)
{
    constexpr const char *names[]
        = {"gisk_lsl_imm",  "gisk_lsl_reg",  "gisk_lsr_imm",  "gisk_lsr_reg",  "gisk_asr_imm",  "gisk_asr_reg",
           "gisk_ror_imm",  "gisk_ror_reg",  "gisk_rrx_imm",  "gisk_rrx_reg",  "gisk_uxtb_imm", "gisk_uxtb_reg",
           "gisk_uxth_imm", "gisk_uxth_reg", "gisk_uxtw_imm", "gisk_uxtw_reg", "gisk_sxtb_imm", "gisk_sxtb_reg",
           "gisk_sxth_imm", "gisk_sxth_reg", "gisk_sxtw_imm", "gisk_sxtw_reg", "gisk_rol_imm",  "gisk_rol_reg",
           "gisk_uxtx_imm", "gisk_uxtx_reg", "gisk_sxtx_imm", "gisk_sxtx_reg"};
    return nameOf(names, kind, "*Illegal*GenericShiftKind");
}

const char *transferSizeName(unsigned size)
{
    constexpr const char *names[] = {"gits_B", "gits_H", "gits_W", "gits_D", "gits_X"};
    return nameOf(names, size, "*Illegal*GenericTransferSize");
}

const char *loadStoreMultipleModeName(unsigned mode)
{
    constexpr const char *names[]
        = {"gilsm_da", "gilsm_da_w", "gilsm_?02", "gilsm_?03", "gilsm_ia", "gilsm_ia_w", "gilsm_?06", "gilsm_?07",
           "gilsm_db", "gilsm_db_w", "gilsm_?0a", "gilsm_?0b", "gilsm_ib", "gilsm_ib_w", "gilsm_?0e", "gilsm_?0f"};
    return nameOf(names, mode, "*Illegal*GenericLoadStoreMultipleMode");
}

const char *psrMaskName(unsigned mask)
{
    constexpr const char *names[]
        = {"gipsr_none", "gipsr_c",  "gipsr_x",  "gipsr_xc",  "gipsr_s",  "gipsr_sc",  "gipsr_sx",  "gipsr_sxc",
           "gipsr_f",    "gipsr_fc", "gipsr_fx", "gipsr_fxc", "gipsr_fs", "gipsr_fsc", "gipsr_fsx", "gipsr_fsxc"};
    return nameOf(names, mask, "*Illegal*GenericPsrMask");
}

const char *statusRegisterName(unsigned number)
{
    constexpr const char *names[] = {"gisr_cpsr", "gisr_spsr"};
    return nameOf(names, number, "*Illegal*GenericStatusRegister");
}

} // namespace Icodec
