#pragma once

#include <cstdint>
#include <optional>

class TranslationHolder;

// Most accesses come in groups: several members of an object, several places on the stack, by one register and a few bytes more. The first
// one of such a group finds the page of memory, and code keeps where it lies; those behind it only look whether they are in the same page.
struct KeptPage {
    static constexpr std::uint32_t none = 32;
    std::uint32_t base = none;  // the number of the register in A64; 31: the stack pointer
    std::int32_t distance = 0;  // from what that holds now to where the first access was
    bool isRead = false;        // by all accesses; else the page can be written, and read as well
    std::int32_t bytes = 0;     // that the first access has

    explicit operator bool() const { return base != none; }
    // An instruction is executed: the register may move, or the page be lost.
    void pass(std::uint32_t word)
    {
        if (*this)
            passAny(word);
    }
    // Whether code that comes to the address, and goes straight on, soon accesses the page in a way for which it is kept ...
    bool isNeededFrom(TranslationHolder &, std::uint64_t address) const;
    // ... and for what it is worth keeping, if this is the first access: to write it as well, if it was written or is bound to be.
    enum class Need { None, ToRead, ToWrite };
    Need needFrom(TranslationHolder &, std::uint64_t address) const;

    struct PlainAccess;

private:
    template <class Visit> void forEachAccessFrom(TranslationHolder &, std::uint64_t address, Visit &&) const;
    void passAny(std::uint32_t word);
    void passAccess(const std::optional<PlainAccess> &);
    void passCalculation(std::uint32_t word);
};
