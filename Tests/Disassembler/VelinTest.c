/* Uses the disassembler as a C program outside the library does. */
#include "Disassembler/velin.h"

#include <stdio.h>
#include <string.h>

static int failures;

static void expectText(const char *rule, const char *expected, const char *actual)
{
    if (strcmp(expected, actual) != 0) {
        printf("%s: expected \"%s\", got \"%s\"\n", rule, expected, actual);
        failures++;
    }
}

static void expectNumber(const char *rule, long long expected, long long actual)
{
    if (expected != actual) {
        printf("%s: expected %lld, got %lld\n", rule, expected, actual);
        failures++;
    }
}

enum { A32 = 0, A64 = 1, T32 = 2, KESTRIX = 3 };
static const uint64_t UNKNOWN = 2;

/* Decodes and commits the predication state; 16-bit instructions are given as halfwords. */
static uint32_t disassemble(velin_handle *handle, int set, uint64_t address, uint32_t word, char *text, uint64_t size)
{
    uint32_t ok = 2;
    if (set == A32 || set == A64) {
        velin_disass_32(handle, set, address, word, &ok, text, size, NULL);
    } else {
        const int wide = word >> 16 != 0;
        velin_disass_kesto(handle, set == KESTRIX ? 2 : 0, address, wide ? word >> 16 : word, word, NULL, NULL, &ok, text, size, NULL);
    }
    velin_predicate_advance(handle);
    return ok;
}

static const struct { const char *rule; int variant, set; uint64_t address; uint32_t word; const char *text; } lines[] = {
    {"small numbers are decimal", 0, A32, 2, 0xe2810004, "ADD      r0,r1,#4"},
    {"rotated constants are expanded", 0, A32, 2, 0xe3a00c01, "MOV      r0,#0x100"},
    {"an unusual rotation is spelled out", 0, A32, 2, 0xe3a01104, "MOV      r1,#4,#2"},
    {"a branch from nowhere is relative", 0, A32, 2, 0x0a000010, "BEQ      {pc}+0x48"},
    {"a branch target is absolute", 0, A32, 0x8000, 0x0a000010, "BEQ      0x8048"},
    {"addresses wrap at 32 bits", 0, A32, 0, 0xeafffffd, "B        0xfffffffc"},
    {"three neighbours are a range", 0, A32, 2, 0xe92d4ff0, "PUSH     {r4-r11,lr}"},
    {"two neighbours are none", 0, A32, 2, 0xe8bd8030, "POP      {r4,r5,pc}"},
    {"written-back bases", 0, A32, 2, 0xe8a10003, "STM      r1!,{r0,r1}"},
    {"... of structures", 0, A32, 2, 0xf420078d, "VLD1.32  {d0},[r0]!"},
    {"... by a register", 0, A32, 2, 0xf4200a8e, "VLD1.32  {d0-d1},[r0],lr"},
    {"an ADD to the PC forms an address", 0, A32, 0x1000, 0xe28f0004, "ADR      r0,0x100c"},
    {"double registers put their extra bit on top", 0, A32, 2, 0xee71ab82, "VADD.F64 d26,d17,d2"},
    {"single registers put it below", 0, A32, 2, 0xee70aa81, "VADD.F32 s21,s1,s2"},
    {"A32 vector words", 0, A32, 2, 0xf2000d40, "VADD.F32 q0,q0,q0"},
    {"NV is no condition", 0, A32, 2, 0xf0810004, "DCI      0xf0810004"},
    {"no A64 in a handle for 32 bits", 0, A64, 2, 0xd503201f, "DCI      0xd503201f"},
    {"pairs of registers start at an even one", 2, A64, 2, 0x08207c82, "CASP     w0,w1,w2,w3,[x4]"},
    {"... or aren't pairs", 2, A64, 2, 0x08217c82, "DCI      0x08217c82"},
    {"masks rotate within 32 bits", 2, A64, 2, 0x123929e1, "AND      w1,w15,#0x3ff80"},
    {"a branch to itself", 0, T32, 2, 0xe7fe, "B        {pc}"},
    {"flags are set outside IT blocks", 0, T32, 2, 0x1840, "ADDS     r0,r0,r1"},
    {"sp has a form of its own", 0, T32, 2, 0x4468, "ADD      r0,sp,r0"},
    {"a literal's base is aligned", 0, T32, 0x1002, 0x4801, "LDR      r0,0x1008"},
    {"T32 branch offsets fold their upper bits", 0, T32, 0x1000, 0xf7fffffe, "BL       0x1000"},
    {"T32 constants repeat a byte", 0, T32, 2, 0xf04f30ff, "MOV.W    r0,#0xffffffff"},
    {"T32 vector words", 0, T32, 2, 0xef000d40, "VADD.F32 q0,q0,q0"},
    {"undecodable halfwords show four digits", 0, T32, 2, 0xb100 | 0x0600, "DCI.N    0xb700"},
    {"Kestrix replaces halfwords", 0, KESTRIX, 2, 0xca48, "CHKA     r0,r9"},
    {"... and no others", 0, KESTRIX, 2, 0x1840, "ADDS     r0,r0,r1"},
    {"M profile registers", 1, T32, 2, 0xf3ef8009, "MRS      r0,PSP"},
    {"no A32 in a handle for the M profile", 1, A32, 2, 0xe2810004, "DCI      0xe2810004"},
    {"register 31 is the stack pointer", 2, A64, 2, 0x910043ff, "ADD      sp,sp,#0x10"},
    {"... or zero", 2, A64, 2, 0xcb0103e0, "NEG      x0,x1"},
    {"bit masks", 2, A64, 2, 0x9200f000, "AND      x0,x0,#0x5555555555555555"},
    {"conditions after a dot", 2, A64, 0x1000, 0x54000061, "B.NE     0x100c"},
    {"pages", 2, A64, 0x12345678, 0xb0000000, "ADRP     x0,0x12346000"},
    {"floating constants show their point", 2, A64, 2, 0x1e6e1000, "FMOV     d0,#1.0"},
    {"vectors", 2, A64, 2, 0x4ea28420, "ADD      v0.4S,v1.4S,v2.4S"},
    {"no T32 in a handle for A64", 2, T32, 2, 0x1840, "DCI.N    0x1840"},
};

