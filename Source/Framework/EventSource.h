#pragma once

#include "Framework/TraceInterface.h"

#include <functional>
#include <initializer_list>
#include <memory>
#include <span>
#include <string>
#include <type_traits>
#include <vector>

namespace kq {

class ComponentTrace;
class KQEventClass;
class KQEventFieldType;
class TracePrinter;

using Vrex::v1::EnumName;
using Vrex::v1::FieldKind;

// One field of a trace source, as a row of a table.
struct TraceField {
    const char *name;
    const char *description;
    FieldKind kind;
    std::uint16_t size;         // in bytes; 0 for texts and byte arrays
    std::uint16_t maxSize = 0;  // what a record keeps of a text or byte array
    std::span<const EnumName> names = {};
};

// Bytes for a field of variable length.
struct TraceBytes {
    const void *data;
    std::uint32_t size;
};

// The value of one field at the moment of an event. A field of 16 bytes takes two, the low half first.
class TraceValue {
public:
    enum class Kind : std::uint8_t { Number, Boolean, Text, Pointer, Bytes };

    template<class T> requires(std::is_integral_v<T> || std::is_enum_v<T>)
    TraceValue(T value) : number(static_cast<std::uint64_t>(value)), kind(std::is_same_v<T, bool> ? Kind::Boolean : Kind::Number) {}
    TraceValue(const char *text) : pointer(text), kind(Kind::Text) {}
    TraceValue(const std::string &text) : pointer(text.c_str()), kind(Kind::Text) {}
    TraceValue(const void *address) : pointer(address), kind(Kind::Pointer) {}
    TraceValue(TraceBytes bytes) : pointer(bytes.data), size(bytes.size), kind(Kind::Bytes) {}

    union {
        std::uint64_t number; // signed values are sign-extended
        const void *pointer;
    };
    std::uint32_t size = 0;
    Kind kind;
};

using TraceValues = std::initializer_list<TraceValue>;

// A kind of event that a model reports: a name, a description and up to 32 typed fields. Subscribers get records with
// the fields that they chose, or have a counter raised. Sources are used from their model's simulation thread only, and
// a source must not be fired from one of its own callbacks.
class EventSourceBase : public Vrex::v1::TraceSource {
public:
    EventSourceBase(std::string name, std::string description, std::span<const TraceField> fields = {});
    ~EventSourceBase() override;

    // Whether anybody wants the next event: ask before gathering costly values.
    bool isActive() const { return active; }
    // Reports an event, with the values in the order of the fields. Costs one test while nobody listens.
    template<class... Values>
    void fire(const Values &...values)
    {
        if (isActive())
            fireValues({TraceValue(values)...});
    }

    // Returns the field's index. Fields come before the first subscription.
    std::uint32_t addField(const TraceField &field);
    std::uint32_t addField(const char *name, const char *description, FieldKind kind, std::uint16_t size, std::uint16_t maxSize = 0)
    {
        return addField(TraceField{name, description, kind, size, maxSize, {}});
    }
    // False if the field doesn't exist, or the value has a name already.
    bool addFieldEnumValue(std::uint32_t field, std::uint32_t value, const char *valueName);
    // For many names: the function is called when somebody first asks for them, and adds them then. The field must exist.
    void addFieldEnumValuesLater(std::uint32_t field, std::function<void()> add);

    void setName(std::string newName) { name = std::move(newName); }
    void setDescription(std::string newDescription) { description = std::move(newDescription); }

    // A byte that is kept equal to isActive(), for code that can't afford to ask, such as translated code.
    void addActiveFlag(std::uint8_t *mirror);

    // The fields that at least one subscription has selected, or all while the source is printed.
    std::uint32_t subscribedFieldMask() const;
    // Whether anybody receives the last field. In some sources, this is the text of an instruction, which costs more than the other fields.
    bool isLastFieldWanted() const;

    // Calls activationChanged() if the source is printed. To be called when the component is complete, so that everything exists that this
    // needs.
    void beginPrinting()
    {
        if (isPrinted)
            activationChanged(true);
    }

    void setOwner(ComponentTrace *registry) { owner = registry; }
    ComponentTrace *getOwner() const { return owner; }
    // To be called when the component is being destroyed: the source reports no more events.
    void ownerIsGone();

    std::uint32_t GetIndexInComponent() override;
    const char *GetName() const override { return name.c_str(); }
    const char *GetDescription() const override { return description.c_str(); }
    std::uint32_t GetNumFields() const override;
    const Vrex::v1::EventFieldType *FindField(const char *fieldName) const override;
    const Vrex::v1::EventFieldType *GetField(std::uint32_t index) const override;
    Vrex::v1::EventClass *CreateEventClass(std::uint32_t fieldMask) override;
    Vrex::v1::TraceStatus RegisterCounter32(std::uint32_t *counter) override;
    Vrex::v1::TraceStatus RegisterCounter64(std::uint64_t *counter) override;
    Vrex::v1::TraceStatus UnregisterCounter32(std::uint32_t *counter) override;
    Vrex::v1::TraceStatus UnregisterCounter64(std::uint64_t *counter) override;

protected:
    // Called after every change of the subscriptions.
    virtual void subscriptionsChanged() {}
    virtual void activationChanged(bool) {} // isActive() has changed
    // A source that can describe its current state answers with dumpValues().
    virtual Vrex::v1::TraceStatus dumpStateForClass(KQEventClass &, Vrex::v1::EventClass::Callback *, void *);
    Vrex::v1::TraceStatus dumpValues(KQEventClass &eventClass, Vrex::v1::EventClass::Callback *callback, void *user, TraceValues values);

private:
    friend class KQEventClass;
    void fireValues(TraceValues values);
    const std::uint8_t *writeRecord(const KQEventClass &eventClass, TraceValues values);
    void updateActivation();

    bool isPrinted; // QV_TRACE_BYPASS makes all sources print their events: see TracePrinter
    bool active;
    ComponentTrace *owner = nullptr;
    std::string name, description;
    std::vector<std::unique_ptr<KQEventFieldType>> fields;
    std::vector<std::unique_ptr<KQEventClass>> eventClasses;
    std::vector<std::uint64_t *> counters64;
    std::vector<std::uint32_t *> counters32;
    std::vector<std::uint8_t *> mirrors;
    std::vector<std::uint8_t> record; // the record of the current event; its memory is reused
};

} // namespace kq
