#include "Framework/ActivationFlagMonitor.h"

#include <algorithm>

class ActivationFlagMonitor::Entry final : public ActivationFlagObserver {
public:
    Entry(ActivationFlagMonitor &monitor, ActivationFlag &flag, bool expected) : monitor(monitor), flag(&flag), expected(expected)
    {
        flag.addObserver(this);
    }
    ~Entry() override
    {
        if (flag)
            flag->removeObserver(this);
    }

    bool matches() const { return *flag == expected; }

    void valueChanged(bool) override { monitor.update(); }
    void flagDestroyed() override
    {
        flag = nullptr;
        auto &owner = monitor;
        std::erase_if(owner.entries, [this](const auto &entry) { return entry.get() == this; });
        owner.update();
    }

private:
    ActivationFlagMonitor &monitor;
    ActivationFlag *flag;
    const bool expected;
};

ActivationFlagMonitor::ActivationFlagMonitor() = default;
ActivationFlagMonitor::~ActivationFlagMonitor() = default;

void ActivationFlagMonitor::add(ActivationFlag &flag, bool expected)
{
    entries.push_back(std::make_unique<Entry>(*this, flag, expected));
    update();
}

void ActivationFlagMonitor::update()
{
    set(std::any_of(entries.begin(), entries.end(), [](const auto &entry) { return entry->matches(); }));
}