static void testLines(void)
{
    for (size_t index = 0; index < sizeof lines / sizeof lines[0]; index++) {
        velin_handle *handle = velin_new(lines[index].variant);
        char text[100];
        const uint32_t ok = disassemble(handle, lines[index].set, lines[index].address, lines[index].word, text, sizeof text);
        expectText(lines[index].rule, lines[index].text, text);
        expectNumber(lines[index].rule, strncmp(lines[index].text, "DCI", 3) != 0, ok);
        velin_free(handle);
    }
}

static void testOptions(void)
{
    velin_handle *handle = velin_new(0);
    char text[100];
    velin_config_capital_ids(handle, 0);
    velin_config_space_after_comma(handle, 1);
    velin_config_align_width(handle, 6);
    disassemble(handle, A32, UNKNOWN, 0xe0810182, text, sizeof text);
    expectText("options", "add   r0, r1, r2, lsl #3", text);
    velin_free(handle);
    expectNumber("unknown variant", 1, velin_new(5) == NULL);
}

static void testBuffers(void)
{
    velin_handle *handle = velin_new(0);
    char text[8] = "-------";
    expectNumber("length of a cut text", 17, velin_disass_32(handle, 0, UNKNOWN, 0xe2810004, NULL, text, 5, NULL));
    expectText("cut text", "ADD ", text);
    expectNumber("nothing behind the end", '-', text[5]);
    expectNumber("room for the end only", 17, velin_disass_32(handle, 0, UNKNOWN, 0xe2810004, NULL, text, 1, NULL));
    expectText("room for the end only", "", text);
    expectNumber("no buffer", 17, velin_disass_32(handle, 0, UNKNOWN, 0xe2810004, NULL, NULL, 0, NULL));
    velin_free(handle);
}

/* Each instruction is decoded once and committed; predication lasts as long as the block says. */
static void testPredication(void)
{
    static const struct { int variant; uint32_t words[8]; const char *texts[8]; } blocks[] = {
        {0, {0xbf0c, 0x1840, 0xbf00, 0x1840}, {"ITE      EQ", "ADDEQ    r0,r0,r1", "NOPNE", "ADDS     r0,r0,r1"}},
        {0, {0xbf1a, 0x1840, 0xeb010002, 0x1840}, {"ITTE     NE", "ADDNE    r0,r0,r1", "ADDNE.W  r0,r1,r2", "ADDEQ    r0,r0,r1"}},
        {1, {0xfe710f4d, 0xef020d44, 0xef020d44}, {"VPST", "VADDT.F32 q0,q1,q2", "VADD.F32 q0,q1,q2"}},
        {1, {0xfe718f4d, 0xef020d44, 0xef020d44, 0xef020d44}, {"VPSTE", "VADDT.F32 q0,q1,q2", "VADDE.F32 q0,q1,q2", "VADD.F32 q0,q1,q2"}},
    };
    for (size_t block = 0; block < sizeof blocks / sizeof blocks[0]; block++) {
        velin_handle *handle = velin_new(blocks[block].variant);
        for (int index = 0; blocks[block].words[index]; index++) {
            char text[100];
            disassemble(handle, T32, UNKNOWN, blocks[block].words[index], text, sizeof text);
            expectText("block", blocks[block].texts[index], text);
        }
        velin_free(handle);
    }

    velin_handle *handle = velin_new(0);
    char text[100];
    uint8_t state = 0x08;
    velin_disass_kesto(handle, 0, UNKNOWN, 0x1840, 0, &state, NULL, NULL, text, sizeof text, NULL);
    expectText("the caller's IT state counts", "ADDEQ    r0,r0,r1", text);
    expectNumber("the caller's IT state moves on", 0, state);
    velin_predicate_set_it(handle, 0x18);
    velin_disass_kesto(handle, 0, UNKNOWN, 0x1840, 0, NULL, NULL, NULL, text, sizeof text, NULL);
    expectNumber("nothing moves before the advance", 0x18, velin_predicate_get_it(handle));
    velin_predicate_advance(handle);
    expectNumber("the advance ends the block", 0, velin_predicate_get_it(handle));
    velin_free(handle);
}

