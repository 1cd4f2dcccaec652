#include "Debug/Checkpoint/CheckpointVector.h"

#include "Framework/JSONValue.h"

void CheckpointVector::doCheckpoint(cp::StreamInterface &, bool isSaving)
{
    cp::SerializationInterface *const serializer = openStream("root");
    try {
        for (const Entry &entry : entries)
            entry.object->serialize(entry.name, serializer);
    } catch (const std::runtime_error &error) {
        if (isSaving)
            throw;
        throw kq::JSONValue::SerializationException(std::string(error.what()) + "; the component has a part of the state: reset it before it runs");
    }
}

void CheckpointVector::preconditions(const char *, cp::SerializationInterface *serializer)
{
    for (const Entry &entry : entries)
        if (entry.preconditions)
            entry.preconditions->serialize(entry.name, serializer);
}
