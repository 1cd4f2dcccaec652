#pragma once

#include "Framework/CAInterface.h"
#include "Framework/TraceInterface.h"

#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

namespace kq {

class EventSourceBase;

// The trace sources of one component, as trace tools see them. Hidden sources are found by name but not listed, unless
// KORVEX_SHOW_HIDDEN_TRACE_SOURCES asks for them.
class ComponentTrace : public Vrex::v1::ComponentTraceInterface, public zorvane::CAInterface {
public:
    explicit ComponentTrace(std::string typeName = {}, std::string version = {});
    ~ComponentTrace() override;

    // These sources belong to the caller. They report nothing after the registry is destroyed.
    void addTraceSource(EventSourceBase *source);
    void addHiddenTraceSource(EventSourceBase *source);
    void removeTraceSource(EventSourceBase *source);
    // These are deleted with the registry. The second function adds a hidden source.
    void addOwnedTraceSource(EventSourceBase *source);
    void addOwnedTraceSourceByVisibility(EventSourceBase *source);

    std::uint32_t getNumHiddenTraceSources() const { return hidden.sources.size(); }
    EventSourceBase *getHiddenTraceSource(std::uint32_t index) { return hidden.sorted()[index]; }

    // The registry of a unit of the same component, which is made if there is none of that name. Null if the component can't have more than
    // this registry.
    ComponentTrace *addComponent(const char *name, const char *typeName) { return makeComponent ? &makeComponent(name, typeName) : nullptr; }
    std::function<ComponentTrace &(const char *name, const char *typeName)> makeComponent;

    // The component's debug interface, which is asked for interfaces that this object doesn't have.
    void setProvider(zorvane::CAInterface *newProvider) { provider = newProvider; }
    void setComponentInfo(std::string newInstanceName, std::string newTypeName, std::string newVersion);
    void setInstanceName(std::string newInstanceName) { instanceName = std::move(newInstanceName); }
    const std::string &getInstanceName() const { return instanceName; }

    // Makes a provider for components that have none, so that debuggers can identify them. Null in programs without the debug interfaces.
    using ProviderMaker = std::unique_ptr<zorvane::CAInterface>(ComponentTrace &traces);
    static ProviderMaker *makeProvider;

    void beginPrinting(); // calls the function of that name for all sources

    // The position in the list, or noTraceIndex.
    std::uint32_t indexOf(const std::string &name);

    CAInterface *ObtainInterface(const char *name, std::uint32_t revision, std::uint32_t *found) override;

    // The list is sorted by name.
    std::uint32_t GetNumTraceSources() override { return published.sources.size(); }
    Vrex::v1::TraceSource *FindTraceSource(const char *name) override;
    Vrex::v1::TraceSource *GetTraceSource(std::uint32_t index) override;
    const char *GetComponentTypeName() override { return typeName.c_str(); }
    const char *GetComponentVersion() override { return version.c_str(); }

private:
    struct List {
        std::vector<EventSourceBase *> sources;
        bool isSorted = true;

        void add(EventSourceBase *source);
        void remove(EventSourceBase *source);
        const std::vector<EventSourceBase *> &sorted();
        std::uint32_t find(const char *name);
    };

    List published, hidden;
    std::vector<std::unique_ptr<EventSourceBase>> owned;
    zorvane::CAInterface *provider = nullptr;
    std::unique_ptr<zorvane::CAInterface> ownProvider;
    std::once_flag isProvided;
    std::string instanceName, typeName, version;
    const bool showHidden;
};

} // namespace kq
