#pragma once

#include "HostCode/CodeGen.h"

#include <cstdint>
#include <optional>
#include <vector>

// What is known of the guest's condition flags at the place where code is being written.
class ConditionFlags {
public:
    explicit ConditionFlags(CodeGen &code)
        : code(code)
    {
    }

    // --- Right behind a calculation, the host's flags still are the guest's.
    bool areInHost() { return code.cursor() == endInHost; }
    void keepInHost() { endInHost = code.cursor(); }
    void loseInHost() { endInHost = endOfLogic = nullptr; }
    // Writes code that changes none.
    template <class Write>
    void leave(const Write &write)
    {
        const bool haveBeen = areInHost();
        write();
        if (haveBeen)
            keepInHost();
    }
    // Behind a logical calculation of AArch32 they aren't, but a host register still has its result.
    void keepResult(HostRegister result)
    {
        endOfLogic = code.cursor();
        logicResult = result;
    }
    std::optional<HostRegister> resultOfLogic() { return code.cursor() == endOfLogic ? std::optional(logicResult) : std::nullopt; }
    // Writes code that changes neither flags nor registers.
    template <class Write>
    void pass(const Write &write)
    {
        const std::optional<HostRegister> result = resultOfLogic();
        leave(write);
        if (result)
            keepResult(*result);
    }

    // --- AArch32 code mostly sets flags that nobody reads before others replace them. While everything that has been written knows
    // whether it looks at them, the code that stored them can still go.

    // An instruction has looked at the flags, or may have.
    void noteReader() { unread.clear(); }
    // One is about to set these, without a look at the old ones.
    void replace(bool setsNZ, bool setsCarry, bool setsOverflow);
    // It has stored N, Z and maybe the others, from "begin" on.
    void noteStored(std::uint8_t *begin, bool withCarry, bool withOverflow) { unread.push_back({begin, code.cursor(), withCarry, withOverflow}); }
    void endInstruction(bool isFollowed) { endOfUnread = isFollowed ? code.cursor() : nullptr; }

    // Lets the guest's time pass, which touches none of this.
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
    const std::uint8_t *endOfUnread = nullptr; // other code behind that may have read them
};
