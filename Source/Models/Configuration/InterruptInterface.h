#pragma once

class CoreFeatures;
namespace kq {
class Component;
class ParameterMap;
}

// Settings of the interface to interrupt controllers that don't fit each other: it goes on with the nearest ones, and the
// listener, if there is one, hears of it.
void fitInterruptInterface(kq::ParameterMap &parameters, const CoreFeatures &features, kq::Component *listener);
