#pragma once

#include "Bus/Bus.h"
#include "Bus/ErrorRanges.h"
#include "Bus/QXBusMapper.h"
#include "Bus/QXBusMapperControl.h"

#include <array>
#include <cstdint>
#include <functional>
#include <string>

class FastMemoryAtomics;

// Where a real-time core of version 8 leaves the way to common memory: ports to devices, a fast RAM and a flash, each in a
// window of its addresses.
class RealTimePorts {
public:
    // The first that an address lies in counts.
    enum Window : unsigned { LowLatencyPort, SharedPort, FastMemory, Flash, WindowCount };
    struct Place {
        std::uint64_t base = 0;
        std::uint32_t size = 0;    // 0: there is none
        bool isEnabledAtReset = false;
        bool takesAtomics = false; // and exclusive accesses; of the fast RAM atomics only, to memory that others share
        bool isShared = false;     // with others than the cores
    };
    using Places = std::array<Place, WindowCount>;

    // Its parts are children of the owner.
    RealTimePorts(kq::Component &owner, const std::string &core, const Places &places);

    // On the core's way to data and to instructions
    kq::Port &coreSide(bool isData) { return ways[isData].mapper->findPort("qxbus_s"); }
    kq::Port &busSide(bool isData) { return ways[isData].mapper->findPort("qxbus_m", 0); }

    std::array<qx::Bus, WindowCount> ports;
    qx::Bus controllerPort; // to the registers of an interrupt controller, wherever they lie
    void placeController(std::uint64_t base, std::uint32_t size);

    // For EL1 and EL0, and for EL2
    struct Enables {
        bool guest = false, hypervisor = false;
        bool operator==(const Enables &) const = default;
    };
    const Enables &getEnables(Window window) const { return enables[window]; }
    void setEnables(Window window, Enables newEnables);
    const Place &getPlace(Window window) const { return places[window]; }
    bool isFastMemory(std::uint64_t address) const
    {
        const Place &place = places[FastMemory];
        return address - place.base < place.size && enables[FastMemory] != Enables{};
    }
    // Makes those to the fast RAM, but not what leaves it to the RAM itself.
    FastMemoryAtomics *atomics = nullptr;
    void routesChanged();
    // Whether devices at the low-latency port answer them
    void allowAtomics(bool areAllowed) { allowsAtomics = areAllowed; }

    // Errors of the fast RAM that a platform wants to happen
    void setErrors(std::uint64_t offset, std::uint64_t length, qx::ErrorRanges::Error error);
    void clearErrors();
    qx::ErrorRanges &getErrors() { return errors; }
    std::function<void(bool isFatal)> onError;

    void reset();
    // Of the core alone: its ports to devices are as they were.
    void resetDevicePorts();
    void serialize(cp::SerializationInterface &serializer);

private:
    struct Way {
        qx::QXBusMapper *mapper = nullptr;
        qx::QXBusMapperControl control;
    };
    std::uint32_t route(qx::RemapRequest &request);
    std::uint32_t routeTo(Window window, bool isEnabled, qx::RemapRequest &request);

    const Places places;
    std::uint64_t controllerBase = 0;
    std::uint32_t controllerSize = 0;
    std::array<Enables, WindowCount> enables{};
    bool allowsAtomics = true;
    qx::ErrorRanges errors;
    Way ways[2]; // of instructions and of data
};
