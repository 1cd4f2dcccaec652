#include "Memory/InstructionSide/DecodeContext.h"

#include "HostCode/CodeGen.h"
#include "Memory/InstructionSide/InstructionSide.h"

#include <algorithm>
#include <bit>
#include <cstddef>
#include <ranges>

// Selects the translations that fit the core's current state, and writes the look-up by which indirect branches find them. There is a
// DecodeContext for each instruction set; "other" is that of the set to which branches can change.

namespace {

const CompileContext::RecentPages noPages;

}

DecodeContext::DecodeContext(InstructionSide &cache, DecodeContext *other, JumpTargets **placeOfTargets)
    : cache(cache)
    , other(other)
    , recentPages(&noPages)
    , targetsInUse(placeOfTargets ? *placeOfTargets : usualPlace)
{
    if (other)
        other->other = this;
}

void DecodeContext::selectAmongKnown(std::uint64_t contextKey)
{
    const auto found = std::ranges::find(compileContexts, contextKey, [](const auto &each) { return each.first; });
    selected = found == compileContexts.end() ? nullptr : found->second.get();
    if (selected) {
        selected->selectAddressSpace(cache.addressSpace);
        targetsInUse = selected->jumpTargets;
    }
    recentPages = selected ? &selected->getRecentPages() : &noPages;
    jumpTargets = selected ? &targetsInUse : nullptr;
}

// Processes can share translated code if it runs at any virtual address. That is fixed when a CompileContext is made, so all are made anew.
void DecodeContext::setSharesPages(bool newValue)
{
    if (std::exchange(sharesPages, newValue) != newValue)
        clear();
}

CompileContext &DecodeContext::current()
{
    if (!selected) {
        const std::uint64_t key = cache.contextKey();
        compileContexts.emplace_back(key, std::make_unique<CompileContext>(cache, sharesPages, targetsInUse));
        select(key);
    }
    return *selected;
}

void DecodeContext::clear()
{
    compileContexts.clear();
    selected = nullptr;
    recentPages = &noPages;
    jumpTargets = nullptr;
    targetsInUse = nullptr;
}

// For branches that have changed the instruction set: their target is looked up in the other set's translations.
void DecodeContext::emitJumpToOtherSet(CodeGen &code, CGLabel &notFound)
{
    if (!other)
        return code.jump(notFound);
    other->emitLookup(code, notFound);
    code.jump(x64::rcx);
}

