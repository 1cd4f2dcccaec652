#include "CodeGen/WordTranslator.h"

#include <gtest/gtest.h>

#include <xmmintrin.h>

TEST(CompilerFloatingPoint, KeepsTheGuestsModesWhateverTheHostProgramPrefers)
{
    WordTranslator guest(WordTranslator::withVectors);
    CoreStateRuvel &state = guest.machine.core.state;
    state.fpAccessTrapWord = 0;
    state.writeFpsr(0x10); // inexact: from now on the host may compute
    state.writeDRegister(1, 0x3ff0000000000000);
    state.writeDRegister(2, 1);
    guest.translate({0x1e622820 /* fadd d0, d1, d2 */});

    const unsigned before = _mm_getcsr(), preferred = _MM_MASK_MASK | _MM_ROUND_UP;
    _mm_setcsr(preferred);
    guest.machine.run();
    const unsigned after = _mm_getcsr();
    _mm_setcsr(before);
    EXPECT_EQ(state.readDRegister(0), 0x3ff0000000000000u);
    EXPECT_EQ(after & ~_MM_EXCEPT_MASK, preferred);
}
