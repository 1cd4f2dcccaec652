#pragma once

#include "Framework/CAInterface.h"

#include <map>
#include <string>

namespace zorvane {

// A table of services under their names. It doesn't own them.
class CAInterfaceRegistry : public CAInterface {
public:
    explicit CAInterfaceRegistry(std::string name) : name(std::move(name)) {}

    CAInterface *ObtainInterface(const char *interfaceName, std::uint32_t revision, std::uint32_t *found) override;

    // Replaces an interface of the same name unless that has a higher revision.
    virtual void RegisterInterface(const char *interfaceName, std::uint32_t revision, CAInterface *interface);
    virtual void UnregisterInterface(const char *interfaceName);
    virtual const char *getName() const { return name.c_str(); }

    // From now on a request for a newer revision than offered is reported, followed by this text.
    virtual void setErrorContext(const char *text) { errorContext = text; }

private:
    struct Entry {
        std::uint32_t revision;
        CAInterface *interface;
    };

    std::map<std::string, Entry, std::less<>> entries;
    const std::string name;
    const char *errorContext = nullptr;
};

} // namespace zorvane
