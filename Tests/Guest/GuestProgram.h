#pragma once

#include "Core/SystemRegisters/SystemRegister.h"
#include "Host/Machine.h"

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <stdexcept>
#include <unistd.h>
#include <vector>

// Writes an A64 program, instruction by instruction. It starts at address 0 in EL3. Registers are given by their numbers, of which 31 is
// the zero register, and targets of branches by their addresses.
class GuestProgram {
public:
    // The instructions that follow are placed at this address.
    void at(std::uint64_t address) { position = address; }
    std::uint64_t here() const { return position; }
    void data(std::uint64_t address, std::uint64_t value) { put(address, &value, sizeof value); }

    void mov(unsigned rd, std::uint64_t value)
    {
        word(0xD2800000 | (value & 0xFFFF) << 5 | rd);
        for (unsigned part = 1; part < 4; ++part) {
            if (const std::uint64_t bits = value >> 16 * part & 0xFFFF)
                word(0xF2800000 | part << 21 | bits << 5 | rd);
        }
    }
    void add(unsigned rd, unsigned rn, unsigned rm, unsigned shift = 0) { word(0x8B000000 | rm << 16 | shift << 10 | rn << 5 | rd); }
    void subtract(unsigned rd, unsigned rn, unsigned rm) { word(0xCB000000 | rm << 16 | rn << 5 | rd); }
    void addConstant(unsigned rd, unsigned rn, unsigned value) { word(0x91000000 | value << 10 | rn << 5 | rd); }
    // Moves "width" bits of a register, from bit "lsb" on, to the lowest bits of another one.
    void extract(unsigned rd, unsigned rn, unsigned lsb, unsigned width) { word(0xD3400000 | lsb << 16 | (lsb + width - 1) << 10 | rn << 5 | rd); }
    void load(unsigned rt, unsigned rn) { word(0xF9400000 | rn << 5 | rt); }
    void store(unsigned rt, unsigned rn) { word(0xF9000000 | rn << 5 | rt); }
    void store32(unsigned rt, unsigned rn) { word(0xB9000000 | rn << 5 | rt); }

    void msr(SysRegEncoding reg, unsigned rt) { word(0xD5000000 | system(reg) | rt); }
    void mrs(unsigned rt, SysRegEncoding reg) { word(0xD5200000 | system(reg) | rt); }
    // Writes a constant to a system register. X17 changes.
    void set(SysRegEncoding reg, std::uint64_t value)
    {
        mov(17, value);
        msr(reg, 17);
    }
    void isb() { word(0xD5033FDF); }
    void dsb() { word(0xD5033F9F); }

    void branch(std::uint64_t target) { word(0x14000000 | offset(target, 26)); }
    void call(std::uint64_t target) { word(0x94000000 | offset(target, 26)); }
    void ret() { word(0xD65F03C0); }
    void branchIfZero(unsigned rt, std::uint64_t target) { word(0xB4000000 | offset(target, 19) << 5 | rt); }
    void branchUnlessZero(unsigned rt, std::uint64_t target) { word(0xB5000000 | offset(target, 19) << 5 | rt); }
    // Lets time pass by an empty loop, whose two instructions are executed "from" times. Afterwards X8 is 1.
    void countDown(unsigned counter, std::uint64_t from)
    {
        mov(counter, from);
        mov(8, 1);
        const std::uint64_t loop = here();
        subtract(counter, counter, 8);
        branchUnlessZero(counter, loop);
    }
    // All cores but the first one go on elsewhere, with their affinity in X16.
    void sendOthersTo(std::uint64_t address)
    {
        mrs(16, {3, 0, 0, 0, 5}); // MPIDR_EL1
        extract(16, 16, 0, 24);
        branchUnlessZero(16, address);
    }
    // Cores tell each other how far they are by words in memory. One waits until the word isn't 0; X8 and X9 change.
    void waitFor(std::uint64_t place)
    {
        mov(9, place);
        const std::uint64_t again = here();
        load(8, 9);
        branchIfZero(8, again);
    }
    // The other one stores a register there. X9 changes.
    void publish(std::uint64_t place, unsigned rt)
    {
        mov(9, place);
        store(rt, 9);
        dsb();
    }
    void eret() { word(0xD69F03E0); }
    void svc(unsigned comment) { word(0xD4000001 | comment << 5); }
    void hvc(unsigned comment) { word(0xD4000002 | comment << 5); }
    void smc(unsigned comment) { word(0xD4000003 | comment << 5); }
    void word(std::uint64_t instruction)
    {
        const auto bits = static_cast<std::uint32_t>(instruction);
        put(position, &bits, sizeof bits);
        position += sizeof bits;
    }

