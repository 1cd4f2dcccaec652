#pragma once

#include "Framework/IterationSafeList.h"

#include <cstdint>

class ActivationFlagObserver {
public:
    virtual void valueChanged(bool value) = 0;
    // The flag is being destroyed: forget it.
    virtual void flagDestroyed() = 0;
    virtual ~ActivationFlagObserver() = default;
};

// Tells interested code whether something is being listened to.
class ActivationFlag {
public:
    explicit ActivationFlag(bool value = false) : value(value) {}
    ~ActivationFlag();
    ActivationFlag(const ActivationFlag &) = delete;
    ActivationFlag &operator=(const ActivationFlag &) = delete;

    operator bool() const { return value; }
    void set(bool newValue);

    void addObserver(ActivationFlagObserver *observer) { observers.append(observer); }
    // False when it wasn't registered.
    bool removeObserver(ActivationFlagObserver *observer) { return observers.remove(observer); }

private:
    bool value;
    IterationSafeList<ActivationFlagObserver, 4> observers;
};
