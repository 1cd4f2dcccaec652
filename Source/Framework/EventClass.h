#pragma once

#include "Framework/EventSource.h"

#include <functional>
#include <utility>

namespace kq {

class KQEventFieldType final : public Vrex::v1::EventFieldType {
public:
    KQEventFieldType(EventSourceBase &source, std::uint32_t index, const TraceField &field);

    Vrex::v1::TraceSource *GetSource() const override { return &source; }
    std::uint32_t GetIndex() const override { return index; }
    const char *GetName() const override { return name; }
    const char *GetDescription() const override { return description; }
    FieldKind GetKind() const override { return kind; }
    std::uint16_t GetSize() const override { return size; }
    std::uint16_t GetMaxSize() const override { return maxSize; }
    std::uint32_t GetNumEnumValues() const override;
    EnumName GetEnumValue(std::uint32_t position) const override;
    const char *FindEnumName(std::uint32_t value) const override;

    // False if the value has a name already.
    bool addEnumValue(std::uint32_t value, const char *valueName);
    // Sets a function that adds all names. It is called when somebody next asks for them.
    void addEnumValuesLater(std::function<void()> add)
    {
        enumValues.clear();
        addMissing = std::move(add);
    }

    // How many TraceValues the field takes in an event, and how many bytes in a record.
    std::uint32_t valueCount() const { return size == 16 ? 2 : 1; }
    std::uint32_t recordSize() const { return size ? size : sizeof(std::uint16_t) + maxSize; }

private:
    void completeEnumValues() const;

    EventSourceBase &source;
    const std::uint32_t index;
    const char *const name, *const description; // constants of the table that the field's row is in
    const FieldKind kind;
    const std::uint16_t size, maxSize;
    std::vector<std::pair<std::uint32_t, std::string>> enumValues; // sorted by value
    mutable std::function<void()> addMissing;
};

// A subscription to some fields of a source.
class KQEventClass final : public Vrex::v1::EventClass {
public:
    KQEventClass(EventSourceBase &source, std::uint32_t fieldMask);

    std::uint16_t GetId() const override { return id; }
    Vrex::v1::TraceSource *GetSource() const override { return &source; }
    std::uint32_t GetFieldMask() const override { return fieldMask; }
    std::uint64_t GetRecordSize() const override { return recordSize; }
    std::uint32_t GetNumFields() const override;
    const Vrex::v1::EventFieldType *GetField(std::uint32_t position) const override;
    std::uint32_t FindFieldPosition(const char *name) const override;
    std::uint64_t GetFieldOffset(std::uint32_t position) const override;
    Vrex::v1::TraceStatus RegisterCallback(Callback *callback, void *user) override;
    Vrex::v1::TraceStatus UnregisterCallback(Callback *callback, void *user) override;
    Vrex::v1::TraceStatus DumpState(Callback *callback, void *user) override;

    bool hasCallbacks() const;
    void notify(const void *record);

    // A selected field: its offset in the records, and the index of its value among those of an event.
    struct Slot {
        const KQEventFieldType *field;
        std::uint64_t offset; // of the value, after the length if the field has one
        std::uint32_t value;
        std::uint16_t size; // 0: variable
    };
    const std::vector<Slot> &getSlots() const { return slots; }

private:
    struct Subscriber {
        Callback *callback; // null if the subscriber has left during a notification
        void *user;
        bool operator==(const Subscriber &) const = default;
    };

    EventSourceBase &source;
    const std::uint32_t fieldMask;
    const std::uint16_t id;
    std::uint64_t recordSize;
    std::vector<Slot> slots;
    std::vector<Subscriber> subscribers;
    unsigned notifying = 0; // calls of notify() that haven't ended
    bool anyLeft = false; // a subscriber has left during a notification
};

} // namespace kq
