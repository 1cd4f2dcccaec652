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

// Two cores that can work in lock step: the second is then held in reset, and the first does the work of both. Where the platform may
// choose the mode, it does so while "slreset" is asserted; the next reset of a core puts it into effect.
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
