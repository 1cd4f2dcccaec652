#pragma once

#include <array>
#include <cassert>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <utility>
#include <vector>

// A label less than 128 bytes after all jumps to it: see CodeGen::keepTogether.
class NearLabel {
public:
    void addReference(std::uint8_t *field)
    {
        assert(count < fields.size());
        fields[count++] = field;
    }
    void bind(const std::uint8_t *address)
    {
        for (std::size_t i = 0; i < count; ++i) {
            assert(address - fields[i] <= 128);
            *fields[i] = static_cast<std::uint8_t>(address - (fields[i] + 1));
        }
    }

private:
    std::array<std::uint8_t *, 2> fields;
    std::size_t count = 0;
};

// A place in generated code that can be jumped to before it is known. Binding it fills in every jump written so far.
class CGLabel {
public:
    bool isBound() const { return target != nullptr; }
    const std::uint8_t *address() const { return target; }

    void bind(const std::uint8_t *address)
    {
        target = address;
        if (first)
            patch(std::exchange(first, nullptr));
        if (second)
            patchOthers();
    }
    // The 32-bit field gets the distance from its end to the label, now or when the label is bound.
    void addReference(std::uint8_t *field)
    {
        if (target)
            patch(field);
        else if (!first)
            first = field;
        else if (!second)
            second = field;
        else
            addOther(field);
    }
    // The field of the first jump to a label that isn't bound yet.
    std::uint8_t *firstReference() const { return first; }

    // Makes the jump with this field lead to another place.
    static void redirect(std::uint8_t *field, const std::uint8_t *target)
    {
        const auto distance = static_cast<std::int32_t>(target - (field + sizeof(std::int32_t)));
        std::memcpy(field, &distance, sizeof distance);
    }

private:
    void patch(std::uint8_t *field) const { redirect(field, target); }
    void addOther(std::uint8_t *field);
    void patchOthers();

    const std::uint8_t *target = nullptr;
    std::uint8_t *first = nullptr, *second = nullptr; // most labels need no vector
    std::vector<std::uint8_t *> others;
};
