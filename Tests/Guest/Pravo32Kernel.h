#pragma once

#include "Guest/AArch32Kernel.h"

#include <gtest/gtest.h>

// An A32 program for models that only have AArch32. The vector table is at address 0, where the core starts: the R profile and the oldest
// cores can't move it. An undefined instruction ends the program with the exit code "undefined".
struct Pravo32Kernel : AArch32Kernel {
    static constexpr std::uint32_t start = 0x100, undefined = 0xDEAD;

    Pravo32Kernel()
    {
        branch(start);
        at(UndefinedVector);
        branch(0x80);
        at(0x80);
        mov(4, undefined);
        exit(4);
        at(start);
    }
    static std::string valueOf(const char *model, Cp15Encoding reg, const host::Settings &settings = {})
    {
        Pravo32Kernel kernel;
        kernel.mrc(4, reg);
        kernel.exit(4);
        return kernel.outcomeOn(model, settings);
    }

    // Whether a model has an instruction. It is an A32 word, or a T32 instruction if isT32 is true or if it has 16 bits. It finds floating
    // point enabled, and addresses in R1 and R3.
    static bool has(const char *model, std::uint32_t instruction, bool isT32 = false)
    {
        Pravo32Kernel kernel;
        kernel.set({1, 0, 0, 2}, 0xF00000); // CPACR
        kernel.set({7, 0, 5, 4}, 0);        // an old encoding of ISB, which every model has
        kernel.mov(0, 1 << 30);
        kernel.word(0xEEE80A10); // vmsr fpexc, r0
        kernel.mov(1, 0x2000);
        kernel.mov(3, 0x2000);
        const auto upper = static_cast<std::uint16_t>(instruction >> 16), lower = static_cast<std::uint16_t>(instruction);
        constexpr std::uint16_t bxPc = 0x4778, nop = 0x46C0;
        if (upper && !isT32) {
            kernel.word(instruction);
        } else {
            kernel.word(0xE28F0001); // add r0, pc, #1
            kernel.word(0xE12FFF10); // bx r0
            upper ? kernel.halfwords({upper, lower, bxPc, nop}) : kernel.halfwords({lower, bxPc, nop, nop});
        }
        kernel.mov(4, 1);
        kernel.exit(4);
        const std::string outcome = kernel.outcomeOn(model);
        EXPECT_TRUE(outcome == "1" || outcome == std::to_string(undefined)) << outcome;
        return outcome == "1";
    }

    // Switches the MMU on, with a table of short descriptors. Permissions count for domain 0.
    static constexpr std::uint32_t withDataCaches = 1 << 2;
    void translate(std::uint32_t table, std::uint32_t controls = 0)
    {
        set(ttbr0, table);
        set(dacr, 1);
        mrc(0, sctlr);
        mov(12, 1 | controls);
        addRegister(0, 0, 12);
        mcr(sctlr, 0);
    }

    // --- Registers of units that belong to the cluster, at offsets from CBAR. R8 keeps that address. "interface" is the offset of the
    // core's interrupt interface, which differs between models.

    static constexpr std::uint32_t distributor = 0x1000;

    void writeUnit(std::uint32_t offset, std::uint32_t value) // changes R1 and R2
    {
        mov(1, offset);
        addRegister(1, 1, 8);
        mov(2, value);
        store(2, 1);
    }
    void enableInterrupts(std::uint32_t interface, std::uint32_t privateInterrupts)
    {
        mrc(8, {15, 4, 0, 0});
        writeUnit(distributor + 0x100, privateInterrupts);
        writeUnit(interface + 4, 0xF0);
        writeUnit(interface, 1);
    }
    // Begins the IRQ handler: takes an interrupt, puts its number into R10, and ends the interrupt at the controller. The test writes what
    // follows, and then endHandler().
    void beginHandler(std::uint32_t interface)
    {
        constexpr std::uint32_t handler = 0x2800;
        at(IrqVector);
        branch(handler);
        at(handler);
        word(0xE24EE004); // sub lr, lr, #4
        mov(11, interface + 12);
        addRegister(11, 11, 8);
        load(10, 11);
        store(10, 11);    // has no effect, since the register is read-only
        word(0xE58BA004); // str r10, [r11, #4]: ends the interrupt
    }
    void endHandler() { word(0xE1B0F00E); } // movs pc, lr
};
