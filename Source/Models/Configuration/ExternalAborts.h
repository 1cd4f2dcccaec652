#pragma once

namespace kq {
class ParameterMap;
}
struct CoreMemoryConfiguration;

// Reads how a core sees each kind of external abort. Kinds whose own parameters say "as the base" take
// over what another kind ended up with.
void configureExternalAborts(const kq::ParameterMap &parameters, CoreMemoryConfiguration &memory);
