#include "Framework/BackendCommand.h"

std::uint64_t DoBackendCallbackCommand(BackendCommand *backend, const char *command, std::uint64_t length, const char **reply,
                                       std::uint64_t *replyLength)
{
    static std::string text;
    text.clear();
    backend->execute(std::string(command, length), text);
    *reply = text.c_str();
    *replyLength = text.size();
    return text.size();
}
