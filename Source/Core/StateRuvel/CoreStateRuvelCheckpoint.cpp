#include "Core/StateRuvel/CoreStateRuvel.h"

#include "Core/Interrupts/CPUInterface.h"
#include "Core/StateRuvel/FineGrainedTraps.h"
#include "Core/SystemRegisters/SysCoproc.h"
#include "Features/CoreFeatures.h"
#include "Framework/CheckedField.h"
#include "Framework/Random.h"
#include "Framework/SerializationInterface.h"
#include "Memory/CoreMemory.h"

#include <span>
#include <utility>

// The names are those of the checkpoint's format. Values are restored without the effects of writes: these are computed when all values are
// there.

using cp::SerializationInterface;

static constexpr std::uint32_t modeBits = 0x1F;

// The core calls this first, and serialize() after its units. The highest level may use another execution state than it is configured for:
// software can choose it for warm resets.
void CoreStateRuvel::serializeReset(SerializationInterface &serializer, bool enableFp)
{
    bool isAArch64 = registerWidthOfLevel(resetLevel), atPowerOn = resetWidthAArch64;
    serializer.start_object("register_widths");
    serializer.field("highest_level_aarch64", &isAArch64);
    serializer.field("power_on_reset_aarch64", &atPowerOn);
    serializer.end_object("register_widths");
    if (serializer.is_saving())
        return;
    if (setResetRegisterWidth(atPowerOn) != atPowerOn || setResetRegisterWidth(isAArch64) != isAArch64)
        throw std::runtime_error("the core can't begin with registers of that width");
    CoreState::serializeReset(serializer, enableFp);
    setResetRegisterWidth(atPowerOn);
}

void CoreStateRuvel::serialize(SerializationInterface &serializer)
{
    serializer.field("cryptography_disabled", &cryptographyDisabled); // all code is translated again after a restore
    laterField(serializer, "big_endian_code", hasBigEndianCode);
    lateRegisters.serialize(serializer, [&] { serializeRegisters(serializer); });
}

void CoreStateRuvel::serializeRegisters(SerializationInterface &serializer)
{
    const bool isRestoring = !serializer.is_saving();
    serializeControlRegisters(serializer);
    if (isRestoring) {
        hcptr.applied = hcptr.written;
        cptrEL3.applied = cptrEL3.written;
        accData.applied = accData.written;
        sder.applied = sder.written;
        cpacrEffective = cpacr;
        applyControlRegisters();
    }
    std::uint64_t status = getPstateAsSpsr();
    cp::checkedField(serializer, "cpsr", status, [this](std::uint64_t value) { return hasMode(value & modeBits); });
    if (isRestoring)
        writePstate(static_cast<std::uint32_t>(status), ~0u, PstateLayout::AArch64);

    // A debugger may have brought the core into a state that no program can reach: so these values are only checked for their range.
    cp::checkedField(serializer, "exception_level", exceptionLevel, [](std::uint32_t level) { return level <= 3; });
    cp::checkedField(serializer, "non_secure", nonSecure, [](std::uint32_t value) { return value <= 1; });
    if (isRestoring)
        memory->setTranslationContext(nonSecure, exceptionLevel, isRealm());

    // General registers are restored after the mode, because a change of mode moves them.
    arrayField(serializer, "aarch64_gpr", std::span(x, 31));
    serializer.field("esp", &sp);
    serializer.field("pc", &pc);
    for (std::uint32_t level = 0; level < 4; ++level) {
        const std::string suffix = "_el" + std::to_string(level);
        if ((level == 2 && !features.hasEL2) || (level == 3 && !features.hasEL3))
            continue;
        serializer.field(("sp" + suffix).c_str(), &spEL[level]);
        if (level == 0)
            continue;
        serializer.field(("elr" + suffix).c_str(), &elr[level]);
        serializer.field(("spsr" + suffix).c_str(), &spsr[level]);
    }
    if (features.max32BitEL >= 0)
        serializeAArch32Registers(serializer);
    serializeFloatingPoint(serializer);

    constexpr std::uint32_t stepBit = 1u << 21; // in cpsrWord; the AArch32 status has another field there
    bool isStepPending = cpsrWord & stepBit, stepActive = softwareStepActive;
    if (features.max32BitEL >= static_cast<std::int32_t>(resetLevel) || features.alwaysHasResetManagement)
        fieldBy(serializer, ("rmr_el" + std::to_string(resetLevel)).c_str(), readRmr(), [this](std::uint32_t value) {
            if (std::exchange(warmReset.isRequested, false))
                cancelAsyncCallback(&warmReset);
            writeRmr(value);
        });
    serializer.start_object("internal_state");
    serializer.field("software_step_pending", &isStepPending);
    serializer.field("software_step_active", &stepActive);
    serializer.field("exclusive_access", &exclusiveAccessFlag);
    serializer.field("instruction_stepped", &instructionStepped);
    serializer.field("vector_catch_pending", &vectorCatchPending);
    laterField(serializer, "delayed_trap", delayedTrap.instruction);
    laterField(serializer, "trap_delay", delayedTrap.left);
    serializer.end_object("internal_state");

    serializeBaseState(serializer);
    serializeInputs(serializer);
    if (isRestoring) {
        cpsrWord = (cpsrWord & ~stepBit) | (isStepPending ? stepBit : 0);
        softwareStepActive = stepActive;
        runFlags |= RunFlag::LookOnce | RunFlag::ContextChanged | RunFlag::FlushCodeCache | (vectorCatchPending ? RunFlag::PendingWork : 0u);
        updateCurrentSCTLR();
        updateCoprocessorAccessSummary();
    }
}

