#include "Core/Component/PointerAuthentication.h"

#include "Core/Component/CoreExtensions.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Features/CoreFeatures.h"
#include "Features/ForcedEvents.h"
#include "Framework/Bits.h"
#include "Framework/ComponentTrace.h"
#include "Framework/SerializationInterface.h"
#include "Framework/TraceFields.h"
#include "Memory/VMSA/VMSA.h"

namespace {

constexpr unsigned rangeBit = 55; // selects the address range of a pointer, and is never part of its code

constexpr bool isSet(std::uint64_t value, unsigned number)
{
    return value >> number & 1;
}

bool isData(PointerAuthentication::WhichKey key)
{
    return key >= PointerAuthentication::DataA;
}

unsigned topBit(std::uint64_t pointer, bool isData, const PointerLayouts &layouts)
{
    return layouts[isSet(pointer, rangeBit)].ignoresTopByte(isData) ? 55 : 63;
}

// A mask of the bits of a pointer that hold no address, from the top bit down. The selector is the number of the bit among them that tells
// the pointer's address range: rangeBit; only sign() can take bit 63, where the top byte holds no tag.
std::uint64_t fieldOf(std::uint64_t pointer, unsigned top, unsigned selector, const PointerLayouts &layouts)
{
    const unsigned bottom = layouts[isSet(pointer, selector)].addressBits;
    return (bit(top) - bit(bottom)) | bit(top);
}

std::uint64_t extended(std::uint64_t pointer, std::uint64_t field, unsigned selector)
{
    return isSet(pointer, selector) ? pointer | field : pointer & ~field;
}

constexpr kq::EnumName keyNames[] = {{0, "APIAKey_EL1"}, {1, "APIBKey_EL1"}, {2, "APDAKey_EL1"}, {3, "APDBKey_EL1"}, {4, "APGAKey_EL1"},
                                     {5, "PAC_KEY_P"},   {6, "PAC_KEY_U"},   {7, "PAC_KEY_P_NS"}, {8, "PAC_KEY_U_NS"}};

std::uint64_t replaced(std::uint64_t value, std::uint64_t field, std::uint64_t by)
{
    return (value & ~field) | (by & field);
}

} // namespace

PointerAuthentication::PointerAuthentication(CoreStateRuvel &core)
    : core(core)
    , level(core.features.pointerAuthenticationLevel)
    , checks("POINTER_AUTH", "Called when execution hits a pointer authentication check", [&core] { core.requestCodeCacheFlush(); })
{
    checks.addField(kq::fields::choice("KEY_USED", 1, "Pointer authentication key", keyNames));
    checks.addField(kq::fields::boolean("AUTH_STATE", "Authentication result"));
    core.lateRegisters.define(lateRegister::PointerKeys, [this] { keys = written; });
}

void PointerAuthentication::write(std::uint64_t &half, std::uint64_t value)
{
    core.lateRegisters.write(lateRegister::PointerKeys, [&] { half = value; });
}

void PointerAuthentication::publishTraceSources(kq::ComponentTrace &registry)
{
    registry.addTraceSource(&checks);
}

void PointerAuthentication::serialize(cp::SerializationInterface &serializer)
{
    arrayField(serializer, "apkey_low", written.low);
    arrayField(serializer, "apkey_high", written.high);
    if (!serializer.has("used_apkey_low")) {
        keys = written;
        return;
    }
    arrayField(serializer, "used_apkey_low", keys.low);
    arrayField(serializer, "used_apkey_high", keys.high);
}

// Also sets outcome, by which translated code learns whether it has to raise an exception.
bool PointerAuthentication::mayUse(WhichKey key)
{
    constexpr unsigned enables[] = {Sctlr::EnIA, Sctlr::EnIB, Sctlr::EnDA, Sctlr::EnDB};
    outcome = 0;
    if (key != Generic && !hasBit(core.currentSctlr, enables[key]))
        return false;
    const auto isHostedProgram = [&] { return core.exceptionLevel == 0 && core.hasHostExtension() && core.isTgeSet(); };
    if (!hasBit(core.hcr.applied, Hcr::API) && core.isBelowEnabledEL2() && !isHostedProgram())
        outcome = 2;
    else if (core.exceptionLevel < 3 && core.features.hasEL3 && !hasBit(core.scr, Scr::API))
        outcome = 3;
    return outcome == 0;
}

// Computed by a plug-in if it has an algorithm of its own, otherwise by compute(). That is a simple algorithm of this model, as the
// architecture lets each implementation choose one.
std::uint64_t PointerAuthentication::code(std::uint64_t value, std::uint64_t modifier, WhichKey key) const
{
    std::uint64_t result;
    if (core.extensions && core.extensions->sign({value, modifier, keys.low[key], keys.high[key], key}, result))
        return result;
    return compute(value, modifier, keys.low[key], keys.high[key], key);
}

