#pragma once

#include <cstdint>

// Which page tables an access goes through.
enum class DataAccessKind : std::uint32_t { Normal, Unprivileged, Exclusive };

// What has met an alignment fault.
enum class MisalignedAccess : std::uint32_t { Load, Store, Atomic };
