#pragma once

#include "Debug/External/DebugWindow.h"

// Software has to write a key before it can change registers of a debug unit. External debuggers needn't.
class SoftwareLock {
public:
    static constexpr std::uint32_t accessOffset = 0xFB0; // where the key is written, even while the lock is closed

    explicit SoftwareLock(bool exists)
        : exists(exists)
    {
    }

    bool isOpenTo(const qx::RegisterAccess &access) const { return !exists || access.requester != DebugWindow::System || key == unlockKey; }
    std::uint64_t readStatus(const qx::RegisterAccess &access) const
    {
        constexpr std::uint32_t isThere = 1, isLocked = 2;
        return exists && access.requester == DebugWindow::System ? isThere | (isOpenTo(access) ? 0 : isLocked) : 0;
    }
    void writeKey(std::uint64_t value, const qx::RegisterAccess &access)
    {
        if (access.requester == DebugWindow::System)
            key = static_cast<std::uint32_t>(value);
    }

    std::uint32_t key = 0;

private:
    static constexpr std::uint32_t unlockKey = 0xC5ACCE55;
    const bool exists;
};

// As qx::set, for units with such a lock: a write has no effect until software has opened it.
template <auto member>
inline constexpr auto setIfUnlocked = [](auto &unit, std::uint64_t value, const qx::RegisterAccess &access) {
    if (unit.template part<SoftwareLock>(access).isOpenTo(access))
        qx::set<member>(unit, value, access);
};