    void halfword(std::uint16_t unit)
    {
        put(position, &unit, sizeof unit);
        position += sizeof unit;
    }

    // Ends the program by semihosting. The exit code is a register's value, but not that of X1 or X2; outcomeOf() gives its lowest 8 bits.
    void exit(unsigned rt)
    {
        constexpr std::uint64_t block = 0x8000;
        mov(1, block);
        mov(2, 0x20026);
        store(2, 1);
        word(0xF9000400 | 1 << 5 | rt); // str rt, [x1, #8]!
        mov(0, 0x18);
        word(0xD45E0000); // HLT #0xF000
    }

    // Writes an exception handler at this vector, which ends the program with a field of a system register. here() remains the same.
    void exitWith(std::uint64_t vector, SysRegEncoding reg, unsigned lsb, unsigned width)
    {
        const std::uint64_t back = here();
        at(vector);
        mrs(5, reg);
        extract(5, 5, lsb, width);
        exit(5);
        at(back);
    }

    void loadInto(host::Machine &machine) const { machine.write(0, image.data(), image.size()); }

    const std::vector<std::uint8_t> &bytes() const { return image; }

    // Runs the program on a machine of its own, for at most a million instructions. Loaded as ELF, it has the cores start in AArch64.
    host::Machine::Result run(const host::Settings &settings = {}, const std::string &model = "QOR_Sarnv8-A_MP") const
    {
        const auto file = std::filesystem::temp_directory_path() / ("quorin-guest-" + std::to_string(::getpid()) + ".elf");
        writeElf(file);
        host::Machine machine(model, settings);
        machine.load(file.string());
        std::filesystem::remove(file);
        return machine.run(1'000'000);
    }

private:
    static std::uint64_t system(SysRegEncoding e)
    {
        return e.op0 << 19 | e.op1 << 16 | e.crn << 12 | e.crm << 8 | e.op2 << 5;
    }
    std::uint64_t offset(std::uint64_t target, unsigned bits) const { return (target - position) / 4 & ((1ull << bits) - 1); }

    void put(std::uint64_t address, const void *bytes, std::size_t size)
    {
        if (image.size() < address + size)
            image.resize(address + size);
        std::memcpy(&image[address], bytes, size);
    }

    // Writes the program to an ELF file with one segment, at address 0.
    void writeElf(const std::filesystem::path &file) const
    {
        struct Section {
            std::uint32_t name = 0, type = 0;
            std::uint64_t flags = 0, address = 0, offset = 0, size = 0;
            std::uint32_t link = 0, info = 0;
            std::uint64_t alignment = 1, entrySize = 0;
        };
        struct {
            std::uint8_t identification[16] = {0x7F, 'E', 'L', 'F', 2, 1, 1};
            std::uint16_t type = 2, machine = 183;
            std::uint32_t version = 1;
            std::uint64_t entry = 0, segments = 0x40, sections = 0x78;
            std::uint32_t flags = 0;
            std::uint16_t headerSize = 0x40, segmentHeaderSize = 0x38, segmentCount = 1;
            std::uint16_t sectionHeaderSize = sizeof(Section), sectionCount = 2, nameSection = 1;
            struct {
                std::uint32_t type = 1, flags = 7;
                std::uint64_t offset = 0, address = 0, physical = 0, fileSize = 0, memorySize = 0, alignment = 1;
            } segment;
            Section none, names;
            std::uint64_t noNames = 0;
        } header;
        header.segment.offset = sizeof header;
        header.segment.fileSize = header.segment.memorySize = image.size();
        header.names.type = 3;
        header.names.offset = offsetof(decltype(header), noNames);
        header.names.size = 1;
        std::ofstream stream(file, std::ios::binary);
        stream.write(reinterpret_cast<const char *>(&header), sizeof header);
        stream.write(reinterpret_cast<const char *>(image.data()), static_cast<std::streamsize>(image.size()));
        if (!stream)
            throw std::runtime_error("can't write " + file.string());
    }

    std::vector<std::uint8_t> image;
    std::uint64_t position = 0;
};
