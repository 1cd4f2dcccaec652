#include "Framework/CorePlugins.h"
#include "Framework/TraceInterface.h"

#include <algorithm>
#include <cinttypes>
#include <cstdint>
#include <cstdio>
#include <cstring>
#include <functional>
#include <stdexcept>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

// Prints at the end which branches each core has executed most often: there are the program's busiest loops. It only observes. Fault
// injectors get a core's debug interface, and with it all trace sources.

namespace {

class HotSpots final : public kq::FaultInjector {
public:
    explicit HotSpots(kq::FaultyCore &core)
        : name(core.getName())
    {
        zorvane::CAInterface *const traces = core.getDebugInterface().ObtainInterface("ComponentTraceInterface1", 0, nullptr);
        Vrex::v1::TraceSource *const source = dynamic_cast<Vrex::v1::ComponentTraceInterface &>(*traces).FindTraceSource("WAYPOINT");
        if (!source)
            throw std::runtime_error(name + " has no trace source WAYPOINT");
        branches = source->CreateEventClass(1u << source->FindField("PC")->GetIndex()); // only with this field
        branches->RegisterCallback(&count, this);
    }
    ~HotSpots() override
    {
        branches->UnregisterCallback(&count, this);
        std::vector<std::pair<std::uint64_t, std::uint64_t>> order;
        for (const auto &[pc, times] : counts)
            order.emplace_back(times, pc);
        std::ranges::sort(order, std::greater());
        for (std::size_t i = 0; i < std::min<std::size_t>(order.size(), 10); ++i)
            std::fprintf(stderr, "%s: %" PRIu64 " times at 0x%" PRIx64 "\n", name.c_str(), order[i].first, order[i].second);
    }

private:
    static void count(void *self, const Vrex::v1::EventClass *branches, const void *event)
    {
        std::uint64_t pc = 0;
        std::memcpy(&pc, static_cast<const char *>(event) + branches->GetFieldOffset(0), branches->GetField(0)->GetSize());
        ++static_cast<HotSpots *>(self)->counts[pc];
    }

    const std::string name;
    Vrex::v1::EventClass *branches;
    std::unordered_map<std::uint64_t, std::uint64_t> counts;
};

class Plugin final : public kq::CorePlugin<kq::FaultInjector> {
public:
    kq::FaultInjector *create(kq::FaultyCore &core) override { return new HotSpots(core); }
    void destroy(kq::FaultInjector *model) override { delete model; }
} plugin;

}

extern "C" void quorinPluginLoaded(kq::SimulationContext &context)
{
    kq::registerPlugin(context, plugin);
}
