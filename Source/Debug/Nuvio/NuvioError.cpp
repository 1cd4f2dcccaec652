/*
 * Finds the name of an error code for messages, in a table whose middle rows come from the same
 * list as the enum's values.
 */
#include "Debug/Nuvio/NuvioError.h"

namespace nuvio::r0master {

const char *errorCodeName(std::int32_t code)
{
    static constexpr struct {
        std::int32_t code;
        const char *name;
    } names[] = {
        {E_ok, "E_ok"},
        {E_no_response_yet, "E_no_response_yet"},
        {E_u64json_encoding_error, "E_u64json_encoding_error"},
        {E_malformatted_request, "E_malformatted_request"},
        {E_malformatted_response, "E_malformatted_response"},
#define NUVIO_ERROR(name) {name, #name},
#include "Debug/Nuvio/NuvioErrorCodes.inc"
#undef NUVIO_ERROR
        {E_internal_error, "E_internal_error"},
        {E_type_mismatch, "E_type_mismatch"},
        {E_unknown_member, "E_unknown_member"},
    };
    // A code without a row gets a fixed text, so the result is never null.
    for (const auto &row : names) {
        if (row.code == code)
            return row.name;
    }
    return "(unknown error code)";
}

}
