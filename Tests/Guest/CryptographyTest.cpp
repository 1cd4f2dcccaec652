// Tests the cryptographic instructions of A64, which a core only has when the plug-in for them is loaded.

#include "Guest/LeveledProgram.h"

#include <gtest/gtest.h>

#include <array>
#include <string>

// The expected results come from the plug-in itself, after it had been compared with the examples of the standards.
TEST(Cryptography, IsComputedByAPlugin)
{
    constexpr std::uint64_t operands = 0x8000, results = 0x9000;
    constexpr SysRegEncoding cpacr{3, 0, 1, 0, 2}, isar0{3, 0, 0, 6, 0};
    constexpr std::uint64_t forAll = 3 << 20;
    const struct {
        const char *name;
        std::uint32_t word;
        const char *result;
    } cases[] = {
        {"aese", 0x4E284820, "53e7e7535170537053707053e7538c51"},
        {"aesd", 0x4E285820, "6c60fc6cd06c6cd06cfc606cfc601760"},
        {"aesmc", 0x4E286820, "1ab0d07ab5d744b669e3480266ef1c85"},
        {"aesimc", 0x4E287820, "1fb5d57f5c48ad29ed4accab955cef36"},
        {"sha1c", 0x5E020020, "44b2ec25cc3ffe1ef50a9f3809090779"},
        {"sha1p", 0x5E021020, "71ce3fe462213cec3bc07435fffb1c5e"},
        {"sha1m", 0x5E022020, "8cf09e563cb07729d1ff83d62e31086f"},
        {"sha1su0", 0x5E023020, "88add2f71c01a68bb0d5fa1f04698eb3"},
        {"sha256h", 0x5E024020, "b878ff736a46a1b9638af00984d2fe26"},
        {"sha256h2", 0x5E025020, "4d56cf7b627123438e621ff47783644e"},
        {"sha256su1", 0x5E026020, "b408c9ed136c587c531740b8186f8676"},
        {"sha1h", 0x5E280820, "549de62f000000000000000000000000"},
        {"sha1su1", 0x5E281820, "c859c878d94938c849f848d8e8709da7"},
        {"sha256su0", 0x5E282820, "b68f63f5774269d45d28cc5c6237df56"},
        {"sha512h", 0xCE628020, "2a3d3cb63c14bbaa67c586d006a8c740"},
        {"sha512h2", 0xCE628420, "11ea103fb9170869a72c8a351a2a7e83"},
        {"sha512su1", 0xCE628820, "443f462e3010f47d3eb82f9ae242a17f"},
        {"rax1", 0xCE628C20, "11fe4fa08cbbd215e946e789b4331bec"},
        {"sm3partw1", 0xCE62C020, "cada430ba6327b8fd62247ab619163df"},
        {"sm3partw2", 0xCE62C420, "5780b225212adcef4b34c6f92ea72cbd"},
        {"sm4ekey", 0xCE62C820, "164e6843166aafd0e5fbffc5ab059e3b"},
        {"sha512su0", 0xCEC08020, "43d54afd9035dd415fe17f09a55869a4"},
        {"sm4e", 0xCEC08420, "1e5e3263415c8c0b116d1b0651830e0d"},
        {"eor3", 0xCE020C20, "00a54aef54f99e03a84db257fc6106ab"},
        {"bcax", 0xCE220C20, "50b55abfd4591e53b85dd2d75c3156bb"},
        {"sm3ss1", 0xCE420C20, "000000000000000000000000a55e0d57"},
        {"xar", 0xCE821420, "87858385868282878583868682858785"},
        {"sm3tt1a", 0xCE429020, "94b9de032e519ae4bce1062bf086c0e7"},
        {"sm3tt1b", 0xCE429420, "94b9de032e519ae4bce1062bac5b6d2b"},
        {"sm3tt2a", 0xCE429820, "94b9de0392bb4469bce1062b4adfc054"},
        {"sm3tt2b", 0xCE429C20, "94b9de0392bb4469bce1062bb9fa3873"},
        {"pmull", 0x0EE2E020, "0012084c0c7d97da0ceb5e61de4b1f23"},
        {"pmull2", 0x4EE2E020, "c051c34c2428f9fa88f9cb29ff381a20"},
    };
    LeveledProgram program;
    program.set(cpacr, forAll);
    program.isb();
    program.mov(9, operands);
    program.mov(10, results);
    for (const auto &test : cases) {
        for (std::uint32_t vector = 0; vector < 4; ++vector)
            program.word(0x3DC00120 | vector << 10 | vector); // ldr q, [x9, #16 * vector]
        program.word(test.word);
        program.word(0x3C810540); // str q0, [x10], #16
    }
    program.dsb();
    program.mrs(5, isar0);
    program.extract(5, 5, 4, 4);
    program.exit(5);

    host::Machine machine("QOR_Sarnv8-A_MP", {{"cpu0.crypto_sha512", "2"}, {"cpu0.crypto_sha3", "2"}, {"cpu0.crypto_sm3", "2"}, {"cpu0.crypto_sm4", "2"}});
    program.loadInto(machine);
    std::array<std::uint8_t, 64> bytes;
    for (unsigned i = 0; i < bytes.size(); ++i)
        bytes[i] = static_cast<std::uint8_t>(i * 37);
    machine.write(operands, bytes.data(), bytes.size());
    machine.loadPlugin(QUORIN_BUILD "/Cryptography.so");
    EXPECT_EQ(machine.run(10'000).exitCode, 2) << "AES and PMULL are announced";
    for (std::size_t i = 0; i < std::size(cases); ++i) {
        std::array<std::uint8_t, 16> result;
        machine.read(results + 16 * i, result.data(), result.size());
        std::string text;
        for (const std::uint8_t byte : result)
            for (const unsigned digit : {byte >> 4, byte & 15})
                text += "0123456789abcdef"[digit];
        EXPECT_EQ(text, cases[i].result) << cases[i].name;
    }
}

// The program has already tried such an instruction, which was undefined, when the plug-in is loaded.
TEST(Cryptography, ReachesARunningProgram)
{
    constexpr SysRegEncoding cpacr{3, 0, 1, 0, 2};
    LeveledProgram program;
    program.set(cpacr, 3 << 20);
    program.isb();
    program.mov(5, 7);
    program.word(0x4E284820); // aese
    program.exit(5);
    program.at(vectorsEL1 + fromSameLevel); // the handler returns to the undefined instruction, which is tried again
    program.eret();
    host::Machine machine("QOR_Sarnv8-A_MP", {});
    program.loadInto(machine);
    EXPECT_EQ(machine.run(1000).end, host::Machine::Result::LimitReached);
    machine.loadPlugin(QUORIN_BUILD "/Cryptography.so");
    EXPECT_EQ(machine.run(1000).exitCode, 7);
}
