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

// Memory that the models of a process share without a platform in between. A file says for which physical addresses, in pieces
// of 64 MB, and for which masters; everything else goes to the platform as ever. Each line begins with a letter:
//     + BASE SIZE, - BASE SIZE    adds or removes a range
//     = BASE1 BASE2 SIZE          two ranges are the same memory, which the platform has at the lower one
//     M NAME                      masters with that in their names, or ALL
//     A, D                        the memory is allocated here, or is the platform's, which is the default
//     T, Q                        says what happens, or no longer does
//     g                           keeps models from changing what is told of monitors
//     S                           has no effect; # begins a comment
class FastRAM {
public:
    // Null unless KORVEX_FASTRAM names a file, or is true for "FastRAM.cfg". Throws when the file has errors, which are listed
    // on standard error.
    static std::shared_ptr<FastRAM> get();

    explicit FastRAM(const std::string &file);
    ~FastRAM();

    bool serves(std::string_view master) const;
    // Where an address lies in the memory; false when it isn't in it.
    bool locate(std::uint64_t address, std::uint64_t &place);
    // Where the platform has the memory of an address.
    std::uint64_t resolveAlias(std::uint64_t address) const;
    // How reservations of the memory work. It says so, and where models differ.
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
    static constexpr std::uint64_t slabSize = std::uint64_t{1} << log2SlabSize; // addresses side by side in a slab are so in the memory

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
    std::vector<std::uint16_t> slabs = std::vector<std::uint16_t>(slabCount, none); // of the memory, for each of addresses
    std::vector<std::uint8_t> used = std::vector<std::uint8_t>(slabCount); // of slabs that are traced
    bool isAllocated = false, isTraced = false, wasTraced = false;
    MonitorSettings monitor;
    bool isMonitorFixed = false;
    std::unique_ptr<CommonRAM> memory;
};

// On the way of one master: sends it to the shared memory or on to the platform.
class FastRAMSwitch {
public:
    FastRAMSwitch(std::shared_ptr<FastRAM> memory, const std::string &name);
    ~FastRAMSwitch();
    // Joins a master to its platform, through a switch if it may use the shared memory.
    static std::unique_ptr<FastRAMSwitch> connect(const std::string &name, kq::Port &master, kq::Port &platform);

    kq::Port &masterSide() { return mapper->findPort("qxbus_s"); }
    kq::Port &platformSide() { return mapper->findPort("qxbus_m", Platform); }

private:
    // Of a master that may not use the memory, which lasts as long as the models all the same.
    explicit FastRAMSwitch(std::shared_ptr<FastRAM> memory);

    enum Target : std::uint32_t { Platform, Shared, TargetCount };
    std::uint32_t route(RemapRequest &request);

    std::shared_ptr<FastRAM> memory;
    QXBusMapperControl control;
    std::unique_ptr<QXBusMapper> mapper;
};

}
