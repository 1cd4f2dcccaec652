#include "Core/Component/PointerAuthentication.h"
#include "Core/StateRuvel/AllocationTags.h"
#include "Core/SystemRegisters/Table/RegisterFields.h"
#include "Memory/VMSA/TranslationRegisters.h"

namespace registerTable {

namespace {

using Mmu = VMSA;
using Regime = vmsa::TranslationRegisters;
using Keys = PointerAuthentication;

constexpr std::uint32_t secure = 0, nonSecure = 1; // the indices of EL3's and of EL1's copy

constexpr Rule *undefinedInSecure = trap<&LevelAccessControls::undefInSecure>,
               *tlorEL2 = toEL2<&State::hcr, Hcr::TLOR>, *tlorEL3 = toEL3<&State::scr, Scr::TLOR>;

constexpr Rule *apkEL2 = toEL2WhenClear<&State::hcr, Hcr::APK>, *apkEL3 = toEL3WhenClear<&State::scr, Scr::APK>;

constexpr Rule *ataEL2 = toEL2WhenClear<&State::hcr, Hcr::ATA>, *ataEL3 = toEL3WhenClear<&State::scr, Scr::ATA>;

bool hasTags(const CoreFeatures &features) { return features.memoryTaggingSupportLevel >= 2; }
bool hasTagFaults(const CoreFeatures &features) { return hasTags(features) && features.useMteEac08Encoding; }
bool hasTagFaultsBefore(const CoreFeatures &features) { return hasTags(features) && !features.useMteEac08Encoding; }
template <Guard *tagged, Guard *level>
bool both(const CoreFeatures &features) { return tagged(features) && level(features); }

bool hasAddressKeys(const CoreFeatures &features) { return features.hasPointerAuthentication; }
bool hasGenericKey(const CoreFeatures &features) { return features.hasGenericAuthentication; }
bool hasRegions(const CoreFeatures &features) { return features.hasLimitedOrdering; }

constexpr Row rows[] = {
    {"TTBR1_EL1", "Translation table base 1 (EL1)", {3, 0, 2, 0, 1}, {el1, tvm, trvm, fineTrap<37>}, ofRegime<&Regime::ttbr1, nonSecure>},
    {"TTBR0_EL1", "Translation table base 0 (EL1)", {3, 0, 2, 0, 0}, {el1, tvm, trvm, fineTrap<36>}, ofRegime<&Regime::ttbr0, nonSecure>},
    {"TCR_EL1", "Translation control (EL1)", {3, 0, 2, 0, 2}, {el1, tvm, trvm, fineTrap<32>}, ofRegime<&Regime::tcr, nonSecure>},
    {"TTBR0_EL3", "translation table base 0 (EL3)", {3, 6, 2, 0, 0}, {el3}, ofRegime<&Regime::ttbr0, secure>, hasEL3},
    {"TCR_EL3", "Translation control (EL3)", {3, 6, 2, 0, 2}, {el3}, ofRegime<&Regime::tcr, secure>, hasEL3},
    {"APIAKeyLo_EL1", "pointer authentication instruction key A low", {3, 0, 2, 1, 0}, {el1, apkEL2, fineTrap<7>, apkEL3}, unit<&Keys::readLow, &Keys::writeLow, Keys::InstructionA>, hasAddressKeys},
    {"APIAKeyHi_EL1", "pointer authentication instruction key A high", {3, 0, 2, 1, 1}, {el1, apkEL2, fineTrap<7>, apkEL3}, unit<&Keys::readHigh, &Keys::writeHigh, Keys::InstructionA>, hasAddressKeys},
    {"APIBKeyLo_EL1", "pointer authentication instruction key B low", {3, 0, 2, 1, 2}, {el1, apkEL2, fineTrap<8>, apkEL3}, unit<&Keys::readLow, &Keys::writeLow, Keys::InstructionB>, hasAddressKeys},
    {"APIBKeyHi_EL1", "pointer authentication instruction key B high", {3, 0, 2, 1, 3}, {el1, apkEL2, fineTrap<8>, apkEL3}, unit<&Keys::readHigh, &Keys::writeHigh, Keys::InstructionB>, hasAddressKeys},
    {"APDAKeyLo_EL1", "pointer authentication data key A low", {3, 0, 2, 2, 0}, {el1, apkEL2, fineTrap<4>, apkEL3}, unit<&Keys::readLow, &Keys::writeLow, Keys::DataA>, hasAddressKeys},
    {"APDAKeyHi_EL1", "pointer authentication data key A high", {3, 0, 2, 2, 1}, {el1, apkEL2, fineTrap<4>, apkEL3}, unit<&Keys::readHigh, &Keys::writeHigh, Keys::DataA>, hasAddressKeys},
    {"APDBKeyLo_EL1", "pointer authentication data key B low", {3, 0, 2, 2, 2}, {el1, apkEL2, fineTrap<5>, apkEL3}, unit<&Keys::readLow, &Keys::writeLow, Keys::DataB>, hasAddressKeys},
    {"APDBKeyHi_EL1", "pointer authentication data key B high", {3, 0, 2, 2, 3}, {el1, apkEL2, fineTrap<5>, apkEL3}, unit<&Keys::readHigh, &Keys::writeHigh, Keys::DataB>, hasAddressKeys},
    {"APGAKeyLo_EL1", "pointer authentication generic key A low", {3, 0, 2, 3, 0}, {el1, apkEL2, fineTrap<6>, apkEL3}, unit<&Keys::readLow, &Keys::writeLow, Keys::Generic>, hasGenericKey},
    {"APGAKeyHi_EL1", "pointer authentication generic key A high", {3, 0, 2, 3, 1}, {el1, apkEL2, fineTrap<6>, apkEL3}, unit<&Keys::readHigh, &Keys::writeHigh, Keys::Generic>, hasGenericKey},
    {"RGSR_EL1", "Random Allocation Tag seed", {3, 0, 1, 0, 5}, {el1, ataEL2, ataEL3}, unit<&AllocationTags::readRgsr, &AllocationTags::writeRgsr>, hasTags, rgsrFields},
    {"GCR_EL1", "Tag control register", {3, 0, 1, 0, 6}, {el1, ataEL2, ataEL3}, unit<&AllocationTags::readGcr, &AllocationTags::writeGcr>, hasTags, gcrFields},
    {"TFSRE0_EL1", "Accumulated Tag Check Fails (EL0)", {3, 0, 5, 6, 1}, {el1, ataEL2, ataEL3}, unit<&Mmu::getTFSR, &Mmu::setTFSR, 0u>, hasTagFaults, tfsrFields},
    {"TFSR_EL1", "Accumulated Tag Check fails (EL1)", {3, 0, 5, 6, 0}, {el1, nv1Trap, ataEL2, ataEL3}, unit<&Mmu::getTFSR, &Mmu::setTFSR, 1u>, hasTagFaults, tfsrFields},
    {"TFSR_EL2", "Accumulated Tag Check fails (EL2)", {3, 4, 5, 6, 0}, {el2, ataEL3}, unit<&Mmu::getTFSR, &Mmu::setTFSR, 2u>, hasTagFaults, tfsrFields},
    {"TFSR_EL3", "Accumulated Tag Check fails (EL3)", {3, 6, 5, 6, 0}, {el3}, unit<&Mmu::getTFSR, &Mmu::setTFSR, 3u>, both<hasTagFaults, hasEL3>, std::span(tfsrFields).first(1)},
    {"TFSRE0_EL1", "Accumulated Tag Check Fails (EL0)", {3, 0, 6, 6, 1}, {el1, ataEL2, ataEL3}, unit<&Mmu::getTFSR, &Mmu::setTFSR, 0u>, hasTagFaultsBefore, tfsrFields},
    {"TFSR_EL1", "Accumulated Tag Check fails (EL1)", {3, 0, 6, 5, 0}, {el1, nv1Trap, ataEL2, ataEL3}, unit<&Mmu::getTFSR, &Mmu::setTFSR, 1u>, hasTagFaultsBefore, tfsrFields},
    {"TFSR_EL2", "Accumulated Tag Check fails (EL2)", {3, 4, 6, 5, 0}, {el2, ataEL3}, unit<&Mmu::getTFSR, &Mmu::setTFSR, 2u>, hasTagFaultsBefore, tfsrFields},
    {"TFSR_EL3", "Accumulated Tag Check fails (EL3)", {3, 6, 6, 6, 0}, {el3}, unit<&Mmu::getTFSR, &Mmu::setTFSR, 3u>, both<hasTagFaultsBefore, hasEL3>, std::span(tfsrFields).first(1)},
    {"PAR_EL1", "Physical address", {3, 0, 7, 4, 0}, {el1, fineTrap<27>}, unit<&Mmu::getPAR64, &Mmu::setPAR64, nonSecure>},
    {"MAIR_EL1", "Memory atrribute indirection (EL1)", {3, 0, 10, 2, 0}, {el1, tvm, trvm, fineTrap<24>}, ofRegime<&Regime::mair, nonSecure>},
    {"MAIR_EL3", "Memory attribute indirection (EL3)", {3, 6, 10, 2, 0}, {el3}, ofRegime<&Regime::mair, secure>, hasEL3},
    {"AMAIR_EL1", "Auxiliary memory attribute indirection (EL1)", {3, 0, 10, 3, 0}, {el1, tvm, trvm, fineTrap<3>}, ofRegime<&Regime::amair, nonSecure>},
    {"AMAIR_EL3", "Auxiliary Memory attribute indirection (EL3)", {3, 6, 10, 3, 0}, {el3}, ofRegime<&Regime::amair, secure>, hasEL3},
    {"LORSA_EL1", "LORSA_EL1", {3, 0, 10, 4, 0}, {el1, undefinedInSecure, tlorEL2, fineTrap<23>, tlorEL3}, unit<&V8LORegion::getLORSA, &V8LORegion::setLORSA>, hasRegions},
    {"LOREA_EL1", "LOREA_EL1", {3, 0, 10, 4, 1}, {el1, undefinedInSecure, tlorEL2, fineTrap<20>, tlorEL3}, unit<&V8LORegion::getLOREA, &V8LORegion::setLOREA>, hasRegions},
    {"LORN_EL1", "LORN_EL1", {3, 0, 10, 4, 2}, {el1, undefinedInSecure, tlorEL2, fineTrap<22>, tlorEL3}, unit<&V8LORegion::getLORN, &V8LORegion::setLORN>, hasRegions},
    {"LORC_EL1", "LORC_EL1", {3, 0, 10, 4, 3}, {el1, undefinedInSecure, tlorEL2, fineTrap<19>, tlorEL3}, unit<&V8LORegion::getLORC, &V8LORegion::setLORC>, hasRegions},
    {"LORID_EL1", "LORID_EL1", {3, 0, 10, 4, 7}, {el1Read, tlorEL2, fineReadTrap<21>, tlorEL3}, identification<&IdentificationValues::lorid>, hasRegions},
};

}

constinit const std::span<const Row> translationRegisters = rows;

}
