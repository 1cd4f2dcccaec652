#pragma once

#include <cstdint>
#include <string>

// A command interpreter that the host supplies.
class BackendCommand {
public:
    virtual ~BackendCommand() = default;
    virtual void execute(const std::string &command, std::string &reply) = 0;
};

extern "C" {
// Lets the host's object execute a command. The reply stays valid until the next call; returns its length.
std::uint64_t DoBackendCallbackCommand(BackendCommand *backend, const char *command, std::uint64_t length, const char **reply,
                                       std::uint64_t *replyLength);
}
