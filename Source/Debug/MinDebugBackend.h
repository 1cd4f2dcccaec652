#pragma once

#include "Debug/DebugBackend.h"

// Debug logic of the least kind. Its breakpoints and watchpoints are registers of coprocessor 14 that
// software can only store to: no debug event is ever taken.
class MinDebugBackend final : public ArchitecturalDebugBackend {
public:
    void attachCore(CoreState &) override {}
    bool isNonInvasiveDebugAllowed() override { return true; }
};
