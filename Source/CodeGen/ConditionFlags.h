#pragma once

#include "HostCode/CodeGen.h"

#include <cstdint>
#include <optional>
#include <vector>

// What the code generator knows of the guest's condition flags at the place where it is writing code.
class ConditionFlags {
public:
    explicit ConditionFlags(CodeGen &code)
        : code(code)
    {
    }

    // --- Right after a calculation, the host's flags still are the guest's.
    bool areInHost() { return code.cursor() == endInHost; }
    void keepInHost() { endInHost = code.cursor(); }
    void loseInHost() { endInHost = endOfLogic = nullptr; }
    // Lets the function write code that changes no host flags.
    template <class Write>
    void leave(const Write &write)
    {
        const bool haveBeen = areInHost();
        write();
        if (haveBeen)
            keepInHost();
    }
    // After a logical calculation of AArch32, the host's flags aren't the guest's, but a host register still has the result, which tells N
    // and Z.
    void keepResult(HostRegister result)
    {
        endOfLogic = code.cursor();
        logicResult = result;
    }
    std::optional<HostRegister> resultOfLogic() { return code.cursor() == endOfLogic ? std::optional(logicResult) : std::nullopt; }
    // Lets the function write code that changes neither host flags nor registers.
    template <class Write>
    void pass(const Write &write)
    {
        const std::optional<HostRegister> result = resultOfLogic();
        leave(write);
        if (result)
            keepResult(*result);
    }

    // --- AArch32 code mostly sets flags that nothing reads before they are replaced. Code that stored such flags is erased, as long as all
    // code after it is known not to read them.

    // An instruction has read the flags, or may have.
    void noteReader() { unread.clear(); }
    // The next instruction will replace these flags, without reading the old ones.
    void replace(bool setsNZ, bool setsCarry, bool setsOverflow);
    // The code from "begin" on has stored N, Z and perhaps the others.
    void noteStored(std::uint8_t *begin, bool withCarry, bool withOverflow) { unread.push_back({begin, code.cursor(), withCarry, withOverflow}); }
    void endInstruction(bool isFollowed) { endOfUnread = isFollowed ? code.cursor() : nullptr; }

    // Writes code that subtracts the time of the last instructions from the core's budget. What is known of the flags stays true.
    void payTime();
    void forget()
    {
        loseInHost();
        endOfUnread = nullptr;
    }

private:
    struct Stored {
        std::uint8_t *begin, *end;
        bool carry, overflow;
    };

    CodeGen &code;
    const std::uint8_t *endInHost = nullptr, *endOfLogic = nullptr;
    HostRegister logicResult{};
    std::vector<Stored> unread;
    const std::uint8_t *endOfUnread = nullptr; // the stored flags are certainly unread as long as no more code than this was written
};
