#pragma once

#include "Bus/Bus.h"
#include "Bus/QXBusMapper.h"
#include "Bus/QXBusMapperControl.h"
#include "Features/Products.h"
#include "Framework/Signal.h"
#include "Framework/ValuePort.h"
#include "Models/Cluster.h"
#include "Models/MemoryView.h"

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

// What the platform has to do with the coupled memories of R-profile cores: inputs say where they are after a reset, and a port
// leads other masters to their contents.
class CoupledMemoryPorts {
public:
    static constexpr std::uint32_t maxCores = 4;

    CoupledMemoryPorts(Cluster &cluster, Products model);
    ~CoupledMemoryPorts();

    // On products whose instruction memory lies at the exception vectors if it is enabled at reset: moves it there.
    void placeByVectors(std::uint32_t core);
    void serialize(cp::SerializationInterface &serializer);

private:
    // A port for other masters. The lowest four of their user flags select a memory, in which addresses count from 0.
    class SlavePort {
    public:
        SlavePort(kq::Component &cluster, const std::string &name, std::uint32_t firstSelector, std::vector<const ClusterCore *> cores);

        qx::Bus bus;
        void memoriesChanged() { control.allBusMapChanging(); } // also when the right to access them changes

    private:
        std::uint32_t route(qx::RemapRequest &request);

        const std::uint32_t firstSelector;
        const std::vector<const ClusterCore *> cores;
        qx::QXBusMapper *const mapper; // a child of the cluster
        qx::QXBusMapperControl control;
    };

    void publishInputs(kq::Component &cluster);
    void onEnable(std::uint32_t coreAndMemory, kq::Signal::State level);
    void onSize(std::uint32_t coreAndMemory, std::uint32_t code);
    void onPlaces(std::uint32_t core, kq::Signal::State level);

    const Products model;
    const std::vector<ClusterCore> &cores;
    std::vector<std::array<std::uint32_t, 2>> bases; // of each core's memories, unless they begin at 0
    std::vector<std::unique_ptr<SlavePort>> slavePorts; // "qxbus_s"
    std::vector<std::unique_ptr<MemoryView>> views;

    std::array<std::array<kq::Signal, 2>, maxCores> enables; // "initrama", "initramb" and their like
    std::array<std::array<kq::ValuePort, 2>, maxCores> sizes; // "cfgatcmsz", "cfgbtcmsz"
    std::array<kq::Signal, maxCores> places;                 // "loczrama"
};
