#include "Features/Kestrix.h"
#include "Translator/T32Decoder.h"

#include <algorithm>
#include <iterator>

// Decodes the T32 instructions that change the processor's state or raise exceptions, and those that only Kestrix has.

// In Debug state, a debugger can only let the core execute some of the 32-bit instructions. Returns true for the others.
bool T32Decoder::isUndefinedInDebugState() const
{
    // These can't be executed, except where a row's second mask and value match as well.
    constexpr struct {
        std::uint32_t mask, value;
        std::uint32_t exceptMask = 0, exceptValue = 1;
    } undefined[] = {
        {0xEFE00000, 0xEC000000},
        {0xEE000000, 0xEC000000, 0x01A00000, 0},          // LDC and STC
        {0xEF00F010, 0xEE00F010},                         // MRC of flags
        {0xEF000010, 0xEE000000},                         // CDP
        {0xEF000000, 0xEF000000},                         // Advanced SIMD
        {0xFE400000, 0xE8000000},                         // LDM, STM, RFE, SRS
        {0xFFE000E0, 0xE8C00000, 0x000F0000, 0x000F0000},
        {0xFE4F0000, 0xE84F0000},
        {0xFE000000, 0xEA000000},                         // calculations
        {0xFA008000, 0xF0000000},
        {0xFA008000, 0xF2000000, 0x01700000, 0x00400000}, // ... except MOVW and MOVT
        {0xFE000000, 0xFA000000},
        {0xF800D000, 0xF0008000, 0x03800000, 0x03800000}, // branches
        {0xF800D000, 0xF0009000},
        {0xF800C000, 0xF000C000},
        {0xFFF0D000, 0xF3C08000},
        {0xFFF0D020, 0xF3808000},                         // MSR and MRS of the CPSR
        {0xFFF0D020, 0xF3E08000},
        {0xFFF0D000, 0xF3A08000, 0x00000700, 0},          // CPS
        {0xFFF0D0E0, 0xF3B08000},
        {0xFFF0D000, 0xF3D08000, 0x000000FF, 0},          // SUBS PC, LR
        {0xFF80F000, 0xF7808000, 0x00700000, 0},          // HVC and SMC
        {0xFF80F000, 0xF780A000},
        {0xFE10F000, 0xF810F000, 0x006F0000, 0x006F0000}, // loads of the PC, and from there
        {0xFE1F0000, 0xF81F0000, 0x00600000, 0x00600000},
        {0xFE700000, 0xF8700000},
        {0xFF100000, 0xF9000000},
    };
    return current.size == 2
           || std::any_of(std::begin(undefined), std::end(undefined), [this](const auto &e) {
                  return (word & e.mask) == e.value && (word & e.exceptMask) != e.exceptValue;
              });
}

// --- One halfword

// CPS, SETEND and SETPAN
void T32Decoder::decodeProcessorState16()
{
    if (isMProfile())
        return bits(7, 5) == 3 ? decodeInterruptMasks16() : replaceWithUndefined();
    constexpr std::uint32_t change = 2;
    switch (bits(7, 5)) {
    case 0b000:
        return setPrivilegedAccessNever(bit(3));
    case 0b010:
        if (!bit(4) || bits(2, 0))
            break;
        return setEndianness(bit(3));
    case 0b011:
        if (bit(3))
            break;
        notInItBlock();
        return changeProcessorState(change | bits(4, 4), bits(2, 0), false, 0);
    }
    replaceWithUndefined();
}

void T32Decoder::decodeHalt16()
{
    if (isMProfile())
        return replaceWithUndefined();
    decodeHalt(bits(5, 0), features.semihostingImmediateT32Hlt);
}

// BKPT. In the M profile, semihosting calls are made by it.
void T32Decoder::decodeBreakpoint16()
{
    const std::uint32_t immediate = bits(7, 0);
    endBlock();
    if (isMProfile() && features.semihostingEnabled && immediate == features.semihostingImmediateT32Svc)
        return emit<&Op::supervisorCall>(immediate, true);
    emit<&Op::breakpointInstruction>(immediate);
}

// --- Kestrix

// Kestrix has these instructions in place of the 16-bit LDM and STM: calls of handlers, and short forms of accesses that compiled code
// often makes
void T32Decoder::decodeKestrix16()
{
    constexpr Reg r8{guest::r0 + 8}, r9{guest::r0 + 9}, r10{guest::r0 + 10};
    const auto transferWord = [&](bool isLoad, Reg base, std::int32_t words) {
        queueTransfer({isLoad, 2, field(2, 0), {.base = base, .offset = 4 * words}});
    };
    const auto passParameter = [&](std::uint32_t value) { emit<&Op::dataProcessing>(DataOperation::Mov, false, r8, Reg{}, ShifterOperand::constant(value)); };
    switch (bits(11, 8)) {
    case 0: // HBP
        passParameter(bits(7, 5));
        return branchToHandler(false, bits(4, 0));
    case 1:
        return replaceWithUndefined();
    case 2: case 3: // HB and HBL
        return branchToHandler(bit(8), bits(7, 0));
    case 4: case 5: case 6: case 7: // HBLP
        passParameter(bits(9, 5));
        return branchToHandler(true, bits(4, 0));
    case 8: case 9:
        return transferWord(true, field(5, 3), -static_cast<std::int32_t>(bits(8, 6)));
    case 10: // CHKA
        return emit<&Op::indexCheck>(Reg{bits(7, 7) << 3 | bits(2, 0)}, field(6, 3));
    case 11:
        return transferWord(true, r10, static_cast<std::int32_t>(bits(7, 3)));
    default:
        return transferWord(!bit(9), r9, static_cast<std::int32_t>(bits(8, 3)));
    }
}

