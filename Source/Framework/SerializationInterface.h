#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

namespace cp {

// Through this every object with saved state describes its fields, once for saving and restoring: a field is written
// from, or read into, the caller's variable. Elements of arrays have no name. Failures are thrown.
class SerializationInterface {
public:
    // Receives messages for the user.
    class Callback {
    public:
        virtual ~Callback() = default;
        virtual void message(const char *text) = 0;
    };

    virtual ~SerializationInterface() = default;

    virtual void message(const char *text) = 0;
    virtual void field(const char *name, std::string *value) = 0;
    virtual void field(const char *name, bool *value) = 0;
    virtual void field(const char *name, double *value) = 0;
    virtual void field(const char *name, std::int64_t *value) = 0;
    virtual void field(const char *name, std::int32_t *value) = 0;
    virtual void field(const char *name, std::int16_t *value) = 0;
    virtual void field(const char *name, std::int8_t *value) = 0;
    virtual void field(const char *name, std::uint64_t *value) = 0;
    virtual void field(const char *name, std::uint32_t *value) = 0;
    virtual void field(const char *name, std::uint16_t *value) = 0;
    virtual void field(const char *name, std::uint8_t *value) = 0;
    virtual void start_object(const char *name) = 0;
    virtual void end_object(const char *name) = 0;
    // While restoring, the count receives the number of elements; null is allowed.
    virtual void start_array(const char *name, std::size_t *count) = 0;
    virtual void end_array(const char *name) = 0;
    virtual bool is_saving() = 0;
    // Whether the checkpoint has this member. Always true while saving; older checkpoints lack members that were added later.
    virtual bool has(const char *) { return true; }
};

// An object with saved state.
class Serializable {
public:
    virtual ~Serializable() = default;
    // Writes or reads the object as one member of this name.
    virtual void serialize(const char *name, SerializationInterface *serializer) = 0;
};

// A field that older checkpoints lack: its value then stays as the reset has set it.
template<class Value>
void laterField(SerializationInterface &serializer, const char *name, Value &value)
{
    if (serializer.has(name))
        serializer.field(name, &value);
}

// A field that is held in another type than it is written in.
template<class Written, class Held>
void fieldAs(SerializationInterface &serializer, const char *name, Held &held)
{
    auto value = static_cast<Written>(held);
    serializer.field(name, &value);
    if (!serializer.is_saving())
        held = static_cast<Held>(value);
}

// A field without a variable of its own: value is what is saved, and set() gets what is restored.
template<class Value, class Set>
void fieldBy(SerializationInterface &serializer, const char *name, Value value, const Set &set)
{
    serializer.field(name, &value);
    if (!serializer.is_saving())
        set(value);
}

// An array whose length is fixed: that of elements.
template<class Elements>
void arrayField(SerializationInterface &serializer, const char *name, Elements &&elements)
{
    serializer.start_array(name, nullptr);
    for (auto &element : elements)
        serializer.field(nullptr, &element);
    serializer.end_array(name);
}

// An array with all elements of a container, which a restore fills again. transfer(element) writes or reads each one.
template<class Element, class Container, class Transfer>
void elementsField(SerializationInterface &serializer, const char *name, Container &elements, const Transfer &transfer)
{
    std::size_t count = elements.size();
    serializer.start_array(name, &count);
    if (serializer.is_saving()) {
        for (Element element : elements)
            transfer(element);
    } else {
        elements.clear();
        for (; count; --count) {
            Element element{};
            transfer(element);
            elements.insert(elements.end(), element);
        }
    }
    serializer.end_array(name);
}

} // namespace cp
