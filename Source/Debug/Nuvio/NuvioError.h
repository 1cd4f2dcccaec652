#pragma once

#include "Debug/Nuvio/NuvioValue.h"

#include <exception>
#include <string>
#include <utility>

namespace nuvio::r0master {

enum NuvioErrorCode : std::int32_t {
    E_ok = 0,
    E_no_response_yet = 1,
    E_u64json_encoding_error = -176,
    E_malformatted_request = -177,
    E_malformatted_response = -178,
    beforeListed = 0xE0FF,
#define NUVIO_ERROR(name) name,
#include "Debug/Nuvio/NuvioErrorCodes.inc"
#undef NUVIO_ERROR
    E_internal_error = 0xEF00,
    E_type_mismatch = 0xEF10,
    E_unknown_member = 0xEF11,
};

const char *errorCodeName(std::int32_t code);

// Why a function of the debug interface failed. The response tells its caller.
class NuvioErrorException : public std::exception {
public:
    // call: if another instance has failed, which of its functions was called by whom.
    explicit NuvioErrorException(std::int32_t code, std::string message = {}, NuvioValue data = {}, const std::string &call = {})
        : code(code)
        , message(std::move(message))
        , data(std::move(data))
        , text(std::string(errorCodeName(code)) + ": " + this->message + (this->data.isNull() ? "" : ", data=" + this->data.toText())
               + (call.empty() ? "" : ", call=" + call))
    {
    }
    const char *what() const noexcept override { return text.c_str(); }

    const std::int32_t code;
    const std::string message;
    const NuvioValue data;

private:
    const std::string text;
};

}
