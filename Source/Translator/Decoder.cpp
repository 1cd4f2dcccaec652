#include "Translator/Decoder.h"

#include "Features/Kestrix.h"
#include "Translator/A32Decoder.h"
#include "Translator/A64Decoder.h"
#include "Translator/InstructionPatches.h"
#include "Translator/T32Decoder.h"
#include "Translator/TranslationHolder.h"
#include "Translator/UndefDecoder.h"
#include "Translator/UnpredictableDecodeModifier.h"

#include <utility>

// What the translation of an instruction consists of in every instruction set: breakpoints, the check of the time and the count come first,
// then what the instruction does, then checks for interrupts where they are due.

std::unique_ptr<Decoder> Decoder::make(InstructionSet instructionSet, const CoreFeatures &features)
{
    switch (instructionSet) {
    case InstructionSet::A64: return std::make_unique<A64Decoder>(features);
    case InstructionSet::A32: return std::make_unique<A32Decoder>(features);
    case InstructionSet::T32: return std::make_unique<T32Decoder>(features, instructionSet);
    case InstructionSet::Kestrix:
        if (hasKestrix(features))
            return std::make_unique<T32Decoder>(features, instructionSet);
        break;
    default: break;
    }
    return std::make_unique<UndefDecoder>(features, instructionSet);
}

Decoder::Decoder(const CoreFeatures &features, InstructionSet instructionSet) : features(features), instructionSet(instructionSet)
{
}

void Decoder::setUnpredictablePolicy(UnpredictablePolicy *newPolicy)
{
    policy = newPolicy;
    modifier = policy ? policy->getDecodeModifier() : nullptr;
}

void Decoder::beginTranslation(OpEmitter &newEmitter, Driver &newDriver, const TranslationState &newState)
{
    emitter = &newEmitter;
    driver = &newDriver;
    state = newState;
    lastCheck = 0;
}

// Queues the operations of the instruction, lets the core's choices for UNPREDICTABLE cases change them, and passes them to the code
// generator.
DecodeResult Decoder::decode()
{
    current.instructionSet = instructionSet;
    current.condition = DecodedInst::always;
    word = current.architecturalOpcode();
    result = {.continueBlock = true};
    unconditional = true;
    isReplaced = false;
    loads = stores = synchronizes = false;
    branchType = BranchTypeSource::Default;
    branchTypeLink = branchTypeFromX16OrX17 = false;
    ops.reset();
    if (modifier)
        modifier->beginInstruction(instructionSet, word);

    beginInstruction();
    if (state.patches)
        queuePatch();
    isAdmitted = !modifier || !modifier->wordFilter || modifier->wordFilter->admit(instructionSet, word);
    isForPlugin = state.hasPluginInstructions && driver->isForPlugin(current, false);
    decodeInstruction();
    queueEpilogue();

    if (modifier && modifier->isInvolved()) {
        if (const auto *const watched = driver->noteCases(modifier->getCases()))
            emitter->reportCases(watched);
        if (!isReplaced)
            modifier->instructionDecoded(ops, result);
    }
    // Cores differ in whether a conditional instruction first tests its condition or checks for traps. A64 has no such instructions. Those
    // that a plug-in executes always test the condition first, since the plug-in can't see whether they are skipped.
    const bool hasOrder = current.instructionSet != InstructionSet::A64 && !isForPlugin
        && !(isReplaced && state.hasPluginInstructions && driver->isForPlugin(current, true));
    ops.emitInstruction(*emitter, hasOrder ? features.conditionalCheckOrder : DelayedOpEmitter::ConditionFirst);
    return result;
}

