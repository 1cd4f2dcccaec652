#pragma once

// Implemented by processors that can begin without modelled caches, so that a system boots fast, and model them from some point on.
class CacheSwitch {
public:
    // There is no way back, as the contents of the caches would be lost.
    virtual void modelCaches(bool data, bool instructions) = 0;
    virtual bool areDataCachesModelled() = 0;

protected:
    ~CacheSwitch() = default;
};
