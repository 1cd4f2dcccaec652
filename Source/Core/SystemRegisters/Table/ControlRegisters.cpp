#include "Core/SystemRegisters/Table/RegisterFields.h"

#include <optional>

namespace registerTable {

namespace {

constexpr Rule *rndr = trap<&LevelAccessControls::rndrTrap>,
    *ttrfEL2 = toEL2<&State::hdcr, 19>, *ttrfEL3 = toEL3<&State::mdcrEL3, 19>;

bool hasRandomNumbers(const CoreFeatures &features) { return features.hasRandomNumbers || features.hasRandomNumberTrap; }
bool hasTraceFilters(const CoreFeatures &features) { return features.hasSelfHostedTraceExtension; }
bool hasTraceFiltersOfEL2(const CoreFeatures &features) { return features.hasSelfHostedTraceExtension && features.hasEL2; }
bool hasTraceFiltersButNoEL2(const CoreFeatures &features) { return features.hasSelfHostedTraceExtension && !features.hasEL2; }

// A read gives a random number, and clears the condition flags as a sign of success. A debugger's read does neither.
class RandomNumberRegister final : public RuvelSystemRegister {
public:
    RandomNumberRegister(SystemRegisterAccessList access, bool isReseeded)
        : RuvelSystemRegister(std::move(access))
        , isReseeded(isReseeded)
    {
    }
    AccessOutcome read(CoreState &core, std::uint64_t &value, std::uint32_t) override
    {
        constexpr std::uint32_t zero = 1 << 30;
        auto &state = static_cast<State &>(core);
        std::optional<std::uint64_t> number;
        if (state.externalRandomNumbers) {
            number = state.externalRandomNumbers(isReseeded);
            if (!number)
                state.inputs.drive(CoreSignal::SystemError, true);
        } else {
            if (isReseeded)
                state.randomNumbers.seed(static_cast<std::uint32_t>(state.randomNumbers()));
            number = state.randomNumbers();
        }
        state.setNZCV(number ? 0 : zero);
        value = number.value_or(0);
        return AccessOutcome::Allowed;
    }
    AccessOutcome write(CoreState &, std::uint64_t, std::uint32_t) override { return AccessOutcome::Allowed; }
    void debugRead(CoreState &, std::uint64_t &value, std::uint32_t) override { value = 0; }

private:
    const bool isReseeded;
};

template <bool isReseeded>
std::shared_ptr<RuvelSystemRegister> drawn(SystemRegisterAccessList access, const RegisterUnits &)
{
    return std::make_shared<RandomNumberRegister>(std::move(access), isReseeded);
}

bool hasSecureAArch32(const CoreFeatures &features) { return features.hasEL3 && features.max32BitEL >= 1; }

bool hasRealms(const CoreFeatures &features) { return features.hasRealmManagement; }

constexpr Field gpccrFields[] = {
    {"L0GPTZSZ", 20, 4, "Level 0 GPT entry size"}, {"GPCP", 17, 1, "Granule Protection Check Priority"}, {"GPC", 16, 1, "Granule Protected Check Enable"},
    {"PGS", 14, 2, "Physical Granule Size"}, {"SH", 12, 2, "GPT Shareability Attribute"}, {"ORGN", 10, 2, "GPT Outer Cacheability Attribute"},
    {"IRGN", 8, 2, "GPT Inner Cacheability Attribute"}, {"PPS", 0, 3, "Protected Physical Page Size"},
};
constexpr Field gptbrFields[] = {{"BADDR", 0, 48, "Base Address of GPT"}};

constexpr Row rows[] = {
    {"SCTLR_EL1", "Control EL1", {3, 0, 1, 0, 0}, {el1, tvm, trvm, fineTrap<29>}, unit<&State::getSctlr, &State::writeSctlrOfLevel, 1>, nullptr, sctlrEL1Fields},
    {"SCTLR_EL3", "Control EL3", {3, 6, 1, 0, 0}, {el3}, unit<&State::getSctlr, &State::writeSctlrOfLevel, 3>, hasEL3, sctlrEL3Fields},
    {"CPACR_EL1", "Coproc Access Control", {3, 0, 1, 0, 2}, {el1, tcpacEl2, fineTrap<12>, tcpacEl3}, unit<&State::cpacr, &State::writeCpacrEl1>},
    {"CPTR_EL3", "Coprocessor trap register EL3", {3, 6, 1, 1, 2}, {el3}, unit<&State::readCptrEl3, &State::writeCptrEl3>, hasEL3},
    // There is no trace unit whose output these would filter.
    {"TRFCR_EL1", "Trace Filter Control Register (EL1)", {3, 0, 1, 2, 1}, {el1, ttrfEL2, fineDebugWriteTrap<49>, ttrfEL3}, fieldBits<0x63, &State::traceFilters, 1>, hasTraceFilters},
    {"TRFCR_EL2", "Trace Filter Control Register (EL2)", {3, 4, 1, 2, 1}, {el2, ttrfEL3}, fieldBits<0x6B, &State::traceFilters, 2>, hasTraceFiltersOfEL2},
    {"TRFCR_EL2", "Trace Filter Control Register (EL2)", {3, 4, 1, 2, 1}, {el2, ttrfEL3}, constant<0>, hasTraceFiltersButNoEL2},
    {"RNDR", "Random number register", {3, 3, 2, 4, 0}, {el0Read, rndr}, drawn<false>, hasRandomNumbers},
    {"RNDRRS", "Random number seed register", {3, 3, 2, 4, 1}, {el0Read, rndr}, drawn<true>, hasRandomNumbers},
    {"SCR_EL3", "Secure Configuration", {3, 6, 1, 1, 0}, {el3}, unit<&State::scr, &State::writeScrEl3>, hasEL3, scrFields, true},
    {"GPCCR_EL3", "Granule Protecion Check Control (EL3)", {3, 6, 2, 1, 6}, {el3}, unit<&VMSA::getGPCCR, &VMSA::setGPCCR>, hasRealms, gpccrFields},
    {"GPTBR_EL3", "Granule Protection Table Base (EL3)", {3, 6, 2, 1, 4}, {el3}, unit<&VMSA::getGPTBR, &VMSA::setGPTBR>, hasRealms, gptbrFields},
    {"MDCR_EL3", "Monitor Debug Ctrl", {3, 6, 1, 3, 1}, {el3}, unit<&State::readMdcrEl3, &State::writeMdcrEl3>, hasEL3},
    {"SDER32_EL3", "Secure Debug Enable Register", {3, 6, 1, 1, 1}, {el3}, unit<&State::getSder, &State::writeSder>, hasSecureAArch32},
};

}

constinit const std::span<const Row> controlRegisters = rows;

}
