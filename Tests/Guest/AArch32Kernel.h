#pragma once

#include "Core/SystemRegisters/Cp15Register.h"
#include "Host/Machine.h"
#include "With.h"

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

// Writes an A32 program, instruction by instruction. It starts at address 0 in Secure Supervisor mode, if the core is reset into AArch32.
// Registers are given by their numbers.
class AArch32Kernel {
public:
    enum Mode : std::uint32_t { User = 0x10, Fiq = 0x11, Irq = 0x12, Supervisor = 0x13, Monitor = 0x16, Abort = 0x17, Hyp = 0x1A, Undefined = 0x1B, System = 0x1F };
    // Handlers by their places in a table of vectors
    enum Vector : std::uint32_t { UndefinedVector = 4, CallVector = 8, PrefetchVector = 12, DataVector = 16, HypVector = 20, IrqVector = 24, FiqVector = 28 };

    static constexpr Cp15Encoding sctlr{1, 0, 0, 0}, scr{1, 0, 1, 0}, ttbr0{2, 0, 0, 0}, ttbcr{2, 0, 0, 2}, dacr{3, 0, 0, 0}, dfsr{5, 0, 0, 0},
        ifsr{5, 0, 0, 1}, dfar{6, 0, 0, 0}, ifar{6, 0, 0, 2}, mair0{10, 0, 2, 0}, vbar{12, 0, 0, 0}, mvbar{12, 0, 0, 1}, tpidruro{13, 0, 0, 3}, tpidrprw{13, 0, 0, 4},
        cntpTval{14, 0, 2, 0}, cntpCtl{14, 0, 2, 1}, cnthctl{14, 4, 1, 0}, hvbar{12, 4, 0, 0}, hsr{5, 4, 2, 0}, hcr{1, 4, 1, 0};

    void at(std::uint32_t address) { position = address; }
    std::uint32_t here() const { return position; }
    void word(std::uint32_t value)
    {
        put(position, &value, sizeof value);
        position += sizeof value;
    }
    void halfwords(std::initializer_list<std::uint16_t> units)
    {
        for (const std::uint16_t unit : units) {
            put(position, &unit, sizeof unit);
            position += sizeof unit;
        }
    }
    void data(std::uint32_t address, std::uint32_t value) { put(address, &value, sizeof value); }

    // Loads any constant, which lies between the instructions, with a branch over it.
    void mov(unsigned rd, std::uint32_t value)
    {
        word(0xE59F0000 | rd << 12); // ldr rd, [pc]
        word(0xEA000000);            // b . + 8
        word(value);
    }
    void add(unsigned rd, unsigned value) { word(0xE2800000 | rd << 16 | rd << 12 | value); } // add rd, rd, #value
    void addRegister(unsigned rd, unsigned rn, unsigned rm) { word(0xE0800000 | rn << 16 | rd << 12 | rm); }
    void load(unsigned rt, unsigned rn) { word(0xE5900000 | rn << 16 | rt << 12); }
    void store(unsigned rt, unsigned rn) { word(0xE5800000 | rn << 16 | rt << 12); }
    void branch(std::uint32_t target, std::uint32_t condition = 14) { word(condition << 28 | 0x0A000000 | ((target - position - 8) >> 2 & 0xFFFFFF)); }
    void mcr(Cp15Encoding reg, unsigned rt) { word(0xEE000010 | transfer(reg) | rt << 12); }
    void mrc(unsigned rt, Cp15Encoding reg) { word(0xEE100010 | transfer(reg) | rt << 12); }
    // Writes a constant to a system register. Changes r12.
    void set(Cp15Encoding reg, std::uint32_t value)
    {
        mov(12, value);
        mcr(reg, 12);
    }
    void isb() { word(0xF57FF06F); }
    // Leaves Hyp mode for a lower level: goes on at the address with this CPSR. Changes r12.
    void leaveHypMode(std::uint32_t address, std::uint32_t status = Supervisor | 0x1C0)
    {
        mov(12, status);
        word(0xE16FF00C); // msr spsr_fsxc, r12
        mov(12, address);
        word(0xE12EF30C); // msr elr_hyp, r12
        word(0xE160006E); // eret
    }
    void cps(Mode mode) { word(0xF1020000 | mode); }
    void svc() { word(0xEF000000); }

    // Executes an empty loop of two instructions. Afterwards r5 is 0.
    void countDown(std::uint32_t turns)
    {
        mov(5, turns);
        const std::uint32_t loop = position;
        word(0xE2555001); // subs r5, r5, #1
        branch(loop, 1);  // bne loop
    }
    // Goes to another mode and address by an exception return. Interrupts are masked there. Changes r12 and lr.
    void enter(Mode mode, std::uint32_t address, std::uint32_t moreStatus = 0)
    {
        mov(12, mode | moreStatus | 0x1C0);
        word(0xE16FF00C); // msr spsr_fsxc, r12
        mov(14, address);
        word(0xE1B0F00E); // movs pc, lr
    }
    void returnWith(std::uint32_t offset) { word(0xE25EF000 | offset); } // subs pc, lr, #offset

