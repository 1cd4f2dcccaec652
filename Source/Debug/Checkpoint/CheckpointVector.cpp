#include "Debug/Checkpoint/CheckpointVector.h"

#include "Debug/Checkpoint/JSONSerialization.h"

#include <stdexcept>

void CheckpointVector::serialize(cp::SerializationInterface &serializer)
{
    for (const Entry &entry : entries)
        entry.object->serialize(entry.name, &serializer);
}

void CheckpointVector::doCheckpoint(cp::StreamInterface &, bool isSaving)
{
    using cp::JSONSerialization, cp::SerializationMode;
    cp::SerializationInterface &serializer = *openStream("root");
    if (isSaving)
        return serialize(serializer);
    JSONSerialization<SerializationMode::Write> present(nullptr);
    serialize(present);
    try {
        serialize(serializer);
    } catch (const std::runtime_error &) {
        JSONSerialization<SerializationMode::Read> restored(nullptr, present.getDocument());
        serialize(restored);
        throw;
    }
}

void CheckpointVector::preconditions(const char *, cp::SerializationInterface *serializer)
{
    for (const Entry &entry : entries)
        if (entry.preconditions)
            entry.preconditions->serialize(entry.name, serializer);
}
