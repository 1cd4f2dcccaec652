/*
 * Adds the revision and auxiliary control registers to a core's register table, and saves the
 * auxiliary values. The entries reach their accessors through a pointer to this object, so it must
 * exist for as long as they are used.
 */
#include "Models/SystemRegisterProxy.h"

#include "Core/StateAR/HypTrapControls.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Core/StateRuvel/RuvelAccessControls.h"
#include "Core/SystemRegisters/RegisterTable.h"
#include "Core/SystemRegisters/SysCoproc.h"
#include "Core/SystemRegisters/SystemRegisterTemplates.h"
#include "Features/CoreFeatures.h"

void QorRuvelCoreBehaviour::SystemRegisterProxy::defineRegisters(const RegisterUnits &units)
{
    using Proxy = SystemRegisterProxy;
    const SharedAccessControls &levels = units.registers.controls();
    const HypTrapControls &traps = units.state.hypTraps();
    // Encodings are op0, op1, CRn, CRm and op2: {3, 4, 1, 0, 1} stands for S3_4_C1_C0_1.
    const auto define = [&](const char *name, const char *description, SysRegEncoding encoding, std::shared_ptr<RuvelSystemRegister> reg) {
        units.registers.addRuvelRegister(name, description, encoding.key(), std::move(reg));
    };

    // Has a read accessor but none for writes. The list includes tid1 because a hypervisor can
    // trap reads of this register.
    define("REVIDR_EL1", "Revision ID Register", {3, 0, 0, 0, 6},
           simpleRegister<&Proxy::readREVIDREl1>({units.state.accessControls().identificationTrap.get(), levels.readOnlyFromEL1.get(), traps.tid1.get()}, this));
    define("ACTLR_EL1", "Auxiliary Control Register (EL1)", {3, 0, 1, 0, 1},
           simpleRegister<&Proxy::readACTLREl1, &Proxy::writeACTLREl1>({levels.rwFromEL1.get(), traps.tacr.get()}, this));
    // Without EL2 the register is still defined, as a constant 0, whereas ACTLR_EL3 is not defined
    // at all without EL3.
    if (units.features.hasEL2)
        define("ACTLR_EL2", "Auxiliary Control Register (EL2)", {3, 4, 1, 0, 1},
               simpleRegister<&Proxy::readACTLREl2, &Proxy::writeACTLREl2>({levels.rwFromEL2.get()}, this));
    else
        define("ACTLR_EL2", "Auxiliary Control Register (EL2)", {3, 4, 1, 0, 1},
               std::make_shared<RuvelSystemRegisterConst>(SystemRegisterAccessList{levels.rwFromEL2.get()}, 0));
    if (units.features.hasEL3)
        define("ACTLR_EL3", "Auxiliary Control Register (EL3)", {3, 6, 1, 0, 1},
               simpleRegister<&Proxy::readACTLREl3, &Proxy::writeACTLREl3>({levels.rwFromEL3.get()}, this));
}

void QorRuvelCoreBehaviour::SystemRegisterProxy::serialize(const char *, cp::SerializationInterface *serializer)
{
    // All three are saved even if the core lacks EL2 or EL3, so the fields do not depend on the
    // configuration.
    serializer->field("actlr_el1", &actlrEl1);
    serializer->field("actlr_el2", &actlrEl2);
    serializer->field("actlr_el3", &actlrEl3);
}
