#pragma once

#include "Debug/Checkpoint/BaseCheckpoint.h"
#include "Framework/KQControlProtocol.h"

#include <functional>
#include <string>

namespace host {

class Scheduler;

// The checkpoint of a platform in a directory: its time, its memory, and the checkpoints of all components that have one.
// save(), fits() and restore() take a wenx::WenxStreamInterface with the same directory and the prefix "platform".
class MachineCheckpoint final : public cp::BaseCheckpoint {
public:
    struct Parts {
        zorvane::CAInterface &registry;
        Scheduler &scheduler;
        cp::BaseCheckpoint &memory;
        kq::OskiMap components; // debug interfaces, and the checkpoints of other memories
    };

    MachineCheckpoint(std::string directory, const Parts &parts);

    // What went wrong, in words.
    const std::string &getMessages() const { return messages; }

private:
    void doCheckpoint(cp::StreamInterface &streams, bool isSaving) override;
    void openAll() override;
    std::string componentName() override { return "platform"; }
    void message(const char *text) override { messages += (messages.empty() ? "checkpoint '" + directory + "': " : "; ") + text; }

    void serializeNames(cp::SerializationInterface &root);
    void forEachPart(const std::function<bool(cp::CheckpointInterface &part, cp::StreamInterface *streams)> &operation);

    const std::string directory;
    const Parts parts;
    std::string messages;
};

} // namespace host
