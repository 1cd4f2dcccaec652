#pragma once

#include "Host/Machine.h"
#include "Host/SavedFiles.h"

#include <cstdint>
#include <cstring>
#include <initializer_list>
#include <stdexcept>
#include <string>
#include <vector>

// Writes a T32 program for an M-profile core, instruction by instruction, with its vector table at address 0. The reset handler begins at
// 0x400. Registers are given by their numbers.
class MProfileProgram {
public:
    static constexpr std::uint32_t stackTop = 0x20000, codeStart = 0x400, exitBlock = 0x8000;
    static constexpr std::uint32_t systemControl = 0xE000E000;
    static constexpr std::uint32_t handlerControl = systemControl + 0xD24, faultStatus = systemControl + 0xD28, memManageAddress = systemControl + 0xD34;

    MProfileProgram()
    {
        data(0, stackTop);
        vector(1, codeStart);
        at(codeStart);
    }

    void at(std::uint32_t address) { position = address; }
    std::uint32_t here() const { return position; }
    void data(std::uint32_t address, std::uint32_t value) { put(address, &value, sizeof value); }
    void vector(unsigned exception, std::uint32_t handler) { data(exception * 4, handler | 1); }
    // Writes the handler of an exception to another address and into the vector table. The program then goes on where it was.
    template <class Write>
    void handler(unsigned exception, std::uint32_t address, const Write &write)
    {
        const std::uint32_t back = here();
        vector(exception, address);
        at(address);
        write();
        at(back);
    }

    void code(std::initializer_list<std::uint16_t> halfwords)
    {
        for (const std::uint16_t halfword : halfwords) {
            put(position, &halfword, sizeof halfword);
            position += sizeof halfword;
        }
    }
    // Loads any constant, by MOVW and MOVT.
    void mov(unsigned rd, std::uint32_t value)
    {
        for (const std::uint32_t form : {0xF240u, 0xF2C0u}) {
            const std::uint32_t half = form == 0xF240 ? value & 0xFFFF : value >> 16;
            code({static_cast<std::uint16_t>(form | (half >> 11 & 1) << 10 | half >> 12),
                  static_cast<std::uint16_t>((half >> 8 & 7) << 12 | rd << 8 | (half & 0xFF))});
        }
    }
    void load(unsigned rt, unsigned rn) { code({static_cast<std::uint16_t>(0x6800 | rn << 3 | rt)}); }
    void store(unsigned rt, unsigned rn) { code({static_cast<std::uint16_t>(0x6000 | rn << 3 | rt)}); }
    // Stores a word to memory or to a register of the system control space. R6 and R7 change.
    void write(std::uint32_t address, std::uint32_t value)
    {
        mov(6, address);
        mov(7, value);
        store(7, 6);
    }
    void read(unsigned rt, std::uint32_t address) // R6 changes
    {
        mov(6, address);
        load(rt, 6);
    }
    void msr(unsigned special, unsigned rn) { code({static_cast<std::uint16_t>(0xF380 | rn), static_cast<std::uint16_t>(0x8800 | special)}); }
    void mrs(unsigned rd, unsigned special) { code({0xF3EF, static_cast<std::uint16_t>(0x8000 | rd << 8 | special)}); }
    enum Condition { Equal, NotEqual };
    void branchIf(Condition condition, std::uint32_t target)
    {
        code({static_cast<std::uint16_t>(0xD000 | condition << 8 | ((target - position - 4) / 2 & 0xFF))});
    }
    // Jumps to any address, which has bit 0 set for T32. R0 changes.
    void branchTo(std::uint32_t address)
    {
        mov(0, address);
        code({0x4700}); // bx r0
    }
    void svc() { code({0xDF00}); }
    void wfi() { code({0xBF30}); }
    void returnToCaller() { code({0x4770}); }
    // Adds 1 to a word in memory. R6 and R7 change.
    void count(std::uint32_t address)
    {
        read(7, address);
        code({0x3701}); // adds r7, #1
        store(7, 6);
    }
    // A low-overhead loop, whose end the core can keep in LO_BRANCH_INFO. It turns as often as R0 says, and adds 1 to R5 each time.
    void countTurns() { code({0xF040, 0xE001, 0x3501, 0xF00F, 0xC803}); } // dls lr, r0; adds r5, #1; le lr, to the adds

    // Ends the program by semihosting. The exit code is the lowest 8 bits of a register, which can't be R1.
    void exit(unsigned rt)
    {
        mov(1, exitBlock);
        code({static_cast<std::uint16_t>(0x6048 | rt)}); // str rt, [r1, #4]
        mov(2, 0x20026);
        store(2, 1);
        code({0x2020, 0xBEAB}); // semihosting call SYS_EXIT_EXTENDED
    }

    // Ends the program with a byte of the fault status register (CFSR): 0 for MemManage, 1 for BusFault. For 2 it is the lower byte of
    // UsageFault.
    void exitWithCause(unsigned byte)
    {
        read(0, faultStatus);
        mov(1, byte * 8);
        code({0x40C8, 0xB2C0}); // lsrs r0, r1; uxtb r0, r0
        exit(0);
    }
    // Accesses a word without privileges, and ends the program: with 77 if that is allowed. Else a handler for MemManage, also written by
    // this, ends it with 130 if MMFAR is the address and CFSR has MMARVALID and DACCVIOL.
    void exitAfterAccess(std::uint32_t address, bool isStore)
    {
        constexpr unsigned memManage = 4, control = 20;
        handler(memManage, 0x600, [&] {
            read(0, memManageAddress);
            mov(1, address);
            code({0x1A40}); // subs r0, r0, r1
            read(1, faultStatus);
            code({0x1840}); // adds r0, r0, r1
            exit(0);
        });
        write(handlerControl, 7 << 16);
        mov(4, address);
        mov(0, 1);
        msr(control, 0);
        code({0x204D, static_cast<std::uint16_t>(isStore ? 0x6020 : 0x6825)}); // movs r0, #77; str r0, [r4]; ldr r5, [r4]
        exit(0);
    }

    std::string run(const std::string &model = "QOR_Pravo-Orvik", const host::Settings &settings = {}) const
    {
        host::Machine machine(model, settings);
        loadInto(machine);
        return outcome(machine.run(1'000'000));
    }
    // Executes so many instructions on one machine, and the rest on another one, which gets its state by a checkpoint.
    std::string runAcrossCheckpoint(const std::string &model, std::uint64_t instructions, const host::Settings &settings = {}) const
    {
        host::Machine first(model, settings), second(model, settings);
        loadInto(first);
        if (const std::string early = outcome(first.run(instructions)); early != "didn't end")
            return "before the checkpoint: " + early;
        copyState(first, second);
        return outcome(second.run(10'000));
    }
    void loadInto(host::Machine &machine) const { machine.write(0, image.data(), image.size()); }
    const std::vector<std::uint8_t> &bytes() const { return image; }
    static std::string outcome(const host::Machine::Result &result)
    {
        if (result.end == host::Machine::Result::Exited)
            return std::to_string(result.exitCode & 0xFF);
        return result.end == host::Machine::Result::LimitReached ? "didn't end" : result.message;
    }

private:
    void put(std::uint32_t address, const void *bytes, std::size_t size)
    {
        if (image.size() < address + size)
            image.resize(address + size);
        std::memcpy(&image[address], bytes, size);
    }

    std::vector<std::uint8_t> image;
    std::uint32_t position = 0;
};
