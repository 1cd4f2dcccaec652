/*
 * Redirects the names of EL1's registers to EL2's while EL2 hosts an operating system, and adds
 * EL12 names that still reach EL1's. For each row, defineHostRegisters() puts a HostedRegister in
 * the place of EL1's register and an AliasRegister at a new encoding. Both share ownership of the
 * register that was replaced. The registers of EL1 and EL2 have to be defined first, as they are
 * looked up here.
 */
#include "Core/SystemRegisters/Table/RegisterRow.h"

// A hypervisor that hosts an operating system at EL2 (HCR_EL2.E2H): the names of EL1's registers mean those of EL2
// there, and names that end in EL12 mean those of EL1.
namespace registerTable {

namespace {

// Replaces op1 in EL1's encoding: SCTLR_EL1 is {3, 0, 1, 0, 0}, so SCTLR_EL12 becomes {3, 5, 1, 0,
// 0}.
constexpr unsigned aliasOp1 = 5;

constexpr struct {
    const char *alias;
    const char *description;
    // EL2's encoding is spelt out because it can differ in more than op1: CPACR_EL1 has CRm 0, but
    // its counterpart CPTR_EL2 has CRm 1.
    SysRegEncoding el1, el2;
} hostedRegisters[] = {
    {"SCTLR_EL12", "SCTLR_EL1 alias", {3, 0, 1, 0, 0}, {3, 4, 1, 0, 0}},
    {"CPACR_EL12", "CPACR_EL1 alias", {3, 0, 1, 0, 2}, {3, 4, 1, 1, 2}},
    {"TTBR0_EL12", "TTBR0_EL1 alias", {3, 0, 2, 0, 0}, {3, 4, 2, 0, 0}},
    {"TTBR1_EL12", "TTBR1_EL1 alias", {3, 0, 2, 0, 1}, {3, 4, 2, 0, 1}},
    {"TCR_EL12", "TCR_EL1 alias", {3, 0, 2, 0, 2}, {3, 4, 2, 0, 2}},
    {"AFSR0_EL12", "AFSR0_EL1 alias", {3, 0, 5, 1, 0}, {3, 4, 5, 1, 0}},
    {"AFSR1_EL12", "AFSR1_EL1 alias", {3, 0, 5, 1, 1}, {3, 4, 5, 1, 1}},
    {"ESR_EL12", "ESR_EL1 alias", {3, 0, 5, 2, 0}, {3, 4, 5, 2, 0}},
    {"FAR_EL12", "FAR_EL1 alias", {3, 0, 6, 0, 0}, {3, 4, 6, 0, 0}},
    {"MAIR_EL12", "MAIR_EL1 alias", {3, 0, 10, 2, 0}, {3, 4, 10, 2, 0}},
    {"AMAIR_EL12", "AMAIR_EL1 alias", {3, 0, 10, 3, 0}, {3, 4, 10, 3, 0}},
    {"VBAR_EL12", "VBAR_EL1 alias", {3, 0, 12, 0, 0}, {3, 4, 12, 0, 0}},
    {"CONTEXTIDR_EL12", "CONTEXTIDR_EL1 alias", {3, 0, 13, 0, 1}, {3, 4, 13, 0, 1}},
};

// Reaches another register, with rules of its own.
class AliasRegister final : public RuvelSystemRegister {
public:
    // The base class keeps the access list, and checkRead() and checkWrite() are not overridden,
    // so the alias is checked by its own rules and not by those of the target.
    AliasRegister(SystemRegisterAccessList access, std::shared_ptr<RuvelSystemRegister> target)
        : RuvelSystemRegister(std::move(access))
        , target(std::move(target))
    {
    }

    AccessOutcome read(CoreState &core, std::uint64_t &value, std::uint32_t key) override { return target->read(core, value, key); }
    AccessOutcome write(CoreState &core, std::uint64_t value, std::uint32_t key) override { return target->write(core, value, key); }
    unsigned getWidth() const override { return target->getWidth(); }
    // Reports the encoding of EL1's register, not the one under which the alias was added.
    std::uint32_t getEncoding() const override { return target->getEncoding(); }

private:
    const std::shared_ptr<RuvelSystemRegister> target;
};

// EL1's register, or that of EL2 for a host.
class HostedRegister final : public RuvelSystemRegister {
public:
    HostedRegister(const CoreStateRuvel &state, RuvelSystemRegister &el2)
        : state(state)
        , el2(el2)
    {
    }

    // Null until defineHostRegisters() stores the replaced register here. That can only happen
    // after construction, since the replacement needs the finished object.
    std::shared_ptr<RuvelSystemRegister> el1;

    AccessOutcome read(CoreState &core, std::uint64_t &value, std::uint32_t key) override { return target().read(core, value, key); }
    AccessOutcome write(CoreState &core, std::uint64_t value, std::uint32_t key) override { return target().write(core, value, key); }
    // The checks follow the same choice as the access, so a host is held to the rules of EL2's
    // register.
    AccessOutcome checkRead(bool nonSecure, unsigned level) override { return target().checkRead(nonSecure, level); }
    AccessOutcome checkWrite(bool nonSecure, unsigned level) override { return target().checkWrite(nonSecure, level); }
    // Debuggers get EL1's register under EL1's name, even while a host runs.
    void debugRead(CoreState &core, std::uint64_t &value, std::uint32_t key) override { el1->debugRead(core, value, key); }
    void debugWrite(CoreState &core, std::uint64_t value, std::uint32_t key) override { el1->debugWrite(core, value, key); }
    unsigned getWidth() const override { return el1->getWidth(); }
    std::uint32_t getEncoding() const override { return target().getEncoding(); }

private:
    // Chosen anew at each call, so a change of regime takes effect without any change to the
    // register table.
    RuvelSystemRegister &target() const { return state.isHostRegime() ? el2 : *el1; }

    const CoreStateRuvel &state;
    RuvelSystemRegister &el2;
};

} // namespace

void defineHostRegisters(const RegisterUnits &units)
{
    if (!hasEL2(units.features) || !hasHost(units.features))
        return;
    SysCoproc &registers = units.registers;
    for (const auto &row : hostedRegisters) {
        // Each EL2 register in the table must exist on a core that gets this far, because the
        // result is dereferenced unchecked.
        RuvelSystemRegister &ofEL2 = *registers.findRuvelRegister(row.el2.key());
        const auto hosted = std::make_shared<HostedRegister>(units.state, ofEL2);
        hosted->el1 = registers.replaceRuvelRegister(row.el1.key(), hosted);

        SystemRegisterAccessList access;
        access.add(el2(units));
        access.add(trap<&RuvelAccessControls::hostVirtualisationEnabled>(units));
        SysRegEncoding alias = row.el1;
        alias.op1 = aliasOp1;
        // The alias targets the replaced register, not hosted: through hosted, a host at EL2 would
        // be sent back to EL2's register.
        RuvelSystemRegister &ofEL12 = registers.addRuvelRegister(row.alias, row.description, alias.key(),
                                                                 std::make_shared<AliasRegister>(std::move(access), hosted->el1));
        // Neither wrapper forwards this mark, so both need it themselves.
        if (hosted->el1->isContextChanging()) {
            hosted->markContextChanging();
            ofEL12.markContextChanging();
        }
    }
}

}