static void testCoprocessors(void)
{
    velin_handle *handle = velin_new(1), *other = velin_new(0);
    char text[100];
    disassemble(handle, T32, UNKNOWN, 0xee071110, text, sizeof text);
    expectText("generic coprocessor", "MCR      p1,#0,r1,c7,c0,#0", text);
    expectNumber("one custom datapath", 1, velin_set_coproc_config(handle, 0x100));
    expectNumber("no third kind", 0, velin_set_coproc_config(handle, 0x200));
    expectNumber("refused settings change nothing", 0x100, velin_get_coproc_config(handle));
    disassemble(handle, T32, UNKNOWN, 0xee071110, text, sizeof text);
    expectText("custom datapath", "CX1      p1,r1,#0x390", text);
    expectNumber("only the M profile has them", 0, velin_set_coproc_config(other, 0));
    velin_free(handle);
    velin_free(other);
}

static const char *nameCode(const velin_lookup_query *query, int64_t displacement)
{
    *(int64_t *)query->context = displacement;
    return "main";
}

static int acceptNothing(const velin_lookup_query *query, uint32_t variant)
{
    (void)query;
    return variant != 0;
}

static void testCallbacks(void)
{
    velin_handle *handle = velin_new(0);
    int64_t displacement = 0;
    velin_callbacks callbacks = {&displacement, nameCode, NULL, NULL, NULL};
    char text[100];
    velin_disass_32(handle, 0, 0x8000, 0xeb000010, NULL, text, sizeof text, &callbacks);
    expectText("a name for a target", "BL       main", text);
    expectNumber("displacement of the target", 0x48, displacement);
    callbacks.accept = acceptNothing;
    uint32_t ok = 1;
    velin_disass_32(handle, 0, 0x8000, 0xeb000010, &ok, text, sizeof text, &callbacks);
    expectText("a veto", "DCI      0xeb000010", text);
    expectNumber("a veto", 0, ok);
    velin_free(handle);
}

/* A clone outlives its source, and a copy lets go of what it had. */
static void testSharing(void)
{
    velin_handle *source = velin_new(2), *copy = velin_new(0);
    velin_config_capital_ids(source, 0);
    velin_handle *clone = velin_clone(source);
    velin_copy(copy, source);
    velin_free(source);
    char text[100];
    disassemble(clone, A64, UNKNOWN, 0xd503201f, text, sizeof text);
    expectText("clone", "nop", text);
    velin_free(clone);
    disassemble(copy, A64, UNKNOWN, 0xd503201f, text, sizeof text);
    expectText("copy", "nop", text);
    expectNumber("variant of the copy", 2, velin_get_arch(copy));
    velin_free(copy);
}

static void testDoubles(void)
{
    static const struct { double value; const char *text; } cases[] = {{1, "1.0"}, {0.5, "0.5"}, {1e20, "1.0e+20"}, {-31, "-31.0"}};
    for (size_t index = 0; index < sizeof cases / sizeof cases[0]; index++) {
        char text[20];
        const uint32_t length = velin_internal_print_double(text, sizeof text - 2, cases[index].value);
        expectText("double", cases[index].text, text);
        expectNumber("length of a double", strlen(cases[index].text), length);
    }
}

/* No word may upset the disassembler, and what it says is never cut at a sensible size. */
static void testRandomWords(void)
{
    static const struct { int variant, set; } sets[] = {{0, A32}, {0, T32}, {0, KESTRIX}, {1, T32}, {2, A64}};
    uint64_t random = 1;
    for (size_t set = 0; set < sizeof sets / sizeof sets[0]; set++) {
        velin_handle *handle = velin_new(sets[set].variant);
        for (int count = 0; count < 300000; count++) {
            random = random * 6364136223846793005u + 1442695040888963407u;
            char text[100];
            disassemble(handle, sets[set].set, 0x8000, random >> 32, text, sizeof text);
            if (strlen(text) > 90 || text[0] < 'A' || text[0] > 'Z') {
                expectText("random word", "a sensible line", text);
                break;
            }
        }
        velin_free(handle);
    }
}

int main(void)
{
    testLines();
    testOptions();
    testBuffers();
    testPredication();
    testCoprocessors();
    testCallbacks();
    testSharing();
    testDoubles();
    testRandomWords();
    return failures != 0;
}