// Emits what comes before the instruction's own operations. This isn't queued with them, so that decode modifiers can't change it.
void Decoder::beginInstruction()
{
    const bool inItBlock = !state.singleInstruction && (current.itState & 15) != 0;
    emitter->startInstruction(current.address, inItBlock ? InstCompileMode::InsideItBlock : InstCompileMode::EntryPoint, word,
        current.size, current.itState, branchTargetValidity());

    if (state.isRepeated)
        return;

    // Long code without branches has to check the time, too, and so has an IT block at the end of a page, where all other blocks end.
    const bool isInNextPage = TranslationHolder::pageOf(std::exchange(lastAddress, current.address)) != TranslationHolder::pageOf(current.address);
    if (isCheckDue() || (inItBlock && isInNextPage))
        emitter->checkTimeAndSignals();
    if (state.hasBreakpoints) // after the time, as where the core executes single instructions
        driver->forEachBreakpointAt(current.address, [this](std::uint32_t id) { emitter->checkBreakpoint(id); });
    emitter->countInstruction(current.ticks);
}

// Whether translated code checks the time before this instruction: it does where the instruction's end reaches or passes a multiple of the
// check interval.
bool Decoder::isCheckDue()
{
    const std::uint64_t end = current.address + current.size;
    if (end - lastCheck >= state.checkInterval)
        lastCheck = end - end % state.checkInterval;
    return end - lastCheck < current.size;
}

// Adds the barriers that firmware has asked for before or after this instruction.
void Decoder::queuePatch()
{
    const InstructionPatches::Action patch = state.patches->match(current.opcode, state.exceptionLevel, state.nonSecure);
    constexpr auto everywhere = MemoryBarrierDomain_t::FullSystem;
    constexpr auto all = MemoryBarrierTypes_t::All;
    if (patch.isBefore && patch.clearsExclusive)
        emitter->clearExclusive();
    if (patch.isBefore && patch.synchronizesData)
        emitter->dataSynchronizationBarrier(everywhere, all);
    if (patch.synchronizesContext) {
        synchronizes = true;
        ops.epilogue.add<&OpEmitter::instructionSynchronizationBarrier>();
    }
    if (patch.isBehind && patch.clearsExclusive)
        ops.epilogue.add<&OpEmitter::clearExclusive>();
    if (patch.isBehind && patch.synchronizesData)
        ops.epilogue.add<&OpEmitter::dataSynchronizationBarrier>(everywhere, all);
}

// Queues what follows the instruction: its branch type, the end of the core's turn if that shall follow load-exclusives, and a check for
// interrupts if the instruction may have caused one.
void Decoder::queueEpilogue()
{
    if (checksBranchTargets())
        queueBranchType();

    if (state.endsTurnsInLocks && result.instructionClass == DecodeResult::LoadExclusive) {
        ops.epilogue.add<&OpEmitter::endTurn>();
        synchronizes = true;
    }
    if (!state.debugState && (synchronizes || (accessesMemory() && (features.profile == CoreFeatures::MProfile || state.stopsAfterAccesses))))
        ops.epilogue.add<&OpEmitter::checkSignals>();
}

bool Decoder::checksBranchTargets() const
{
    return features.branchTargetChecks && features.profile != CoreFeatures::MProfile;
}

void Decoder::queueBranchType()
{
    const bool given = branchType == BranchTypeSource::Given;
    const bool branches = result.instructionClass == DecodeResult::ConditionalBranch
        || result.instructionClass == DecodeResult::Branch;
    // A branch jumps away before the end of its operations, so that the branch type for its target (FEAT_BTI) has to be set before them.
    if (given || branches)
        emitCheck<&OpEmitter::setBranchType>(given, branchTypeLink, branchTypeFromX16OrX17);
    else if (branchType == BranchTypeSource::Default)
        emit<&OpEmitter::setBranchType>(false, false, false);
}

void Decoder::queueBranchTypeUpdate(bool explicitly, bool link, bool fromX16OrX17)
{
    if (!checksBranchTargets())
        return;
    emit<&OpEmitter::setBranchType>(explicitly, link, fromX16OrX17);
    branchType = BranchTypeSource::Queued;
}

