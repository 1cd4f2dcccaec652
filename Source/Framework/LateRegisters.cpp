#include "Framework/LateRegisters.h"

#include "Framework/SerializedObjects.h"

#include <cstring>
#include <stdexcept>
#include <string>
#include <utility>

void LateRegisters::remember(Write &write)
{
    for (Word &word : write.words)
        std::memcpy(&word.other, word.place, word.size);
}

void LateRegisters::exchange()
{
    for (std::uint64_t left = waiting; left; left &= left - 1)
        for (Word &word : writes[std::countr_zero(left)].words) {
            const std::uint64_t other = word.other;
            std::memcpy(&word.other, word.place, word.size);
            std::memcpy(word.place, &other, word.size);
        }
}

void LateRegisters::serialize(cp::SerializationInterface &serializer, const std::function<void()> &serializeRegisters)
{
    if (serializer.is_saving())
        exchange();
    serializeRegisters();
    if (!serializer.is_saving()) {
        synchronize();
        if (!serializer.has("late_writes"))
            return;
    }
    std::vector<unsigned> numbers;
    for (std::uint64_t left = waiting; left; left &= left - 1)
        numbers.push_back(static_cast<unsigned>(std::countr_zero(left)));
    cp::elementObjectsField<unsigned>(serializer, "late_writes", numbers, [&](unsigned &number) {
        serializer.field("number", &number);
        if (number >= writes.size() || !writes[number].effect)
            throw std::runtime_error("no write of registers " + std::to_string(number) + " can wait");
        serializer.start_array("values", nullptr);
        for (Word &word : writes[number].words)
            serializer.field(nullptr, &word.other);
        serializer.end_array("values");
        waiting |= std::uint64_t{1} << number;
    });
    exchange();
}
