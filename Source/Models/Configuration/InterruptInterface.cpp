/*
 * Checks the interrupt interface parameters against each other and against the core's features,
 * and sends a message for combinations that do not fit. Where hypervisor registers are reachable
 * through memory, it also writes fixed values for virtual-priority-bits and VBPR-min back into the
 * map. Code that reads those two parameters therefore has to run after it.
 */
#include "Models/Configuration/InterruptInterface.h"

#include "Features/CoreFeatures.h"
#include "Framework/Component.h"
#include "Framework/ParameterMap.h"

#include <algorithm>
#include <string>
#include <utility>

void fitInterruptInterface(kq::ParameterMap &parameters, const CoreFeatures &features, kq::Component *listener)
{
    // Without a listener the text is dropped, but the checks still run and the map is still
    // changed.
    const auto tell = [listener](const std::string &text) { listener ? listener->message(text, kq::Component::Error) : void(); };
    if (parameters.getUint32("priority-bits") <= 4 && features.hasEL3)
        tell("GICv3 architecture mandates at least 5 bits priorities support for PE supporting 2 security states");
    for (const char *const name : {"virtual-ID-bits", "physical-ID-bits"})
        if (const std::uint32_t bits = parameters.getUint32(name); bits != 16 && bits != 24)
            tell(std::string(name) + " value of " + std::to_string(bits) + " not supported (must be 16 or 24). Defaulting to 16 bits.");
    const bool hasPagesForHypervisors = parameters.getUint32("cpuintf-mmap-access-level") == 0 && !features.hasRealmManagement && !features.isVersion8R;
    if (!parameters.getBool("ignore-DIR-write-when-EOImode-not-set") && !parameters.getBool("gicv2-only"))
        tell("ignore_unexpected_write_to_dir_register=0 only supported when gicv2-only=1 forcing to1 ");
    // A value that already matches is left alone without a message; a VBPR-min of 3 becomes 2.
    for (const auto &[name, value] : {std::pair{"virtual-priority-bits", 5u}, {"VBPR-min", 2u}})
        if (hasPagesForHypervisors && parameters.getUint32(name) != value) {
            parameters.set(name, value);
            tell(std::string(name) + " is not configurable when memory mapped access to hypervisor registers is supported. " + name + " is fixed to " + std::to_string(value));
        }
    if (parameters.getBool("PMHE-RAO-WI") && parameters.getBool("PMHE-RAZ-WI"))
        tell("Parameters PMHE-RAO-WI and PMHE-RAZ-WI cannot be set at the same time");
    if (parameters.getBool("FIQEn-RAO") && !features.hasEL3)
        tell("FIQEn-RAO is not configurable when the CPU does not support two security states ");
    // With 5 priority bits the least value is 2, with 4 it is 3. The clamp keeps the unsigned
    // subtraction from wrapping when more than 7 bits are given.
    const unsigned given = parameters.getUint32("BPR-min"), least = 7 - std::clamp(parameters.getUint32("priority-bits"), 4u, 7u);
    if (given < least) {
        tell("BPR-min value has been increased to " + std::to_string(least) + ".");
        tell("specified BPR-min value (" + std::to_string(given) + ") is too small given priority-bits value. Please update one or both parameters.");
    }
}
