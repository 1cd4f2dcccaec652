#pragma once

// What processors offer whose caches can come later: a system starts fast, and has its caches modelled where that counts.
class CacheSwitch {
public:
    // Never the other way: what they hold would be lost.
    virtual void modelCaches(bool data, bool instructions) = 0;
    virtual bool areDataCachesModelled() = 0;

protected:
    ~CacheSwitch() = default;
};
