#include "CodeGen/Compiler.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Core/StateRuvel/SpecialRegisters.h"
#include "Core/SystemRegisters/SysCoproc.h"

// System instructions for an address, such as cache maintenance and zeroing. Where the guest's memory is plain host memory, translated code
// does what is left to do by itself.

using namespace x64;

// Clears so many bytes from rdx on. rax and xmm0 are lost.
static void clearMemory(CodeGen &code, std::uint32_t bytes)
{
    constexpr std::uint32_t vector = 16, atOnce = 128;
    code.xorps(xmm0, xmm0);
    const auto clear = [&](std::uint32_t size) {
        for (std::uint32_t offset = 0; offset < size; offset += vector)
            code.movdqu(memory(rdx, static_cast<std::int32_t>(offset)), xmm0);
    };
    if (bytes < vector) {
        for (std::uint32_t offset = 0; offset < bytes; offset += 4)
            code.mov(memory(rdx, static_cast<std::int32_t>(offset)).as(4), 0);
    } else if (bytes <= atOnce) {
        clear(bytes);
    } else {
        CGLabel next;
        code.mov(eax, bytes / atOnce);
        code.bindOwing(next);
        clear(atOnce);
        code.add(rdx, atOnce);
        code.sub(eax, 1);
        code.jumpOwing(HostCondition::NotEqual, next);
    }
}

bool Compiler::affectHostMemory(Reg address, std::uint32_t key)
{
    const SysCoproc *const registers = ruvel().sysCoproc;
    const std::optional<MemoryEffect> effect = registers ? registers->getMemoryEffect(key) : std::nullopt;
    if (!effect)
        return false;
    load(r12, address);
    if (effect->clearedBytes)
        accessCode.emitNoteCleared(effect->clearedBytes, code);
    if (singleInstruction)
        return false;
    CGLabel usual, refused, done;
    const bool isRead = !effect->needsWriting;
    const std::int32_t debt = code.debt();
    const DirectRun *const place = accessCode.emitFindHostMemory(isRead, code, usual);
    if (!place)
        return false;
    if (effect->isHeard) {
        code.cmp(variable(effect->isHeard), 0);
        code.jumpOwing(HostCondition::NotEqual, usual);
    }
    registers->emitListenerCheck(code, false, usual);
    if (effect->clearedBytes) {
        code.mov(rax, r12);
        code.and_(rax, -static_cast<std::int32_t>(effect->clearedBytes));
        code.add(rdx, rax);
        clearMemory(code, effect->clearedBytes);
    }
    code.bindOwing(done);

    cold.bind(usual);
    cold.owe(debt);
    storePosition(cold, currentPc);
    SpecialRegisters(ruvel()).emitWrite(cold, key);
    cold.test(ecx, ecx);
    cold.jump(HostCondition::NotZero, refused);
    accessCode.emitRememberHostMemory(isRead, *place, cold);
    state.emitLoadSchedulerWords(cold, isA64());
    cold.owe(-debt);
    cold.jump(done);
    cold.bind(refused);
    state.emitLoadSchedulerWords(cold, isA64());
    refuseAccess(accessSyndrome(key, address, false));
    return true;
}
