#pragma once

#include <string_view>

// The models that stand for the architecture rather than for a product: they implement what their
// parameters ask for.
inline constexpr std::string_view sarnV8AModelName = "QOR_Sarnv8-A_MP";
inline constexpr std::string_view sarnAModelName = "QOR_Sarn-A_MP";
inline constexpr std::string_view sarnV8RModelName = "QOR_Sarnv8-R_MP";

constexpr bool isEnvelopeModel(std::string_view name)
{
    return name == sarnV8AModelName || name == sarnAModelName || name == sarnV8RModelName;
}
