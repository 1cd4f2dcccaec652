#include "Core/Component/Core.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Guest/AArch32Kernel.h"

#include <gtest/gtest.h>

#include <random>

// Executes random words of A32 and T32, with more system instructions than chance would give. The simulator must not crash, and a sanitizer
// must find nothing.
TEST(AArch32, SurvivesAnyWord)
{
    using Kernel = AArch32Kernel;
    constexpr std::uint32_t code = 0x1000, words = 2000, sctlrAfterReset = 0xC50838;
    for (unsigned seed = 0; seed < 24; ++seed) {
        const bool isT32 = seed & 1, isNonSecure = seed & 2;
        std::mt19937 random(seed);
        Kernel kernel;
        kernel.branch(0x100);
        for (std::uint32_t vector = Kernel::UndefinedVector; vector <= Kernel::FiqVector; vector += 4)
            kernel.returnWith(vector < Kernel::PrefetchVector ? 0 : 4);
        kernel.at(0x100);
        if (isNonSecure)
            kernel.leaveSecureState();
        for (unsigned number = 0; number < 15; ++number)
            kernel.mov(number, random() & 0xFFFFC);
        const std::uint32_t prepared = (kernel.here() - 0x100) / 4;
        kernel.at(code);
        for (unsigned i = 0; i < words; ++i) {
            std::uint32_t word = random();
            switch (random() % (isT32 ? 4 : 8)) {
            case 0: word = isT32 ? (word & 0x2FFF007F) | 0x8000F380 : word | 0xF0000000; break;                 // system control
            case 1: word = isT32 ? (word & 0xF0EF00FF) | 0x0F10EE00 : (word & 0x00FFF0EF) | 0xEE000F10; break; // MCR and MRC
            case 4: word = (word & 0x006FFFFF) | 0xE1000000; break;                                            // status
            }
            kernel.word(word);
        }

        host::Machine machine("QOR_Sarnv8-A_MP", Kernel::resetToAArch32);
        kernel.loadInto(machine);
        machine.run(prepared);
        CoreStateRuvel &state = *machine.getCore().getState().asCoreStateRuvel();
        const std::uint32_t mode = state.getCurrentMode();
        for (unsigned i = 0; i < words; ++i) {
            if (i % 16 == 0 && !state.isAArch64State()) {
                for (const std::uint32_t bank : {0, 1})
                    state.writeSCTLR(sctlrAfterReset, bank);
                state.instructionSynchronizationBarrier();
                state.writePstate(mode | isT32 << 5 | 0x1C0, 0x0600FFFF, CoreStateRuvel::PstateLayout::AArch32);
            }
            state.signalWfiWakeup(0);
            state.sendEvent(EventSource::Unspecified);
            state.setPC(code + 4 * i);
            machine.run(3);
        }
        EXPECT_GT(state.instructionCount, words);
    }
}