void CoreStateRuvel::serializeControlRegisters(SerializationInterface &serializer)
{
    // Many registers are saved with 32 bits. Upper halves, which came later, have names of their own.
    const auto halves = [&](const char *name, const char *upperName, SplitRegister &reg) {
        serializer.field(name, &reg.low);
        serializer.field(upperName, &reg.high);
    };
    const auto wide = [&](const char *name, auto &value) { fieldAs<std::uint64_t>(serializer, name, value); };

    sysCoproc->serialize(serializer);
    halves("sctlr_el1", "sctlr_el1_high", sctlr[NonSecureBank]);
    serializer.field("cpacr_el1", &cpacr);
    serializer.field("mpidr_el1", &mpidr);
    arrayField(serializer, "scxtnum", contextNumbers);
    arrayField(serializer, "trfcr", traceFilters);

    if (features.architectureVersion < ArchitectureVersion::V8) {
        serializer.field("kxecr", &kestrixConfiguration);
        serializer.field("kxehbr", &kestrixHandlers);
        serializer.field("mask_overrides", &maskOverrides);
        serializer.field("monitors_interrupts", &monitorsInterrupts);
    }
    if (features.hasEL2) {
        wide("hcr_el2", hcr.written);
        serializer.field("hcrx_el2", &hcrxWritten);
        halves("sctlr_el2", "sctlr_el2_high", sctlr[HypBank]);
        halves("cptr_el2", "cptr_el2_high", hcptr.written);
        wide("mdcr_el2", hdcr.written);
        if (fineGrainedTraps)
            fineGrainedTraps->serialize(serializer);
    }
    if (features.hasEL3) {
        serializer.field("scr_el3", &scr);
        scr &= el3IsAArch64 ? ~0ull : Scr::inAArch32; // where EL3 uses AArch32, earlier versions kept reserved bits, too
        halves("sctlr_el3", "sctlr_el3_high", sctlr[SecureBank]);
        halves("cptr_el3", "cptr_el3_high", cptrEL3.written);
        serializer.field("mdcr_el3", &mdcrEL3);
        serializer.field("sder32_el3", &sder.written.low);
        wide(el3IsAArch64 ? "vbar_el3" : "vbar_s", vbar[3]);
        if (!features.hasEL2 && serializer.has("far_s"))
            wide("far_s", far[2]);
    } else if (features.hasSecureEL2) {
        serializer.field("sder32_el2", &sder.written.low);
    }
    if (features.rasVersion)
        serializer.field("disr_el1", &disr);
}

