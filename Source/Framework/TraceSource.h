#pragma once

#include "Framework/EventSource.h"

// A text of which a record keeps at most Length bytes, the closing zero included.
template<std::uint16_t Length>
struct trace_fixed_length_string {
    const char *text;
    trace_fixed_length_string(const char *text) : text(text) {}
    operator kq::TraceValue() const { return text; }
};

namespace kq {

// Bytes of which a record keeps at most Length.
template<std::uint16_t Length>
struct size_and_pointer {
    std::uint32_t size;
    const void *data;
    operator TraceValue() const { return TraceBytes{data, size}; }
};

// How a value of a C++ type is declared as a field.
template<class Value>
constexpr TraceField traceField(const char *name, const char *description)
{
    if constexpr (std::is_same_v<Value, bool>)
        return {name, description, FieldKind::Boolean, 1};
    else if constexpr (std::is_enum_v<Value>)
        return traceField<std::underlying_type_t<Value>>(name, description);
    else
        return {name, description, std::is_signed_v<Value> ? FieldKind::Signed : FieldKind::Unsigned, sizeof(Value)};
}

template<class Value>
struct TraceFieldOf {
    static constexpr TraceField make(const char *name, const char *description) { return traceField<Value>(name, description); }
};
template<std::uint16_t Length>
struct TraceFieldOf<trace_fixed_length_string<Length>> {
    static constexpr TraceField make(const char *name, const char *description) { return {name, description, FieldKind::Text, 0, Length}; }
};
template<std::uint16_t Length>
struct TraceFieldOf<size_and_pointer<Length>> {
    static constexpr TraceField make(const char *name, const char *description) { return {name, description, FieldKind::Unsigned, 0, Length}; }
};

} // namespace kq

// A trace source whose fields follow from the types of its values:
//
//     trace_source_t<std::uint64_t, State> change{"CHANGE", "The state has changed.",
//         {{"TIME", "When it changed"}, {"STATE", "The new state", stateNames}}};
//     change.fire(now, state);
template<class... Values>
class trace_source_t : public kq::EventSourceBase {
public:
    struct Field {
        const char *name;
        const char *description;
        std::span<const kq::EnumName> names = {};
    };

    // One row for each value.
    trace_source_t(const char *name, const char *description, std::initializer_list<Field> rows = {}) : EventSourceBase(name, description)
    {
        [[maybe_unused]] const Field *row = rows.begin();
        (declare<Values>(*row++), ...);
    }

    void fire(const Values &...values) { EventSourceBase::fire(static_cast<kq::TraceValue>(values)...); }

private:
    template<class Value>
    void declare(const Field &row)
    {
        kq::TraceField field = kq::TraceFieldOf<Value>::make(row.name, row.description);
        field.names = row.names;
        if (!row.names.empty())
            field.kind = kq::FieldKind::Enumeration;
        addField(field);
    }
};
