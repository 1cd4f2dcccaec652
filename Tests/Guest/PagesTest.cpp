// Tests who may read, write and execute a page: what the descriptors of both stages, those of tables, and control registers say, for each exception
// level and security state.

#include "Guest/LevelTrial.h"

#include <gtest/gtest.h>

#include <set>
#include <string_view>
#include <vector>

namespace {

// The vectors of EL1 to EL3, from 0x1000 to 0x37FF, lie below code, because endOf takes a PC under
// code for an exception. page and lastTable have 2 MB blocks of their own, so a row can close one
// without the other or the code.
constexpr std::uint64_t vectors = 0x1000, code = 0x10000, firstTable = 0x20000, ofHypervisor = 0x21000, lastTable = 0x400000, page = 0x600000, elsewhere = page + 0x1000;
constexpr std::uint64_t owners = 0x30000, ofEachPage = 0x100000, everybody = ~std::uint64_t{0}; // of granules, on cores with realms
// An entry of 8 bytes covers 64 KB, with 4 bits for each 4 KB: page is in entry 0x60, at 0x100300.
// ofHypervisor shares its entry with firstTable; bits 4 to 7 are its own.
constexpr std::uint64_t ownerOf(std::uint64_t address) { return ofEachPage + (address >> 16) * 8; }
constexpr std::uint64_t size = 0x200000, cached = 0x701, openToAll = 0x8C0, ofBothStages = 0x7FD; // blocks of this size, each at its own address

constexpr std::uint64_t sections = 0x40000, sectionSize = 0x100000, openSection = 2 | bits({3, 10, 11}); // of short descriptors

// prepare writes usual XOR the row's change for name, so a bit in a row flips that bit. A change
// named "-" would reach all entries of that name at once.
struct Place {
    std::string_view name;
    std::uint64_t address, usual;
};
// Stage 1 finds page by entry 3 of the first table, at 0x20018, and entry 0 of the last. Stage 2
// maps 2 MB blocks to themselves. elsewhere has a stage 1 entry of its own, so closing page there
// leaves the other end of a copy open.
const Place descriptors[] = {
    {"S1 page", lastTable, page | cached | bits({1, 6})},
    {"S1 table", firstTable + page / size * 8, lastTable | 3},
    {"-", lastTable + 8, elsewhere | cached | bits({1, 6})},
    {"-", firstTable, cached | openToAll},
    {"S2 page", ofHypervisor + page / size * 8, page | ofBothStages},
    {"S2 table", ofHypervisor + lastTable / size * 8, lastTable | ofBothStages},
    {"-", ofHypervisor, ofBothStages},
    {"section", sections + page / sectionSize * 4, page | openSection},
    {"-", sections, openSection | bits({15})},
    {"owner of all", owners, ofEachPage | 3},
    {"-", ownerOf(0), everybody},
    {"-", ownerOf(code), everybody},
    {"owner of S2", ownerOf(ofHypervisor), everybody},
    {"owner of table", ownerOf(lastTable), everybody},
    {"owner of page", ownerOf(page), everybody},
};

// 64 - 34 leaves 30 bits: bits 21 to 29 index the first table, bits 12 to 20 the last. page gives
// 3 and 0, elsewhere 3 and 1.
constexpr std::uint64_t ofTwoTables = 34 | 1 << 23 | 2ull << 32, ofOneTable = 34 | 2 << 16 | 1 << 23 | 1ull << 31; // in TCR_ELx: addresses of 30 bits begin at level 2
// Bits 14, 26 and 33 of SCTLR_EL1 and SCTLR_EL2, with bit 11 of HCRX_EL2, allow EL0 dc zva, cache
// maintenance and copies. Without them these would trap before they reach the page, and endOf
// would give 'u' or '?'.
const Control controls[] = {
    {"SCR_EL3", {3, 6, 1, 1, 0}, bits({0, 4, 5, 8, 10, 38})},
    {"HCR_EL2", {3, 4, 1, 1, 0}, bits({31})},
    {"HCRX_EL2", {3, 4, 1, 2, 2}, bits({11})},
    {"SCTLR_EL1", {3, 0, 1, 0, 0}, 0x30D00801 | bits({14, 26, 33})},
    {"SCTLR_EL2", {3, 4, 1, 0, 0}, 0x30C50831 | bits({14, 26, 33})},
    {"SCTLR_EL3", {3, 6, 1, 0, 0}, 0x30C50831},
    {"TCR_EL1", {3, 0, 2, 0, 2}, ofTwoTables},
    {"TCR_EL2", {3, 4, 2, 0, 2}, ofOneTable},
    {"TCR_EL3", {3, 6, 2, 0, 2}, ofOneTable},
    {"TTBR0_EL1", {3, 0, 2, 0, 0}, firstTable},
    {"TTBR0_EL2", {3, 4, 2, 0, 0}, firstTable},
    {"TTBR0_EL3", {3, 6, 2, 0, 0}, firstTable},
    {"MAIR_EL1", {3, 0, 10, 2, 0}, 0xFF},
    {"MAIR_EL2", {3, 4, 10, 2, 0}, 0xFF},
    {"MAIR_EL3", {3, 6, 10, 2, 0}, 0xFF},
    {"VTCR_EL2", {3, 4, 2, 1, 2}, 34 | 2 << 16 | 1ull << 31},
    {"VTTBR_EL2", {3, 4, 2, 1, 0}, ofHypervisor},
    {"VSTCR_EL2", {3, 4, 2, 6, 2}, 34},
    {"VSTTBR_EL2", {3, 4, 2, 6, 0}, ofHypervisor},
    {"DACR32_EL2", {3, 4, 3, 0, 0}, 1},
    {"GPTBR_EL3", {3, 6, 2, 1, 4}, owners >> 12},
    {"GPCCR_EL3", {3, 6, 2, 1, 6}, 1 << 16 | 2 << 12}, // 4 KB, outer shareable, 32 bits
    {"VBAR_EL1", {3, 0, 12, 0, 0}, vectors},
    {"VBAR_EL2", {3, 4, 12, 0, 0}, vectors + 0x1000},
    {"VBAR_EL3", {3, 6, 12, 0, 0}, vectors + 0x2000},
};

constexpr auto el0 = LevelStates::el0, el1 = LevelStates::el1, el2 = LevelStates::el2, el3 = LevelStates::el3, user = LevelStates::user, supervisor = LevelStates::supervisor;
// Each change is the difference to the value wanted: ofHost turns ofOneTable into ofTwoTables,
// shortTables leaves 0, and shortBase leads from firstTable to sections. SCR_EL3 usually has bit 0
// set, so secure clears it.
constexpr Change hasStage2{"HCR_EL2", bits({0})}, secure{"SCR_EL3", bits({0})}, secureHypervisor{"SCR_EL3", bits({0, 18})}, realm{"SCR_EL3", bits({62})},
    host{"HCR_EL2", bits({27, 34})}, ofHost{"TCR_EL2", ofOneTable ^ ofTwoTables}, guestHypervisor{"HCR_EL2", bits({42, 43})},
    kernel32{"HCR_EL2", bits({31})}, controls32{"SCTLR_EL1", bits({20})}, tables32{"TCR_EL1", ofTwoTables ^ (2 | 1 << 23 | 1ull << 31)},
    shortControls{"SCTLR_EL1", bits({20, 28, 29})}, shortTables{"TCR_EL1", ofTwoTables}, shortBase{"TTBR0_EL1", firstTable ^ sections};

// Indexes cores and the trials of the test, so all three need the same order.
enum Core { A64, Realms, Kernel32, Sections };
const struct {
    const char *name, *model;
    host::Settings settings;
    std::vector<LevelStates> states;
} cores[] = {
    {"AArch64", "QOR_Sarn-A_MP",
     {{"has_qor_v9-2", "1"}, {"has_qor_v8-8", "1"}, {"max_32bit_el", "0"}, {"mops_cpy_write_abort_before_read", "1"}, {"mops_cpy_pre_size", "100"}},
     {
         {{}, {el0, el1, el2, el3}},
         {{hasStage2}, {el0, el1}},
         {{secure}, {el0, el1}},
         {{secureHypervisor, hasStage2}, {el0, el1, el2}},
         {{host, ofHost}, {el0, el2}},
         {{guestHypervisor}, {el1}},
     }},
    {"AArch64 with realms", "QOR_Sarn-A_MP",
     {{"has_rme", "1"}, {"max_32bit_el", "-1"}, {"has_rndr", "1"}, {"has_v8_7_pmu_extension", "2"}},
     {
         {{}, {el1, el2}},
         {{secure}, {el1}},
         {{realm}, {el0, el1, el2, el3}},
         {{realm, hasStage2}, {el0, el1}},
         {{secureHypervisor, hasStage2}, {el1, el2}},
     }},
    {"AArch32", "QOR_Sarnv8-A_MP", {{"has_qor_v8-8", "1"}, {"has_aarch32_hpd", "1"}}, {{{kernel32, controls32, tables32}, {user, supervisor}}, {{kernel32, controls32, tables32, hasStage2}, {user, supervisor}}}},
    {"AArch32 with short descriptors", "QOR_Sarnv8-A_MP", {}, {{{kernel32, shortControls, shortTables, shortBase}, {user, supervisor}}, {{secure, {"SCR_EL3", bits({10})}, kernel32, shortControls, shortTables, shortBase}, {user, supervisor}}}},
};

// A64 and A32 instructions that use the page. Those with upper-case letters do so without privileges.
const struct {
    // Where the instruction is 0, endOf starts in the page instead of at code. So 'a', which has
    // no a32, would do the same as 'x' at a 32-bit level.
    char name;
    std::uint32_t a64, a32 = 0;
} accesses[] = {
    {'r', 0xF9400120, 0xE5990000}, // ldr x0, [x9]
    {'w', 0xF9000120, 0xE5890000}, // str x0, [x9]
    {'x', 0, 0},                   // a nop in the page itself
    {'R', 0xF8400920, 0xE4B90000}, // ldtr x0, [x9]
    {'W', 0xF8000920, 0xE4A90000}, // sttr x0, [x9]
    {'a', 0xF8210122},             // ldadd x1, x2, [x9]
    {'m', 0xF8001120, 0xE5890001}, // stur x0, [x9, #1]
    {'z', 0xD50B7429},             // dc zva, x9
    {'c', 0xD50B7E29, 0xEE079F3E}, // dc civac, x9
    {'i', 0xD5087629, 0xEE079F36}, // dc ivac, x9
    {'s', 0xD5087809, 0xEE079F18}, // at s1e1r, x9
    {'t', 0xD50C7889, 0xEE079F98}, // at s12e1r, x9
    {'e', 0xD5087849, 0xEE079F58}, // at s1e0r, x9
    {'h', 0xD50C7809},             // at s1e2r, x9
    {'f', 0xD50E7809},             // at s1e3r, x9
    {'C', 0x19092443},             // cpyfprt [x3]!, [x9]!, x2!
    {'D', 0x19031449},             // cpyfpwt [x9]!, [x3]!, x2!
};

// ends has a character for each access, a space between levels, " / " between states, then the
// distinct reasons in ascending order. For "rw" at user and supervisor, "r1 rw :4F" means that EL1
// got a fault for the user's write.
struct Row {
    Core core;
    std::string_view accesses;
    Changes changes;
    const char *name;
    std::string ends;
};
const Row rows[] = {
#include "Guest/Pages.inc"
};

class Trial : LevelTrial {
public:
    explicit Trial(Core kind)
        : LevelTrial(cores[kind].model, cores[kind].settings, controls)
        , states(cores[kind].states)
    {
        allowChangesOf(descriptors);
        // PSTATE is in neither table: endsOf XORs its change into the status for the exception
        // return, so bit 22 flips PAN.
        allowChangeOf("PSTATE");
    }

