#pragma once

#include "Debug/Checkpoint/BaseCheckpoint.h"

#include <vector>

// The checkpoint of a component whose state lies in several objects: one after the other, in the stream "root". A component
// that can't take the state keeps its own.
class CheckpointVector : public cp::BaseCheckpoint {
public:
    using BaseCheckpoint::BaseCheckpoint;

    // Without a name, the object's members are written directly into the component's document. The preconditions may be null.
    void add(cp::Serializable &object, const char *name = nullptr, cp::Serializable *preconditions = nullptr)
    {
        entries.push_back({&object, name, preconditions});
    }

protected:
    void doCheckpoint(cp::StreamInterface &streams, bool isSaving) override;
    void preconditions(const char *stream, cp::SerializationInterface *serializer) override;

private:
    void serialize(cp::SerializationInterface &serializer);

    struct Entry {
        cp::Serializable *object;
        const char *name;
        cp::Serializable *preconditions;
    };

    std::vector<Entry> entries;
};
