#pragma once

#include <cstdint>
#include <vector>

class CodeGen;

// A place in generated code that can be jumped to before it is known. Binding it fills in every jump written so far.
class CGLabel {
public:
    enum class Field : std::uint8_t { Absolute64, Relative32 };

    bool isBound() const { return target != nullptr; }
    const std::uint8_t *address() const { return target; }

    void bind(const std::uint8_t *address);
    void bindHere(CodeGen &code);
    // The field gets the label's address, or its distance from the end of the field, now or when the label is bound.
    void addReference(std::uint8_t *where, Field field);

private:
    struct Reference {
        std::uint8_t *where;
        Field field;
    };
    void patch(Reference reference) const;

    const std::uint8_t *target = nullptr;
    Reference first = {};             // most labels have one
    std::vector<Reference> overflow;
};
