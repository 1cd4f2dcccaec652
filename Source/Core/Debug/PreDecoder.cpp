/*
 * Decodes the instruction at the core's PC without executing it, and condenses the result into a
 * verdict. fetch() reads the code through the debugger's side-effect-free access, then decode()
 * runs a decoder on it with an emitter that notes a few properties instead of producing
 * operations. Meanwhile the decoder calls noteCases(), which sets flags in the same verdict; the
 * tells... switches mask the result at the end.
 */
#include "Core/Debug/PreDecoder.h"

#include "Core/Debug/DebuggerImpl.h"
#include "Core/State/CoreState.h"
#include "Core/SystemRegisters/SystemRegister.h"
#include "Translator/DecoderDriver.h"
#include "Translator/OpEmitter.h"
#include "Translator/UnpredictableDecodeModifier.h"

namespace {

// Records only these properties of the decoded instruction.
class Observer final : public OpEmitter {
public:
    bool isUndefined = false, isHint = false, maintainsCaches = false; // by address

private:
    void prefetchImmediate(std::uint32_t, Reg, std::int32_t) override { isHint = true; }
    void prefetchRegisterOffset(std::uint32_t, Reg, Reg, ShiftType, std::uint32_t) override { isHint = true; }
    void systemRegisterWrite(Reg, std::uint32_t key) override
    {
        constexpr unsigned instructions = 1, caches = 7, zeroing = 4, toCoherency = 6;
        const auto [op0, op1, crn, crm, op2] = SysRegEncoding::fromKey(key);
        // By the encoding (op0, op1, CRn, CRm, op2), DC IVAC is 1, 0, 7, 6, 1 and counts, while DC
        // ISW, with op2 = 2, works by set and way and doesn't. With op1 = 3, everything from DC
        // ZVA (CRm = 4) on counts.
        maintainsCaches = op0 == instructions && crn == caches && (op1 == 3 ? crm >= zeroing : op1 == 0 && crm == toCoherency && op2 == 1);
    }
    void undefinedInstruction() override { isUndefined = true; }
    void undefinedInstructionNotified() override { isUndefined = true; }
    void unsupportedOperation(const char *) override {}
};

}

bool PreDecoder::fetch(DecodedInst &instruction, const Decoder &decoder) const
{
    instruction.address = state.getCurrentPC();
    std::uint8_t bytes[4]{};
    const std::uint32_t granule = decoder.fetchGranule();
    const auto read = [&](std::uint32_t from, std::uint32_t count) { return state.debugger->readProgram(instruction.address + from, bytes + from, count, count); };
    if (!read(0, granule))
        return false;
    // The first halfword tells the size. With a granule of 2, an instruction of 4 bytes takes a
    // second read at offset 2. A short instruction at the end of memory still decodes, as nothing
    // after it is read.
    instruction.size = static_cast<std::uint8_t>(decoder.instructionSize(bytes[0] | bytes[1] << 8));
    if (instruction.size > granule && !read(granule, instruction.size - granule))
        return false;
    // The upper half stays zero for a two-byte instruction. The last byte is widened before the
    // shift, since as an int it could reach the sign bit and fill the upper 32 bits with ones.
    instruction.opcode = bytes[0] | bytes[1] << 8 | bytes[2] << 16 | std::uint64_t{bytes[3]} << 24;
    instruction.itState = state.getItState();
    return true;
}

PreDecoder::Verdict PreDecoder::decode()
{
    // noteCases() only sets flags, so those of the previous call have to go first.
    verdict = {};
    const std::unique_ptr<Decoder> decoder = Decoder::make(static_cast<InstructionSet>(state.getInstructionSetState()), state.features);
    decoder->setUnpredictablePolicy(state.unpredictablePolicy);
    if (!isOn || !fetch(decoder->record(), *decoder))
        return {};
    Observer observer;
    TranslationState context = DecoderDriver::contextOf(state);
    context.singleInstruction = true;
    decoder->beginTranslation(observer, *this, context);
    decoder->decode();
    verdict.size = decoder->record().size;
    verdict.isUnpredictable &= tellsUnpredictable;
    verdict.hasWrongFixedBits &= tellsFixedBits;
    verdict.isUndefined = observer.isUndefined && tellsUndefined;
    // Prefetches don't count as accesses, even if the decoder says so; cache maintenance by
    // address does.
    verdict.accessesMemory = ((decoder->accessesMemory() && !observer.isHint) || observer.maintainsCaches) && tellsAccesses;
    return verdict;
}

const std::vector<DecodeCaseReport> *PreDecoder::noteCases(std::span<const DecodeCaseReport> cases)
{
    for (const DecodeCaseReport &report : cases)
        (report.kind == UnpredictableDecodeModifier::FixedBits ? verdict.hasWrongFixedBits : verdict.isUnpredictable) = true;
    return nullptr;
}
