#pragma once

#include "Core/CoreUnit.h"
#include "Framework/ComponentTrace.h"
#include "Framework/EventSource.h"

// Tells trace tools of errors in a real-time core's own memories.
class MemoryErrorTraces final : public CoreUnit {
public:
    void report(bool isFatal) { (isFatal ? uncorrected : corrected).fire(); }
    void publishTraceSources(kq::ComponentTrace &registry) override
    {
        registry.addHiddenTraceSource(&corrected);
        registry.addHiddenTraceSource(&uncorrected);
    }

private:
    kq::EventSourceBase corrected{"CORRECTABLE_MEM_ERROR", "Correctable memory error from internal memory like TCM/LLRAM."},
        uncorrected{"NON_CORRECTABLE_MEM_ERROR", "NonCorrectable memory error from internal memory like TCM/LLRAM."};
};