void DecodeContext::emitLookup(CodeGen &code, CGLabel &notFound, const HostMemory *place)
{
    using namespace x64;
    using Place = CompileContext::RecentPage;
    using Set = CompileContext::RecentSet;
    using Holder = TranslationHolder;
    constexpr std::size_t sets = std::tuple_size_v<CompileContext::RecentPages>;
    constexpr std::size_t ways = sizeof(Set) / sizeof(Place);

    const auto findPlace = [&] { // puts the place for the address into r8, and the jump targets into rdx
        code.mov(rdx, memory(rdx));
        if (place)
            code.mov(eax, *place);
        else
            JumpTargets::emitIndex(code, rax);
        code.lea(r8, JumpTargets::place(rdx, rax));
    };
    const auto findOtherPlace = [&](std::uint32_t other) { // puts another place of the same cache line into r9
        code.mov(r9, r8);
        code.xor_(r9, other * JumpTargets::indexScale);
    };
    const auto moveTarget = [&](std::uint32_t other) { // from the place in r8 to that in r9
        code.mov(r10, memory(r8, offsetof(JumpTargets::Target, page)));
        code.mov(r11, memory(r8, offsetof(JumpTargets::Target, code)));
        code.xor_(r10, other);
        code.mov(memory(r9, offsetof(JumpTargets::Target, page)), r10);
        code.mov(memory(r9, offsetof(JumpTargets::Target, code)), r11);
        code.restoreR10();
    };

    // The written code first looks among the jump targets. Most jumps have looked in the address's own place before they come here, but not
    // those from a loop's end or after a new turn: so it begins there. A target that is found in one of the other places changes places
    // with the first.
    CGLabel search, end;
    code.mov(rdx, variable(&jumpTargets));
    code.test(rdx, rdx);
    code.jump(HostCondition::Zero, search);
    findPlace();
    JumpTargets::emitPage(code, rax);
    code.mov(rcx, memory(r8, offsetof(JumpTargets::Target, code)));
    code.cmp(rax, memory(r8, offsetof(JumpTargets::Target, page)));
    code.jump(HostCondition::Equal, end);
    for (const std::uint32_t other : JumpTargets::otherPlaces) {
        CGLabel next;
        findOtherPlace(other);
        code.lea(rcx, memory(rax, static_cast<std::int32_t>(other)));
        code.cmp(rcx, memory(r9, offsetof(JumpTargets::Target, page)));
        code.jump(HostCondition::NotEqual, next);
        code.mov(rcx, memory(r9, offsetof(JumpTargets::Target, code)));
        moveTarget(other);
        code.mov(memory(r8, offsetof(JumpTargets::Target, page)), rax);
        code.mov(memory(r8, offsetof(JumpTargets::Target, code)), rcx);
        code.jump(end);
        code.bind(next);
    }
    code.bind(search);

    // Looks for the page among the recent ones.
    code.mov(rcx, guestPc);
    code.shr(rcx, std::countr_zero(Holder::codePageSize));
    code.mov(r8d, ecx);
    code.shr(r8d, std::countr_zero(sets));
    code.xor_(r8d, ecx);
    code.and_(r8d, sets - 1);
    code.shl(r8, std::countr_zero(sizeof(Set)));
    code.add(r8, variable(&recentPages));
    CGLabel found;
    for (std::size_t way = 1; way < ways; ++way) {
        code.cmp(rcx, memory(r8, offsetof(Place, number)));
        code.jump(HostCondition::Equal, found);
        code.add(r8, sizeof(Place));
    }
    code.cmp(rcx, memory(r8, offsetof(Place, number)));
    code.jump(HostCondition::NotEqual, notFound);
    code.bind(found);

    // Looks for the instruction's code.
    code.mov(r8, memory(r8, offsetof(Place, entries)));
    code.mov(ecx, guestPc.as(4));
    code.shr(ecx, std::countr_zero(Holder::unitSize));
    code.and_(ecx, Holder::units - 1);
    code.mov(ecx, memory(r8, rcx, sizeof(std::uint32_t), offsetof(Holder::Entries, code)).as(4));
    code.test(ecx, ecx);
    code.jump(HostCondition::Zero, notFound);
    code.add(rcx, memory(r8, offsetof(Holder::Entries, base)));

    // Adds the address to the jump targets, so that the next jump finds it without this look-up.
    code.mov(rdx, variable(&jumpTargets));
    code.mov(rax, memory(rdx));
    code.mov(rax, memory(rax, offsetof(JumpTargets, bit)));
    code.or_(memory(r8, offsetof(Holder::Entries, targetsIn)), rax);
    findPlace();
    CGLabel isFree, chosen;
    code.test(memory(r8, offsetof(JumpTargets::Target, page)).as(4), JumpTargets::isMoved); // a target that was moved here from its own place is simply overwritten
    code.jump(HostCondition::NotZero, isFree);
    for (const std::uint32_t other : JumpTargets::otherPlaces | std::views::reverse) { // the old target moves to an empty place, or else to the first one
        CGLabel next;
        findOtherPlace(other);
        if (other != JumpTargets::otherPlaces[0]) {
            code.cmp(memory(r9, offsetof(JumpTargets::Target, page)).as(4), -1);
            code.jump(HostCondition::NotEqual, next);
        }
        moveTarget(other);
        code.jump(chosen);
        code.bind(next);
    }
    code.bind(chosen);
    decltype(JumpTargets::filled)::emitNote(code, rdx, offsetof(JumpTargets, filled), r9);
    code.bind(isFree);
    JumpTargets::emitPage(code, rax);
    code.mov(memory(r8, offsetof(JumpTargets::Target, page)), rax);
    code.mov(memory(r8, offsetof(JumpTargets::Target, code)), rcx);
    decltype(JumpTargets::filled)::emitNote(code, rdx, offsetof(JumpTargets, filled), r8);
    code.bind(end);
}
