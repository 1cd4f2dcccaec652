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

// Registers whose new values only take effect at the next context synchronization. Effects then come in the order of the writes' numbers.
// If areImmediate is set, each write takes effect at once.
class LateRegisters {
public:
    explicit LateRegisters(bool areImmediate)
        : areImmediate(areImmediate)
    {
    }

    // Defines the effect of a write, whose number is below 64. The registers are those that the write changes; those that only its effect
    // reads can be left out.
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

    // Saves or restores the registers with the values that are in effect, and then the new values that wait.
    void serialize(cp::SerializationInterface &serializer, const std::function<void()> &serializeRegisters);

private:
    struct Word {
        void *place;
        std::size_t size;
        std::uint64_t other; // while a write waits: the register's old value, which is still in effect; during serialize(), the new one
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
    std::vector<Write> writes; // indexed by number
    std::uint64_t waiting = 0; // a bit for each write that hasn't taken effect
};
