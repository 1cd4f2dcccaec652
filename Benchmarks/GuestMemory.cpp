// What guests do to memory besides plain loads and stores, in nanoseconds each.

#include "Core/Component/Core.h"
#include "Core/State/CoreState.h"
#include "Guest/AArch32Kernel.h"
#include "Guest/InterruptedProgram.h"

#include <benchmark/benchmark.h>

#include <functional>

namespace {

// toDevice() puts "data" into a level 2 block descriptor, so it has to stay a multiple of 2 MB;
// 0x400000 is the second such multiple.
constexpr std::uint64_t data = 0x400000, page = 0x1000;
constexpr unsigned atOnce = 8; // operations between two branches
constexpr std::uint32_t zeroBlock = 0xD50B7420, cleanToUnification = 0xD50B7B20, cleanAndInvalidate = 0xD50B7E20, invalidateCode = 0xD50B7520;
constexpr std::uint32_t loadX2 = 0xF9400002, storeX2 = 0xF9000002, storeTag = 0xD9200800, loadTag = 0xD9600000;
constexpr std::uint32_t addX2 = 0xF8220003; // ldadd x2, x3, [x0]; repeated() makes that [x1], as in all of these

// One measured loop. "prepare" writes the guest's code before the loop, "repeat" the loop's body, which may use X0 to X9.
struct Loop {
    // The code of "prepare" runs once. That of "repeat" is closed by an addition to X21 and a
    // branch to its start, so a body must leave X21 alone: it counts the turns.
    std::function<void(GuestProgram &)> prepare, repeat;
    // How many operations one turn stands for. It has to agree with what "repeat" emits, because
    // the time is divided by turns times operations. It is 1 where the whole turn is the unit, as
    // in pageClearing.
    unsigned operations = atOnce;
};

// Repeats an instruction. It is given with register 0 for its address, and executed with X1 in that place. With a step, the address grows by it
// from one instruction to the next.
Loop repeated(std::uint32_t instruction, std::uint64_t address = data, unsigned step = 0)
{
    // Both lambdas capture by value, since they outlive the call of repeated().
    return {[=](GuestProgram &program) { program.mov(1, address); },
            [=](GuestProgram &program) {
                for (unsigned i = 0; i < atOnce; ++i) {
                    // Instructions for system registers and caches (top byte 0xD5) hold their
                    // address register in bits 0 to 4, loads and stores in bits 5 to 9. Thus
                    // 0xD50B7420 becomes 0xD50B7421 (dc zva, x1), and 0xF9400002 becomes
                    // 0xF9400022 (ldr x2, [x1]).
                    program.word(instruction | ((instruction >> 24) != 0xD5 ? 1 << 5 : 1));
                    if (step)
                        program.addConstant(1, 1, step);
                }
                // Without this, the address would grow from turn to turn. With a step of 64, each
                // turn covers the same eight places, from "address" to "address" + 448.
                if (step)
                    program.mov(1, address);
            }};
}

// Maps neighbouring virtual pages to physical pages that aren't neighbours, as applications have them.
constexpr std::uint64_t scattered = TranslatedProgram::gigabyte;
void mapScattered(GuestProgram &program)
{
    // The 3 in "leaf" marks a valid descriptor of a page at level 3.
    constexpr std::uint64_t level3 = 0x12000, leaf = 3 | TranslatedProgram::accessed | TranslatedProgram::innerShareable;
    program.data(TranslatedProgram::level2, level3 | TranslatedProgram::table);
    // Only 64 pages are mapped. Page i lies at data + 2 * i pages: virtual page 1 at 0x402000,
    // page 2 at 0x404000. An access that crosses a page boundary therefore continues at a physical
    // address that isn't the next one.
    for (unsigned i = 0; i < 64; ++i)
        program.data(level3 + 8 * i, (data + 2 * i * page) | leaf);
}
Loop inScattered(Loop loop)
{
    // The old function is copied into the new one before the assignment replaces it. The tables
    // come first, because the wrapped code may already rely on the addresses.
    loop.prepare = [prepare = loop.prepare](GuestProgram &program) {
        mapScattered(program);
        prepare(program);
    };
    return loop;
}

const Loop pageClearing{[](GuestProgram &) {},
                        [](GuestProgram &program) {
                            // 64 blocks of 64 bytes make up the page. This fits only a core whose
                            // "dc zva" clears 64 bytes, which withUsualBlocks sets.
                            constexpr unsigned blocks = 64;
                            program.mov(1, data);
                            program.mov(2, blocks);
                            program.word(zeroBlock | 1);
                            program.addConstant(1, 1, page / blocks);
                            program.word(0xD1000442); // sub x2, x2, #1
                            // The branch has a fixed distance of three instructions, back to "dc
                            // zva". It is right only while addConstant() emits a single
                            // instruction for this step.
                            program.word(0xB5FFFFA2); // cbnz x2, start
                        },
                        1};
const Loop unalignedCopy{mapScattered,
                         [](GuestProgram &program) {
                             program.mov(1, scattered + 1);
                             // Source and destination have different offsets, 1 and 3, so neither
                             // is aligned and they can't be aligned together. The 128 steps of 32
                             // bytes end one byte, and three bytes, past the end of a page, so the
                             // pages behind them must be mapped too.
                             program.mov(2, scattered + 4 * page + 3);
                             program.mov(3, page / 32);
                             program.word(0xACC11420); // ldp q0, q5, [x1], #32
                             program.word(0xAC811440); // stp q0, q5, [x2], #32
                             program.word(0xD1000463); // sub x3, x3, #1
                             program.word(0xB5FFFFA3); // cbnz x3
                         },
                         1};
const Loop afterInvalidation{mapScattered,
                             [](GuestProgram &program) {
                                 // Register 31 is XZR, as this instruction takes no operand. Every
                                 // turn drops the translations, and DSB waits until that is
                                 // complete; the eight loads from eight pages then need new ones.
                                 // The time for the invalidation is spread over these eight loads.
                                 program.msr(tlbiVmalle1, 31);
                                 program.dsb();
                                 program.mov(1, scattered);
                                 for (unsigned i = 0; i < atOnce; ++i) {
                                     program.load(2, 1);
                                     program.word(0x91400421); // add x1, x1, #4096
                                 }
                             }};
const Loop tableBase{[](GuestProgram &program) {
                         program.mov(1, TranslatedProgram::level1);
                         program.mov(2, 0x14000);
                         // The second table holds one entry, for the first gigabyte. The running
                         // code has to be mapped under both tables, or the fetch after a switch
                         // would fail.
                         program.data(0x14000, TranslatedProgram::memory);
                     },
                     [](GuestProgram &program) {
                         // X1 and X2 alternate. As the count is even, a turn ends with X2 and the
                         // next begins with X1, so that each write really changes the base.
                         for (unsigned i = 0; i < atOnce; ++i)
                             program.msr(ttbr0EL1, 1 + i % 2);
                     }};
// The guest changes one of the 64 functions on a page, and then calls them all.
const Loop changedWord{[](GuestProgram &program) {
                           constexpr std::uint64_t functions = data;
                           for (std::uint64_t place = functions; place < functions + page; place += 64) {
                               // The guest is little-endian: the lower half, the addition, comes
                               // first, and the return follows at place + 4. With steps of 64
                               // bytes, the page holds 64 such functions.
                               program.data(place, 0xD65F03C0'91000400); // add x0, x0, #1; ret
                           }
                           program.mov(3, 0x91000400);
                           // The last of the functions, at 0x400FC0, is the one that changes.
                           program.mov(4, functions + 63 * 64);
                       },
                       [](GuestProgram &program) {
                           // Bit 11 belongs to the immediate operand, so the instruction
                           // alternates between "add x0, x0, #1" and "add x0, x0, #3". Every store
                           // thus writes a word that differs from the one in memory.
                           program.word(0x52150063); // eor w3, w3, #0x800
                           program.store32(3, 4);
                           // The architecture demands this order: clean the data to where
                           // instruction fetches see it, wait, invalidate the cached instructions,
                           // wait, and discard what is already fetched. Otherwise the core might
                           // still execute the old word.
                           program.word(cleanToUnification | 4);
                           program.dsb();
                           program.word(invalidateCode | 4);
                           program.dsb();
                           program.isb();
                           program.mov(1, data);
                           program.mov(2, 64);
                           program.word(0xD63F0020); // blr x1
                           program.addConstant(1, 1, 64);
                           program.word(0xD1000442); // sub x2, x2, #1
                           program.word(0xB5FFFFA2); // cbnz x2
                       },
                       1};
// A function begins right behind a word that changes before each call.
const Loop changedDataBeforeCode{[](GuestProgram &program) {
                                     // 56 doublewords, that is 112 additions, between the changing
                                     // word and the return at data + 512.
                                     for (std::uint64_t place = data + 64; place < data + 512; place += 8)
                                         program.data(place, 0x91000400'91000400); // add x0, x0, #1
                                     program.data(data + 512, 0xD65F03C0); // ret
                                     // The store of eight bytes at data + 56 ends exactly where
                                     // the function begins, at data + 64. It touches no byte of
                                     // the function, so no cache maintenance is needed.
                                     program.mov(3, data + 56);
                                     program.mov(4, data + 64);
                                 },
                                 [](GuestProgram &program) {
                                     // X21 is the counter of turns, which makes the stored value a
                                     // new one in each turn.
                                     program.store(21, 3);
                                     program.isb();
                                     program.word(0xD63F0080); // blr x4
                                 },
                                 1};
// Accesses all over 64 MB of pages
Loop inHeap(std::uint32_t instruction)
{
    return {[](GuestProgram &program) {
                // 16,384 pages need 32 tables of 512 entries. These lie one behind the other from
                // 0x200000, so that a single index runs through all of them.
                constexpr std::uint64_t pages = 1 << 14, tables = 0x200000, leaf = 3 | TranslatedProgram::accessed | TranslatedProgram::innerShareable;
                for (std::uint64_t number = 0; number < pages; ++number)
                    program.data(tables + 8 * number, (0x4000000 + number * page) | leaf);
                for (std::uint64_t table = 0; table < pages / 512; ++table)
                    program.data(TranslatedProgram::level2 + 8 * table, (tables + table * page) | TranslatedProgram::table);
                program.mov(3, 1);
                // X3 starts odd and the multiplier is odd, so the product modulo 2^64 stays odd
                // and never becomes zero. X3 is set only here; the sequence goes on from turn to
                // turn.
                program.mov(4, 6364136223846793005);
                program.mov(5, TranslatedProgram::gigabyte);
            },
            [=](GuestProgram &program) {
                for (unsigned i = 0; i < atOnce; ++i) {
                    program.word(0x9B047C63); // mul x3, x3, x4
                    // The top 23 bits are taken, because the low bits of such products repeat
                    // after short periods. Shifted by 3 in the addition, they give aligned offsets
                    // from 0 to 64 MB - 8, just the mapped range.
                    program.extract(1, 3, 41, 23);
                    program.add(1, 5, 1, 3);
                    program.word(instruction | 1 << 5);
                }
            }};
}
// Memory that the tables call a device
Loop toDevice(std::uint32_t instruction)
{
    Loop loop = repeated(instruction, TranslatedProgram::gigabyte);
    loop.prepare = [prepare = loop.prepare](GuestProgram &program) {
        // Attribute 0 stays ordinary cacheable memory (0xFF), for everything else that the tables
        // map. Attribute 1 becomes device memory (0x04), and the descriptor below selects it by 1
        // << 2.
        program.set(mairEL1, 0x04FF);
        program.data(TranslatedProgram::level2, data | TranslatedProgram::memory | 1 << 2);
        // Translations made under the former attributes must go before the loop uses the address.
        program.msr(tlbiVmalle1, 31);
        program.isb();
        prepare(program);
    };
    return loop;
}
// Adds to memory by a load-exclusive and a store-exclusive
const Loop exclusiveAddition{[](GuestProgram &program) { program.mov(1, data); },
                             [](GuestProgram &program) {
                                 // Three instructions count as one addition. The status in W3
                                 // isn't tested, so every turn executes the same instructions.
                                 for (unsigned i = 0; i < atOnce; ++i) {
                                     program.word(0xC85F7C22); // ldxr x2, [x1]
                                     program.word(0x91000442); // add x2, x2, #1
                                     program.word(0xC8037C22); // stxr w3, x2, [x1]
                                 }
                             }};
// Tagged memory, in which the core may access tags
Loop toTagged(std::uint32_t instruction, bool checks = false)
{
    Loop loop = repeated(instruction);
    loop.prepare = [=, prepare = loop.prepare](GuestProgram &program) {
        program.set(mairEL1, 0xF0);
        // Bit 37 makes the core ignore the top byte of addresses, which is where a tag stands;
        // without it, accesses would go unchecked.
        program.set(tcrEL1, 25 | 1 << 8 | 1 << 10 | 3 << 12 | 25ull << 16 | 1ull << 23 | 2ull << 32 | 1ull << 37);
        // Bits 42 and 43 permit access to tags at EL0 and EL1. Bit 40 makes a mismatch of tags at
        // EL1 a synchronous exception. The bool is widened first, as an int can't be shifted by
        // 40.
        program.set(sctlrEL1, 0x30D00801 | 1 << 2 | 1 << 12 | 3ull << 42 | std::uint64_t{checks} << 40);
        program.msr(tlbiVmalle1, 31);
        program.isb();
        prepare(program);
    };
    return loop;
}

void run(benchmark::State &state, const std::function<std::uint64_t(host::Machine &)> &turns, host::Machine &machine, unsigned operations)
{
    // Runs the preparation and the first turns, so that their cost stays out of the measurement.
    machine.run(50'000);
    const std::uint64_t before = turns(machine);
    for ([[maybe_unused]] auto _ : state)
        machine.run(2'000'000); // long, because the last few hundred instructions of a run are executed one by one, which mustn't count
    // An inverted rate is time divided by count. 2,000 turns of eight operations in 80
    // microseconds give 5 nanoseconds for each.
    state.counters["each"] = benchmark::Counter(static_cast<double>((turns(machine) - before) * operations), benchmark::Counter::kIsRate | benchmark::Counter::kInvert);
}

void translated(benchmark::State &state, const Loop &loop, const host::Settings &settings = {}, const char *model = "QOR_Sarnv8-A_MP")
{
    struct Program : TranslatedProgram {
        // Bit 26 of SCR_EL3 and bit 56 of HCR_EL2 let lower exception levels access tags. Without
        // them, the settings of toTagged() at EL1 would have no effect.
        Program()
            : TranslatedProgram({{scrEL3, nonSecure | hypervisorCalls | lowerIsAArch64 | 1 << 26}, {hcrEL2, 1ull << 31 | 1ull << 56}})
        {
            // Floating-point and vector registers must not trap, as unalignedCopy uses them.
            constexpr SysRegEncoding cpacr{3, 0, 1, 0, 2};
            set(cpacr, 3 << 20);
        }
    } program;
    program.mov(21, 0);
    loop.prepare(program);
    const std::uint64_t start = program.here();
    loop.repeat(program);
    program.addConstant(21, 21, 1);
    program.branch(start);
    host::Machine machine(model, settings);
    program.loadInto(machine);
    run(state, [](host::Machine &each) { return each.getCore().getState().x[21]; }, machine, loop.operations);
}

// The registers of the interrupt controller
const Loop readControl = repeated(0xB9400002, distributor);           // ldr w2, [x0]
// In a register that sets enable bits, zeros change nothing, so the write can be repeated without
// effect on any interrupt.
const Loop enableNothing = repeated(0xB900001F, distributor + 0x104); // str wzr, [x0]
void atController(benchmark::State &state, const Loop &loop)
{
    InterruptedProgram program;
    program.mov(21, 0);
    loop.prepare(program);
    const std::uint64_t start = program.here();
    loop.repeat(program);
    program.addConstant(21, 21, 1);
    program.branch(start);
    host::Machine machine("QOR_Sarnv8-A_MP", {{"GICDISABLE", "0"}});
    program.loadInto(machine);
    // This passes atOnce rather than the loop's own number, so only loops of eight operations a
    // turn fit here.
    run(state, [](host::Machine &each) { return each.getCore().getState().x[21]; }, machine, atOnce);
}

// --- In AArch32

struct Loop32 {
    std::function<void(AArch32Kernel &)> prepare, repeat;
};
const Loop32 domains{[](AArch32Kernel &kernel) {
                         // The section maps the first megabyte to itself, with domain 0.
                         constexpr std::uint32_t table = 0x10000, section = 0xC02; // EL0 and EL1 may read and write it
                         kernel.data(table, section);
                         kernel.set(AArch32Kernel::ttbr0, table);
                         kernel.set(AArch32Kernel::dacr, 1);
                         kernel.mrc(0, AArch32Kernel::sctlr);
                         kernel.word(0xE3800001); // orr r0, r0, #1
                         kernel.mcr(AArch32Kernel::sctlr, 0);
                         kernel.isb();
                         kernel.mov(1, 0x55555555);
                         // Each domain has two bits. 0x55555555 checks permissions in all 16
                         // domains; 0x55555551 denies access to domain 1. Domain 0, which holds
                         // the code and the table, keeps the value 1 in both, so execution
                         // continues.
                         kernel.mov(2, 0x55555551);
                     },
                     [](AArch32Kernel &kernel) {
                         for (unsigned i = 0; i < atOnce; ++i)
                             kernel.mcr(AArch32Kernel::dacr, 1 + i % 2);
                     }};
// A region moves from page to page, as when a kernel guards the stack of the next task.
const Loop32 regions{[](AArch32Kernel &kernel) {
                         constexpr Cp15Encoding access{6, 0, 1, 4}, size{6, 0, 1, 2};
                         kernel.set(access, 0x30B);
                         // Bit 0 enables the region, and the size field above it is 4, which means
                         // 2^5 = 32 bytes.
                         kernel.set(size, 9);
                         kernel.mrc(0, AArch32Kernel::sctlr);
                         kernel.word(0xE3800001); // orr r0, r0, #1
                         // Bit 17 allows privileged accesses outside of the region by the default
                         // map. The code needs that once the MPU is on, since the region covers
                         // only 32 bytes.
                         kernel.word(0xE3800802); // orr r0, r0, #0x20000
                         kernel.mcr(AArch32Kernel::sctlr, 0);
                         kernel.isb();
                         kernel.mov(1, data);
                         kernel.mov(2, data + page);
                     },
                     [](AArch32Kernel &kernel) {
                         constexpr Cp15Encoding base{6, 0, 1, 0};
                         for (unsigned i = 0; i < atOnce; ++i) {
                             kernel.mcr(base, 1 + i % 2);
                             // The load always reads from "data". The region covers that word
                             // after the first write of each pair, and lies a page further after
                             // the second.
                             kernel.load(0, 1);
                         }
                     }};

void inAArch32(benchmark::State &state, const Loop32 &loop, const char *model, const host::Settings &settings)
{
    AArch32Kernel kernel;
    // R8 counts the turns here, so the bodies must not change it.
    kernel.mov(8, 0);
    loop.prepare(kernel);
    const std::uint32_t start = kernel.here();
    loop.repeat(kernel);
    kernel.add(8, 1);
    kernel.branch(start);
    host::Machine machine(model, settings);
    kernel.loadInto(machine);
    run(state, [](host::Machine &each) { return std::uint64_t{each.getCore().getState().r[8]}; }, machine, atOnce);
}

const host::Settings withTags{{"memory_tagging_support_level", "2"}};
const host::Settings withWriteBuffer{{"has_writebuffer", "1"}, {"has_qor_v8-1", "1"}};
const host::Settings withoutFarAtomics{{"BROADCASTATOMIC", "0"}};
// The exponent counts words of four bytes: 2^4 * 4 = 64.
const host::Settings withUsualBlocks{{"cpu0.DCZID-log2-block-size", "4"}}; // of 64 bytes

} // namespace

BENCHMARK_CAPTURE(translated, pageClearing, pageClearing, withUsualBlocks);
BENCHMARK_CAPTURE(translated, zeroedBlock, repeated(zeroBlock), withUsualBlocks);
// Eight bytes from four bytes before the end of a page: half comes from 0x400FFC, the other half
// from 0x402000.
BENCHMARK_CAPTURE(translated, loadAcrossPages, inScattered(repeated(loadX2, scattered + page - 4)));
BENCHMARK_CAPTURE(translated, storeAcrossPages, inScattered(repeated(storeX2, scattered + page - 4)));
BENCHMARK_CAPTURE(translated, unalignedCopyOfPage, unalignedCopy);
BENCHMARK_CAPTURE(translated, afterInvalidation, afterInvalidation);
BENCHMARK_CAPTURE(translated, tableBase, tableBase);
BENCHMARK_CAPTURE(translated, cleanedLine, repeated(cleanToUnification, data, 64));
BENCHMARK_CAPTURE(translated, invalidatedLine, repeated(cleanAndInvalidate, data, 64));
BENCHMARK_CAPTURE(translated, invalidatedLineOfCode, repeated(invalidateCode, data, 64));
BENCHMARK_CAPTURE(translated, changedWord, changedWord);
BENCHMARK_CAPTURE(translated, changedDataBeforeCode, changedDataBeforeCode);
BENCHMARK_CAPTURE(translated, loadFromHeap, inHeap(loadX2));
BENCHMARK_CAPTURE(translated, storeToHeap, inHeap(storeX2));
BENCHMARK_CAPTURE(translated, storeToHeapBehindWriteBuffer, inHeap(storeX2), withWriteBuffer);
BENCHMARK_CAPTURE(translated, loadFromDevice, toDevice(loadX2));
BENCHMARK_CAPTURE(translated, storeToDevice, toDevice(storeX2));
BENCHMARK_CAPTURE(translated, loadFromDeviceWithoutAtomics, toDevice(loadX2), withoutFarAtomics, "QOR_Pravo-Furno");
BENCHMARK_CAPTURE(translated, additionBesideSuchDevices, repeated(addX2), withoutFarAtomics, "QOR_Pravo-Furno");
BENCHMARK_CAPTURE(translated, additionBehindWriteBuffer, repeated(addX2), withWriteBuffer);
BENCHMARK_CAPTURE(translated, exclusiveAdditionBehindWriteBuffer, exclusiveAddition, withWriteBuffer);
BENCHMARK_CAPTURE(translated, storedTag, toTagged(storeTag), withTags);
BENCHMARK_CAPTURE(translated, loadedTag, toTagged(loadTag), withTags);
// The address has tag 0, so the loads pass the check only where the memory has tag 0 too.
BENCHMARK_CAPTURE(translated, checkedLoad, toTagged(loadX2, true), withTags);
BENCHMARK_CAPTURE(atController, load, readControl);
BENCHMARK_CAPTURE(atController, store, enableNothing);
BENCHMARK_CAPTURE(inAArch32, domains, domains, "QOR_Sarnv8-A_MP", AArch32Kernel::resetToAArch32);
BENCHMARK_CAPTURE(inAArch32, regions, regions, "QOR_Pravo-Lefto", {});