void Decoder::setBranchTypeArguments(bool link, bool fromX16OrX17)
{
    branchType = BranchTypeSource::Given;
    branchTypeLink = link;
    branchTypeFromX16OrX17 = fromX16OrX17;
}

void Decoder::replaceWithUndefined()
{
    ops.check.clearOperations();
    ops.main.clearOperations();
    emitCheck<&OpEmitter::undefinedInstructionNotified>();
    result.continueBlock = false;
    result.instructionClass = DecodeResult::Other;
    isReplaced = true;
    loads = stores = false;
}

// If these bits don't have the value that they should, the instruction is UNPREDICTABLE, and is decoded as if they had.
void Decoder::checkFixedBits(std::uint32_t mask, std::uint32_t value)
{
    if ((word & mask) == value || !modifier)
        return;
    modifier->recordCase(UnpredictableDecodeModifier::FixedBits);
    modifier->fixedBits(current, mask, value);
    word = current.architecturalOpcode();
}

std::uint64_t Decoder::branchTarget(std::int64_t offset) const
{
    const std::uint64_t target = readPc(current.instructionSet, current.address) + static_cast<std::uint64_t>(offset);
    return current.instructionSet == InstructionSet::A64 ? target : static_cast<std::uint32_t>(target);
}

// Reports a branch's target to the driver, which translates it soon. Targets of conditional forward branches are often never reached, so
// they are only translated when a branch gets there.
void Decoder::noteBranchTarget(std::int64_t offset)
{
    const std::uint64_t target = branchTarget(offset);
    if (unconditional || target <= current.address)
        driver->noteBranchTarget(target);
    endBlock();
}

void Decoder::noteConditionalBranchTarget(std::int64_t offset)
{
    unconditional = false;
    noteBranchTarget(offset);
}

void Decoder::queueInstructionSynchronization()
{
    synchronizes = true;
    emit<&OpEmitter::instructionSynchronizationBarrier>();
    if (state.singleInstruction || state.debugState || (current.itState & 15) != 0)
        return;
    queueBranchTypeUpdate(false, false, false);
    emit<&OpEmitter::endBlockAtNextInstruction>();
}

bool Decoder::ignoresWait()
{
    if (state.debugState && modifier)
        modifier->recordCase(UnpredictableDecodeModifier::DebugState);
    return state.debugState;
}

Decoder::BarrierScope Decoder::barrierScope(std::uint32_t option)
{
    // The lower two bits of the option name the accesses. Options that name none are full barriers.
    constexpr MemoryBarrierTypes_t types[] = {MemoryBarrierTypes_t::All, MemoryBarrierTypes_t::Loads,
        MemoryBarrierTypes_t::Stores, MemoryBarrierTypes_t::All};
    const bool full = (option & 3) == 0;
    return {full ? MemoryBarrierDomain_t::FullSystem : static_cast<MemoryBarrierDomain_t>(option >> 2), types[option & 3]};
}

// What the syndrome of a trapped instruction says of its condition, in which cores differ.
std::uint32_t Decoder::conditionSyndrome() const
{
    constexpr std::uint32_t valid = 1 << 24;
    const std::uint32_t condition = current.condition << 20;
    switch (current.instructionSet) {
    case InstructionSet::A64: return valid | DecodedInst::always << 20;
    case InstructionSet::A32: return valid | (features.conditionSyndromeMode == 3 ? DecodedInst::always << 20 : condition);
    default: break;
    }
    switch (features.conditionSyndromeMode) {
    case 1: return condition;
    case 2: return valid | condition;
    case 3: return valid | DecodedInst::always << 20;
    default: return 0;
    }
}

std::uint32_t Decoder::waitSyndrome(bool isWfe) const
{
    constexpr std::uint32_t exceptionClass = 0x01u << 26, longInstruction = 1 << 25;
    return exceptionClass | (current.size == 4 ? longInstruction : 0) | conditionSyndrome() | (isWfe ? 1 : 0);
}