std::uint64_t PointerAuthentication::compute(std::uint64_t value, std::uint64_t modifier, std::uint64_t keyLow, std::uint64_t keyHigh, WhichKey key)
{
    // Shifts to the left, or to the right where negative
    constexpr int shifts[][3] = {{12, -25, 27}, {-12, 25, -27}, {27, -25, 12}, {-27, 25, -12}, {12, 27, -25}};
    std::uint64_t result = ((keyLow + value) ^ (keyHigh + modifier)) + 0x9e3779b97f4a7c15;
    for (const int shift : shifts[key])
        result ^= shift > 0 ? result << shift : result >> -shift;
    return result * 0x2545f4914f6cdd1d;
}

std::uint64_t PointerAuthentication::sign(std::uint64_t pointer, std::uint64_t modifier, WhichKey key)
{
    if (!mayUse(key))
        return pointer;
    const PointerLayouts &layouts = core.mmu->getPointerLayouts();
    SignedPointer &known = placeFor(modifier);
    if (known.pointer == pointer && isKnown(known, modifier, key, layouts))
        return known.result;
    const bool data = isData(key);
    const bool hasTags = (level >= SecondVersion && core.features.hasConstantCodeField) || layouts[0].ignoresTopByte(data) || layouts[1].ignoresTopByte(data);
    const unsigned selector = hasTags ? rangeBit : 63, top = topBit(pointer, data, layouts);
    const std::uint64_t field = fieldOf(pointer, top, selector, layouts);
    const std::uint64_t canonical = extended(pointer, field, selector);
    std::uint64_t result = code(canonical, modifier, key);
    if (level >= SecondVersion)
        result ^= pointer;
    else if (canonical != pointer)
        result = level == Enhanced ? 0 : result ^ bit(top - 1);
    result = replaced(replaced(pointer, field, result), bit(rangeBit), canonical);
    if (canonical == pointer)
        known = {pointer, result, modifier, keys.low[key], keys.high[key], key, layouts};
    return result;
}

std::uint64_t PointerAuthentication::authenticate(std::uint64_t pointer, std::uint64_t modifier, WhichKey key, bool isCombined)
{
    if (!mayUse(key))
        return pointer;
    const SignedPointer &known = placeFor(modifier);
    if (known.result == pointer && !checks.isActive() && !core.forced && isKnown(known, modifier, key, core.mmu->getPointerLayouts()))
        return known.pointer;
    const std::uint64_t result = checked(pointer, modifier, key);
    outcome = faults(result, key, isCombined);
    return result;
}

std::uint64_t PointerAuthentication::checked(std::uint64_t pointer, std::uint64_t modifier, WhichKey key)
{
    const PointerLayouts &layouts = core.mmu->getPointerLayouts();
    const unsigned top = topBit(pointer, isData(key), layouts);
    const std::uint64_t field = fieldOf(pointer, top, rangeBit, layouts);
    const std::uint64_t canonical = extended(pointer, field, rangeBit);
    const std::uint64_t codeField = field & ~bit(rangeBit);
    // From the second version on, the code is combined with the bits that it replaces by exclusive OR.
    const std::uint64_t right = level >= SecondVersion ? canonical & codeField : 0;
    std::uint64_t found = (pointer ^ code(canonical, modifier, key)) & codeField;
    const bool isWrong = found != right;
    if (core.forced && core.forced->decide(ForcedEvents::PointerAuthentication, isWrong) != isWrong)
        found = isWrong ? right : right ^ (codeField & -codeField);
    if (checks.isActive())
        checks.fire(static_cast<std::uint8_t>(key), found == right);
    if (level >= SecondVersion)
        return replaced(pointer, codeField, found);
    if (found == right)
        return canonical;
    // Makes the address non-canonical, so that its use faults.
    const std::uint64_t error = key & 1 ? 2 : 1;
    return replaced(canonical, std::uint64_t{3} << (top - 2), error << (top - 2));
}

bool PointerAuthentication::faults(std::uint64_t result, WhichKey key, bool isCombined) const
{
    if (level < Faulting || (level == Faulting && isCombined))
        return false;
    const PointerLayouts &layouts = core.mmu->getPointerLayouts();
    const std::uint64_t field = fieldOf(result, topBit(result, isData(key), layouts), rangeBit, layouts);
    return result != extended(result, field, rangeBit);
}

std::uint64_t PointerAuthentication::strip(std::uint64_t pointer, bool isData)
{
    const PointerLayouts &layouts = core.mmu->getPointerLayouts();
    return extended(pointer, fieldOf(pointer, topBit(pointer, isData, layouts), rangeBit, layouts), rangeBit);
}

std::uint64_t PointerAuthentication::genericCode(std::uint64_t value, std::uint64_t modifier)
{
    return mayUse(Generic) ? code(value, modifier, Generic) & 0xffffffff00000000 : 0;
}

void PointerAuthentication::raiseException(std::uint32_t failureSyndrome)
{
    constexpr std::uint32_t trapped = 0x26000000;
    if (outcome > 1)
        core.raiseTrapToLevel(outcome, trapped);
    else
        core.raiseUndefined(failureSyndrome);
}
