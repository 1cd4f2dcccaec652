#pragma once

#include <cstdint>

// How trace tools see the trace sources of a component: they list them, pick fields of a source by a mask and get one
// record for each event.
namespace Vrex::v1 {

class EventFieldType;
class TraceSource;

// The names of an enumeration field's values.
struct EnumName {
    std::uint32_t value;
    const char *name;
};

enum class FieldKind : std::uint32_t { Unsigned, Signed, Boolean, Enumeration, FloatingPoint, Text };

// Results of operations.
enum TraceStatus : std::uint32_t { TraceOk = 0, TraceRefused = 1, TraceNotFound = 3 };

constexpr std::uint32_t noTraceIndex = 0xFFFFFFFF;

// A selection of a source's fields. Its records start with the class's 16-bit id; the selected fields follow.
class EventClass {
public:
    // The record is valid during the call only.
    using Callback = void(void *user, const EventClass *eventClass, const void *record);

    virtual ~EventClass() = default;
    virtual std::uint16_t GetId() const = 0;
    virtual TraceSource *GetSource() const = 0;
    virtual std::uint32_t GetFieldMask() const = 0;
    virtual std::uint64_t GetRecordSize() const = 0;
    // The number of bits in the mask, even if the source doesn't have all these fields: GetField() returns null for missing ones.
    virtual std::uint32_t GetNumFields() const = 0;
    virtual const EventFieldType *GetField(std::uint32_t position) const = 0;
    virtual std::uint32_t FindFieldPosition(const char *name) const = 0;
    // For a field of variable length, the offset of its data, which comes after a 16-bit length.
    virtual std::uint64_t GetFieldOffset(std::uint32_t position) const = 0;
    virtual TraceStatus RegisterCallback(Callback *callback, void *user) = 0;
    virtual TraceStatus UnregisterCallback(Callback *callback, void *user) = 0;
    // Passes the source's current state to the callback, if it has any: one record, or one for each register.
    virtual TraceStatus DumpState(Callback *callback, void *user) = 0;
};

class EventFieldType {
public:
    virtual ~EventFieldType() = default;
    virtual TraceSource *GetSource() const = 0;
    virtual std::uint32_t GetIndex() const = 0;
    virtual const char *GetName() const = 0;
    virtual const char *GetDescription() const = 0;
    virtual FieldKind GetKind() const = 0;
    // In bytes; 0 for a field of variable length.
    virtual std::uint16_t GetSize() const = 0;
    virtual std::uint16_t GetMaxSize() const = 0;
    // The names are sorted by value.
    virtual std::uint32_t GetNumEnumValues() const = 0;
    virtual EnumName GetEnumValue(std::uint32_t position) const = 0;
    virtual const char *FindEnumName(std::uint32_t value) const = 0;
};

class TraceSource {
public:
    virtual ~TraceSource() = default;
    virtual std::uint32_t GetIndexInComponent() = 0;
    virtual const char *GetName() const = 0;
    virtual const char *GetDescription() const = 0;
    virtual std::uint32_t GetNumFields() const = 0;
    virtual const EventFieldType *FindField(const char *name) const = 0;
    virtual const EventFieldType *GetField(std::uint32_t index) const = 0;
    // Returns the same object for the same mask; it lives as long as the source.
    virtual EventClass *CreateEventClass(std::uint32_t fieldMask) = 0;
    // A counter belongs to the subscriber and goes up by one with each event.
    virtual TraceStatus RegisterCounter32(std::uint32_t *counter) = 0;
    virtual TraceStatus RegisterCounter64(std::uint64_t *counter) = 0;
    virtual TraceStatus UnregisterCounter32(std::uint32_t *counter) = 0;
    virtual TraceStatus UnregisterCounter64(std::uint64_t *counter) = 0;
};

// "ComponentTraceInterface1", revision 2. It isn't a CAInterface: what ObtainInterface() returns has to be converted by dynamic_cast.
class ComponentTraceInterface {
public:
    virtual ~ComponentTraceInterface() = default;
    virtual std::uint32_t GetNumTraceSources() = 0;
    virtual TraceSource *FindTraceSource(const char *name) = 0;
    virtual TraceSource *GetTraceSource(std::uint32_t index) = 0;
    virtual const char *GetComponentTypeName() = 0;
    virtual const char *GetComponentVersion() = 0;
};

} // namespace Vrex::v1
