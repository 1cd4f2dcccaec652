#pragma once

#include "Features/RegisterId.h"

#include <cstdint>
#include <optional>

class TranslationHolder;

// Most accesses come in groups with the same base register: to members of an object, or places on the stack. The first access of a group
// finds the page of memory, and the code keeps its place in the host; the next ones only check whether they are in the same page.
struct KeptPage {
    static constexpr RegisterId none = guest::zero;
    RegisterId base = none;
    std::int32_t distance = 0;  // from the register's current value to the address of the first access
    bool isReadOnly = false;    // all accesses only read the page; otherwise it can be written as well
    std::int32_t bytes = 0;     // size of the first access: translated code keeps where it ends in the page

    explicit operator bool() const { return base != none; }
    // Takes an instruction into account: it may move the base register, or lose the page.
    void pass(std::uint32_t word)
    {
        if (*this)
            passAny(word);
    }
    // Whether one of the next instructions makes an access for which the page is kept.
    bool isNeededFrom(TranslationHolder &, std::uint64_t address) const;
    // What the accesses that follow the first one need the page for. ToWrite: the first access has written the page, or one of them
    // certainly will. None: keeping the page isn't worth while.
    enum class Need { None, ToRead, ToWrite };
    Need needFrom(TranslationHolder &, std::uint64_t address) const;

    struct PlainAccess;

private:
    template <class Visit> void forEachAccessFrom(TranslationHolder &, std::uint64_t address, Visit &&) const;
    void passAny(std::uint32_t word);
    void passAccess(const std::optional<PlainAccess> &);
    void passCalculation(std::uint32_t word);
};
