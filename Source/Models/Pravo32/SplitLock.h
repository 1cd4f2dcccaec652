#pragma once

#include "Framework/Signal.h"

#include <functional>

namespace kq {
class Component;
class ParameterMap;
}
namespace cp {
class SerializationInterface;
}
class CoreStateRuvel;

// Two cores that can work as one: the second is held in reset then, as the first does the work of both. Where software of the
// platform may choose, it asks for a change while "slreset" is asserted, and the next reset of a core makes it.
class SplitLock {
public:
    SplitLock(kq::Component &cluster, const kq::ParameterMap &parameters, CoreStateRuvel &second);

    void reset();
    void resetReleased();
    void serialize(cp::SerializationInterface &serializer);
    std::function<void(bool isSplit)> onChange;

private:
    enum Mode { Independent = 0, Locked = 1, Switchable = 3 };

    void onSplit(kq::Signal::State level);
    void onReset(kq::Signal::State level) { isResetAsserted = level == kq::Signal::Set; }

    const unsigned mode;
    CoreStateRuvel &second;
    bool isRequested, split, isResetAsserted = false;
    kq::Signal splitInput, resetInput; // "slsplit", "slreset"
};