void T32Decoder::branchToHandler(bool link, std::uint32_t handler)
{
    setBranchClass();
    endBlock();
    lastInItBlock();
    emit<&Op::branchToHandler>(link, handler * 32);
}

void T32Decoder::changeToKestrix(bool enters)
{
    constexpr std::uint32_t jBit = 1 << 24, hypLevel = 2;
    if (!hasKestrix(features) || (enters && state.exceptionLevel == hypLevel))
        return replaceWithUndefined();
    notInItBlock();
    emit<&Op::pstateFieldWriteImmediate>(enters ? jBit : 0, jBit);
    synchronizes = true;
    endBlock();
    emit<&Op::exitAfterInstruction>();
}

// --- Two halfwords

// What is encoded together with the branches: MSR, MRS, CPS, hints, barriers, BXJ, and what raises exceptions or returns from them
void T32Decoder::decodeControl()
{
    constexpr std::uint32_t ofStatusAndHints = 0b0111;
    if (bits(26, 23) == ofStatusAndHints)
        checkFixedBits(1 << 13, 0);
    switch (bits(26, 20)) {
    case 0b0111000:
    case 0b0111001:
    case 0b0111110:
    case 0b0111111:
        return decodeStatusRegister();
    case 0b0111010:
        return decodeProcessorStateAndHints();
    case 0b0111011:
        if (isMProfile())
            checkFixedBits(0x000F0F00, 0x000F0F00);
        return bits(7, 5) ? decodeBarrier() : changeToKestrix(bit(4));
    case 0b0111100:
        return decodeBranchToJ();
    case 0b0111101:
        return state.debugState ? emit<&Op::debugStateReturn>() : decodeExceptionReturn();
    case 0b1111000:
        return decodeDebugChangeState();
    case 0b1111110:
    case 0b1111111:
        return decodeExceptionGeneration();
    }
    replaceWithUndefined();
}

void T32Decoder::decodeStatusRegister()
{
    if (isMProfile())
        return decodeSpecialRegister();
    constexpr std::uint32_t banked = 1 << 5;
    const std::uint32_t selector = bits(20, 20) << 12 | (word & (banked | 1 << 4));
    if (bits(22, 21) == 3)
        return readStatusRegister(field(11, 8), selector | bits(19, 16) << 8);
    const Reg rn = field(19, 16);
    checkGeneral(Unpredictable::Rn, rn);
    beginStatusWrite(selector | bits(11, 8) << 8);
    emit<&Op::writeStatusRegister>(rn, selector | bits(11, 8) << 8);
}

void T32Decoder::decodeProcessorStateAndHints()
{
    if (!bits(10, 8))
        return decodeHint(bits(7, 0));
    if (isMProfile()) // the M profile only has the 16-bit CPS
        return;
    notInItBlock();
    changeProcessorState(bits(10, 9), bits(7, 5), bit(8), bits(4, 0));
}

// SUBS PC, LR, #imm8, which is ERET without a constant
void T32Decoder::decodeExceptionReturn()
{
    constexpr std::uint32_t hypLevel = 2;
    const std::uint32_t immediate = bits(7, 0);
    if (state.exceptionLevel == 0 || (state.exceptionLevel == hypLevel && immediate))
        return replaceWithUndefined();
    endBlock();
    lastInItBlock();
    if (immediate)
        emit<&Op::dataProcessing>(DataOperation::Sub, true, pc, lr, ShifterOperand::constant(immediate));
    else
        emit<&Op::exceptionReturn>();
}

// DCPS1 to DCPS3
void T32Decoder::decodeDebugChangeState()
{
    const std::uint32_t level = bits(1, 0);
    const bool exists = level && (level != 2 || features.hasEL2) && (level != 3 || features.hasEL3);
    if (!state.debugState || !exists || bits(14, 8))
        return replaceWithUndefined();
    emitCheck<&Op::checkDebugChangeState>(level);
    emit<&Op::debugChangeState>(level);
}

void T32Decoder::decodeExceptionGeneration()
{
    const bool isCall = !bits(14, 12);
    if (isCall && bit(20)) {
        lastInItBlock();
        return decodeSecureMonitorCall(bits(19, 16));
    }
    if (isCall)
        return decodeHypervisorCall(bits(19, 16) << 12 | bits(11, 0));
    replaceWithUndefined();
}