void CoreStateRuvel::serializeAArch32Registers(SerializationInterface &serializer)
{
    // Saves registers of a mode from where the current mode has them stored.
    const auto bank = [&](const char *name, std::uint32_t mode, std::uint32_t first, std::uint32_t last) {
        serializer.start_array(name, nullptr);
        for (std::uint32_t number = first; number <= last; ++number)
            serializer.field(nullptr, banked.record(mode, number).storage);
        serializer.end_array(name);
    };
    const auto savedStatus = [&](const char *name, std::uint32_t mode) {
        serializer.field(name, banked.record(mode, BankedRegisters::spsrNumber).storage);
    };

    arrayField(serializer, "aarch32_gpr", std::span(r, 15));
    if (banked.countsWrites && serializer.has("aarch32_written")) {
        constexpr std::uint32_t first = 20, last = 53;
        banked.collectWrites(getCurrentMode());
        std::uint64_t written = 0;
        for (std::uint32_t identifier = first; identifier <= last; ++identifier)
            written |= std::uint64_t{banked.record(identifier).isWritten} << identifier;
        serializer.field("aarch32_written", &written);
        for (std::uint32_t identifier = first; identifier <= last; ++identifier)
            banked.record(identifier).isWritten = written >> identifier & 1;
    }
    bank("aarch32_usr", UserMode, 8, 14);
    serializer.start_array("aarch32_vbar", nullptr);
    for (SplitRegister &base : std::span(vbar, 2))
        serializer.field(nullptr, &base.low);
    serializer.end_array("aarch32_vbar");
    arrayField(serializer, "tpidruro_s", std::span(tpidrroEL0, 1));
    arrayField(serializer, "tpidrurw_s", std::span(tpidrEL0, 1));
    if (features.max32BitEL >= 1) {
        bank("aarch32_irq", IrqMode, 13, 14);
        bank("aarch32_svc", SupervisorMode, 13, 14);
        bank("aarch32_abt", AbortMode, 13, 14);
        bank("aarch32_und", UndefinedMode, 13, 14);
        bank("aarch32_fiq", FiqMode, 8, 14);
        serializer.field("spsr_cur", &banked.spsr);
        savedStatus("spsr_abt", AbortMode);
        savedStatus("spsr_fiq", FiqMode);
        savedStatus("spsr_irq", IrqMode);
        savedStatus("spsr_und", UndefinedMode);
        savedStatus("spsr_svc", SupervisorMode);
        serializer.field("ifsr32_el2", &ifsr[NonSecureBank]);
        serializer.field("ifsr_s", &ifsr[SecureBank]);
    }
    if (features.hasEL2 && features.max32BitEL >= 2) {
        bank("aarch32_hyp", HypMode, 13, 13);
        savedStatus("spsr_hyp", HypMode);
        serializer.field("elr_hyp", &banked.elrHyp);
        serializer.field("hvbar", &vbar[2].low);
    }
    if (features.hasEL3 && features.max32BitEL >= 3) {
        bank("aarch32_mon", MonitorMode, 13, 14);
        savedStatus("spsr_mon", MonitorMode);
        serializer.field("mvbar", &mvbar);
        serializer.field("nsacr", &nsacr);
    }
}

void CoreStateRuvel::serializeFloatingPoint(SerializationInterface &serializer)
{
    serializer.field("fpsr", &fpscrStatus);
    fieldBy(serializer, "fpcr", fpscrControl | fpcrExtension, [this](std::uint32_t value) {
        fpscrControl = value & fpscrControlMask;
        fpcrExtension = value & fpcrExtensionMask;
    });
    serializer.field("fpexc_el2", &fpexc);

    serializer.start_array("dovo_q", nullptr);
    for (unsigned number = 0; number < 32; ++number) {
        auto *const halves = reinterpret_cast<std::uint64_t *>(vectorRegister(number));
        serializer.field(nullptr, &halves[1]);
        serializer.field(nullptr, &halves[0]);
    }
    serializer.end_array("dovo_q");
    if (!serializer.is_saving())
        updateFpContext();
}

void CoreStateRuvel::serializeInputs(SerializationInterface &serializer)
{
    // Restored last, because evaluating the interrupts may set these two.
    bool event = eventRegister, wfiWakeup = wfiWakePending;
    serializer.start_object("sampled_signals");
    serializer.field("rvbar", &rvbar);
    fieldAs<std::uint32_t>(serializer, "sev_state", event);
    serializer.field("wfi_wakeup", &wfiWakeup);
    laterField(serializer, "wfi_is_nop", treatsWfiAsNop);
    if (forced) {
        inputs.serializeChoices(serializer);
        fieldAs<std::uint8_t>(serializer, "wfe_choice", wfeChoice);
    }
    inputs.serialize(serializer);
    serializer.field("reset_pending", &resetPending);
    serializer.field("in_reset", &inReset);
    if (serializer.has("in_poweron_reset"))
        serializer.field("in_poweron_reset", &isPowerOnReset);
    else
        isPowerOnReset = isHeldInPowerOnReset();
    serializer.end_object("sampled_signals");

    if (features.hasRandomNumbers || features.clearRegTopEret) // also used for UNKNOWN upper halves of registers
        kq::generatorField(serializer, "random_numbers", randomNumbers);
    if (serializer.is_saving())
        return;
    updateInterruptRouting();
    eventRegister = event;
    wfiWakePending = wfiWakeup;
}
