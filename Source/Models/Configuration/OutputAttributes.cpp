/*
 * Parses the output_attributes parameter into partition labels and gives advice on how the
 * security state is named in it. Problems with the text that surface as a std::runtime_error end
 * in a warning and default-constructed labels, so the caller gets a usable object either way.
 */
#include "Models/Configuration/OutputAttributes.h"

#include "Framework/Component.h"
#include "Framework/ParameterMap.h"

#include <stdexcept>
#include <string>

qx::PartitionLabels readPartitionLabels(const kq::ParameterMap &cluster, bool hasRealms, kq::Component &reporter)
{
    const std::string assignments = cluster.getString("output_attributes");
    try {
        // Parsing comes first, so text that cannot be parsed gets only the format message and no
        // advice on names.
        const qx::PartitionLabels labels(assignments);
        // Plain substring searches in the raw text, independent of the parsed labels.
        const bool hasNonSecure = assignments.find("MPAM_NS") != std::string::npos, hasSpace = assignments.find("MPAM_SP") != std::string::npos;
        if (!hasNonSecure && !hasSpace)
            reporter.message("MPAM_NS (or MPAM_SP for RME) should be set\n", kq::Component::Warning);
        else if (hasNonSecure && hasRealms)
            reporter.message(std::string("MPAM_NS is deprecated when RME is in use. Should use MPAM_SP") + (hasSpace ? " only\n" : "\n"), kq::Component::Warning);
        return labels;
    } catch (const std::runtime_error &error) {
        // The suggested format follows the core: two bits of MPAM_SP with realms, one bit of
        // MPAM_NS otherwise.
        const std::string nonSecure = hasRealms ? "ExtendedID[38]=MPAM_SP[0], ExtendedID[37]=MPAM_SP[1]" : "ExtendedID[38]=MPAM_NS";
        reporter.message("Error while processing parameter \"output_attributes\": " + std::string(error.what())
                             + "\nCorrect format is output_attributes=\"ExtendedID[62:55]=MPAM_PMG, ExtendedID[54:39]=MPAM_PARTID, " + nonSecure + "\".",
                         kq::Component::Warning);
        return {};
    }
}
