#pragma once

#include "Debug/Checkpoint/CheckpointInterface.h"
#include "Framework/SerializationInterface.h"
#include "Framework/TraceSource.h"

#include <functional>
#include <map>
#include <memory>
#include <string>

namespace cp {

// What checkpoints of all components have in common. Each named stream is a JSON document that begins with the component,
// the library's version and the preconditions. A restore compares these when it opens the document, and fails if they differ.
// Traces tell what happens, and what is wrong.
class BaseCheckpoint : public CheckpointInterface, protected SerializationInterface::Callback {
public:
    // The owner is the component's debug interface.
    explicit BaseCheckpoint(zorvane::CAInterface &owner);
    ~BaseCheckpoint() override;

    CAInterface *ObtainInterface(const char *name, std::uint32_t revision, std::uint32_t *found) override;
    bool save(StreamInterface *streams) override;
    bool restore(StreamInterface *streams) override;
    // Compares the beginnings of all documents, and changes nothing. restore() doesn't do this first: hosts ask before it.
    bool fits(StreamInterface *streams);

protected:
    // Moves the component's state to streams or from them: the same code saves and restores.
    virtual void doCheckpoint(StreamInterface &streams, bool isSaving) = 0;
    // For fits(): opens all documents that a restore needs.
    virtual void openAll() { openStream("root"); }
    // Writes what must be the same in the component that is restored.
    virtual void preconditions(const char * /*stream*/, SerializationInterface *) {}
    virtual std::string componentName();

    // Begins the document with this name, to which the component adds its own members. To be called once for each; the result lives until
    // the checkpoint is complete. Throws std::runtime_error if the document to restore is missing or begins with something else.
    SerializationInterface *openStream(const char *name);

    void message(const char *text) override;

private:
    class Document;

    bool run(StreamInterface &streams, bool isSaving, const std::function<void()> &work);
    void serializeHeader(const char *name, SerializationInterface &serializer);
    std::unique_ptr<Document> open(const char *name);

    zorvane::CAInterface &owner;
    StreamInterface *streams = nullptr;
    bool isSaving = false;
    std::string reason; // all messages of this run, for the debug interface's last error
    std::map<std::string, std::unique_ptr<Document>> documents;

    trace_source_t<> saveStart, saveEnd, restoreStart, restoreEnd;
    trace_source_t<trace_fixed_length_string<1024>> messages;
};

} // namespace cp
