#include "Framework/ActivationFlag.h"

ActivationFlag::~ActivationFlag()
{
    observers.forEach([](ActivationFlagObserver *observer) { observer->flagDestroyed(); });
}

void ActivationFlag::set(bool newValue)
{
    if (newValue == value)
        return;
    value = newValue;
    observers.forEach([newValue](ActivationFlagObserver *observer) { observer->valueChanged(newValue); });
}
