#pragma once

#include "Framework/ActivationFlag.h"

#include <memory>
#include <vector>

// A flag that is true while any of several flags has its expected value.
class ActivationFlagMonitor : public ActivationFlag {
public:
    ActivationFlagMonitor();
    ~ActivationFlagMonitor();

    // The monitor forgets a flag that is destroyed.
    void add(ActivationFlag &flag, bool expected = true);

private:
    class Entry;

    void update();

    std::vector<std::unique_ptr<Entry>> entries;
};