    std::string endsOf(const Row &row)
    {
        std::string ends;
        std::set<unsigned> reasons;
        for (const LevelStates &state : states) {
            ends += &state == &states.front() ? "" : " / ";
            for (const std::uint32_t &level : state.levels) {
                ends += &level == &state.levels.front() ? "" : " ";
                for (const char access : row.accesses) {
                    // Done again for each access, so that none uses a translation cached for the
                    // one before.
                    prepare(row.changes, state.changes);
                    ends += endOf(access, level ^ static_cast<std::uint32_t>(changeOf("PSTATE", row.changes)), reasons);
                }
            }
        }
        for (const unsigned reason : reasons) {
            char text[8];
            std::snprintf(text, sizeof text, " :%02X", reason);
            ends += text;
        }
        return ends;
    }

private:
    // Puts tables and controls in place, then has the core drop its translations at EL3. The
    // controls come first, since bit 0 of SCR_EL3 takes part in deciding whose entries tlbi alle1
    // drops.
    void prepare(const Changes &ofRow, const Changes &ofState)
    {
        for (const auto &[name, address, usual] : descriptors) {
            // Short descriptors have 4 bytes but 8 are written, which clears the next entry:
            // 0x4001C after that of page at 0x40018. Of two sections in adjacent entries, the
            // higher one would have to be listed last.
            const std::uint64_t value = usual ^ changeOf(name, ofRow);
            machine.write(address, &value, sizeof value);
        }
        setControls(ofRow, ofState);
        constexpr std::uint32_t forget[] = {0xD50C879F, 0xD50C871F, 0xD50E871F, 0xD5033F9F, 0xD5033FDF}; // tlbi alle1, alle2, alle3; dsb; isb
        machine.write(code, forget, sizeof forget);
        core.exceptionReturnTo(code, el3);
        machine.run(std::size(forget));
    }
    char endOf(char access, std::uint32_t status, std::set<unsigned> &reasons)
    {
        // Bit 4 of a saved status selects AArch32.
        const bool is32 = status & 0x10;
        const auto &[name, a64, a32] = rowNamed(accesses, access);
        const std::uint32_t instruction = is32 ? a32 : a64;
        // Two nops fill the page for 'x'. x0 holds the same bytes, ldadd adds the 0 in x1, and
        // copies move the 8 bytes that x2 counts.
        const std::uint64_t start = instruction ? code : page, nop = is32 ? 0xE320F000 : 0xD503201F, contents = nop << 32 | nop;
        machine.write(code, &instruction, sizeof instruction);
        machine.write(page, &contents, sizeof contents);
        core.x[0] = contents;
        core.x[1] = 0;
        core.x[2] = sizeof contents;
        core.x[3] = elsewhere;
        core.x[9] = page;
        core.exceptionReturnTo(start, status);
        machine.run(1);
        // Read before enterHighestLevel, since these three tell where the instruction has ended.
        // Only one instruction runs, so after an exception the PC is still on the vector.
        const std::uint64_t pc = core.getCurrentPC();
        const unsigned handler = core.exceptionLevel;
        const bool isHandler32 = core.isAArch32State();
        enterHighestLevel();
        // The PC is 0x10004 after an instruction at code and 0x600004 after a nop in the page.
        // Address translations report a failure in PAR_EL1, so getting here doesn't yet mean that
        // they succeeded.
        if (pc >= code)
            return std::string_view("stehf").find(access) == std::string_view::npos ? access : translated(access, reasons);
        if (isHandler32)
            return refusalIn32(pc, reasons);
        // Indexed by exception level. The first is empty, as EL0 takes no exceptions.
        constexpr SysRegEncoding syndromes[] = {{}, {3, 0, 5, 2, 0}, {3, 4, 5, 2, 0}, {3, 6, 5, 2, 0}};
        constexpr unsigned ofOwner = 0x1E, firstAbort = 0x20, lastAbort = 0x25;
        const std::uint64_t syndrome = read(syndromes[handler]), reason = syndrome >> 26 & 63;
        if (reason != ofOwner && (reason < firstAbort || reason > lastAbort))
            return reason ? '?' : 'u';
        // The low 8 bits are the fault status, bit 6 for a write and bit 7 for a stage 2 fault
        // during a stage 1 walk. A write that the last table forbids gives 0x0F | 0x40 = 0x4F.
        reasons.insert(reason == ofOwner ? ofOwner : syndrome & 0xFF);
        return static_cast<char>('0' + handler);
    }
    // Bit 8 of a failure moves to bit 7, where a syndrome has it, so the same fault gives the same
    // number: 0x10D becomes 0x86. Bit 11 counts only for 'f', the translation of EL3, where it
    // tells a realm's and Root's addresses from the others.
    char translated(char access, std::set<unsigned> &reasons)
    {
        constexpr std::uint64_t failed = 1, leadsToNonSecure = 1 << 9, leadsToRootOrRealm = 1 << 11;
        const std::uint64_t result = read({3, 0, 7, 4, 0}); // PAR_EL1
        if (result & failed)
            reasons.insert((result >> 1 & 0x3F) | (result >> 8 & 1) << 7);
        if (result & failed)
            return '-';
        if (access == 'f' && result & leadsToRootOrRealm)
            return result & leadsToNonSecure ? 'r' : 'o';
        return result & leadsToNonSecure ? 'n' : access;
    }
    // The vector's offset tells a fetch (0x100C) from a data access (0x1010), and so which status
    // to read; AArch64 sees DFSR as ESR_EL1. Bit 11 marks a write and moves to bit 6: 0xA0F gives
    // 0x4F.
    char refusalIn32(std::uint64_t vector, std::set<unsigned> &reasons)
    {
        constexpr SysRegEncoding dfsr{3, 0, 5, 2, 0}, ifsr{3, 4, 5, 0, 1};
        constexpr std::uint64_t ofFetch = 0xC, ofData = 0x10, offset = 0x1F;
        if ((vector & offset) != ofFetch && (vector & offset) != ofData)
            return 'u';
        const std::uint64_t status = read((vector & offset) == ofFetch ? ifsr : dfsr);
        reasons.insert((status & 0x3F) | (status >> 11 & 1) << 6);
        return '1';
    }

    const std::vector<LevelStates> &states;
};

}

TEST(Pages, AreOpenToWhomTheirTablesSay)
{
    // In the order of Core. One trial serves all rows of its core, as tables, controls and
    // registers are set again for each access.
    Trial trials[] = {Trial(A64), Trial(Realms), Trial(Kernel32), Trial(Sections)};
    for (const Row &row : rows)
        EXPECT_EQ(trials[row.core].endsOf(row), row.ends) << row.name << ", " << cores[row.core].name;
}
