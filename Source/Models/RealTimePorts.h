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

// The ports by which a version 8-R core reaches devices, a fast RAM and a flash, instead of the common memory. Each has a window of
// addresses.
class RealTimePorts {
public:
    // An address belongs to the first window that contains it.
    enum Window : unsigned { LowLatencyPort, SharedPort, FastMemory, Flash, WindowCount };
    struct Place {
        std::uint64_t base = 0;
        std::uint32_t size = 0;    // 0: there is none
        bool isEnabledAtReset = false;
        bool takesAtomics = false; // and exclusive accesses; the fast RAM: only atomics to memory that masters outside share
        bool isShared = false;     // with masters other than the cores
    };
    using Places = std::array<Place, WindowCount>;

    // Its parts are children of the owner.
    RealTimePorts(kq::Component &owner, const std::string &core, const Places &places);

    // The core's side and the bus's side of the ports, on its ways to data and to instructions
    kq::Port &coreSide(bool isData) { return ways[isData].mapper->findPort("qxbus_s"); }
    kq::Port &busSide(bool isData) { return ways[isData].mapper->findPort("qxbus_m", 0); }

    std::array<qx::Bus, WindowCount> ports;
    qx::Bus controllerPort; // to the registers of an interrupt controller, wherever they lie
    void placeController(std::uint64_t base, std::uint32_t size);

    // Whether a window is enabled for EL1 and EL0, and for EL2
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
    // Performs the atomic accesses to the fast RAM that aren't left to the RAM itself.
    FastMemoryAtomics *atomics = nullptr;
    void routesChanged();
    // Whether devices at the low-latency port take atomic accesses
    void allowAtomics(bool areAllowed) { allowsAtomics = areAllowed; }

    // Errors that a platform injects into the fast RAM
    void setErrors(std::uint64_t offset, std::uint64_t length, qx::ErrorRanges::Error error);
    void clearErrors();
    qx::ErrorRanges &getErrors() { return errors; }
    std::function<void(bool isFatal)> onError; // not called for direct accesses, which a correctable error doesn't prevent

    void reset();
    // For a reset of the core alone: only its ports to devices are enabled or disabled as after a full reset.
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
