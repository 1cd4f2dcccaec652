#include "Memory/InstructionSide/CodeTraceSources.h"

#include "Framework/ComponentTrace.h"

namespace {

using kq::EnumName;
using kq::FieldKind;
using kq::TraceField;

constexpr TraceField number(const char *name, const char *description) { return {name, description, FieldKind::Unsigned, 8}; }
constexpr TraceField flag(const char *name, const char *description) { return {name, description, FieldKind::Boolean, 1}; }
constexpr TraceField bits(const char *name, const char *description) { return {name, description, FieldKind::Unsigned, 0, 16}; }

constexpr TraceField entryFields[] = {number("va_addr", "Virtual address"), number("host_fastfunc", "Host pointer")};
constexpr TraceField fetchFields[] = {number("va_addr", "Virtual address"), flag("isPrefetch", "isPrefetch")};
constexpr TraceField first = number("begin", "The begin VA offset to revoke DMI for."), last = number("end_incl", "The end inclusive VA offset to revoke DMI for.");
constexpr TraceField pageFields[] = {number("vbase", "The base VA for this structure"), first, last};
constexpr TraceField withdrawalFields[] = {first, last, flag("whole_page", "Was the revoke mapped to a whole page?"), flag("old_snooper_setup", "Was the snooper setup on this page?"),
                                           flag("new_snooper_setup", "Will the snooper still be setup on this page?")};
constexpr TraceField watchFields[] = {number("host_page", "The DMI pointer of the page to protect.")};
constexpr EnumName reasons[] = {{0, "clearAllCode"}, {1, "rewatch_whole_page"}, {2, "watch_page"}, {3, "dmi_revoked_all"}, {4, "dmi_revoked_partial"}, {5, "after_setting_up_dmi_monitored_by_revoke"}};
constexpr TraceField lineFields[] = {
    {"reason", "The reason this trace source is being triggered.", FieldKind::Enumeration, 4, 0, reasons},
    number("host_page", "The host page this is coming from."),
    {"line_number_begin", "The begin line number.", FieldKind::Unsigned, 4},
    {"line_number_end", "The end line number.", FieldKind::Unsigned, 4},
    bits("valid", "Valid flags."),
    bits("watched_excl_query", "Watched flags excluding the write query."),
    bits("translated", "Translated flags, lines including at least one translated instruction."),
    number("query_host_page", "The host page that the WriteQuery is monitoring"),
    flag("query_potentially_data_changed", "The query thinks the data might have been changed."),
};
constexpr TraceField grantFields[] = {number("begin", "Begin address of this DMI region."), number("end_incl", "End inclusive address of this DMI region."),
                                      number("host_page", "Host page of the DMI region."), flag("revoke_on_write", "Is revoke on write?"),
                                      flag("dmi_denied_for_write", "The DMI has been denied for writes.")};

}

CodeTraceSources::CodeTraceSources()
    : entryFound("isps_validateCodeEntry", "ZQ3ISidePageState", entryFields)
    , fetched("isps_fetchInstruction", "ZQ3ISidePageState", fetchFields)
    , withdrawnFromPage("isps_dmi_revoked_for_vas", "DMI was revoked for the specified VA offset range.", pageFields)
    , withdrawn("th_dmi_revoked_for_vas", "DMI was revoked for the specified VA offset range.", withdrawalFields)
    , watchBegins("th_setting_up_write_snooper", "Setting up WriteSnooper.", watchFields)
    , lines("th_update_line", "Updating the line for the TranslationHolder.", lineFields)
    , accessGranted("th_setup_DMI_for_region", "setup_DMI_for_region_and_is_ok has been called.", grantFields)
{
}

void CodeTraceSources::publish(kq::ComponentTrace &registry)
{
    for (kq::EventSourceBase *source : {&entryFound, &fetched, &withdrawnFromPage, &withdrawn, &watchBegins, &lines, &accessGranted})
        registry.addHiddenTraceSource(source);
}
