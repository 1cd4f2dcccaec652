#pragma once

#include "Bus/RegisterFrame.h"
#include "Framework/TraceSource.h"

#include <string>

namespace kq {
class ComponentTrace;
}

// Reports accesses to a unit's registers to trace tools: five sources, whose names begin with the unit's.
class FrameTraces final : public qx::FrameObserver {
public:
    explicit FrameTraces(const std::string &unit);

    void publish(kq::ComponentTrace &registry);

private:
    using Name = trace_fixed_length_string<64>;

    void onAccess(const qx::FrameEvent &event) override;
    bool comparesValues() const override { return writes.subscribedFieldMask() != 0; }

    trace_source_t<std::uint64_t, std::uint32_t, Name> reads;
    trace_source_t<std::uint64_t, std::uint32_t, std::uint32_t, Name> writes;
    trace_source_t<std::uint64_t> writesToReadOnly, readsOfWriteOnly;
    trace_source_t<bool, std::uint64_t> missing;
};
