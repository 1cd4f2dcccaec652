#include "Models/Pravo32/UnpredictableChoices.h"

#include "Core/Unpredictable/ArchitecturePolicy.h"
#include "Models/Pravo32/BexilWords.h"
#include "Models/Pravo32/DecodeChoices.h"

using namespace product;

// When software asks for a mode that the core lacks or that it may not enter, some products enter System mode, others set the upper bit of
// the mode, which is only clear in modes of the oldest cores, and the rest stay in their current mode.
static constexpr std::uint32_t systemMode = 0x1F, upperBit = 0x10;

void chooseForPravo32(Products model, ArchitectureChoices &choices)
{
    constexpr Products likeDelso = Delso | Dovra;
    choices.decodeChoices = decodeChoicesOfPravo32(model);
    if (model & bexils)
        choices.wordFilter = std::make_shared<BexilWords>();
    if (model & (bexils | lambros))
        choices.replaceRefusedMode = [](std::uint32_t, std::uint32_t) { return std::uint32_t{systemMode}; };
    else if (model & (likeDelso | dabros | lidvos | Qualdo))
        choices.replaceRefusedMode = [](std::uint32_t refused, std::uint32_t) { return refused | upperBit; };
    else
        choices.replaceRefusedMode = [](std::uint32_t, std::uint32_t present) { return present; };
    choices.canLeaveHypMode = model & (Dimor | Bofra);
    choices.readsAbsentBankedRegisters = model == Bofra;
    constexpr std::uint32_t monitorMode = 0x16;
    if (model & (Dimor | dabros))
        choices.replaceStackMode = [](std::uint32_t, std::uint32_t present) { return present; };
    else if (model & likeDelso)
        choices.replaceStackMode = [](std::uint32_t refused, std::uint32_t present) { return refused == monitorMode ? std::uint32_t{UnpredictablePolicy::noMode} : present; };
    if (model & (Dimor | Bofra | dabros))
        choices.missingSpsr = UnpredictablePolicy::MissingSpsr::Works;
    else if (model & likeDelso)
        choices.missingSpsr = UnpredictablePolicy::MissingSpsr::WorksForSrsInSystemMode;
    if (model & (likeDelso | dabros | lidvos))
        choices.maskedWatchpoint = static_cast<std::uint32_t>(UnpredictablePolicy::MaskedWatchpoint::UsesBytes);
    choices.refusesUserListInUserMode = model & likeDelso;
    choices.breakpointsComeBeforeVectors = model & (Dimor | Bofra | dabros);
    choices.absentCachesReadAsZero = model & (likeDelso | Bluvo);
    if (model == Bluvo) // CSSELR keeps any level that software selects
        choices.absentCacheLevels = 7;
    if (model & likeDelso)
        choices.reservedMemoryTypes = {.values = 1 << 6, .remapped = 1 << 6, .attributes = {.type = MemoryAttributes::DeviceNGnRnE, .shareability = MemoryAttributes::OuterShareable}, .setsShareability = true};
}
