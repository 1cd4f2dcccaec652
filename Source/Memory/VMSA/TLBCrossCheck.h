#pragma once

#include <vector>

class TLBEntry;
class VMSATLB;

// Finds the TLB maintenance that a guest forgot: every new entry is compared with what the other TLBs of the process have
// for the same address. Entries that are out of date are reported on the standard error output, and again when somebody uses
// them. KORVEX_NAUGHTY_TLB switches it on.
class TLBCrossCheck {
public:
    // Null while it is off.
    static TLBCrossCheck *get();

    void add(VMSATLB &tlb) { tlbs.push_back(&tlb); }
    void remove(VMSATLB &tlb) { std::erase(tlbs, &tlb); }
    void filled(const VMSATLB &tlb, const TLBEntry &entry);
    void used(const TLBEntry &entry) const;

private:
    std::vector<VMSATLB *> tlbs;
    bool isBusy = false; // looks entries up itself, which isn't reported
};