    // Goes from the Secure state, in which the core starts, to Non-secure Supervisor mode. The argument is 0x100, the bit of SCR that
    // allows HVC, or 0. Changes r12.
    void leaveSecureState(std::uint32_t hypervisorCalls = 0)
    {
        cps(Monitor);
        set(scr, 1 | hypervisorCalls);
        isb();
        set(cnthctl, 3); // everybody may use the physical timer
        cps(Supervisor);
    }
    // Ends the program by semihosting. The exit code is the value of a register, except r1 and r2, which are changed before.
    void exit(unsigned rt)
    {
        constexpr std::uint32_t block = 0x800, applicationExit = 0x20026, exitExtended = 0x20;
        mov(1, block);
        mov(2, applicationExit);
        store(2, 1);
        word(0xE5810004 | rt << 12); // str rt, [r1, #4]
        mov(0, exitExtended);
        word(0xEF123456); // svc 0x123456
    }

    // Has a data abort end the program, with a constant or the value of a system register as exit code. The handler lies at 0xC0 from the table
    // of vectors.
    void exitOnDataAbort(std::uint32_t code, std::uint32_t vectors = 0)
    {
        handleDataAbort(vectors, [&] { mov(4, code); });
    }
    void exitOnDataAbort(Cp15Encoding reg)
    {
        handleDataAbort(0, [&] { mrc(4, reg); });
    }

    // Writes the program to an ELF file with one segment, at address 0.
    void writeElf(const std::filesystem::path &file) const
    {
        struct {
            std::uint8_t identification[16] = {0x7F, 'E', 'L', 'F', 1, 1, 1};
            std::uint16_t type = 2, machine = 40;
            std::uint32_t version = 1, entry = 0, segments = 0x34, sections = 0x54, flags = 0x05000000;
            std::uint16_t headerSize = 0x34, segmentHeaderSize = 0x20, segmentCount = 1, sectionHeaderSize = 0x28, sectionCount = 2, nameSection = 1;
            struct {
                std::uint32_t type = 1, offset = 0xA8, address = 0, physical = 0, fileSize = 0, memorySize = 0, flags = 7, alignment = 4;
            } segment;
            std::uint32_t noSection[10] = {}, names[10] = {0, 3, 0, 0, 0xA4, 1, 0, 0, 1, 0}, noNames = 0;
        } header;
        static_assert(sizeof header == 0xA8);
        header.segment.fileSize = header.segment.memorySize = static_cast<std::uint32_t>(image.size());
        std::ofstream stream(file, std::ios::binary);
        stream.write(reinterpret_cast<const char *>(&header), sizeof header);
        stream.write(reinterpret_cast<const char *>(image.data()), static_cast<std::streamsize>(image.size()));
    }

    static inline const host::Settings resetToAArch32{{"cpu0.CONFIG64", "0"}};
    // The same program with the bytes of each word in reverse order
    AArch32Kernel swapped() const
    {
        AArch32Kernel other = *this;
        for (std::size_t word = 0; word + 4 <= image.size(); word += 4)
            std::reverse(other.image.begin() + static_cast<std::ptrdiff_t>(word), other.image.begin() + static_cast<std::ptrdiff_t>(word + 4));
        return other;
    }
    void loadInto(host::Machine &machine) const { machine.write(0, image.data(), image.size()); }

    // These two run the program and return its exit code, or else what has failed. The first one has the core reset into AArch32.
    std::string outcome(const host::Settings &more = {}) const { return outcomeOn("QOR_Sarnv8-A_MP", with(resetToAArch32, more)); }
    std::string outcomeOn(const char *model, const host::Settings &settings = {}) const
    {
        host::Machine machine(model, settings);
        loadInto(machine);
        const auto result = machine.run(1'000'000);
        return result.end == host::Machine::Result::Exited ? std::to_string(result.exitCode) : "failed: " + result.message;
    }

private:
    void handleDataAbort(std::uint32_t vectors, const auto &writeCodeToR4)
    {
        const std::uint32_t back = position, handler = vectors + 0xC0;
        at(vectors + DataVector);
        branch(handler);
        at(handler);
        writeCodeToR4();
        exit(4);
        at(back);
    }
    static std::uint32_t transfer(Cp15Encoding e) { return e.opc1 << 21 | e.crn << 16 | e.coprocessor << 8 | e.opc2 << 5 | e.crm; }

    void put(std::uint32_t address, const void *bytes, std::size_t size)
    {
        if (image.size() < address + size)
            image.resize(address + size);
        std::memcpy(&image[address], bytes, size);
    }

    std::vector<std::uint8_t> image;
    std::uint32_t position = 0;
};
