#pragma once

#include "Bus/CommonRAM.h"
#include "Bus/QXBusMapper.h"
#include "Bus/QXBusMapperControl.h"

#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace qx {

// Memory that the models of a process share without a platform in between. A file says for which physical addresses, in pieces of 64 MB,
// and for which masters; everything else goes to the platform as ever. Each line begins with a letter:
//     + BASE SIZE, - BASE SIZE    adds or removes a range
//     = BASE1 BASE2 SIZE          two ranges are the same memory, which the platform has at the lower one
//     M NAME                      serves masters whose names contain NAME, or ALL
//     A, D                        the memory is allocated here, or all accesses go to that of the platform, which is the default
//     T, Q                        switches messages about all this on or off
//     g                           keeps models from changing the printed settings of the exclusive monitor
//     S                           has no effect; # begins a comment
class FastRAM {
public:
    // The object that all models of the process share. Null unless the environment variable KORVEX_FASTRAM names a file, or is true for
    // "FastRAM.cfg". Throws when the file has errors, which are listed on standard error.
    static std::shared_ptr<FastRAM> get();

    explicit FastRAM(const std::string &file);
    ~FastRAM();

    bool serves(std::string_view master) const;
    // Finds the offset of an address in the shared memory; false when it isn't there.
    bool locate(std::uint64_t address, std::uint64_t &place);
    // The address at which the platform has the same memory: of two ranges that are the same, the lower one.
    std::uint64_t resolveAlias(std::uint64_t address) const;
    // The settings of the exclusive monitor that fit all models. They are only printed, with a warning where models differ.
    struct MonitorSettings {
        std::uint32_t monitors = 8, log2Granule = 0;
        bool matchesSpace = true, matchesWidth = false, matchesWidthOfStores = true;
        bool endsOnSuccess = true, endsOnMismatch = true, endsOnOwnStore = false, endsOnOwnAtomic = true;
        bool operator==(const MonitorSettings &) const = default;
    };
    void mergeMonitor(const MonitorSettings &ofModel);
    // Null while the memory is the platform's.
    BusSlaveControl *getContents() { return memory ? &memory->memoryControl : nullptr; }
    kq::Port *getPort() { return memory ? &memory->findPort("qxbus_s") : nullptr; }

    static constexpr unsigned log2SlabSize = 26;
    static constexpr std::uint64_t slabSize = std::uint64_t{1} << log2SlabSize; // a slab is contiguous in the shared memory

private:
    static constexpr std::uint64_t slabCount = std::uint64_t{1} << 14;
    static constexpr std::uint16_t none = 0xFFFF;
    struct Alias {
        std::uint64_t first, second, slabs;
        bool operator==(const Alias &) const = default;
    };

    bool readLine(const std::string &line, std::uint64_t number);
    bool setRange(std::uint64_t base, std::uint64_t size, bool isServed);
    bool addAlias(std::uint64_t first, std::uint64_t second, std::uint64_t size);
    void setTrace(bool isOn);
    static bool refuse(const char *reason);
    std::uint64_t lowestSlab(std::uint64_t slab) const;
    void allocate();
    void traceFirstUse(std::uint64_t slab);

    std::vector<std::string> masters;
    std::vector<bool> served = std::vector<bool>(slabCount);
    std::vector<Alias> aliases;
    std::vector<std::uint16_t> slabs = std::vector<std::uint16_t>(slabCount, none); // for each slab of addresses, its slab in the shared memory
    std::vector<std::uint8_t> used = std::vector<std::uint8_t>(slabCount); // slabs that were accessed, noted for messages only
    bool isAllocated = false, isTraced = false, wasTraced = false;
    MonitorSettings monitor;
    bool isMonitorFixed = false;
    std::unique_ptr<CommonRAM> memory;
};

// Sits between a master and its platform: sends accesses to the shared memory, or on to the platform.
class FastRAMSwitch {
public:
    FastRAMSwitch(std::shared_ptr<FastRAM> memory, const std::string &name);
    ~FastRAMSwitch();
    // Joins a master to its platform, through a switch if it may use the shared memory.
    static std::unique_ptr<FastRAMSwitch> connect(const std::string &name, kq::Port &master, kq::Port &platform);

    kq::Port &masterSide() { return mapper->findPort("qxbus_s"); }
    kq::Port &platformSide() { return mapper->findPort("qxbus_m", Platform); }

private:
    // For a master without access to the shared memory, which this object only keeps alive as long as the model.
    explicit FastRAMSwitch(std::shared_ptr<FastRAM> memory);

    enum Target : std::uint32_t { Platform, Shared, TargetCount };
    std::uint32_t route(RemapRequest &request);

    std::shared_ptr<FastRAM> memory;
    QXBusMapperControl control;
    std::unique_ptr<QXBusMapper> mapper;
};

}
