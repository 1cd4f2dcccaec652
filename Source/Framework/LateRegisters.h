#pragma once

#include <bit>
#include <cstdint>
#include <functional>
#include <iterator>
#include <type_traits>
#include <vector>

namespace cp {
class SerializationInterface;
}

// Registers whose new values count from the next synchronisation point on. What follows from them comes then in ascending order of
// the numbers that the registers have here; or at once, on cores that don't wait.
class LateRegisters {
public:
    explicit LateRegisters(bool areImmediate)
        : areImmediate(areImmediate)
    {
    }

    // What a write with this number, which is below 64, leads to. It changes these registers; others that it changes aren't read
    // where anything follows from them, but for its effect.
    template <class... Registers>
    void define(unsigned number, std::function<void()> effect, Registers &...registers)
    {
        if (writes.size() <= number)
            writes.resize(number + 1);
        writes[number] = {std::move(effect), {}};
        (addWords(writes[number], registers), ...);
    }

    template <class Change>
    void write(unsigned number, Change &&change)
    {
        if (!areImmediate && !(waiting >> number & 1))
            remember(writes[number]);
        change();
        if (areImmediate)
            writes[number].effect();
        else
            waiting |= std::uint64_t{1} << number;
    }

    void synchronize()
    {
        while (waiting) {
            const int number = std::countr_zero(waiting);
            waiting &= waiting - 1;
            writes[number].effect();
        }
    }

    // Has the registers and what follows from them saved as they count now, or restored; then the values that wait.
    void serialize(cp::SerializationInterface &serializer, const std::function<void()> &serializeRegisters);

private:
    struct Word {
        void *place;
        std::size_t size;
        std::uint64_t other; // while a write waits: what still counts, or else what has been written
    };
    struct Write {
        std::function<void()> effect;
        std::vector<Word> words;
    };

    template <class Register>
    static void addWords(Write &write, Register &reg)
    {
        static_assert(std::is_trivially_copyable_v<Register>);
        if constexpr (requires { std::begin(reg); })
            for (auto &element : reg)
                addWords(write, element);
        else
            write.words.push_back({&reg, sizeof reg, 0});
    }
    static void remember(Write &write);
    void exchange();

    const bool areImmediate;
    std::vector<Write> writes; // by number
    std::uint64_t waiting = 0; // a bit for each
};
