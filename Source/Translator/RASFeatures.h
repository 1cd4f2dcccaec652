#pragma once

// What a core tells its error records about its reliability extension.
class RASFeatures {
public:
    virtual bool rasExtensionPresent() const { return false; }
    virtual ~RASFeatures() = default;
};
