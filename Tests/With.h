#pragma once

#include <type_traits>

// A list of settings with others behind it, which count where both name the same.
template <class Settings> Settings with(Settings settings, const std::type_identity_t<Settings> &more)
{
    settings.insert(settings.end(), more.begin(), more.end());
    return settings;
}
