#pragma once

#include "Framework/CAInterface.h"
#include "Framework/ComponentTrace.h"

#include <deque>
#include <string>

namespace Vrex::v1 {

// "SystemTraceInterface1", revision 0: the components that have trace sources, by name. It isn't derived from CAInterface.
class SystemTraceInterface {
public:
    virtual ~SystemTraceInterface() = default;
    virtual std::int32_t getTraceComponentCount() = 0;
    // This and the following return null if there is no such component.
    virtual const char *getTraceComponentName(std::int32_t index) = 0;
    virtual ComponentTraceInterface *findTraceComponent(const char *name) = 0;
    virtual ComponentTraceInterface *getTraceComponent(std::int32_t index) = 0;
};

}

// The trace components of a core: the core itself, without a name, and those that parts of it add.
class CoreTraceInterface : public Vrex::v1::SystemTraceInterface, public zorvane::CAInterface {
public:
    CoreTraceInterface(zorvane::CAInterface &owner, kq::ComponentTrace &core);

    // Returns the component that has this name, or adds one.
    kq::ComponentTrace &addTraceComponent(const char *name, const char *typeName);

    std::int32_t getTraceComponentCount() override { return static_cast<std::int32_t>(components.size()); }
    const char *getTraceComponentName(std::int32_t index) override;
    kq::ComponentTrace *findTraceComponent(const char *name) override;
    kq::ComponentTrace *getTraceComponent(std::int32_t index) override;

    // Other interfaces come from the core's debug interface.
    CAInterface *ObtainInterface(const char *name, std::uint32_t revision, std::uint32_t *found) override;

private:
    struct Component {
        std::string name;
        kq::ComponentTrace *trace;
    };

    zorvane::CAInterface &owner;
    std::deque<kq::ComponentTrace> added;
    std::vector<Component> components;
};
