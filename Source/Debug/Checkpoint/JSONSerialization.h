#pragma once

#include "Framework/JSONValue.h"
#include "Framework/SerializationInterface.h"

#include <vector>

namespace cp {

enum class SerializationMode {
    Write,
    Read,
    Check, // tells how the variables differ from the document
};

// Moves the state of objects to a JSON document or from it. Missing members, wrong types and calls that
// don't fit the document's structure throw a kq::JSONValue::SerializationException.
template<SerializationMode mode>
class JSONSerialization final : public SerializationInterface {
public:
    // The callback may be null.
    explicit JSONSerialization(Callback *callback, kq::JSONValue document = kq::JSONValue::makeObject());
    JSONSerialization(const JSONSerialization &) = delete;
    JSONSerialization &operator=(const JSONSerialization &) = delete;

    const kq::JSONValue &getDocument() const { return document; }
    // While checking: nothing has differed so far.
    bool isConsistent() const { return consistent; }

    void message(const char *text) override;
    void field(const char *name, std::string *value) override;
    void field(const char *name, bool *value) override;
    void field(const char *name, double *value) override;
    void field(const char *name, std::int64_t *value) override;
    void field(const char *name, std::int32_t *value) override;
    void field(const char *name, std::int16_t *value) override;
    void field(const char *name, std::int8_t *value) override;
    void field(const char *name, std::uint64_t *value) override;
    void field(const char *name, std::uint32_t *value) override;
    void field(const char *name, std::uint16_t *value) override;
    void field(const char *name, std::uint8_t *value) override;
    void start_object(const char *name) override;
    void end_object(const char *name) override;
    void start_array(const char *name, std::size_t *count) override;
    void end_array(const char *name) override;
    bool is_saving() override { return mode != SerializationMode::Read; }
    bool has(const char *name) override { return mode == SerializationMode::Write || current().hasKey(name); }

private:
    // An object or array that was entered and not left.
    struct Container {
        kq::JSONValue *value;
        std::size_t index = 0; // of the next element
        std::string name{};    // in the container around it
    };

    kq::JSONValue &current() { return *containers.back().value; }
    bool isInArray() { return current().kind() == kq::JSONValue::ArrayKind; }
    template<class Value>
    void move(const char *name, Value *value);
    template<class Value>
    void report(const char *name, const Value &expected, const Value &found);
    void requireName(const std::string &operation, const char *name);
    kq::JSONValue &add(const std::string &operation, const char *name, kq::JSONValue value);
    kq::JSONValue &find(const char *name);
    void enter(const char *operation, const char *name, kq::JSONValue empty);
    void leave(const char *operation, const char *name, kq::JSONValue::Kind kind);
    std::string pathOf(const char *name);

    kq::JSONValue document;
    std::vector<Container> containers;
    bool consistent = mode == SerializationMode::Check;
    Callback *const callback;
};

extern template class JSONSerialization<SerializationMode::Write>;
extern template class JSONSerialization<SerializationMode::Read>;
extern template class JSONSerialization<SerializationMode::Check>;

} // namespace cp
