#pragma once

class CoreFeatures;
namespace kq {
class Component;
class ParameterMap;
}

// Corrects parameters of the core's interrupt controller interface that contradict each other, with a message at the listener, if there
// is one.
void fitInterruptInterface(kq::ParameterMap &parameters, const CoreFeatures &features, kq::Component *listener);
